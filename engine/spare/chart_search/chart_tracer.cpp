/*
 * Locates a small or a large colour chart by following colours over the grid. Both searches run in
 * a spiral from the middle, test the hue of a cell, grow the area around a hit and look for the
 * other anchor patches near it; rejected areas go into a Visited map, so that the spiral passes
 * over them. From the anchors, a trace method predicts further patches and corrects predictions by
 * the centres that Grow finds. Everything is in cells until ToPixels converts the finished chart
 * or refuses it.
 */
#include "engine/spare/chart_search/chart_tracer.h"

#include <algorithm>
#include <cmath>

#include "engine/rawprocessing/target_finder/square_spiral.h"

namespace {

using Color = CChartGrid::Color;
using Region = CChartTracer::Region;

constexpr int kSearchStep = 3;

struct Growth {
    // Each pass starts from the centre that the one before found, so a start near an edge matters
    // less.
    int passes;
    // Added before the ends' sum is halved.
    int rounding;
    // Whether a probe is a strip across its way instead of a whole window.
    bool strips;
};

// The predicate is given the window at the pass's start and the probe.
template <class Belongs>
Region Grow(const CChartGrid& grid, int h, ChartPoint cell, Growth growth, Belongs belongs) {
    ChartPoint extent;
    for (int pass = 0; pass < growth.passes; ++pass) {
        const Color start = grid.WindowMean(cell, h, h);
        const auto walk = [&](ChartPoint step) {
            const bool vertical = step.x == 0;
            const int end = (vertical ? grid.GetRows() : grid.GetColumns()) - h;
            const int along = growth.strips ? 0 : h;
            // The start window covers h cells already, so the walk begins at its rim. It ends on
            // the first position that fails, outside the area: with strips and h = 1, an area in
            // columns 10 to 14 gives the ends 9 and 15, hence the centre 12 and an extent of 6.
            for (ChartPoint probe = cell + h * step;; probe = probe + step) {
                const int position = vertical ? probe.y : probe.x;
                // Going up or left, the window needs h cells before it; going down or right, h
                // cells after it. Contains covers the other axis.
                const bool inside = step.x + step.y < 0 ? position >= h : position < end;
                if (!inside || !grid.Contains(probe) ||
                    !belongs(start, grid.WindowMean(probe, vertical ? h : along, vertical ? along : h)))
                    return position;
            }
        };
        const ChartPoint first{walk({-1, 0}), walk({0, -1})};
        const ChartPoint last{walk({1, 0}), walk({0, 1})};
        // Ends at 9 and 14 give 11 without rounding and 12 with it.
        cell = (first + last + ChartPoint{growth.rounding, growth.rounding}) / 2;
        extent = last - first;
    }
    // The side of a square of equal area: an extent of 8 by 4 gives 5.
    return {cell, static_cast<int>(std::sqrt(double(extent.x) * extent.y + 0.5))};
}

// Compares the channels by ratio, so exposure matters little. Purple and cyan test only the order
// of the channels, which is too weak to search by; the callers use them to confirm a patch at a
// predicted place.
bool HasHue(const Color& color, CChartTracer::Hue hue) {
    const auto [r, g, b] = color;
    switch (hue) {
        case CChartTracer::Hue::kYellow:
            return r > 1 && g > 1 && 3 * b < g && r < 1.5 * g && g < 1.2 * r;
        case CChartTracer::Hue::kRed:
            return 3 * g < r && 3 * b < r;
        case CChartTracer::Hue::kPurple:
            return g < r && r < b;
        case CChartTracer::Hue::kNeutral:
            // Green is the reference, so red and blue may lie further apart from each other: 100,
            // 80 and 62 pass.
            return r > 2 && g > 2 && b > 2 && r < 1.3 * g && g < 1.3 * r && b < 1.3 * g && g < 1.3 * b;
        case CChartTracer::Hue::kCyan:
            return r < g && g < b;
    }
    return false;
}

// The weights add up to 1, so a grey keeps its value.
double GetLuminance(const Color& color) {
    return 0.28 * color[0] + 0.58 * color[1] + 0.14 * color[2];
}

// Both comparisons are strict, so an area of side 0 matches nothing, not even another one of side
// 0.
bool HaveLikeSizes(const Region& a, const Region& b) {
    return a.side < 2 * b.side && b.side < 2 * a.side;
}

CSquareSpiral MakeSpiral(const CChartGrid& grid, ChartPoint center, int step) {
    CSquareSpiral spiral;
    // Init takes the bounds as top, left, bottom and right, so the rows come before the columns,
    // while the centre is given x first.
    spiral.Init(center.x, center.y, 0, 0, grid.GetRows(), grid.GetColumns(), step);
    return spiral;
}

CSquareSpiral MakeSpiralFromMiddle(const CChartGrid& grid) {
    return MakeSpiral(grid, ChartPoint{grid.GetColumns(), grid.GetRows()} / 2, kSearchStep);
}

// Moves the coordinates away from zero by the bias before it divides.
ChartPoint DivideRounded(ChartPoint point, int divisor, int bias) {
    // Integer division cuts towards zero, so the bias follows the sign: with a divisor of 4 and a
    // bias of 2, 7 gives 2 and -7 gives -2.
    return (point + ChartPoint{point.x < 0 ? -bias : bias, point.y < 0 ? -bias : bias}) / divisor;
}

// Goes on by the mean of the last two steps, which follows perspective.
ChartPoint Extrapolate(ChartPoint last, ChartPoint twoBefore, int bias) {
    // With a bias of 1, 100 two patches ago and 81 now lead to 81 - 20 / 2 = 71.
    return last + DivideRounded(last - twoBefore, 2, bias);
}

}  // namespace

