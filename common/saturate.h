#pragma once

#include <cstdint>
#include <limits>

// Truncates toward zero. For values computed from what a device or a file states: one that does not fit is
// clamped, and NaN gives 0.
constexpr std::int32_t SaturateToInt(double value) {
    using Limits = std::numeric_limits<std::int32_t>;
    if (value >= Limits::max()) return Limits::max();
    if (value <= Limits::min()) return Limits::min();
    return value == value ? static_cast<std::int32_t>(value) : 0;
}
