/*
 * Judges a film by the colour of its levels, not by their brightness: the angle between two
 * colours stays the same when both get lighter. ClassifyFilm gives up on black highlights, then
 * puts two separate questions, a vote on the orange mask and a score for the lack of colour. Both
 * can say yes, so the caller has to choose which one counts.
 */
#include "engine/pipeline/film_detection/film_classifier.h"

#include <algorithm>
#include <cmath>
#include <numbers>

std::int32_t GetColorAngle(const std::array<std::int32_t, 3>& color,
                           const std::array<std::int32_t, 3>& reference) {
    double product = 0;
    double colorSquare = 0;
    double referenceSquare = 0;
    for (std::size_t i = 0; i < color.size(); ++i) {
        // Doubles, because the product of two 16-bit levels can exceed 32 bits.
        product += double(color[i]) * reference[i];
        colorSquare += double(color[i]) * color[i];
        referenceSquare += double(reference[i]) * reference[i];
    }
    if (colorSquare == 0 || referenceSquare == 0) return 90;
    // Rounding takes the cosine of equal colours beyond 1.
    const double cosine = std::clamp(product / std::sqrt(colorSquare * referenceSquare), -1.0, 1.0);
    // Cuts off the fraction, so 7.9 degrees pass a test for less than 8.
    return static_cast<std::int32_t>(std::acos(cosine) * 180 / std::numbers::pi);
}

namespace {

bool IsBetween(std::int32_t value, std::int32_t low, std::int32_t high) {
    return low < value && value < high;
}

// Signs of an orange mask; some of them are enough.
bool IsColorNegative(const FilmLevels& levels, std::int32_t highlightAngle) {
    constexpr std::array<std::int32_t, 3> darkMaskColor{1000, 400, 200};
    const std::int32_t shadowAngle = GetColorAngle(levels.shadow, darkMaskColor);
    const std::int32_t sum = shadowAngle + highlightAngle;
    // The votes overlap on purpose of weight: a sum below 9 earns both votes on the sum.
    const bool votes[] = {shadowAngle < 8,
                          highlightAngle < 10,
                          sum < 18,
                          sum < 9,
                          IsBetween(levels.shadow[0], 800, 12000),
                          IsBetween(levels.shadow[1], 300, 8000),
                          IsBetween(levels.shadow[2], 250, 5000),
                          levels.highlight[1] < 8000,
                          levels.highlight[2] < 5000};
    // Four of nine. Angles of 5 and 6 degrees give three votes, so one of the levels has to agree.
    return std::count(std::begin(votes), std::end(votes), true) > 3;
}

// 0 to 10: more, the nearer a colour difference comes to none.
std::int32_t ScoreDifference(std::int32_t difference) {
    constexpr std::int32_t largest = 1638;
    const double share = (largest - std::clamp(difference, 0, largest)) / double{largest};
    // No difference scores 10, 819 scores 5, and 1638 or more scores 0.
    return static_cast<std::int32_t>(10 * share + 0.5);
}

bool IsBlackAndWhite(const FilmLevels& levels) {
    std::int32_t light = 0;
    for (const std::int32_t shadow : levels.shadow) {
        if (!IsBetween(shadow, 250, 12000)) return false;
        // Up to 10 for each channel: a shadow of 600 or more gives 10, one of 450 gives 5, one of
        // 300 or less nothing.
        light += static_cast<std::int32_t>((300 - std::clamp(600 - shadow, 0, 300)) / 30.0 + 0.5);
    }
    const auto scoreSpread = [](const FilmLevels::Difference& difference) {
        return ScoreDifference(difference.high - difference.low);
    };
    const std::int32_t spread = scoreSpread(levels.blue) * scoreSpread(levels.red);
    const std::int32_t center =
        ScoreDifference(std::abs(levels.blue.middle)) * ScoreDifference(std::abs(levels.red.middle));
    // Each of the three parts reaches 100 at most, so none of them is enough alone.
    return spread + center + light * light / 9 > 100;
}

}  // namespace

FilmClassification ClassifyFilm(const FilmLevels& levels, bool hasColorDifferences) {
    const std::int32_t highlightAngle = GetColorAngle(levels.highlight, kFilmMaskColor);
    FilmClassification film;
    if (highlightAngle >= 90) return film;
    film.found = true;
    film.isColorNegative = IsColorNegative(levels, highlightAngle);
    // Differences that weren't measured are all 0, which would score as perfectly grey.
    film.isBlackAndWhite = hasColorDifferences && IsBlackAndWhite(levels);
    return film;
}
