// The last handlers of a chain: each turns 14-bit lines into the pixels of one output type and writes them.
// They write to their stream unconditionally, and overwrite the line on the way.
#pragma once

#include <vector>

#include "engine/pipeline/lines/line_handler.h"

class CColorServices;
class CImageCorrection;

// What they share: the colour manager that converts a line, and the samples that are written of it.
template <class Sample>
class COutputLineHandler : public CLineHandler {
protected:
    COutputLineHandler(std::int32_t width, CColorServices* colorManager, CStream* output,
                       std::size_t samplesPerLine)
        : CLineHandler(width, output), m_colorManager(colorManager), m_samples(samplesPerLine) {}
    ScanStatus WriteSamples();

    CColorServices* const m_colorManager;
    std::vector<Sample> m_samples;
};

class CRGBLineHandler : public COutputLineHandler<std::uint8_t> {
public:
    CRGBLineHandler(std::int32_t width, CColorServices* colorManager, CStream* output,
                    bool showsPrint = false)
        : COutputLineHandler(width, colorManager, output, 3 * std::size_t(width)), m_showsPrint(showsPrint) {}
    ScanStatus ProcessLine(std::uint16_t* line) override;

private:
    const bool m_showsPrint;
};

// In the stream's byte order. Passes the line on too.
class CRGB16LineHandler : public COutputLineHandler<std::uint16_t> {
public:
    // Previews and thumbnails keep the colours of their lines (convert false).
    CRGB16LineHandler(std::int32_t width, CColorServices* colorManager, CStream* output, bool convert = true)
        : COutputLineHandler(width, colorManager, output, 3 * std::size_t(width)), m_convert(convert) {}
    ScanStatus ProcessLine(std::uint16_t* line) override;

private:
    const bool m_convert;
};

class CGrayLineHandler : public COutputLineHandler<std::uint8_t> {
public:
    CGrayLineHandler(std::int32_t width, CColorServices* colorManager, CStream* output)
        : COutputLineHandler(width, colorManager, output, width) {}
    ScanStatus ProcessLine(std::uint16_t* line) override;
};

// Big-endian whatever the stream's byte order is.
class CGray16LineHandler : public COutputLineHandler<std::uint16_t> {
public:
    CGray16LineHandler(std::int32_t width, CColorServices* colorManager, CStream* output)
        : COutputLineHandler(width, colorManager, output, width) {}
    ScanStatus ProcessLine(std::uint16_t* line) override;
};

// One bit for each pixel, set where it is lighter than the threshold, which is an 8-bit level.
class CLineArtLineHandler : public COutputLineHandler<std::uint8_t> {
public:
    CLineArtLineHandler(std::int32_t width, CColorServices* colorManager, CStream* output,
                        std::uint16_t threshold)
        : COutputLineHandler(width, colorManager, output, (std::size_t(width) + 7) / 8),
          m_threshold(threshold) {}
    ScanStatus ProcessLine(std::uint16_t* line) override;

private:
    const std::uint16_t m_threshold;
};

class CCMYKLineHandler : public COutputLineHandler<std::uint8_t> {
public:
    CCMYKLineHandler(std::int32_t width, CColorServices* colorManager, CStream* output)
        : COutputLineHandler(width, colorManager, output, 4 * std::size_t(width)) {}
    ScanStatus ProcessLine(std::uint16_t* line) override;
};

// The handler for the correction's output type; the one that writes lines as they are for an unknown type.
// What becomes a JPEG file has no inks: RGB takes their place, in the colours of the print.
std::unique_ptr<CLineHandler> MakeOutputHandler(const CImageCorrection& correction, std::int32_t width,
                                                CColorServices* colorManager, CStream* output,
                                                bool makesJpeg = false);
