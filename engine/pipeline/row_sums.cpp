#include "engine/pipeline/row_sums.h"

#include "engine/imagemodel/hot_loop.h"

namespace {

HOT_LOOP void AddSamples(const std::uint16_t* samples, std::int32_t count, std::uint32_t* sums) {
    for (std::int32_t i = 0; i < count; ++i) {
        sums[i] += samples[i];
    }
}

// Adds the pixels of each cell. The number of pixels is known where that makes it quicker.
template <std::int32_t knownPixels>
void AddCells(const std::uint32_t* sums, std::int32_t cellPixels, std::int32_t cellCount,
              std::uint32_t* cells) {
    const std::int32_t pixels = knownPixels > 0 ? knownPixels : cellPixels;
    for (std::int32_t cell = 0; cell < cellCount; ++cell, cells += 3) {
        std::uint32_t red = 0;
        std::uint32_t green = 0;
        std::uint32_t blue = 0;
        for (std::int32_t i = 0; i < pixels; ++i, sums += 3) {
            red += sums[0];
            green += sums[1];
            blue += sums[2];
        }
        cells[0] = red;
        cells[1] = green;
        cells[2] = blue;
    }
}

// Whole quotients without the slow division: half a step more keeps the product above a whole number where
// the division has no remainder.
HOT_LOOP void Divide(const std::uint32_t* sums, std::int32_t count, double divisor, std::uint16_t* output) {
    const double reciprocal = 1 / divisor;
    for (std::int32_t i = 0; i < count; ++i) {
        output[i] = static_cast<std::uint16_t>(static_cast<std::int32_t>((sums[i] + 0.5) * reciprocal));
    }
}

}  // namespace

void RowSums::Add(const std::uint16_t* row) {
    AddSamples(row, static_cast<std::int32_t>(m_sums.size()), m_sums.data());
}

void RowSums::AverageCells(std::int32_t cellPixels, std::int32_t firstPixel, std::int32_t cellCount,
                           std::int32_t rows, std::uint16_t* output) {
    const std::uint32_t* const sums = m_sums.data() + 3 * std::size_t(firstPixel);
    const std::int32_t count = 3 * cellCount;
    const double divisor = double(cellPixels) * rows;
    if (cellPixels == 1) return Divide(sums, count, divisor, output);
    if (m_cells.size() < std::size_t(count)) m_cells.resize(count);
    const auto addCells = cellPixels == 2 ? AddCells<2> : cellPixels == 3 ? AddCells<3> : AddCells<0>;
    addCells(sums, cellPixels, cellCount, m_cells.data());
    Divide(m_cells.data(), count, divisor, output);
}
