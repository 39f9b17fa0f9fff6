/*
 * Checks that a cut through column 1 with room for three values ignores what comes before Begin
 * and what comes once it is full.
 */
#include "engine/spare/stat_line_cut.h"

#include <gmock/gmock.h>

TEST(StatLineCutTest, CollectsAColumn) {
    CStatLineCut cut(1, 3);
    const auto add = [&](std::uint16_t value) { cut.Add(std::vector<std::uint16_t>{0, value}.data()); };
    add(9);
    cut.Begin();
    add(10);
    add(20);
    EXPECT_FALSE(cut.IsFull());
    add(30);
    add(40);
    EXPECT_TRUE(cut.IsFull());
    cut.End();
    EXPECT_THAT(cut.GetValues(), testing::ElementsAre(10, 20, 30));
    EXPECT_EQ(cut.GetMean(), 20);
    // The squared differences add up to 200, and a third of that is cut to 66.
    EXPECT_EQ(cut.GetVariance(), 66u);
}
