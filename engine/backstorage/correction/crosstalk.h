// Gives each pixel back the charge that has diffused into its four direct neighbours.
#pragma once

#include <array>
#include <cstdint>

#include "engine/backstorage/correction/correction_planes.h"

// Fractions of a pixel's charge, by its site in the Bayer pattern (SiteAt).
struct Diffusion {
    std::array<double, 4> horizontal{};
    std::array<double, 4> vertical{};
    // By so much less goes to the right than to the left.
    double asymmetry = 0;

    bool operator==(const Diffusion&) const = default;
};

// In units of 2^-14.
struct CrosstalkKernel {
    std::int32_t centre = 0;
    std::int32_t above = 0;
    std::int32_t below = 0;
    std::int32_t left = 0;
    std::int32_t right = 0;
};
// For even and odd columns.
using CrosstalkKernels = std::array<CrosstalkKernel, 2>;

CrosstalkKernels MakeCrosstalkKernels(const Diffusion& diffusion, std::int32_t y);
// Filters the columns from `first` up to `end` of a row, in place.
void CorrectCrosstalk(const CorrectionPlanes& planes, CRowHistory& history, std::int32_t y,
                      std::int32_t first, std::int32_t end, const CrosstalkKernels& kernels,
                      bool keepsSaturated);
