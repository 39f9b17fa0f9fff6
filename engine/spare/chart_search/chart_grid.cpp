/*
 * Averages a part of a picture into a coarse grid of square cells, from either a mosaic or
 * interleaved RGB samples. Both builders clip the wanted area to the picture, derive the cell size
 * from its longer side, fill the cells row by row and write a dump before they return the grid.
 * Raw cells keep the scale of the samples and also yield a mean colour, whereas RGB cells are
 * relative to the brightness of the middle.
 */
#include "engine/spare/chart_search/chart_grid.h"

#include <algorithm>
#include <cmath>

#include "engine/colour/maths/color_matrix.h"
#include "engine/foundation/geometry/xrect.h"
#include "engine/rawprocessing/dump_file.h"

namespace {

// Rounds to the nearest size: a longer side of 1000 pixels over 120 cells gives 8.33 and so 8.
int GetCellSizeFor(const CXRect& area, int cellsAcross) {
    return static_cast<int>(double(std::max(area.Width(), area.Height())) / std::max(cellsAcross, 1) + 0.5);
}

CXRect Clip(const CXRect& area, int right, int bottom) {
    return {std::max(area.m_left, 0), std::max(area.m_top, 0), std::min(area.m_right, right),
            std::min(area.m_bottom, bottom)};
}

// The size must be at least 2, or a colour would have no pixel and its count would be a zero
// divisor. The corner's parity does not matter, as the channel follows from the pixel's position
// in the whole mosaic.
CChartGrid::Cell AverageMosaic(std::span<const std::uint16_t> mosaic, int width, ChartPoint corner,
                               int size) {
    std::array<std::int64_t, 3> sums{};
    std::array<std::int64_t, 3> counts{};
    for (int y = corner.y; y < corner.y + size; ++y) {
        for (int x = corner.x; x < corner.x + size; ++x) {
            // Gives 0 for red, 1 for both kinds of green and 2 for blue, so a 2 x 2 cell counts
            // one, two and one pixels.
            const int channel = (x & 1) + (y & 1);
            sums[channel] += mosaic[std::size_t(y) * width + x];
            ++counts[channel];
        }
    }
    return {float(sums[0] / counts[0]), float(sums[1] / counts[1]), float(sums[2] / counts[2])};
}

CColorVector SumPixels(std::span<const std::uint16_t> rgb, int width, ChartPoint corner, int size) {
    CColorVector sums(0, 0, 0);
    for (int y = corner.y; y < corner.y + size; ++y) {
        const std::uint16_t* samples = &rgb[3 * (std::size_t(y) * width + corner.x)];
        for (int i = 0; i < 3 * size; ++i)
            sums[i % 3] += samples[i];
    }
    return sums;
}

// The mean of an octagon in the middle of the area.
double MeasureCenterBrightness(std::span<const std::uint16_t> rgb, int width, const CXRect& area) {
    const int reach = std::min(area.Width(), area.Height()) / 2;
    const ChartPoint center{(area.m_left + area.m_right) / 2, (area.m_top + area.m_bottom) / 2};
    std::int64_t sum = 0;
    std::int64_t count = 0;
    for (int dy = -reach; dy < reach; ++dy) {
        for (int dx = -reach; dx < reach; ++dx) {
            // Cuts the corners off the square. With a reach of 10, (9, 5) still counts, since 28
            // is below 30, but (9, 6) does not.
            if (2 * std::abs(dx) + 2 * std::abs(dy) >= 3 * reach) continue;
            const std::uint16_t* pixel = &rgb[3 * (std::size_t(center.y + dy) * width + center.x + dx)];
            sum += pixel[0] + pixel[1] + pixel[2];
            count += 3;
        }
    }
    return count > 0 ? double(sum) / double(count) : 0;
}

}  // namespace

int ChartPoint::Length() const {
    return static_cast<int>(std::sqrt(double(x) * x + double(y) * y));
}

// The divisions drop a partial cell at the right and bottom, so that whole cells stay inside the
// extent. The cell count uses the columns and rows, which must therefore be declared before
// m_cells.
CChartGrid::CChartGrid(ChartPoint origin, ChartPoint extent, int cellSize)
    : m_origin(origin),
      m_nCellSize(cellSize),
      m_nColumns(extent.x / cellSize),
      m_nRows(extent.y / cellSize),
      m_cells(std::size_t(m_nColumns) * m_nRows) {}

