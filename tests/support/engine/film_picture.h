#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>

// A scene of known colours, and what a film scanner delivers of its film. A slide shows it on the light
// table, through film that takes a quarter of the light. A negative keeps densities that rise with the
// scene's light along a soft curve; the base of colour negatives is orange. The scanner delivers the square
// root of the light that comes through, in 14 bits, over a little of its own dark level.

using SceneColor = std::array<double, 3>;

// The light of an 8-bit colour on the screen, and back.
inline double LightOfLevel(double level) {
    const double share = level / 255;
    return share <= 0.04045 ? share / 12.92 : std::pow((share + 0.055) / 1.055, 2.4);
}

enum class Film { Slide, ColorNegative, BlackWhiteNegative, None };

inline std::uint16_t ScanLevel(Film film, const SceneColor& light, std::int32_t channel) {
    const auto exposure = [](double value) { return std::log10(std::max(value, 1e-4)); };
    const double gray = 0.3 * light[0] + 0.59 * light[1] + 0.11 * light[2];
    // Straight above the foot, where 1 % of the light of white lies.
    const auto negative = [&](double base, double contrast, double value) {
        return base + contrast * 0.25 * std::log1p(std::exp((exposure(value) + 2.1) / 0.25));
    };
    constexpr double bases[] = {0.25, 0.65, 0.90};
    constexpr double contrasts[] = {0.52, 0.61, 0.73};
    double density = 0;
    switch (film) {
        case Film::Slide:
            density = 0.15 - exposure(light[channel]);
            break;
        case Film::ColorNegative:
            density = negative(bases[channel], contrasts[channel], light[channel]);
            break;
        case Film::BlackWhiteNegative:
            density = negative(0.25, 0.62, gray);
            break;
        case Film::None:
            density = -exposure(light[channel]);
            break;
    }
    const double level = 17406 * std::pow(10, -density) + 42;
    return static_cast<std::uint16_t>(std::lround(std::min(16383.0, std::sqrt(16383 * level))));
}
