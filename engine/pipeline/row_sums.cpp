#include "engine/pipeline/row_sums.h"

#include "engine/imagemodel/hot_loop.h"

namespace {

HOT_LOOP void AddSamples(const std::uint16_t* samples, std::int32_t count, std::uint32_t* sums) {
    for (std::int32_t i = 0; i < count; ++i) {
        sums[i] += samples[i];
    }
}

// Whole quotients without the slow division: half a step more keeps the product above a whole number where
// the division has no remainder.
std::uint16_t Divide(std::uint64_t sum, double reciprocal) {
    return static_cast<std::uint16_t>((static_cast<double>(sum) + 0.5) * reciprocal);
}

}  // namespace

void RowSums::Add(const std::uint16_t* row) {
    AddSamples(row, static_cast<std::int32_t>(m_sums.size()), m_sums.data());
}

void RowSums::AverageCells(std::int32_t cellPixels, std::int32_t firstPixel, std::int32_t cellCount,
                           std::int32_t rows, std::uint16_t* output) const {
    const double reciprocal = 1.0 / (double(cellPixels) * rows);
    const std::uint32_t* sums = m_sums.data() + 3 * std::size_t(firstPixel);
    for (std::int32_t cell = 0; cell < cellCount; ++cell, output += 3) {
        std::uint64_t red = 0;
        std::uint64_t green = 0;
        std::uint64_t blue = 0;
        for (std::int32_t i = 0; i < cellPixels; ++i, sums += 3) {
            red += sums[0];
            green += sums[1];
            blue += sums[2];
        }
        output[0] = Divide(red, reciprocal);
        output[1] = Divide(green, reciprocal);
        output[2] = Divide(blue, reciprocal);
    }
}
