// What the repairs put in place of damaged pixels, worked out by hand.
#include <gtest/gtest.h>

#include <functional>

#include "engine/pipeline/film_repair/film_repair_manager.h"
#include "engine/pipeline/film_repair/film_repair_scratch.h"
#include "engine/pipeline/film_repair/median_rule.h"
#include "tests/engine/pipeline/film_repair_fixtures.h"

namespace {

TEST_F(FilmRepairValuesTest, ScratchesAreCrossedAtRightAngles) {
    // Each function is 0 on a line through (24, 20), and its sign tells the side. They are looked
    // up by label, so their order must follow that of the labels from kVerticalLine to
    // kRisingLine.
    const Place distances[] = {
        [](std::int32_t x, std::int32_t line) { return x - 24; },
        [](std::int32_t x, std::int32_t line) { return line - 20; },
        [](std::int32_t x, std::int32_t line) { return (x - 24) - (line - 20); },
        [](std::int32_t x, std::int32_t line) { return (x - 24) + (line - 20); },
    };
    for (std::int32_t label = kVerticalLine; label <= kRisingLine; ++label) {
        const Place& distance = distances[label - kVerticalLine];
        Repair<CFilmRepairScratch>(
            [&](std::int32_t x, std::int32_t line) {
                const std::int32_t side = distance(x, line);
                return side < 0 ? 4000 : side > 0 ? 8000 : 100;
            },
            [&](std::int32_t x, std::int32_t line) { return distance(x, line) == 0 ? label : kClean; });
        // The way across meets 4000 on one side and 8000 on the other, which gives 6000 in the
        // middle. A way along the scratch would meet nothing but 100.
        EXPECT_EQ(At(24, 20), 6000) << label;
    }
}

TEST_F(FilmRepairValuesTest, AScratchGoesFromOneSidesMeanToTheOthers) {
    Repair<CFilmRepairScratch>(
        [](std::int32_t x, std::int32_t line) {
            return x < 19 ? 4000 : x == 19 ? 8000 : x < 23 ? 100 : x == 23 ? 16000 : 12000;
        },
        [](std::int32_t x, std::int32_t line) {
            // The middle pixel carries the direction; its neighbours are marked only as part of
            // the body.
            return x == 21 ? kVerticalLine : x == 20 || x == 22 ? kScratchBody : kClean;
        });
    // 7000 on the left, 15000 on the right.
    EXPECT_EQ(At(20, 20), 9000);
    EXPECT_EQ(At(21, 20), 11000);
    EXPECT_EQ(At(22, 20), 13000);
}

TEST_F(FilmRepairValuesTest, WhatIsWiderThan13PixelsIsNoScratch) {
    // The line at 26 has six pixels of body on its left in both cases. On its right it has six at
    // a width of 13, and seven at 14, which is one too many to be bridged.
    for (const std::int32_t scratchWidth : {13, 14}) {
        const auto isScratch = [&](std::int32_t x) { return x >= 20 && x < 20 + scratchWidth; };
        Repair<CFilmRepairScratch>(
            [&](std::int32_t x, std::int32_t line) { return isScratch(x) ? 100 : 8000; },
            [&](std::int32_t x, std::int32_t line) {
                return x == 26 ? kVerticalLine : isScratch(x) ? kScratchBody : kClean;
            });
        // Beside the first pixel of the picture's first line two others are dark.
        EXPECT_EQ(At(20, 0), scratchWidth == 13 ? 8000 : (8000 + 100 + 100) / 3);
    }
}

// A pixel belongs to the scratch when it is nearer to its darkness than to what lies beside it.
TEST_F(FilmRepairValuesTest, AScratchTakesItsDarkEdgesAlong) {
    m_manager.SetWidth(kWidth);
    m_manager.SetResolution(4000);
    CFilmRepairManager::DamageList damages;
    damages.push_back(std::make_unique<CFilmRepairScratch>(m_manager, false));
    // The reference is taken before the list is moved away. It stays good because the move passes
    // on the pointer and not the object, which the manager keeps.
    CFilmRepairDamage& scratch = *damages.front();
    ASSERT_EQ(m_manager.Setup(std::move(damages)), CFilmRepairManager::kOK);
    constexpr std::int32_t lines = 120;
    Put(lines, [](std::int32_t x, std::int32_t line) {
        constexpr std::int32_t levels[] = {6200, 5400, 3000, 5600, 6200};
        return x >= 30 && x < 35 ? levels[x - 30] : 8000;
    });
    std::vector<std::uint8_t> labels(kWidth * lines);
    scratch.Detect(labels.data(), lines - 1);
    const std::uint8_t* const row = &labels[60 * kWidth + 29];
    // Halfway between the darkness of 3000 and the 8000 beside it lies 5500. So 5400 at x = 31
    // joins the scratch, while 5600 at x = 33 stays clean.
    EXPECT_EQ(std::vector<int>(row, row + 7),
              (std::vector<int>{kClean, kClean, kScratchBody, kVerticalLine, kClean, kClean, kClean}));
}

TEST(FilmRepairSettingsTest, ThresholdsFollowFromTheLevelsAndTheFilm) {
    // For film type 0 the dust threshold falls as the level rises, while the second one rises by
    // 60000 per unit: from -5000 at 0.5 it goes down by 0.4375 * 60000 to -31250 at 0.0625.
    const struct {
        std::int32_t filmType;
        float level;
        std::int32_t dustThreshold, secondThreshold;
    } cases[] = {
        {0, 0.5f, 0, -5000},    {0, 1, -6500, 25000},       {0, 0.0625f, 7637, -31250},
        {2, 0.5f, -800, -2000}, {1, 0.0625f, 2725, -19500},
    };
    for (const auto& each : cases) {
        CFilmRepairSettings settings;
        settings.Reset(each.filmType);
        settings.SetDustLevel(each.level);
        settings.SetSecondLevel(each.level);
        // The loop variable is a reference into the array, so the subtraction gives the index of
        // the failing case.
        EXPECT_EQ(settings.GetDustThreshold(), each.dustThreshold) << &each - cases;
        EXPECT_EQ(settings.GetSecondThreshold(), each.secondThreshold) << &each - cases;
    }
}

TEST(MedianRuleTest, KeepsWhatIsBrightestOrDarkestInTwoChannels) {
    const std::uint16_t before[] = {10, 10, 10};
    const std::uint16_t after[] = {20, 20, 20};
    // A single channel outside the range from 10 to 20 is drawn back to its edge, so 30 becomes
    // 20. Two channels outside on the same side leave the pixel alone. Bright and dark are counted
    // apart: in {5, 30, 15} there is one of each, and both are drawn back.
    const struct {
        std::array<std::uint16_t, 3> centre;
        std::array<std::uint16_t, 3> result;
    } cases[] = {
        {{30, 15, 15}, {20, 15, 15}}, {{30, 15, 30}, {30, 15, 30}}, {{5, 15, 15}, {10, 15, 15}},
        {{5, 15, 5}, {5, 15, 5}},     {{5, 30, 15}, {10, 20, 15}},
    };
    for (const auto& [centre, result] : cases) {
        std::array<std::uint16_t, 3> output;
        ApplyMedianRule(before, centre.data(), after, output.data(), 1);
        EXPECT_EQ(output, result);
    }
}

}  // namespace
