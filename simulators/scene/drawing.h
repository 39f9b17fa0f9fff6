// Small tools for what the simulators draw and for their noise.
#pragma once

#include <algorithm>
#include <cstdint>

// How much of a pixel lies inside an edge, from its centre's distance inside (negative: outside).
inline float Cover(float depth, float pixelSize) {
    return std::clamp(depth / pixelSize + 0.5f, 0.0f, 1.0f);
}

inline float SmoothStep(float from, float to, float value) {
    const float t = std::clamp((value - from) / (to - from), 0.0f, 1.0f);
    return t * t * (3 - 2 * t);
}

// The same well-mixed bits for the same arguments, on every machine.
constexpr std::uint32_t Hash(std::uint32_t a, std::uint32_t b = 0) {
    std::uint32_t bits = a * 0x9E3779B1u + b * 0x85EBCA77u + 0x165667B1u;
    bits = (bits ^ bits >> 15) * 0x2C1B3C6Du;
    bits = (bits ^ bits >> 12) * 0x297A2D39u;
    return bits ^ bits >> 15;
}

// Uniform from 0 to 1.
constexpr float Random(std::uint32_t a, std::uint32_t b = 0) {
    return static_cast<float>(static_cast<std::int32_t>(Hash(a, b) >> 8)) / 16777216.0f;
}
