#pragma once

#include <array>
#include <cstdint>

// Red, green and blue factors that make a point of a capture grey.
using NeutralGains = std::array<float, 3>;

// Without the chart that was looked for, the gains are those of the point all the same.
enum class [[nodiscard]] NeutralizeResult : std::int16_t{kNotACapture = -100, kDiskFull = -2, kFailed = -1,
                                                         kOK = 0, kNoChart = 1};
