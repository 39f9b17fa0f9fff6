// Ways to turn a lens's fall-off into gains and apply them to a raw capture, kept to compare their cost and
// their results.
#pragma once

#include <span>

#include "engine/spare/vignetting/vignetting_data_base.h"

// An entry is the gain in units of 1/128, less 128. What would lie outside the map is left out.
struct GainMap {
    std::span<std::int16_t> entries;
    std::int32_t width = 0;
};

// Every step-th row and column. The optical centre lies in column 0 of the row `start`.
void BuildGainMap(const VignettingEntry& entry, std::int32_t start, std::int32_t firstRow,
                  std::int32_t endRow, const GainMap& map, std::int32_t step);
// Every second column from the first on, for every second vertical offset from `start` to below `end`. The
// offsets are stored upward from row start + end - 2.
void BuildGainMapPaired(const VignettingEntry& entry, std::int32_t start, std::int32_t firstColumn,
                        std::int32_t end, const GainMap& map);
// One colour position of a quarter of the picture, with the optical centre at its bottom left.
void BuildQuarterMapPhase(const VignettingEntry& entry, std::int32_t phaseX, std::int32_t phaseY,
                          const GainMap& map);

// The gain at each radius, in units of 1/8192; 0 for an unknown lens. The first interpolates in the squared
// radius, the second in the radius, and returns its last slope.
void RadialProfileBySquare(const LensSetting& setting, std::span<std::uint16_t> profile);
std::int32_t RadialProfileByRadius(const LensSetting& setting, std::span<std::uint16_t> profile);

// All of these correct the upper half of the capture only.
// The gain is the product of a profile's values for the column and for the row.
void ApplySeparableProfile(const LensSetting& setting, std::span<std::uint16_t> raw, std::int32_t width);
void ApplySeparableProfileBySquare(const LensSetting& setting, std::span<std::uint16_t> raw,
                                   std::int32_t width);
// With the fixed tables.
void ApplyGainTableBySquare(std::span<std::uint16_t> raw, std::int32_t width);
void ApplyGainTableByRadius(std::span<std::uint16_t> raw, std::int32_t width);
// With a quarter map of lens 1, wide open. Also writes that entry's data base file.
void TestVignettingCorrection(std::span<std::uint16_t> raw, std::int32_t width);
