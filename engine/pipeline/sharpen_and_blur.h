// Sharpens the lightness of an image line by line, and blurs its colour noise. A finished line needs the
// lines below it, so the filter holds some back: after the last line of the image its owner passes that line
// again GetDelayLines() times.
#pragma once

#include <cstdint>

class CColorServices;
class CImageCorrection;
class CImageData;

class CSharpenAndBlur {
public:
    // The level is the source's noise; the strength scales the radius.
    CSharpenAndBlur(CColorServices* colorManager, std::int32_t width, const CImageCorrection* correction,
                    const CImageData* imageData, float level, float strength);
    // For raw camera data. The limits are 14-bit levels.
    CSharpenAndBlur(std::uint16_t darkLimit, std::int32_t amount, CColorServices* colorManager,
                    std::int32_t width, std::uint16_t noiseLimit, float sharpSigma);
    virtual ~CSharpenAndBlur();
    CSharpenAndBlur(const CSharpenAndBlur&) = delete;
    CSharpenAndBlur& operator=(const CSharpenAndBlur&) = delete;

    // Takes the settings again and begins a new image, whose lines are no wider than the first one's.
    void Setup(CColorServices* colorManager, std::int32_t width, const CImageCorrection* correction,
               const CImageData* imageData, float level, float strength);
    // True when the destination holds a finished line.
    bool ProcessLine(const std::uint16_t* source, std::uint16_t* destination);
    std::int32_t GetDelayLines() const;
};
