#pragma once

// The midpoint cubic (-1, 9, 9, -1) / 16 in its quicker forms, which shift instead of dividing and so round
// down. No pass uses them at present.

#include <array>

#include "engine/rawprocessing/rgb_image.h"

constexpr std::int32_t Cubic4Raw(std::int32_t innerA, std::int32_t innerB, std::int32_t outerA,
                                 std::int32_t outerB) {
    return (9 * (innerA + innerB) - outerA - outerB) >> 4;
}

// Halfway between p[0] and p[step].
constexpr std::uint16_t CubicMidpoint(const std::uint16_t* p, std::ptrdiff_t step) {
    return ClampToSample(Cubic4Raw(p[0], p[step], p[-step], p[2 * step]));
}

// The four line cubics of the last square, of which the next square along `a` needs three.
struct CubicMidpointState {
    std::ptrdiff_t a;
    std::ptrdiff_t b;
    std::array<std::int32_t, 4> lines{};
    std::size_t first = 0;
    // The caller that slides the square sets it after each call.
    const std::uint16_t* previous = nullptr;
};

// At the centre of the square p[0], p[a], p[b], p[a + b].
constexpr std::uint16_t CubicMidpoint2D(const std::uint16_t* p, CubicMidpointState& state) {
    const auto line = [&](std::size_t index) -> std::int32_t& {
        return state.lines[(state.first + index) % 4];
    };
    const bool hasSlid = state.previous && p - state.previous == state.a;
    state.first = hasSlid ? (state.first + 1) % 4 : 0;
    for (std::ptrdiff_t index = hasSlid ? 3 : 0; index < 4; ++index) {
        const std::uint16_t* const q = p + (index - 1) * state.a;
        line(index) = Cubic4Raw(q[0], q[state.b], q[-state.b], q[2 * state.b]);
    }
    return ClampToSample(Cubic4Raw(line(1), line(2), line(0), line(3)));
}
