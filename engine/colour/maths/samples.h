// Between 16-bit samples and the doubles of the raw colour work. Conversions truncate.
#pragma once

#include <cstdint>
#include <span>

#include "engine/colour/maths/color_matrix.h"

inline constexpr std::uint16_t kFullScale = 65535;

// Clamps; what is not a number becomes 0.
inline std::uint16_t ToSample(double value) {
    value = value > 0 ? value : 0;
    return static_cast<std::uint16_t>(static_cast<std::int32_t>(value < kFullScale ? value : kFullScale));
}

inline CColorVector LoadPixel(const std::uint16_t* samples) {
    return CColorVector(samples[0], samples[1], samples[2]);
}

inline void StorePixel(const CColorVector& color, std::uint16_t* samples) {
    for (int channel = 0; channel < 3; ++channel)
        samples[channel] = ToSample(color[channel]);
}

// Calls convert(source pixel, destination pixel) for all pixels that both lines have.
template <class Convert>
void ForEachPixel(std::span<const std::uint16_t> source, std::span<std::uint16_t> destination,
                  Convert convert) {
    const std::size_t count = std::min(source.size(), destination.size());
    for (std::size_t i = 0; i + 3 <= count; i += 3)
        convert(source.data() + i, destination.data() + i);
}
