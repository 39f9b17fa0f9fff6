// Borderline cases, worked out by hand, of the decisions that the film detector makes.
#include <gtest/gtest.h>

#include <algorithm>

#include "engine/pipeline/film_detection/film_classifier.h"
#include "engine/pipeline/film_detection/film_frame_tracker.h"

namespace {

TEST(FilmDecisionsTest, FourSignsMakeAColorNegative) {
    // Green and blue lie one step inside their limits for highlights: with 8000 or 5000 in their
    // place the same shadow is no longer a negative.
    constexpr std::array<std::int32_t, 3> dimGreen{4000, 7999, 4999};
    constexpr std::array<std::int32_t, 3> brightMask{16000, 8400, 4400};
    // Neighboring cases mostly differ by a single step. With a blue shadow of 5000 a red one of
    // 801 passes and 800 fails, but at 800 a blue of 4999 passes again, so one sign can make up
    // for another.
    const struct {
        std::array<std::int32_t, 3> highlight, shadow;
        bool isNegative;
    } cases[] = {
        {dimGreen, {801, 301, 5000}, true},
        {dimGreen, {800, 301, 5000}, false},
        {dimGreen, {801, 300, 5000}, false},
        {dimGreen, {800, 301, 4999}, true},
        {dimGreen, {800, 7999, 251}, true},
        {dimGreen, {800, 7999, 250}, false},
        {dimGreen, {11999, 7999, 5000}, true},
        {dimGreen, {12000, 7999, 5000}, false},
        {dimGreen, {11999, 8000, 5000}, false},
        {{4000, 8000, 4999}, {801, 301, 5000}, false},
        {{4000, 7999, 5000}, {801, 301, 5000}, false},
        // Shadows 8 and 9 degrees away from the colour of the mask.
        {brightMask, {100, 40, 38}, true},
        {brightMask, {100, 40, 40}, false},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(ClassifyFilm({c.highlight, c.shadow, {}, {}}, false).isColorNegative, c.isNegative)
            << &c - cases;
    }
}

TEST(FilmDecisionsTest, BlackAndWhiteNeedsMoreThanAHundredPoints) {
    // One more step of spread fails in the second case, and so does a shadow of 584 instead of 600
    // in the fourth. The third swaps the two values and makes one negative. Where both are zero
    // the shadow alone decides: 251 passes, 250 and 12000 do not.
    const struct {
        std::int32_t shadow, spread, middle;
        bool isBlackAndWhite;
    } cases[] = {{600, 1556, 1638, true},  {600, 1557, 1638, false}, {600, 1638, -1556, true},
                 {584, 1556, 1638, false}, {251, 0, 0, true},        {250, 0, 0, false},
                 {12000, 0, 0, false}};
    for (const auto& c : cases) {
        const FilmLevels::Difference difference{c.spread, c.middle, 0};
        const FilmLevels levels{
            {13000, 13000, 13000}, {c.shadow, c.shadow, c.shadow}, difference, difference};
        EXPECT_EQ(ClassifyFilm(levels, true).isBlackAndWhite, c.isBlackAndWhite) << &c - cases;
    }
}

// At 100 lines a centimetre a frame has 350 lines and a gap 25, of which 15 are cut off.
TEST(FilmDecisionsTest, AFrameEndsAtTheGapThatFitsItsLength) {
    const struct {
        std::vector<FilmFrameTracker::Gap> gaps;
        float length;
    } cases[] = {
        {{{0, 30}}, 0.10f},
        {{{0, 20}}, 3.925f},
        {{{0, 20}, {350, 380}}, 3.65f},
        {{{0, 20}, {380, 410}}, 3.80f},
        {{{0, 20}, {335, 365}}, 3.45f},
        {{{0, 20}, {335, 366}}, 3.51f},
        {{{0, 20}, {360, 388}, {400, 420}}, 3.73f},
        {{{0, 20}, {360, 387}, {400, 420}}, 3.80f},
    };
    for (const auto& c : cases) {
        FilmFrameTracker tracker;
        // These are 350.5 and 25.5 lines. The extra half keeps float rounding from losing a line
        // when the lengths are cut to whole lines.
        tracker.SetLengths(3.505f, 0.255f);
        tracker.Init(254);
        for (std::int32_t line = 1; line <= 500; ++line) {
            // A gap is recorded until five lines after its last one.
            const bool isEdge = std::ranges::any_of(
                c.gaps, [&](const auto& gap) { return line >= gap.start && line <= gap.end - 5; });
            tracker.TrackGaps({line, isEdge, false});
        }
        // A line is 0.01 centimetres, so being off by a single line fails.
        EXPECT_NEAR(tracker.GetFrameLength(500), c.length, 0.001) << &c - cases;
    }
}

}  // namespace
