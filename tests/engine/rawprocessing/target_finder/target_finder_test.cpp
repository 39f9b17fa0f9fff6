/*
 * Checks three pieces of image code against small made-up inputs: a finder for the middle grey of
 * a colour chart near a picked pixel, a square spiral of points, and a mean taken after a median
 * filter. For the finder, a chart maps offsets from its middle grey to colours, turned or mirrored
 * on the way, and is rendered as a mosaic divided by the white balance gains. The pick is given
 * relative to that grey, so a test changes one property of the chart and asks whether the target
 * is still found.
 */
#include "engine/rawprocessing/target_finder/target_finder.h"

#include <gmock/gmock.h>

#include <vector>

#include "engine/pipeline/statistics/median_smoothed_mean.h"
#include "engine/rawprocessing/target_finder/square_spiral.h"

namespace {

using Color = std::array<int, 3>;
using Point = CTargetFinder::Point;

constexpr CTargetFinder::Gains kGains{2.0, 1.0, 4.0};

// The two lower rows of a colour chart on a dark frame, as a sensor that needs kGains sees them.
struct Chart {
    static constexpr int kSize = 420;
    static constexpr int kPitch = 60;

    std::array<std::array<Color, 5>, 2> patches{{{{{1500, 2500, 12000},
                                                   {3000, 12000, 3000},
                                                   {18000, 2000, 2000},
                                                   {30000, 24000, 2000},
                                                   {20000, 4000, 12000}}},
                                                 {{{36000, 36000, 36000},
                                                   {24000, 24000, 24000},
                                                   {14000, 14000, 14000},
                                                   {8000, 8000, 8000},
                                                   {3600, 3600, 3600}}}}};
    int quarterTurns = 0;
    bool mirrored = false;
    // Of the middle grey.
    Point center{211, 208};
    int frame = 2600;

