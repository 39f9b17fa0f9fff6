// The sensor never stops exactly at the 16 positions of a series. Edges in the picture tell how far off each
// one was, and a small kernel for each moves its samples back.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "engine/foundation/geometry/xrect.h"
#include "engine/rawprocessing/development/bands.h"

// Positions repeat after so many pixels.
constexpr std::int32_t kPositionPeriod = 4;

// By row and column of the whole image, both modulo the period.
template <class Value>
using ByPosition = std::array<std::array<Value, kPositionPeriod>, kPositionPeriod>;

// Sums of measured places, in periods from the last multiple of one.
struct PositionStatistics {
    double horizontalSum = 0;
    double verticalSum = 0;
    std::int32_t horizontalCount = 0;
    std::int32_t verticalCount = 0;
};

struct PositionKernel {
    float up = 0.125F;
    float left = 0.125F;
    float centre = 0.5F;
    float right = 0.125F;
    float down = 0.125F;
};

// None on cancel.
std::optional<ByPosition<PositionStatistics>> MeasurePositions(const RgbImage& image, const CXRect& area,
                                                               const ProgressStage& progress);
// None when some position has less than one measurement for 100 x 100 pixels.
std::optional<ByPosition<PositionKernel>> BuildPositionKernels(
    const ByPosition<PositionStatistics>& statistics, const CXRect& area);
