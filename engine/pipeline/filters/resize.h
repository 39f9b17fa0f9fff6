// Makes images smaller or larger line by line. Lines hold three 16-bit samples for each pixel.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

class CResizeIntegralDown;
class CResizeSpline;

class CResizeAC {
public:
    virtual ~CResizeAC() = default;

    // Called again, it begins a new image. Samples are limited to 14 bits unless the full range is asked for.
    virtual void Init(std::int32_t sourceWidth, std::int32_t sourceHeight, std::int32_t width,
                      std::int32_t height, bool fullRange = false) = 0;
    // Pass the same source line again until it was taken; the last one until all output lines have come. An
    // output line is complete when it is ready.
    virtual void ProcessLine(const std::uint16_t* source, std::uint16_t* output, bool& taken,
                             bool& ready) = 0;
};

// Averages by a whole factor first and resamples the rest of the way with a cubic kernel.
class CResize : public CResizeAC {
public:
    CResize();
    CResize(std::int32_t sourceWidth, std::int32_t sourceHeight, std::int32_t width, std::int32_t height,
            bool fullRange = false);
    ~CResize() override;

    void Init(std::int32_t sourceWidth, std::int32_t sourceHeight, std::int32_t width, std::int32_t height,
              bool fullRange = false) override;
    void ProcessLine(const std::uint16_t* source, std::uint16_t* output, bool& taken, bool& ready) override;

    // The size to average to on the way from a source size.
    static std::int32_t GetIntermediateSize(std::int32_t sourceSize, std::int32_t size);

private:
    std::int32_t m_sourceWidth = 0;
    std::unique_ptr<CResizeIntegralDown> m_integralDown;
    std::unique_ptr<CResizeSpline> m_spline;
    bool m_usesIntegralDown = false;
    bool m_usesSpline = false;
    std::vector<std::uint16_t> m_intermediateLine;
    // The spline wants the intermediate line once more.
    bool m_linePending = false;
};