    Color GetColor(int x, int y) const {
        // Each pass maps (x, y) to (y, -x), a quarter turn about the middle grey.
        for (int turn = 0; turn < quarterTurns; ++turn)
            x = std::exchange(y, -x);
        // Moves the origin to the chart's corner: offset (0, 0) becomes (150, 90), the centre of
        // column 2 in row 1. Mirroring flips about that column, so a pick still hits the middle
        // grey and just its neighbours change sides.
        x = (mirrored ? -x : x) + kPitch * 5 / 2;
        y += kPitch * 3 / 2;
        const auto isInside = [](int value, int count) {
            // A patch fills 5 to 54 of its 60 pixels, which leaves 10 pixels of frame between
            // neighbours.
            return value >= 0 && value < count * kPitch && value % kPitch >= 5 && value % kPitch < kPitch - 5;
        };
        return isInside(x, 5) && isInside(y, 2) ? patches[y / kPitch][x / kPitch]
                                                : Color{frame, frame, frame};
    }
    bool IsFoundAt(int dx, int dy, const CTargetFinder::Gains* gains = &kGains, int size = 20) const {
        std::vector<std::uint16_t> raster(kSize * kSize);
        for (int i = 0; i < kSize * kSize; ++i) {
            // Red on even rows and columns, blue on odd ones, green elsewhere. i % 2 is the
            // column's parity only because kSize is even.
            const int channel = i % 2 + i / kSize % 2;
            // Repeatable noise, a factor from 0.97 to 1.03.
            const double noise = 1 + (i * 7919LL % 61 - 30) / 1000.0;
            raster[i] =
                GetColor(i % kSize - center.x, i / kSize - center.y)[channel] / kGains[channel] * noise;
        }
        return CTargetFinder(raster, kSize, kSize)
            .FindNeutralTarget(center.x + dx, center.y + dy, gains, 1, size);
    }
};

TEST(TargetFinder, FindsTheMiddleGreyOfATurnedChartButNotOfAMirroredOne) {
    for (int turns = 0; turns < 4; ++turns) {
        for (const Point& pick : {Point{0, 0}, {-16, -16}, {0, 8}}) {
            // The extra parentheses keep the commas within the braces from splitting the macro's
            // argument.
            EXPECT_TRUE((Chart{.quarterTurns = turns}.IsFoundAt(pick.x, pick.y))) << turns << " " << pick.x;
            EXPECT_FALSE((Chart{.quarterTurns = turns, .mirrored = true}.IsFoundAt(pick.x, pick.y)));
        }
    }
}

TEST(TargetFinder, FindsASharpChartOnABlackFrameWhereverThePixelsLie) {
    for (const int turns : {0, 1, 2, 3}) {
        // Four neighbouring places in each direction shift the patch edges through both parities
        // of the mosaic.
        for (const int x : {210, 211, 212, 213}) {
            for (const int y : {207, 208, 209, 210})
                EXPECT_TRUE((Chart{.quarterTurns = turns, .center = {x, y}, .frame = 300}.IsFoundAt(3, 2)))
                    << turns << " " << x << " " << y;
        }
    }
}

TEST(TargetFinder, NeedsEveryPatchAndTheWhiteBalance) {
    // One patch changes per row. For example, 13000 in row 1, column 1 is neutral but darker than
    // the 14000 to its right, so the greys no longer fall from left to right.
    for (const auto& [row, column, color] : {std::tuple{0, 1, Color{9000, 12000, 3000}},
                                             {0, 2, {9000, 7000, 2000}},
                                             {0, 3, {30000, 24000, 17000}},
                                             {1, 1, {13000, 13000, 13000}},
                                             {1, 1, {24000, 24000, 12000}},
                                             {1, 2, {23000, 14000, 14000}},
                                             {1, 3, {15000, 15000, 15000}},
                                             {1, 3, {4000, 8000, 8000}}}) {
        Chart chart;
        chart.patches[row][column] = color;
        EXPECT_FALSE(chart.IsFoundAt(0, 0)) << row << " " << column;
    }
    // One pitch to the right lies the 8000 grey, neutral too but not the middle one.
    EXPECT_FALSE(Chart().IsFoundAt(Chart::kPitch, 0));
    // Without gains the middle grey reads as about 7000, 14000 and 3500, which is not neutral.
    EXPECT_FALSE(Chart().IsFoundAt(0, 0, nullptr));
    EXPECT_FALSE(Chart().IsFoundAt(0, 0, &kGains, 19));
}

TEST(TargetFinder, StaysInsideTheRaster) {
    // The middle grey is whole in both pictures, but the centre of a neighbour falls outside:
    // column 1 at x = -20 here, column 3 at 445 of 420 below.
    EXPECT_FALSE((Chart{.center = {40, 208}}.IsFoundAt(0, 0)));
    EXPECT_FALSE((Chart{.center = {385, 208}}.IsFoundAt(0, 0)));
    for (const std::uint16_t level : {0, 9000}) {
        const std::vector<std::uint16_t> wall(300 * 200, level);
        for (const Point& pick : {Point{150, 100}, {1, 100}, {2, 2}, {298, 198}, {299, 199}, {-5, 7000}})
            EXPECT_FALSE(CTargetFinder(wall, 300, 200).FindNeutralTarget(pick.x, pick.y, nullptr, 1, 20));
    }
}

TEST(SquareSpiral, WalksRingsClockwiseInsideItsWindow) {
    CSquareSpiral spiral;
    spiral.Init(10, 20, 0, 0, 100, 100, 2);
    // With a step of 2 the second ring would lie 4 away, so a limit of 3 leaves the start and one
    // ring of 8 points.
    spiral.Clip(3);
    std::vector<Point> points;
    for (Point point; spiral.Next(point.x, point.y);)
        points.push_back(point);
    EXPECT_EQ(points,
              (std::vector<Point>{
                  {10, 20}, {8, 18}, {10, 18}, {12, 18}, {12, 20}, {12, 22}, {10, 22}, {8, 22}, {8, 20}}));
}

TEST(MedianSmoothedMean, RemovesSpikesAndLeavesTheLastValueAlone) {
    const std::vector<std::uint16_t> values{900, 10, 13, 100, 14, 20, 900};
    // The range 1 to 6 excludes its end, so neither 900 takes part. The medians of its triples are
    // 13, 14 and 20, and their mean is cut to 15.
    EXPECT_EQ(MedianSmoothedMean(values, 1, 6), (13 + 14 + 20) / 3);
    EXPECT_EQ(MedianSmoothedMean(values, 1, 4), 13);
    // Two values make no triple, and the result is 0.
    EXPECT_EQ(MedianSmoothedMean(values, 1, 3), 0);
}

}  // namespace
