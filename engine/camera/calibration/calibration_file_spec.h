#pragma once

#include <cstdint>

#include "engine/camera/camera_codes.h"
#include "engine/foundation/file_spec.h"

// Only the names of an old back's files hold the version.
CFileSpec MakeCalibrationFileSpec(const CFileSpec& folder, CalibrationFile kind, std::int32_t serial,
                                  std::int32_t version = 0);
