// The level of a run of sensor values, without its single-pixel spikes.
#pragma once

#include <cstdint>
#include <span>

#include "engine/pipeline/statistics/median.h"

// The mean of the running medians of three over values[first] to values[last - 1], which must exist. 0 for a
// run of fewer than three.
inline std::uint16_t MedianSmoothedMean(std::span<const std::uint16_t> values, std::int32_t first,
                                        std::int32_t last) {
    const std::int32_t count = last - first - 2;
    if (count <= 0) return 0;
    std::int64_t sum = 0;
    for (std::int32_t i = first + 1; i < last - 1; ++i)
        sum += MedianOf3(values[i - 1], values[i], values[i + 1]);
    return static_cast<std::uint16_t>(sum / count);
}
