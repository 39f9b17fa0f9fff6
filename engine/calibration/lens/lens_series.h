// The guided series of shots through a red and a blue filter that measures one lens on the edition back, at
// every aperture and focal length. Its result is "MarloLens_N.txt" in the firmware folder: a log, and a table
// in C for the back's firmware. It runs on the main thread, and asks the operator through the message
// factory.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

#include "engine/calibration/lens/calibration_blocks.h"

struct LensSetting {
    // 0 for a lens that the body doesn't know.
    std::int32_t id = 0;
    // In millimetres.
    std::int32_t focalLength = 0;
    // Ten times the APEX value.
    std::int32_t apertureValue = 0;
};

struct LensShot {
    BlockGrid grid;
    // Null when the body did not tell.
    std::optional<LensSetting> lens;
};

// True when the operator ended the series; otherwise the message tells what did. A shot that is null has
// failed.
bool RunLensCalibrationSeries(const std::function<std::optional<LensShot>()>& takeShot, std::string& message);
// The same with the camera's back.
bool CaptureLensCalibrationSeries(CCamera& camera, std::string& message);
