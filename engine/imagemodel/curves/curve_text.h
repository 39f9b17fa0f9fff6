// The curves' diagnostic texts.
#pragma once

#include <charconv>
#include <cstdio>
#include <string>

#include "engine/imagemodel/curves/curve.h"

// Like "%.*e", but with a decimal point in every locale.
inline std::string FormatScientific(double value, int digits) {
    char text[40];
    const auto end = std::to_chars(text, text + sizeof text, value, std::chars_format::scientific, digits);
    return std::string(text, end.ptr);
}

// Every step-th level of a curve.
inline void DumpLevels(std::FILE* file, std::int32_t step, const auto& evaluate) {
    if (step <= 0) return;
    for (std::int32_t level = 0; level < kLevels14; level += step) {
        std::fprintf(file, "%i\t", evaluate(level));
    }
    std::fprintf(file, "\n");
}
