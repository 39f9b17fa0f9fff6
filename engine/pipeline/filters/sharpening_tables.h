// What a sharpening filter is made from: its kernels, and how strongly it acts at each level and on each
// difference.
#pragma once

#include <cstdint>
#include <vector>

struct SharpeningKernels {
    // Whole weights, and their sum. The middle one is the pixel's own.
    struct Taps {
        std::vector<std::int32_t> weights;
        std::int32_t total = 0;
    };
    // Both have the same number of taps: 3, 5, 7 or 9.
    Taps sharp;
    Taps blur;
    std::int32_t radius = 0;
};

// The sigmas are in pixels; a blur of 0 is off.
SharpeningKernels MakeSharpeningKernels(float sharpSigma, float blurSigma);

// The amount in per cent for each of the 16384 levels: a full blur at black, nothing at the dark limit and
// nearly the amount at white. Negative film is the other way round.
std::vector<std::int16_t> MakeSharpeningAmounts(std::int32_t amount, std::uint16_t darkLimit, bool negative);

// The weight, up to 255, of each difference between a pixel and its surroundings: small ones are grain. Empty
// when all have the full weight.
std::vector<std::uint8_t> MakeNoiseRamp(std::uint16_t noiseLimit);
