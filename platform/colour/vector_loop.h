// Arithmetic on eight numbers at once. The compiler makes a function that is marked so for the baseline
// processor and once more for AVX2, and the program takes what the machine has. Results are the same.
#pragma once

#include <cstdint>

// The choice happens before the sanitizers are ready for it. Clang, which builds tests/fuzz, makes it in
// another way.
#if defined(__x86_64__) && !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__) && \
    !defined(__clang__)
#define VECTOR_LOOP __attribute__((target_clones("avx2", "default"), optimize("O3")))
#else
#define VECTOR_LOOP
#endif

// They lie over arrays of floats and integers.
using Lanes = float __attribute__((vector_size(32), may_alias));
using IntegerLanes = std::int32_t __attribute__((vector_size(32), may_alias));
using DoubleLanes = double __attribute__((vector_size(64)));
constexpr std::int32_t kLanes = 8;

// Values from 0 to 1 become steps from 0 to the highest one, with a part behind the point.
[[gnu::always_inline]] inline void Scale(const Lanes& values, float highest, Lanes& steps) {
    const Lanes least = values > 0 ? values : Lanes{};
    steps = (least < 1 ? least : Lanes{} + 1) * highest;
}
