// Finds the uniform squares on a raw cell grid by region growing, and matches them against a chart of 24
// patches, or a large one with a big white patch in its middle. The grid is not owned.
#pragma once

#include <array>
#include <functional>
#include <vector>

#include "engine/spare/chart_search/chart_grid.h"

struct ChartPatch {
    enum Flag { kExamined = 1, kWhite = 2, kExaminedAsNeighbor = 4, kNeutral = 8 };
    static constexpr int ExaminedFor(int point) { return 16 << (2 * point); }
    static constexpr int AcceptedFor(int point) { return 32 << (2 * point); }

    // The top left cell.
    ChartPoint corner;
    int size = 0;
    int flags = 0;

    ChartPoint GetCenter() const { return corner + ChartPoint{size / 2, size / 2}; }
};

enum class ChartKind { kNone = 0, kSmall = 1, kLarge = 2 };

class CChartPatches {
public:
    using Color = CChartGrid::Color;

    explicit CChartPatches(const CChartGrid& grid, double tolerance = 0.3)
        : m_grid(grid), m_dTolerance(tolerance) {}

    ChartKind DetectPatches();
    // The corner patches, clockwise from the top left one of the upright chart.
    std::array<ChartPoint, 4> ChartPointsToPixels() const;
    const std::vector<ChartPatch>& GetPatches() const { return m_patches; }

    bool SameColor(const CChartGrid::Cell& seed, const CChartGrid::Cell& other) const;
    // For inspection: outlines, flags and numbers, drawn into a picture of the capture's size.
    void DrawPatchOverlay(std::span<std::uint16_t> image, int stride) const;

private:
    using Labels = std::vector<std::int16_t>;
    // The outermost cells of one colour in the row and the column of a cell.
    struct Run {
        ChartPoint first;
        ChartPoint last;
    };

    // chart_patches.cpp
    void LabelPatches();
    bool IsFreeCell(ChartPoint cell, const Labels& labels) const;
    bool IsFreeSquare(ChartPoint corner, int size, const Labels& labels) const;
    int GrowSquare(ChartPoint seed, const Labels& labels) const;
    void PlacePatch(ChartPoint seed, int size, Labels& labels);
    double BlockDeviation(int size, ChartPoint corner) const;
    void RefinePatches();
    void RemoveOverlaps();
    void FitPatch(ChartPatch& patch, int size) const;
    Run FollowColor(ChartPoint center) const;
    // In half cells.
    ChartPoint PatchExtent(const ChartPatch& patch) const;
    Color PatchColor(const ChartPatch& patch, const Color& reference = {1, 1, 1}) const;
    int GetMeanSize() const;

    // chart_matching.cpp
    bool LocateLargeChart();
    bool LocateSmallChart();
    ChartPoint GetMeanCenter() const;
    ChartPatch* FindNearest(ChartPoint cell, const std::function<bool(const ChartPatch&)>& qualifies);
    // Sets the flag on the nearest patch that lacks it.
    ChartPatch* ExamineNearest(ChartPoint cell, int flag);
    ChartPatch* FindWhitePatch();
    std::vector<const ChartPatch*> FindNeutralNeighbors(const ChartPatch& white);
    bool SnapToBrightPatch(int point, int leastBrightness);
    int GetBrightness(const ChartPatch& patch) const;
    std::pair<const ChartPatch*, const ChartPatch*> FindYellowAndRed();

    const CChartGrid& m_grid;
    double m_dTolerance;
    std::vector<ChartPatch> m_patches;
    // In half cells.
    std::array<ChartPoint, 4> m_chartPoints{};
};
