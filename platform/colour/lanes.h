// SIMD arithmetic on eight numbers at once, with the vector extensions of the compiler.
#pragma once

#include <cstdint>

#include "common/hot_loop.h"

// These alias arrays of floats and integers.
using Lanes = float __attribute__((vector_size(32), may_alias));
using IntegerLanes = std::int32_t __attribute__((vector_size(32), may_alias));
using DoubleLanes = double __attribute__((vector_size(64)));
constexpr std::int32_t kLanes = 8;

// Clamps to 0..1 and scales to a fractional table index.
[[gnu::always_inline]] inline void Scale(const Lanes& values, float highest, Lanes& steps) {
    const Lanes least = values > 0 ? values : Lanes{};
    steps = (least < 1 ? least : Lanes{} + 1) * highest;
}
