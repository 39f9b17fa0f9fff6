#pragma once

#include <cstdint>

#include "engine/foundation/streams/file_spec.h"

enum class CalibrationFile : std::int32_t {
    kOldDefectList = 0,
    kOldGainMap = 1,
    kBlackReference = 2,
    kGainMap = 3,
    kDarkReference = 4,
    kColumns = 5,
    kCustomWhite = 6,
};

// Only the names of an old back's files hold the version.
CFileSpec MakeCalibrationFileSpec(const CFileSpec& folder, CalibrationFile kind, std::int32_t serial,
                                  std::int32_t version = 0);
