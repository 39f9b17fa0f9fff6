// The numbers behind the vignetting data base and the fixed gain tables.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "engine/spare/vignetting/vignetting_data_base.h"

struct LensFallOff {
    struct Aperture {
        std::int32_t key;
        // At the last ring limit, in units of 1/4096.
        std::int32_t outerGain;
    };
    std::int32_t lens;
    std::int32_t focalLength;
    std::vector<Aperture> apertures;
};

// Sorted by lens, focal length and aperture.
extern const std::vector<LensFallOff> kLensFallOffs;
// The gains of lens 1, wide open, in units of 1/4096. All other entries have this shape.
extern const std::array<std::int32_t, kVignettingLimits> kFallOffShape;
// In units of 1/8192, at every 262144 of the squared radius.
extern const std::array<std::int32_t, kVignettingSlots> kGainsBySquare;
// In units of 1/8192.
std::int32_t GetGainByRadius(std::int32_t radius);