// The areas that a search has rejected.
class CChartTracer::Visited {
public:
    // The index of the first cell below the last row equals the number of cells.
    explicit Visited(const CChartGrid& grid) : m_grid(grid), m_flags(grid.IndexOf({0, grid.GetRows()})) {}

    bool Has(ChartPoint cell) const { return m_grid.Contains(cell) && m_flags[m_grid.IndexOf(cell)]; }

    void Add(const Region& region) {
        // Rounds up, so a side of 5 marks 7 by 7 cells. A side of 0 still marks the centre.
        const int reach = (region.side + 1) / 2;
        for (int dy = -reach; dy <= reach; ++dy) {
            for (int dx = -reach; dx <= reach; ++dx) {
                const ChartPoint cell = region.center + ChartPoint{dx, dy};
                if (m_grid.Contains(cell)) m_flags[m_grid.IndexOf(cell)] = true;
            }
        }
    }

private:
    const CChartGrid& m_grid;
    std::vector<bool> m_flags;
};

bool CChartTracer::ColorTest(int h, Hue hue, ChartPoint cell) const {
    return HasHue(m_grid.WindowMean(cell, h, h), hue);
}

// Only the hue limits this walk, so shading within a patch doesn't stop it.
Region CChartTracer::GrowWhileColorTest(int h, ChartPoint cell, Hue hue) const {
    return Grow(m_grid, h, cell, {.passes = 2, .rounding = 0, .strips = false},
                [&](const Color&, const Color& probe) { return HasHue(probe, hue); });
}

// Follows the weakest channel, which drops where a neutral area meets a coloured one, even if the
// luminance hardly changes.
Region CChartTracer::GrowWhileBright(int h, ChartPoint cell) const {
    return Grow(m_grid, h, cell, {.passes = 2, .rounding = 0, .strips = true},
                [](const Color& start, const Color& probe) {
                    return std::ranges::min(probe) >= 0.8 * std::ranges::min(start);
                });
}

// Tests one side only: a brighter probe belongs too. It therefore suits patches that are brighter
// than what surrounds them.
Region CChartTracer::GrowWhileLuminance(int h, ChartPoint cell) const {
    return Grow(m_grid, h, cell, {.passes = 2, .rounding = 1, .strips = true},
                [](const Color& start, const Color& probe) {
                    return GetLuminance(probe) >= 0.92 * GetLuminance(start);
                });
}

// Bounds each channel on both sides, so a brighter neighbour stops the walk as well: for a channel
// of 100, 95 and 140 pass, 85 and 160 don't.
Region CChartTracer::GrowWhileSameColor(int h, ChartPoint cell) const {
    return Grow(m_grid, h, cell, {.passes = 3, .rounding = 1, .strips = true},
                [](const Color& start, const Color& probe) {
                    return std::ranges::equal(start, probe, [](double own, double value) {
                        return value >= 0.9 * own && value <= 1.5 * own;
                    });
                });
}

// Converts its own copy. One point outside the grid drops the whole chart.
template <class Chart>
std::optional<Chart> CChartTracer::ToPixels(Chart chart) const {
    for (auto& row : chart) {
        for (ChartPoint& point : row) {
            if (!m_grid.Contains(point)) return std::nullopt;
            point = m_grid.ToPixels(point);
        }
    }
    return chart;
}

