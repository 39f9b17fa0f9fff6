// Makes images smaller or larger line by line. Lines hold three 16-bit samples for each pixel.
#pragma once

#include <cstdint>

class CResizeAC {
public:
    virtual ~CResizeAC() = default;

    // Called again, it begins a new image. Samples are limited to 14 bits unless the full range is asked for.
    virtual void Init(std::int32_t sourceWidth, std::int32_t sourceHeight, std::int32_t width,
                      std::int32_t height, bool fullRange = false) = 0;
    // Pass the same source line again until it was taken. The output line is complete when it is ready.
    virtual void ProcessLine(const std::uint16_t* source, std::uint16_t* output, bool& taken,
                             bool& ready) = 0;
};

// Averages whole blocks of pixels first and resamples the rest of the way.
class CResize : public CResizeAC {
public:
    CResize();
    CResize(std::int32_t sourceWidth, std::int32_t sourceHeight, std::int32_t width, std::int32_t height,
            bool fullRange = false);
    ~CResize() override;

    void Init(std::int32_t sourceWidth, std::int32_t sourceHeight, std::int32_t width, std::int32_t height,
              bool fullRange = false) override;
    void ProcessLine(const std::uint16_t* source, std::uint16_t* output, bool& taken, bool& ready) override;
};
