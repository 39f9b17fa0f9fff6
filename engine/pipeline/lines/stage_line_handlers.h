// Handlers that put another engine into a chain: a thumbnail is made on the way, lines are resized, or an
// image's correction is applied.
#pragma once

#include <memory>
#include <vector>

#include "engine/pipeline/filters/integral_downsizer.h"
#include "engine/pipeline/filters/resize.h"
#include "engine/pipeline/lines/line_correction.h"
#include "engine/pipeline/lines/line_handler.h"

// Passes every line on as it is, and makes a small copy of the image with 8-bit samples.
class CLineHandlerThumbnail : public CLineHandler {
public:
    // The longer side is at most the maximum edge. The thumbnail must have room for 3 bytes for each pixel.
    CLineHandlerThumbnail(std::int32_t maximumEdge, std::int32_t sourceWidth, std::int32_t sourceHeight,
                          std::uint8_t* thumbnail);
    ScanStatus ProcessLine(std::uint16_t* line) override;

    std::int32_t GetThumbnailWidth() const { return m_thumbnailWidth; }
    std::int32_t GetThumbnailHeight() const { return m_thumbnailHeight; }

    struct Size {
        std::int32_t width;
        std::int32_t height;
    };
    // What the constructor will report, to make room for it.
    static Size GetThumbnailSize(std::int32_t maximumEdge, std::int32_t sourceWidth,
                                 std::int32_t sourceHeight);

private:
    CLineHandlerThumbnail(Size size, std::int32_t sourceWidth, std::int32_t sourceHeight,
                          std::uint8_t* thumbnail);
    void RepeatLastRow();

    std::int32_t m_thumbnailWidth;
    std::int32_t m_thumbnailHeight;
    std::int32_t m_rowsLeft;
    std::int32_t m_sourceLinesLeft;
    std::uint8_t* m_writePosition;
    CIntegralDownsizer m_downsizer;
    std::vector<std::uint16_t> m_row;
};

// Writes resized lines where a stream is set, and passes them on.
class CLineHandlerResize : public CLineHandler {
public:
    CLineHandlerResize(CStream* output, std::int32_t sourceWidth, std::int32_t sourceHeight,
                       std::int32_t width, std::int32_t height);
    ScanStatus ProcessLine(std::uint16_t* line) override;

private:
    std::int32_t m_linesLeft;
    CResize m_resize;
    std::vector<std::uint16_t> m_resizedLine;
};

// Passes corrected lines on and writes them where it has a stream, never mirrored.
class CLineHandlerCorrection : public CLineHandler {
public:
    CLineHandlerCorrection(CImageData& imageData, std::unique_ptr<CStream> output, std::int32_t width);
    ~CLineHandlerCorrection() override;
    ScanStatus ProcessLine(std::uint16_t* line) override;
    ScanStatus Flush() override;

private:
    ScanStatus HandOut();

    std::unique_ptr<CStream> m_ownedOutput;
    CLineCorrection m_correction;
    std::vector<std::uint16_t> m_correctedLine;
};

// Writes the mean of each column as text, in place of an image, to judge a scanner by.
class CCalibrateLineHandler : public CLineHandler {
public:
    CCalibrateLineHandler(std::int32_t width, CStream* output, std::int32_t lineCount);
    ScanStatus ProcessLine(std::uint16_t* line) override;

private:
    ScanStatus WriteMeans();

    std::int32_t m_lineCount;
    std::int32_t m_linesTaken = 0;
    std::vector<float> m_sums;
};