std::optional<CChartTracer::Chart24> CChartTracer::LocateChart24() const {
    Visited visited(m_grid);
    CSquareSpiral spiral = MakeSpiralFromMiddle(m_grid);
    for (ChartPoint cell; spiral.Next(cell.x, cell.y);) {
        if (visited.Has(cell) || !ColorTest(1, Hue::kYellow, cell)) continue;
        const Region yellow = GrowWhileLuminance(1, cell);
        // The walk can move the centre into an area that was rejected before, and then the search
        // around it is spared.
        if (const auto anchors = visited.Has(yellow.center) ? std::nullopt : FindRedAndPurple(yellow)) {
            std::optional<Chart24> chart = ToPixels(TraceSmallChart(*anchors));
            // The first yellow patch with fitting neighbours decides: if its chart leaves the
            // grid, the search ends here.
            if (!chart) return chart;
            // The black patch has no edge to walk to: it is extrapolated from its row and its column.
            Chart24& p = *chart;
            // Runs on pixels, which are finer than cells. For example, 60 and 80 along the row
            // predict 100, 101 and 102 down the column predict 103, and their mean is rounded to
            // 102.
            p[3][5] = (2 * (p[2][5] + p[3][4]) - p[3][3] - p[1][5] + ChartPoint{1, 1}) / 2;
            return chart;
        }
        visited.Add(yellow);
    }
    return std::nullopt;
}

std::optional<CChartTracer::SmallAnchors> CChartTracer::FindRedAndPurple(const Region& yellow) const {
    Visited visited(m_grid);
    CSquareSpiral spiral = MakeSpiral(m_grid, yellow.center, yellow.side / 5);
    spiral.Clip(3 * yellow.side);
    for (ChartPoint cell; spiral.Next(cell.x, cell.y);) {
        // The window spans about half the yellow patch, so a small red spot doesn't pass: a side
        // of 12 gives h = 3, or 7 cells.
        if (visited.Has(cell) || !ColorTest(yellow.side / 4, Hue::kRed, cell)) continue;
        const Region red = GrowWhileColorTest(1, cell, Hue::kRed);
        // Turning the offset by a right angle finds the purple patch however the chart is rotated:
        // yellow at (50, 40) and red at (30, 40) put it at (50, 20).
        const ChartPoint above = yellow.center + (red.center - yellow.center).Turned();
        if (HaveLikeSizes(yellow, red) && ColorTest(1, Hue::kPurple, above)) {
            const Region purple = GrowWhileSameColor(1, above);
            if (HaveLikeSizes(yellow, purple) && HaveLikeSizes(red, purple))
                return SmallAnchors{yellow.center, red.center, purple.center};
        }
        visited.Add(red);
    }
    return std::nullopt;
}

CChartTracer::Chart24 CChartTracer::TraceSmallChart(const SmallAnchors& anchors) const {
    const ChartPoint left = anchors.red - anchors.yellow;
    Chart24 p;
    for (int column = 1; column <= 4; ++column) {
        // Purple is p[1][3], yellow p[2][3] and red p[2][2], so 3 - column counts the patches to
        // the left of yellow, and is -1 for the one to its right.
        p[1][column] = CenterByColor(anchors.purple + (3 - column) * left);
        p[2][column] = CenterByColor(anchors.yellow + (3 - column) * left);
    }
    // The outer patches are reflections of the inner eight.
    for (int row = 0; row < 4; ++row) {
        for (int column = 0; column < 6; ++column) {
            const int innerRow = std::clamp(row, 1, 2);
            const int innerColumn = std::clamp(column, 1, 4);
            // Clamping picks the nearest inner patch, and the indices are mirrored at it: p[0][0]
            // = 2 * p[1][1] - p[2][2]. An inner patch maps to itself, so only the inner eight are
            // read and the order of the loop doesn't matter.
            p[row][column] = 2 * p[innerRow][innerColumn] - p[2 * innerRow - row][2 * innerColumn - column];
        }
    }
    // Dark patches hardly differ from the frame in luminance (L), so some go by colour (C) or stay.
    static constexpr const char* kCentering[] = {"CLLLLL", "L....L", "C....L", "LLL..."};
    // A dot leaves the point alone: the inner eight are centred already, and the last three of the
    // bottom row keep their reflected place.
    for (int row = 0; row < 4; ++row) {
        for (int column = 0; column < 6; ++column) {
            ChartPoint& point = p[row][column];
            if (kCentering[row][column] == 'C') point = CenterByColor(point);
            if (kCentering[row][column] == 'L') point = CenterByLuminance(point);
        }
    }
    return p;
}

std::optional<CChartTracer::Chart240> CChartTracer::LocateChart240() const {
    Visited whites(m_grid);
    // Outlives the calls of FindYellowBeside, so a yellow area rejected beside one white area is
    // passed over for the later ones too.
    Visited yellows(m_grid);
    CSquareSpiral spiral = MakeSpiralFromMiddle(m_grid);
    for (ChartPoint cell; spiral.Next(cell.x, cell.y);) {
        if (whites.Has(cell) || !ColorTest(1, Hue::kNeutral, cell)) continue;
        const Region white = GrowWhileLuminance(1, cell);
        if (const std::optional<Region> yellow = FindYellowBeside(white, yellows)) {
            if (const std::optional<LargeAnchors> anchors = MeasureSteps(white.center, yellow->center))
                return ToPixels(TraceLargeChart(*anchors));
        }
        whites.Add(white);
    }
    return std::nullopt;
}

