// Marks a function whose loops run over whole lines or tables. The compiler vectorises them for the
// baseline processor and once more with AVX2, and the program takes what the machine has. Results are the
// same.
#pragma once

// The choice happens before the sanitizers are ready for it. Clang, which builds tests/fuzz, makes it in
// another way.
#if defined(__x86_64__) && !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__) && \
    !defined(__clang__)
#define HOT_LOOP __attribute__((target_clones("avx2", "default"), optimize("O3")))
#else
#define HOT_LOOP
#endif
