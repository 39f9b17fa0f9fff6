/*
 * Rearranges frames into cells and merges a series of them into one. Samples are copied out cell
 * by cell with gains applied, frames stored this way are averaged sample by sample, and the result
 * is copied back into a plane one cell at a time. Both copies use the same cell layout, so they
 * must work with the same grid and image width.
 */
#include "engine/spare/service/measuring/cell_grid.h"

#include "common/hot_loop.h"
#include "engine/rawprocessing/raw_frame.h"
#include "engine/rawprocessing/rgb_image.h"

namespace {

// Samples that are averaged side by side.
constexpr std::size_t kRunLength = 256;
using Run = std::array<std::uint16_t, kRunLength>;

// One step of an insertion sort in every column at once.
HOT_LOOP void KeepBrighter(std::uint16_t* __restrict kept, std::uint16_t* __restrict passedOn) {
    // The larger sample stays and the smaller moves on. Sum minus maximum gives the minimum
    // without a branch, which suits SIMD.
    for (std::size_t i = 0; i < kRunLength; ++i) {
        const std::uint16_t brighter = std::max(kept[i], passedOn[i]);
        passedOn[i] = static_cast<std::uint16_t>(kept[i] + passedOn[i] - brighter);
        kept[i] = brighter;
    }
}

HOT_LOOP void AverageRuns(std::span<const Run> runs, std::span<std::uint16_t> means) {
    std::array<int, kRunLength> sums{};
    for (const Run& run : runs) {
        for (std::size_t i = 0; i < kRunLength; ++i)
            sums[i] += run[i];
    }
    // There is no SIMD division of integers; that of doubles truncates to the same.
    const auto count = static_cast<double>(runs.size());
    // Only means.size() columns are written, as the last run may be short. The runs must not be
    // empty, because their number is the divisor.
    for (std::size_t i = 0; i < means.size(); ++i)
        means[i] = static_cast<std::uint16_t>(sums[i] / count);
}

}  // namespace

// Even sides let every cell start on the same phase. A width of 5 becomes 6, and 100 columns then
// need 17 cells.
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
            // Rows are a full cell width apart even where the cell is clipped, so all cells have
            // the same size and the cut-off places stay 0.
            std::uint16_t* next = &samples[cell * GetCellSize() + (y - rect.top) * m_cellWidth];
            for (int x = rect.left; x < rect.right; ++x)
                *next++ = ClampToSample(image.At(x, y) * gains[SiteAt(y, x)]);
        }
    }
    return samples;
}

// The samples start at this cell, not at the first one. Gains are not undone, and padding is
// skipped.
void CCellGrid::CopyCellIn(std::span<const std::uint16_t> samples, const SensorPlane& image, int cell) const {
    const SensorRect rect = GetCellRect(cell, image);
    for (int y = rect.top; y < rect.bottom; ++y)
        std::copy_n(&samples[(y - rect.top) * m_cellWidth], rect.Width(), &image.At(rect.left, y));
}

void AverageBrightFrames(std::span<const std::uint16_t* const> frames, std::span<std::uint16_t> result) {
    if (frames.size() == 1) return (void)std::copy_n(frames[0], result.size(), result.begin());
    // Of 5 frames 3 are kept, of 4 frames 2. Samples of 100, 80, 102, 98 and 101 leave 102, 101
    // and 100, whose mean is 101.
    std::vector<Run> brightest(frames.size() - frames.size() / 2);
    Run samples{};
    for (std::size_t first = 0; first < result.size(); first += kRunLength) {
        const std::size_t length = std::min(kRunLength, result.size() - first);
        // There are at least as many frames as kept places, so these zeros are all pushed out
        // before averaging.
        std::ranges::fill(brightest, Run{});
        for (const std::uint16_t* frame : frames) {
            std::copy_n(frame + first, length, samples.begin());
            for (Run& kept : brightest)
                KeepBrighter(kept.data(), samples.data());
        }
        AverageRuns(brightest, result.subspan(first, length));
    }
}
