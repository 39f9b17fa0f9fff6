#pragma once

// The shutter times and apertures that the user can choose, with their texts from the string table. A code
// counts thirds of a stop: shutter 0 is 1/1000 s and 45 is 30 s, aperture 0 is f/2 and 33 is f/90.

#include <cstdint>
#include <vector>

#include "platform/base/string.h"

struct ExposureValue {
    std::int32_t code;
    CString text;
};

// From the longest time to the shortest.
std::vector<ExposureValue> GetShutterValues(bool thirdStops);
// From the widest to the narrowest.
std::vector<ExposureValue> GetApertureValues();
