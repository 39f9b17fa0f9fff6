/*
 * Feeds made-up sharpness curves, one value for each scan line, to FindFocusPeak and checks which
 * index comes back. Each test builds its curve in a lambda, from bell shapes over a small ripple
 * that repeats exactly. The true peak has to win against a higher slope at an end of the sweep and
 * against a broad hill.
 */
#include "engine/devices/scanner/optics/focus_target.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

TEST(FocusPeak, StandsOutFromBothSides) {
    const auto sweep = [](int cutOffPeak) {
        std::vector<std::int32_t> sharpness;
        for (int line = 0; line < 120; ++line) {
            const auto bell = [line](double centre, double height) {
                return height * std::exp(-std::pow((line - centre) / 8, 2));
            };
            // The ripple line * 7 % 5 stays within 0 to 4, tiny beside the bells.
            sharpness.push_back(
                static_cast<std::int32_t>(100 + line * 7 % 5 + bell(45, 900) + bell(cutOffPeak, 3000)));
        }
        return sharpness;
    };
    EXPECT_NEAR(FindFocusPeak(sweep(1000)).value(), 45, 1);
    // Of the other one there is only a slope, which is higher.
    EXPECT_NEAR(FindFocusPeak(sweep(123)).value(), 45, 1);
    EXPECT_NEAR(FindFocusPeak(sweep(-4)).value(), 45, 1);
}

TEST(FocusPeak, IsSteeperThanTheHillOfFilmOutOfFocus) {
    const auto sweep = [](double focusHeight) {
        std::vector<std::int32_t> sharpness;
        for (int line = 0; line < 400; ++line) {
            const auto bell = [line](double centre, double width, double height) {
                return height * std::exp(-std::pow((line - centre) / width, 2));
            };
            sharpness.push_back(static_cast<std::int32_t>(9000 + line * 37 % 101 + bell(300, 60, 3500) +
                                                          bell(150, 4, focusHeight)));
        }
        return sharpness;
    };
    EXPECT_NEAR(FindFocusPeak(sweep(3000)).value(), 150, 1);
    // Only the slope of the hill is left, and the sweep ends there.
    std::vector<std::int32_t> slope = sweep(0);
    slope.resize(290);
    EXPECT_EQ(FindFocusPeak(slope), std::nullopt);
}
