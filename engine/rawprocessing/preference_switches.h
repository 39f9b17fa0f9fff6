// What raw processing asks of the camera preferences. Without their record every switch is off.
#pragma once

#include "engine/imagemodel/preferences/camera_preferences.h"

inline bool IsSwitchedOn(bool CCameraPreferences::*setting) {
    return gCameraPreferences && gCameraPreferences->*setting;
}

inline bool AreCorrectionsBypassed() {
    return IsSwitchedOn(&CCameraPreferences::m_bBypassCorrections);
}

// This one is on without the record.
inline bool ShallInterpolateDefects() {
    return GetCameraPreferences().m_nDefectInterpolation != DefectInterpolation::kOff;
}

// 2 leaves the choice to the program, which smooths the series of every camera body.
inline bool ShallSmoothMicroSteps() {
    const std::uint8_t choice = gCameraPreferences ? gCameraPreferences->m_nSixteenShotSmoothing : 0;
    return choice == 1 || choice == 2;
}
