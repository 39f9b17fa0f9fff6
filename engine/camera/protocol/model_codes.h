// The models that identification can yield; BackModelName has their names.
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
