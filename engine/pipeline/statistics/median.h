// The middle one of a few values.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>

template <class Value>
constexpr Value MedianOf3(Value a, Value b, Value c) {
    // For 5, 9, 7 this is max(5, min(9, 7)) = 7.
    return std::max(std::min(a, b), std::min(std::max(a, b), c));
}

// Takes a copy, because nth_element reorders the values.
inline std::uint16_t MedianOf5(std::array<std::uint16_t, 5> values) {
    std::nth_element(values.begin(), values.begin() + 2, values.end());
    return values[2];
}
