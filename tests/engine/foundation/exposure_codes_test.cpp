#include "engine/foundation/devices/exposure_codes.h"

#include <gtest/gtest.h>

TEST(ExposureCodesTest, ConvertsBetweenTenthsThirdsAndTimes) {
    for (const auto& [value, index] :
         {std::pair(5, 0), {21, 0}, {23, 1}, {27, 2}, {29, 2}, {30, 3}, {129, 32}, {200, 33}}) {
        EXPECT_EQ(ApertureValueToIndex(value), index) << value;
    }
    for (const auto& [value, index] : {std::pair(0, 0), {73, 13}, {179, 44}, {500, 45}}) {
        EXPECT_EQ(ShutterValueToIndex(value), index) << value;
    }
    EXPECT_EQ(ApertureIndexToValue(2), 27);
    EXPECT_EQ(ShutterIndexToValue(43), 173);
    for (const auto& [value, time] :
         {std::pair(-9, 125), {5, 176}, {75, 23570}, {90, 66668}, {100, 125000}, {190, 60000000}}) {
        EXPECT_EQ(ShutterValueToMicroseconds(value), time) << value;
    }
}
