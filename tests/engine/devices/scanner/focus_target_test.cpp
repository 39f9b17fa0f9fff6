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
