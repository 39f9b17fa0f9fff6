// The names of back models and camera bodies, as the user sees them.
#pragma once

#include <cstdint>

enum BackModel : std::int32_t {
    kModelUnknown = 0,
    kModelSkarnvold6190 = 4,
    kModelSkarnvold6190S = 5,
    kModelSkarnvold8150 = 6,
    kModelSkarnvold8150S = 7,
    kModelSolvane40 = 8,
    kModelSolvane50C = 11,
    kModelEdition = 13,
    kModelQuorra = 14,
};

// Both return "Unknown" for a code outside their range.
const char* BackModelName(std::int32_t model);
const char* CameraBodyName(std::int32_t body);