std::optional<CChartGrid> CChartGrid::BuildRawCellGrid(std::span<const std::uint16_t> mosaic, int width,
                                                       const CXRect& wanted, int cellsAcross) {
    if (width <= 0) return std::nullopt;
    const CXRect area = Clip(wanted, width - 1, static_cast<int>(mosaic.size() / width));
    if (area.IsEmpty()) return std::nullopt;
    // A cell needs 2 x 2 pixels to hold every colour.
    int size = GetCellSizeFor(area, cellsAcross);
    // An area 100 pixels long gets size 1 from 120 cells, but size 2 from 60.
    if (size < 2) size = GetCellSizeFor(area, cellsAcross / 2);
    if (size < 2) return std::nullopt;

    // Rounding the origin down to even pixels can only move the cells away from the right and
    // bottom limits.
    CChartGrid grid({area.m_left & ~1, area.m_top & ~1}, {area.Width(), area.Height()}, size);
    // An area narrower than one cell has no columns or no rows. Leaving here also keeps the cell
    // count from being a zero divisor for the means.
    if (grid.m_cells.empty()) return std::nullopt;
    for (int row = 0; row < grid.m_nRows; ++row) {
        for (int column = 0; column < grid.m_nColumns; ++column) {
            const Cell cell = AverageMosaic(mosaic, width, grid.ToPixels({column, row}), size);
            grid.m_cells[grid.IndexOf({column, row})] = cell;
            for (int channel = 0; channel < 3; ++channel)
                grid.m_adMeanColor[channel] += cell[channel];
        }
    }
    for (double& mean : grid.m_adMeanColor)
        mean /= double(grid.m_cells.size());
    WriteDumpFileInWorkingFolder("TargetFinder.raw", grid.MakeDump());
    return grid;
}

std::optional<CChartGrid> CChartGrid::BuildRGBCellGrid(std::span<const std::uint16_t> rgb, int width,
                                                       const CXRect& wanted, const CColorMatrix& matrix,
                                                       int cellsAcross) {
    if (width <= 0) return std::nullopt;
    const CXRect area = Clip(wanted, width - 1, static_cast<int>(rgb.size() / 3 / width) - 1);
    if (area.IsEmpty()) return std::nullopt;
    const int size = std::max(GetCellSizeFor(area, cellsAcross), 1);
    CChartGrid grid({area.m_left, area.m_top}, {area.Width(), area.Height()}, size);
    // Dividing a cell's sums by this gives its mean relative to the middle. With size 5 and
    // brightness 200 the unit is 5000, so a channel with 200 in all 25 pixels becomes 1.
    const double unit = double(size) * size * MeasureCenterBrightness(rgb, width, area);
    // A zero unit also arises when the area's shorter side is under 2 pixels, as the octagon is
    // then empty.
    if (grid.m_cells.empty() || unit == 0) return std::nullopt;
    for (int row = 0; row < grid.m_nRows; ++row) {
        for (int column = 0; column < grid.m_nColumns; ++column) {
            const CColorVector sums = SumPixels(rgb, width, grid.ToPixels({column, row}), size);
            grid.m_cells[grid.IndexOf({column, row})] =
                matrix.Apply(sums.Divide({unit, unit, unit})).ToFloats();
        }
    }
    WriteDumpFileInWorkingFolder("TargetFinder", grid.MakeDump());
    return grid;
}

// Negative distances count as 0. The divisor is the number of cells actually visited: with
// distances of 1, a centre on the left border away from the corners averages 6 cells, not 9.
CChartGrid::Color CChartGrid::WindowMean(ChartPoint center, int h, int v) const {
    h = std::max(h, 0);
    v = std::max(v, 0);
    Color sum{};
    int count = 0;
    for (int y = std::max(center.y - v, 0); y <= std::min(center.y + v, m_nRows - 1); ++y) {
        for (int x = std::max(center.x - h, 0); x <= std::min(center.x + h, m_nColumns - 1); ++x, ++count) {
            for (int channel = 0; channel < 3; ++channel)
                sum[channel] += At({x, y})[channel];
        }
    }
    for (double& value : sum)
        value /= std::max(count, 1);
    return sum;
}

std::string CChartGrid::MakeDump() const {
    double largest = 0;
    for (const Cell& cell : m_cells)
        largest = std::max<double>(largest, std::ranges::max(cell));
    std::string bytes;
    for (const Cell& cell : m_cells) {
        // The matrix can make values negative, and these become 0. A positive value implies a
        // positive maximum, so the division never meets a zero.
        for (const float value : cell)
            bytes += static_cast<char>(value > 0 ? static_cast<int>(value * 255.0 / largest) : 0);
    }
    return bytes;
}
