// A scene as a sensor sees it, and what the interpolation makes of that.
#pragma once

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
