/*
 * Adds up rows column by column, with separate sums for even and odd rows, and sorts them by
 * colour only when a bin is read.
 */
#include "engine/rawprocessing/previews/bayer_bins.h"

#include <algorithm>

#include "common/hot_loop.h"

namespace {

HOT_LOOP void AddToColumns(std::span<std::uint32_t> sums, const std::uint16_t* values) {
    for (std::size_t i = 0; i < sums.size(); ++i)
        sums[i] += values[i];
}

}  // namespace

CBayerBins::CBayerBins(std::int32_t firstColumn, std::int32_t binCount, std::int32_t binSize)
    : m_firstColumn(firstColumn), m_binCount(binCount), m_binSize(binSize) {
    for (auto& sums : m_columnSums)
        sums.resize(std::size_t(binCount) * binSize);
}

void CBayerBins::AddRow(const std::uint16_t* row, std::int32_t y) {
    AddToColumns(m_columnSums[y % 2], row + m_firstColumn);
}

CBayerBins::Sums CBayerBins::GetSums(std::int32_t bin) const {
    // Index 0 stands for m_firstColumn, so after an odd one the even image columns lie at odd
    // indices: from column 5 on, index 1 is column 6, which is red in even rows.
    const std::int32_t even = m_firstColumn % 2;
    const std::int32_t odd = 1 - even;
    const auto& [redRows, blueRows] = m_columnSums;
    Sums sums{};
    for (std::int32_t i = bin * m_binSize; i < (bin + 1) * m_binSize; i += 2) {
        sums[0] += redRows[i + even];
        // Widened first, as two 32-bit sums may overflow when added.
        sums[1] += std::uint64_t{redRows[i + odd]} + blueRows[i + even];
        sums[2] += blueRows[i + odd];
    }
    return sums;
}

void CBayerBins::Clear() {
    for (auto& sums : m_columnSums)
        std::ranges::fill(sums, 0);
}
