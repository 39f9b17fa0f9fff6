// Tells the type of a film from its lightest and darkest levels.
#pragma once

#include <array>
#include <cstdint>

struct FilmLevels {
    // Red, green and blue, at 95 and at 5 per cent of the samples.
    std::array<std::int32_t, 3> highlight{};
    std::array<std::int32_t, 3> shadow{};
    // Red and blue less the luminance, at 95, 50 and 5 per cent of the pixels.
    struct Difference {
        std::int32_t high = 0;
        std::int32_t middle = 0;
        std::int32_t low = 0;
    };
    Difference red;
    Difference blue;
};

struct FilmClassification {
    bool found = false;
    bool isColorNegative = false;
    bool isBlackAndWhite = false;
};

// Black and white is recognised only where the colour differences were measured.
FilmClassification ClassifyFilm(const FilmLevels& levels, bool hasColorDifferences);

// The angle between a colour and a reference, in whole degrees; 90 for black.
std::int32_t GetColorAngle(const std::array<std::int32_t, 3>& color,
                           const std::array<std::int32_t, 3>& reference);

// The light that the mask of colour negative film lets through.
constexpr std::array<std::int32_t, 3> kFilmMaskColor{1000, 525, 275};
