/*
 * Checks how FindColumnDefects picks out columns that are brighter than the rest of a frame. Find
 * paints a synthetic frame, runs the function once and returns what it wrote, so that a test only
 * names its bright columns. The outputs start from values that differ from those expected of a
 * search, which makes an untouched result recognisable.
 */
#include "engine/pipeline/statistics/column_defects.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

constexpr std::int32_t kWidth = 60;
constexpr std::int32_t kHeight = 45;

struct Result {
    std::vector<std::uint16_t> defects = std::vector<std::uint16_t>(kWidth, 7);
    std::uint16_t noise = 1;
    std::uint16_t threshold = 2;
    std::int32_t count = -1;
};

// Bright columns in a frame that is even but for single hot pixels.
Result Find(const std::vector<std::pair<std::int32_t, std::int32_t>>& brightColumns,
            std::int32_t height = kHeight) {
    std::vector<std::uint16_t> frame(kWidth * kHeight, 1000);
    for (std::int32_t y = 0; y < kHeight; ++y) {
        for (const auto& [column, excess] : brightColumns) {
            frame[y * kWidth + column] += excess;
        }
        // Set after the excess is added. Rows 0, 6 and so on up to 42 make 8 hot pixels among the
        // 45 of column 30, which must not turn it into a defect.
        if (y % 6 == 0) frame[y * kWidth + 30] = 60000;
    }
    Result result;
    FindColumnDefects(result.defects.data(), frame.data(), kWidth, nullptr, result.noise, result.threshold,
                      result.count, CXRect(0, 0, kWidth, height));
    return result;
}

TEST(ColumnDefects, ReportsAColumnWithItsExcess) {
    const Result result = Find({{20, 500}});
    std::vector<std::uint16_t> expected(kWidth);
    expected[20] = 500;
    EXPECT_EQ(result.defects, expected);
    EXPECT_EQ(result.count, 1);
    EXPECT_EQ(result.threshold, 8);
    EXPECT_EQ(result.noise, 0);
}

TEST(ColumnDefects, OfTwoNeighborsOnlyTheStrongerStays) {
    const Result result = Find({{20, 12}, {21, 14}});
    // The weaker column is still counted, although its entry is cleared.
    EXPECT_EQ(result.count, 2);
    EXPECT_EQ(result.defects[20], 0);
    EXPECT_EQ(result.defects[21], 14);
}

TEST(ColumnDefects, NeedsFifteenRows) {
    // Only the rectangle shrinks to 14 rows; the frame keeps its 45.
    const Result result = Find({{20, 500}}, 14);
    EXPECT_EQ(result.defects, Result().defects);
    EXPECT_EQ(result.count, -1);
}

TEST(ColumnDefects, LeavesTheOutermostColumnsOut) {
    EXPECT_EQ(Find({{0, 500}, {1, 500}, {kWidth - 2, 500}, {kWidth - 1, 500}}).count, 0);
}

}  // namespace
