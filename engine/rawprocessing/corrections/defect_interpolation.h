#pragma once

#include <cstdint>
#include <span>

#include "engine/rawprocessing/raw_frame.h"

class CDefectMap;

constexpr std::int32_t kDefectSearchRadius = 14;

// Replaces each marked sample of the active area in rows [firstRow, endRow) by the mean of the nearest sound
// samples of its colour, or by 0 when there is none within the search radius.
void InterpolateDefects(std::span<std::uint16_t> plane, const RawFrame& frame, const CDefectMap& defects,
                        std::int32_t firstRow, std::int32_t endRow);