std::optional<Region> CChartTracer::FindYellowBeside(const Region& white, Visited& visited) const {
    CSquareSpiral spiral = MakeSpiral(m_grid, white.center, kSearchStep);
    spiral.Clip(5 * white.side);
    for (ChartPoint cell; spiral.Next(cell.x, cell.y);) {
        if (visited.Has(cell) || !ColorTest(white.side / 6, Hue::kYellow, cell)) continue;
        const Region yellow = GrowWhileLuminance(1, cell);
        // The yellow patch is smaller than the white one, but has more than a fifth of its side: a
        // white side of 18 accepts 4 to 17.
        if (yellow.side < white.side && white.side < 5 * yellow.side) return yellow;
        visited.Add(yellow);
    }
    return std::nullopt;
}

// The yellow patch lies in row 12 and column 4, and a blue one in row 7 and column 8.
std::optional<CChartTracer::LargeAnchors> CChartTracer::MeasureSteps(ChartPoint white,
                                                                     ChartPoint yellow) const {
    ChartPoint cell = yellow;
    // Centres the cell after each step, so a rough step is corrected on the way. It returns the
    // whole way, and leaves the cell at its end for the next call.
    const auto travel = [&](ChartPoint step, int count) {
        const ChartPoint start = cell;
        while (count-- > 0)
            cell = GrowWhileLuminance(0, cell + step).center;
        return cell - start;
    };
    const ChartPoint toWhite = white - yellow;
    // The middle of the chart lies 2.5 rows before and 1.5 columns after the yellow patch. Adding
    // a share of the turned offset leaves one row step: (50, -30) turns into (30, 50), and (1500 +
    // 540, -900 + 900) / 100 is (20, 0).
    const ChartPoint rowStep = DivideRounded(travel((30 * toWhite + 18 * toWhite.Turned()) / 100, 4), 4, 2);
    travel(rowStep, 1);
    const ChartPoint columnStep = DivideRounded(travel(-rowStep.Turned(), 4), 5, 3);
    // Five row steps and four column steps lead from row 12 and column 4 to row 7 and column 8.
    // Without blue there, the white or the yellow area was a false hit.
    if (!ColorTest(1, Hue::kCyan, cell)) return std::nullopt;
    return LargeAnchors{yellow, rowStep, columnStep};
}

// Follows three sides of the ring of patches inside the border, and interpolates between its corners.
CChartTracer::Chart240 CChartTracer::TraceLargeChart(const LargeAnchors& anchors) const {
    const auto [yellow, rowStep, columnStep] = anchors;
    ChartPoint start = yellow;
    // Three steps go back to column 1, then six go on to row 18.
    for (int step = 0; step < 9; ++step)
        start = CenterByColor(start - (step < 3 ? columnStep : rowStep));

    Chart240 p;
    p[18][1] = start;
    for (int row = 17; row >= 1; --row) {
        // Extrapolation looks back three rows, so the first three patches go by the measured step.
        const ChartPoint cell =
            row >= 15 ? p[row + 1][1] + rowStep : Extrapolate(p[row + 1][1], p[row + 3][1], 1);
        p[row][1] = row >= 5 ? CenterByLuminance(cell) : CenterByColor(cell);
    }
    for (int column = 2; column <= 10; ++column) {
        const ChartPoint last = p[17][column - 1];
        p[17][column] =
            CenterByLuminance(column <= 3 ? last + columnStep : Extrapolate(last, p[17][column - 3], 1));
    }
    // Must be set before the loop below, since row 15 extrapolates from row 18.
    p[18][10] = CenterByLuminance(p[17][10] - rowStep);
    for (int row = 16; row >= 1; --row) {
        const ChartPoint cell =
            row == 16 ? p[17][10] + rowStep : Extrapolate(p[row + 1][10], p[row + 3][10], 0);
        p[row][10] = row >= 6 ? CenterByLuminance(cell) : CenterByColor(cell);
    }

    Chart240 chart;
    for (int row = 0; row < 20; ++row) {
        // Only the four corners of the ring enter the result; the other points served to reach
        // them. Rows 1 and 18 are 17 steps apart, and the factors -1 and 18 extend the line to the
        // border: with 340 cells between the corners, row 0 lies 20 cells before row 1.
        const ChartPoint left = p[1][1] + (row - 1) * (p[18][1] - p[1][1]) / 17;
        const ChartPoint right = p[1][10] + (row - 1) * (p[18][10] - p[1][10]) / 17;
        for (int column = 0; column < 12; ++column)
            chart[row][column] = left + (column - 1) * (right - left) / 9;
    }
    return chart;
}
