/*
 * Cuts the active area of a sensor into cells of one size, numbered row by row, and copies them
 * between the image and a packed buffer. CopyCellsOut gives each cell a slot, and CopyCellIn puts
 * one slot back with the same row step. Separately, several frames can be merged into one from the
 * brighter half of their values.
 */
#include "engine/calibration/service/measuring/cell_grid.h"

#include <numeric>

#include "engine/rawprocessing/raw_frame.h"
#include "engine/rawprocessing/rgb_image.h"

// Rounding up keeps the remainder as a partial cell: 100 columns in cells of 32 give (100 + 31) /
// 32 = 4, the last one 4 wide.
CCellGrid::CCellGrid(const SensorRect& active, int cellWidth, int cellHeight)
    : m_active(active),
      m_cellWidth(FirstOfParity(std::max(cellWidth, 1), 0)),
      m_cellHeight(FirstOfParity(std::max(cellHeight, 1), 0)),
      m_columns((active.Width() + m_cellWidth - 1) / m_cellWidth),
      m_rows((active.Height() + m_cellHeight - 1) / m_cellHeight) {}

SensorRect CCellGrid::GetCellRect(int cell, const SensorPlane& image) const {
    const int left = m_active.left + cell % m_columns * m_cellWidth;
    const int top = m_active.top + cell / m_columns * m_cellHeight;
    return SensorRect{left, top, left + m_cellWidth, top + m_cellHeight}.Within(
        m_active.Columns(0, image.width));
}

std::vector<std::uint16_t> CCellGrid::CopyCellsOut(const SensorPlane& image,
                                                   const std::array<double, 4>& gains) const {
    std::vector<std::uint16_t> samples(GetCellCount() * GetCellSize());
    for (int cell = 0; cell < GetCellCount(); ++cell) {
        const SensorRect rect = GetCellRect(cell, image);
        for (int y = rect.top; y < rect.bottom; ++y) {
            // Rows lie a full cell width apart even in a cell cut off at the edge; the samples
            // that it lacks stay 0.
            std::uint16_t* next = &samples[cell * GetCellSize() + (y - rect.top) * m_cellWidth];
            for (int x = rect.left; x < rect.right; ++x)
                *next++ = ClampToSample(image.At(x, y) * gains[SiteAt(y, x)]);
        }
    }
    return samples;
}

void CCellGrid::CopyCellIn(std::span<const std::uint16_t> samples, const SensorPlane& image, int cell) const {
    const SensorRect rect = GetCellRect(cell, image);
    for (int y = rect.top; y < rect.bottom; ++y)
        std::copy_n(&samples[(y - rect.top) * m_cellWidth], rect.Width(), &image.At(rect.left, y));
}

void AverageBrightFrames(std::span<const std::uint16_t* const> frames, std::span<std::uint16_t> result) {
    if (frames.size() == 1) return (void)std::copy_n(frames[0], result.size(), result.begin());
    std::vector<int> values(frames.size());
    // Of 5 values the 3 largest are averaged, of 4 the 2 largest. Their order does not matter, so
    // a partial sort is enough.
    const auto brighter = values.begin() + values.size() / 2;
    for (std::size_t i = 0; i < result.size(); ++i) {
        std::ranges::transform(frames, values.begin(), [&](const std::uint16_t* frame) { return frame[i]; });
        std::ranges::nth_element(values, brighter);
        result[i] = static_cast<std::uint16_t>(std::accumulate(brighter, values.end(), 0) /
                                               (values.end() - brighter));
    }
}
