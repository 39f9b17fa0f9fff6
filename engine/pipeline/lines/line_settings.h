// What the lines of an image are corrected and drawn with. An image is this itself, with the settings that
// the user is changing; a thread that draws meanwhile works with a CFrozenSettings.
#pragma once

#include <cstdint>
#include <memory>

class CColorServices;
class CImageCorrection;
class CImageDescription;
class CPixelCorrection;
class CSharpenAndBlur;

// A picture on the screen: four bytes for each pixel, blue, green, red and 0. Width and height are those of
// the image before mirroring and rotation.
struct ViewBits {
    std::uint8_t* bits = nullptr;
    std::int32_t rowBytes = 0;
    std::int32_t width = 0;
    std::int32_t height = 0;
};

class CLineSettings {
public:
    virtual ~CLineSettings() = default;

    // None of them is the caller's.
    virtual CColorServices* GetColorManager() const = 0;
    virtual const CImageCorrection* GetCorrection() const = 0;
    virtual const CImageDescription* GetDescription() const = 0;
    // Converts source pixels before the corrections; may be null.
    virtual CPixelCorrection* GetPreConverter() const = 0;
    // That of the image's source; 0 without one.
    virtual float GetNoiseLevel() const = 0;

    // Draws a line of processed pixels that begins at a column of the image.
    void PutViewLine(const std::uint16_t* line, const ViewBits& view, std::int32_t firstColumn,
                     std::int32_t row, std::int32_t pixelCount) const;

    struct AutoSharpening {
        float sigma;
        std::int32_t amount;
    };
    // False while the correction decides on the sharpening.
    bool GetAutoSharpening(float strength, AutoSharpening& sharpening) const;
    // With the own correction and colour manager for null. Null when there is no memory.
    std::unique_ptr<CSharpenAndBlur> CreateSharpenFilter(std::int32_t width, float noiseLevel, float strength,
                                                         const CImageCorrection* correction = nullptr,
                                                         CColorServices* colorManager = nullptr) const;

    // What a sharpening filter is made for.
    struct FilterJob {
        const CLineSettings& settings;
        const CImageCorrection& correction;
        CColorServices* colorManager;
        std::int32_t width;
        float noiseLevel;
        float strength;
    };
    // From any thread: the filter that suits the processor.
    virtual std::unique_ptr<CSharpenAndBlur> MakeSharpenFilter(const FilterJob& job) const = 0;
    // The output resolution decides on the sharpening, whatever the correction says.
    virtual bool SharpensByResolution() const = 0;
};
