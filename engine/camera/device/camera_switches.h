// The camera preferences and debug values as the camera reads them: without a record every switch is off.
#pragma once

#include "engine/foundation/application/debug_values.h"
#include "engine/imagemodel/preferences/camera_preferences.h"
#include "engine/rawprocessing/corrections/ccd_correction.h"

// The dark correction of the first bank backs, from three frames.
constexpr auto kThreeDarkFrames = static_cast<DarkCorrection>(10);

// Values of DebugValue::kCaptureTest, which capture series without end.
constexpr std::uint16_t kTestFourShots = 102;
constexpr std::uint16_t kTestSixteenShots = 103;

inline bool IsSwitchOn(bool CCameraPreferences::*which) {
    return gCameraPreferences && gCameraPreferences->*which;
}

inline bool IsBackSimulated() {
    return IsSwitchOn(&CCameraPreferences::m_bSimulateBack);
}

inline DarkCorrection GetDarkCorrection() {
    return static_cast<DarkCorrection>(gCameraPreferences ? gCameraPreferences->m_nDarkCorrectionMode : 0);
}

inline bool IsCaptureTestOn() {
    const std::uint16_t test = GetDebugValue(DebugValue::kCaptureTest);
    return test == kTestFourShots || test == kTestSixteenShots;
}
