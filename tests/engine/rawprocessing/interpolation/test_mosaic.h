// A scene as a sensor sees it, and what the interpolation makes of that.
#pragma once

#include <array>
#include <cmath>
#include <functional>
#include <vector>

#include "engine/rawprocessing/interpolation/interpolate_cfa.h"
#include "engine/rawprocessing/interpolation/interpolation_image.h"
#include "engine/rawprocessing/preference_switches.h"

// The level of a channel at a place of the frame.
using Scene = std::function<double(std::int32_t x, std::int32_t y, int channel)>;

// Chooses the preferences' demosaic options while it lives.
class DemosaicSetting {
public:
    explicit DemosaicSetting(std::uint8_t options) {
        m_preferences.m_nDemosaicOptions = options;
        gCameraPreferences = &m_preferences;
    }
    ~DemosaicSetting() { gCameraPreferences = nullptr; }

private:
    CCameraPreferences m_preferences;
};

struct TestMosaic {
    // The sensor is less sensitive by the gains, so a perfect interpolation gives the scene back.
    TestMosaic(const RawFrame& frame, const Scene& scene, const ChannelGains& gains = {1, 1, 1},
               std::int16_t rotation = 0)
        : plane(frame.SampleCount()),
          output(std::size_t{3} * frame.ActiveWidth() * frame.ActiveHeight(), 0xABCD) {
        for (std::int32_t y = 0; y < frame.height; ++y) {
            for (std::int32_t x = 0; x < frame.width; ++x) {
                plane[frame.RowStart(y) + x] =
                    ClampToSample(scene(x, y, ChannelAt(y, x)) / gains[ChannelAt(y, x)] + 0.5);
            }
        }
        image = CInterpolationImage::BuildFromPlane(plane, frame, rotation, output,
                                                    std::size_t{138} * frame.width);
        image.m_Gains = gains;
    }
    TestMosaic(const TestMosaic&) = delete;

    void Interpolate(std::uint8_t options, InterpolationMode mode = InterpolationMode::kPreferred,
                     CTaskQueues* progress = nullptr) {
        const DemosaicSetting setting(options);
        InterpolateCFA(true, mode, image, progress);
    }
    // For the interpolations of the whole frame, which has no margins then.
    RgbImage Frame() {
        return RgbImage::Packed(output.data(), image.m_SourceRect.Width(), image.m_SourceRect.Height());
    }

    std::vector<std::uint16_t> plane;
    std::vector<std::uint16_t> output;
    CInterpolationImage image;
};

// Rings that get finer outwards, of one hue: what colour ratios are good at.
inline double Rings(std::int32_t x, std::int32_t y, int channel) {
    return (0.8 + 0.1 * channel) * (std::sin((x * x + y * y) * 0.0011) > 0 ? 30000 : 8000);
}

inline std::array<std::uint16_t, 3> At(const TestMosaic& mosaic, std::int32_t x, std::int32_t y) {
    const std::uint16_t* const pixel = mosaic.image.OutputPixel(x, y);
    return {pixel[0], pixel[1], pixel[2]};
}

// Root mean square, over the pixels at least `border` from the sides.
inline double MeasureError(const TestMosaic& mosaic, const Scene& scene, std::int32_t border,
                           double scale = 1) {
    const CInterpolationImage& image = mosaic.image;
    double squares = 0;
    double count = 0;
    for (std::int32_t y = image.m_nTop + border; y < image.m_nBottom - border; ++y) {
        for (std::int32_t x = image.m_nLeft + border; x < image.m_nRight - border; ++x) {
            for (int c = 0; c < 3; ++c, ++count) {
                squares += std::pow(At(mosaic, x, y)[c] / scale - scene(x, y, c), 2);
            }
        }
    }
    return std::sqrt(squares / count);
}

// Of red and blue from green, in a scene that is grey.
inline double MeasureFalseColor(const TestMosaic& mosaic, std::int32_t border) {
    return MeasureError(
        mosaic, [&](std::int32_t x, std::int32_t y, int) { return At(mosaic, x, y)[1]; }, border);
}
