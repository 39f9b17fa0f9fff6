// Finds a colour chart on an RGB cell grid: searches in a spiral for patches of telling colours, and goes on
// from there patch by patch. The grid is not owned.
#pragma once

#include <array>
#include <optional>

#include "engine/spare/chart_search/chart_grid.h"

class CChartTracer {
public:
    enum class Hue { kYellow, kRed, kPurple, kNeutral, kCyan };
    // An area of one colour, in cells.
    struct Region {
        ChartPoint center;
        int side = 0;
    };
    // Pixel positions, row by row. The small chart's are in reading order, however it lies in the picture.
    using Chart24 = std::array<std::array<ChartPoint, 6>, 4>;
    using Chart240 = std::array<std::array<ChartPoint, 12>, 20>;

    explicit CChartTracer(const CChartGrid& grid) : m_grid(grid) {}

    // Null without a chart, or when one of its patches would lie outside the grid.
    std::optional<Chart24> LocateChart24() const;
    std::optional<Chart240> LocateChart240() const;

    // In all of these, the window that is measured reaches h cells from its centre.
    bool ColorTest(int h, Hue hue, ChartPoint cell) const;
    // These walk up, down, left and right to the edges of the area around the cell.
    Region GrowWhileColorTest(int h, ChartPoint cell, Hue hue) const;
    Region GrowWhileBright(int h, ChartPoint cell) const;
    Region GrowWhileLuminance(int h, ChartPoint cell) const;
    Region GrowWhileSameColor(int h, ChartPoint cell) const;

private:
    class Visited;
    // The red patch lies to the left of the yellow one, and the purple one above it.
    struct SmallAnchors {
        ChartPoint yellow;
        ChartPoint red;
        ChartPoint purple;
    };
    struct LargeAnchors {
        ChartPoint yellow;
        // To the row before, and to the next column.
        ChartPoint rowStep;
        ChartPoint columnStep;
    };

    std::optional<SmallAnchors> FindRedAndPurple(const Region& yellow) const;
    Chart24 TraceSmallChart(const SmallAnchors& anchors) const;
    std::optional<Region> FindYellowBeside(const Region& white, Visited& visited) const;
    std::optional<LargeAnchors> MeasureSteps(ChartPoint white, ChartPoint yellow) const;
    Chart240 TraceLargeChart(const LargeAnchors& anchors) const;

    ChartPoint CenterByLuminance(ChartPoint cell) const { return GrowWhileLuminance(1, cell).center; }
    ChartPoint CenterByColor(ChartPoint cell) const { return GrowWhileSameColor(1, cell).center; }
    template <class Chart>
    std::optional<Chart> ToPixels(Chart chart) const;

    const CChartGrid& m_grid;
};
