#pragma once

#include <cstdint>

#include "engine/pipeline/filters/sharpening_tables.h"

// Writes the weighted mean of some lines of 14-bit samples, sample by sample, with the SIMD instructions of
// SSE2 or, twice as wide, of AVX2. The taps are symmetrical, as those of sharpening are. A mean that is
// nearly a whole number may be one too low or too high.
using WeightedMeans = void (*)(const std::uint16_t* const* lines, const SharpeningKernels::Taps& taps,
                               std::int32_t count, std::uint16_t* output);
bool HasWideVectors();
// Null where the program runs on other processors.
WeightedMeans GetWeightedMeans(bool wide = HasWideVectors());
