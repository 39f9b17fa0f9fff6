/*
 * Checks how a move of the master's shadow or highlight carries over to the three colours.
 * Reconcile with false derives the master from the channels, and Reconcile with true rescales the
 * channels after the master has moved.
 */
#include "Win/Source/tools/histogram/levels.h"

#include <gtest/gtest.h>

#include "engine/imagemodel/image_correction.h"

namespace {

using enum LevelMark;
// The master, then red, green and blue.
using Levels = std::array<int, 4>;

Levels Get(const CImageCorrection& correction, LevelMark mark) {
    return {GetMarkLevel(correction, mark, 0), GetMarkLevel(correction, mark, 1),
            GetMarkLevel(correction, mark, 2), GetMarkLevel(correction, mark, 3)};
}

TEST(ChannelLevels, TheMasterRescalesTheChannelsFromTheirLastOwnValues) {
    // A colour keeps its share of the distance to the far end, cut to whole numbers. In the first
    // case the master goes from 12 to 24, so green becomes 255 - 235 * 231 / 243 = 32. In the
    // third, blue would pass its highlight of 100 and stops 10 below it, at 90, which the master
    // takes over as the lowest shadow.
    const struct {
        std::array<int, 3> shadows, highlights;
        LevelMark moved;
        int to;
        Levels expected;
    } cases[] = {
        {{12, 20, 30}, {240, 230, 220}, Shadow, 24, {24, 24, 32, 42}},
        {{12, 20, 30}, {240, 230, 220}, Highlight, 200, {200, 200, 191, 183}},
        {{12, 20, 30}, {240, 230, 100}, Shadow, 150, {90, 150, 154, 90}},
        {{12, 20, 90}, {240, 230, 220}, Highlight, 50, {100, 50, 47, 100}},
        // Loaded settings that leave nothing to scale from.
        {{255, 255, 255}, {255, 255, 255}, Shadow, 24, {24, 255, 255, 255}},
        {{0, 0, 0}, {0, 0, 0}, Highlight, 200, {200, 0, 0, 0}},
        {{0, 0, 0}, {240, 5, 220}, Shadow, 24, {0, 24, 0, 24}},
    };
    for (const auto& [shadows, highlights, moved, to, expected] : cases) {
        CImageCorrection correction;
        for (int channel = 1; channel <= 3; ++channel) {
            SetMarkLevel(correction, Shadow, channel, shadows[channel - 1]);
            SetMarkLevel(correction, Highlight, channel, highlights[channel - 1]);
        }
        CChannelLevels levels;
        levels.Reconcile(correction, false);
        // Red has the lowest shadow and the highest highlight in each case, so the master must
        // equal it. Levels are stored times 64.
        EXPECT_EQ(correction.GetShadow(0), 64 * shadows[0]);
        EXPECT_EQ(correction.GetHighlight(0), 64 * highlights[0]);
        // The stop on the way leaves no trace.
        for (const int level : {to + 7, to}) {
            SetMarkLevel(correction, moved, 0, level);
            levels.Reconcile(correction, true);
        }
        EXPECT_EQ(Get(correction, moved), expected);
    }
}

}  // namespace
