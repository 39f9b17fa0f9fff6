// HOT_LOOP for the few loops that gain from a third form, with AVX-512. That form may fuse a multiplication
// and an addition of floating-point numbers, which changes the result: it is not for loops that do both.
#pragma once

#include "common/hot_loop.h"

#if defined(__x86_64__) && !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__) && \
    !defined(__clang__)
#define WIDE_LOOP __attribute__((target_clones("arch=x86-64-v4", "avx2", "default"), optimize("O3")))
#else
#define WIDE_LOOP
#endif
