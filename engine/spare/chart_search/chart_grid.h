// A picture reduced to about 120 cells along its longer side, which is what the colour chart searches work
// on. A plain value.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

class CColorMatrix;
class CXRect;

// A position in cells, half cells or pixels.
struct ChartPoint {
    int x = 0;
    int y = 0;

    bool operator==(const ChartPoint&) const = default;
    ChartPoint operator+(ChartPoint other) const { return {x + other.x, y + other.y}; }
    ChartPoint operator-(ChartPoint other) const { return {x - other.x, y - other.y}; }
    ChartPoint operator-() const { return {-x, -y}; }
    ChartPoint operator/(int divisor) const { return {x / divisor, y / divisor}; }
    friend ChartPoint operator*(int factor, ChartPoint point) { return {factor * point.x, factor * point.y}; }
    // A quarter turn, clockwise on the screen.
    ChartPoint Turned() const { return {-y, x}; }
    // Truncated.
    int Length() const;
};

class CChartGrid {
public:
    using Cell = std::array<float, 3>;
    using Color = std::array<double, 3>;
    static constexpr int kCellsAcross = 120;

    // The mean of each filter colour of a mosaic with red at even rows and columns. Null when the area is too
    // small. Dumps the grid to "TargetFinder.raw".
    static std::optional<CChartGrid> BuildRawCellGrid(std::span<const std::uint16_t> mosaic, int width,
                                                      const CXRect& area, int cellsAcross = kCellsAcross);
    // Mean colours relative to the brightness of the area's middle, after the matrix. Null when the area is
    // empty or its middle is black. Dumps the grid to "TargetFinder".
    static std::optional<CChartGrid> BuildRGBCellGrid(std::span<const std::uint16_t> rgb, int width,
                                                      const CXRect& area, const CColorMatrix& matrix,
                                                      int cellsAcross = kCellsAcross);

    int GetColumns() const { return m_nColumns; }
    int GetRows() const { return m_nRows; }
    int GetCellSize() const { return m_nCellSize; }
    ChartPoint GetOrigin() const { return m_origin; }
    // Of a raw grid only.
    const Color& GetMeanColor() const { return m_adMeanColor; }

    bool Contains(ChartPoint cell) const {
        return cell.x >= 0 && cell.y >= 0 && cell.x < m_nColumns && cell.y < m_nRows;
    }
    std::size_t IndexOf(ChartPoint cell) const { return std::size_t(cell.y) * m_nColumns + cell.x; }
    const Cell& At(ChartPoint cell) const { return m_cells[IndexOf(cell)]; }
    ChartPoint ToPixels(ChartPoint cell) const { return m_origin + m_nCellSize * cell; }

    // The mean of the cells up to h columns and v rows away, as far as the grid has them; black without any.
    Color WindowMean(ChartPoint center, int h, int v) const;
    // Three bytes for each cell, scaled so that the largest value is 255.
    std::string MakeDump() const;

private:
    CChartGrid(ChartPoint origin, ChartPoint extent, int cellSize);

    ChartPoint m_origin;
    int m_nCellSize;
    int m_nColumns;
    int m_nRows;
    std::vector<Cell> m_cells;
    Color m_adMeanColor{};
};
