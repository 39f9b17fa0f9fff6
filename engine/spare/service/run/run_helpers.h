// What the files of CCameraCalibration share.
#pragma once

#include "engine/camera/camera.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/imagemodel/preferences/camera_preferences.h"
#include "engine/spare/service/camera_calibration.h"
#include "engine/spare/service/defects/defect_counters.h"
#include "engine/spare/service/defects/defect_filling.h"

// By LightColour.
constexpr const char* kLightNames[] = {"white", "red", "green", "blue"};
constexpr const char* kLightTitles[] = {"White", "Red", "Green", "Blue"};

// In a summed black series every other frame has no integration time, and is subtracted.
constexpr bool IsSubtractedBlackFrame(int index, int fastFrames) {
    return index > fastFrames && (index - fastFrames) % 2 == 1;
}

inline std::string FormatLevels(const LightLevels& levels) {
    return StringPrintf("%.1f/%.1f/%.1f", 100 * levels[0], 100 * levels[1], 100 * levels[2]);
}

// A copy of a frame.
class CFrameCopy {
public:
    explicit CFrameCopy(const SensorPlane& frame)
        : m_samples(frame.All().begin(), frame.All().end()),
          m_plane{m_samples.data(), frame.width, frame.height} {}
    CFrameCopy(const CFrameCopy&) = delete;
    const SensorPlane& Get() const { return m_plane; }

private:
    std::vector<std::uint16_t> m_samples;
    SensorPlane m_plane;
};
