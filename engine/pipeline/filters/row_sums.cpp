/*
 * Averages rectangular cells of pixels for the box filters. Add sums up whole rows, and
 * AverageCells joins them with a last row, adds up the pixels of each cell in m_block and divides
 * by the cell's area. Cells of two by two pixels take a shortcut through PixelHalver. Averaging
 * leaves the sums as they are, so a caller can average a narrower last cell from the same rows and
 * must then call Clear. Quotients are cut off, not rounded.
 */
#include "engine/pipeline/filters/row_sums.h"

#include <algorithm>
#include <cstring>

#include "common/hot_loop.h"

namespace {

// Takes a first row of 16 bits or sums of 32. The result may replace the sums, as it does from the
// third row on.
template <typename Sum>
HOT_LOOP void AddSamples(const Sum* sums, const std::uint16_t* samples, std::int32_t count,
                         std::uint32_t* newSums) {
    for (std::int32_t i = 0; i < count; ++i) {
        newSums[i] = sums[i] + samples[i];
    }
}

// Adds the pixels of each cell, in place. The number of pixels is known where that makes it quicker.
template <std::int32_t knownPixels>
void AddPixels(std::uint32_t* sums, std::int32_t cellPixels, std::int32_t cellCount) {
    // Zero as the known number means that the width comes from cellPixels.
    const std::int32_t pixels = knownPixels > 0 ? knownPixels : cellPixels;
    std::uint32_t* cells = sums;
    for (std::int32_t cell = 0; cell < cellCount; ++cell, cells += 3) {
        std::uint32_t red = 0;
        std::uint32_t green = 0;
        std::uint32_t blue = 0;
        for (std::int32_t i = 0; i < pixels; ++i, sums += 3) {
            red += sums[0];
            green += sums[1];
            blue += sums[2];
        }
        // Written after the whole cell was read, since the first cell's result lies on its own
        // first pixel. Later results lie further behind the reading position.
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
        // The half cannot push a quotient too high: with the divisor 40000, a sum of 79999 gives
        // 1.99999 and stays 1, and 80000 gives 2.00001.
        output[i] = static_cast<std::uint16_t>(static_cast<std::int32_t>((sums[i] + 0.5) * reciprocal));
    }
}

// The same for sums below 2^31. The first quotient is right or one too low.
HOT_LOOP void DivideSmall(const std::uint32_t* sums, std::int32_t count, std::int32_t divisor,
                          std::uint16_t* output) {
    // Made slightly too small on purpose, so that rounding cannot give a quotient that is too
    // high, which the correction below could not mend.
    const float reciprocal = (1 - 1e-6f) / static_cast<float>(divisor);
    for (std::int32_t i = 0; i < count; ++i) {
        const auto sum = static_cast<std::int32_t>(sums[i]);
        const auto quotient = static_cast<std::int32_t>(static_cast<float>(sum) * reciprocal);
        // For 9 / 3 the product is just below 3 and gives 2; the remainder of 3 is not below the
        // divisor, so 1 is added.
        output[i] = static_cast<std::uint16_t>(quotient + (sum - quotient * divisor >= divisor));
    }
}

// Makes one pixel of four: halving is what previews and thumbnails do most. Averages every pixel with its
// neighbour first and takes every other one then, which needs no gaps between the samples.
class PixelHalver {
public:
    static constexpr std::int32_t kMostCells = 256;

    void Halve(const std::uint16_t* upper, const std::uint16_t* lower, std::int32_t cellCount,
               std::uint16_t* output) {
        // The last pixel has no right neighbour, so its three samples get no average of their own.
        const std::int32_t count = 6 * cellCount - 3;
        // Average overwrites everything when large samples made the sums of the quick way wrap.
        if (!AverageSmall(upper, lower, count)) Average(upper, lower, count);
        const std::int32_t wholeGroups = cellCount / 8 * 8;
        TakeEveryOther(wholeGroups, output);
        // The cells after the last whole group of eight are copied one by one.
        for (std::int32_t cell = wholeGroups; cell < cellCount; ++cell) {
            std::copy_n(m_averages + 6 * cell, 3, output + 3 * cell);
        }
    }

private:
    typedef std::uint16_t Samples __attribute__((vector_size(16)));

    Samples Load(std::int32_t first) const {
        Samples samples;
        std::memcpy(&samples, m_averages + first, sizeof samples);
        return samples;
    }

    // The sum of four samples of 14 bits has 16, and so has no need of larger numbers. False when there were
    // larger samples.
    HOT_LOOP bool AverageSmall(const std::uint16_t* upper, const std::uint16_t* lower, std::int32_t count) {
        std::uint16_t seen = 0;
        for (std::int32_t i = 0; i < count; ++i) {
            seen |= upper[i] | lower[i];
            // Four times 16383 is 65532, which still fits. Larger samples may wrap here, which is
            // why the result counts only if the check at the end succeeds.
            const std::uint16_t sum = upper[i] + upper[i + 3] + lower[i] + lower[i + 3];
            m_averages[i] = sum / 4;
        }
        // The loop above read the last pixel only as a neighbour, without noting its bits; a large
        // sample there would go unnoticed.
        for (std::int32_t i = count; i < count + 3; ++i) {
            seen |= upper[i] | lower[i];
        }
        return seen < 16384;
    }

    HOT_LOOP void Average(const std::uint16_t* upper, const std::uint16_t* lower, std::int32_t count) {
        for (std::int32_t i = 0; i < count; ++i) {
            m_averages[i] =
                static_cast<std::uint16_t>((upper[i] + upper[i + 3] + lower[i] + lower[i + 3]) / 4);
        }
    }

    // Eight pixels at once, which are 24 samples.
    HOT_LOOP void TakeEveryOther(std::int32_t cellCount, std::uint16_t* output) const {
        for (std::int32_t cell = 0; cell < cellCount; cell += 8, output += 24) {
            const std::int32_t first = 6 * cell;
            // Picks the samples 0 to 2, 6 to 8, 12 to 14 and so on up to 42 to 44. The last load
            // ends at sample 44, the last average that a group of eight cells is sure to have.
            const Samples parts[3] = {
                __builtin_shufflevector(Load(first), Load(first + 8), 0, 1, 2, 6, 7, 8, 12, 13),
                __builtin_shufflevector(Load(first + 14), Load(first + 23), 0, 4, 5, 6, 9, 10, 11, 15),
                __builtin_shufflevector(Load(first + 31), Load(first + 37), 0, 1, 5, 6, 7, 13, 14, 15)};
            std::memcpy(output, parts, sizeof parts);
        }
    }

    std::uint16_t m_averages[6 * kMostCells];
};

// Few enough to stay in the processor's nearest cache.
constexpr std::int32_t kBlockPixels = 512;

}  // namespace

void RowSums::Add(const std::uint16_t* row) {
    const auto count = static_cast<std::int32_t>(m_firstRow.size());
    if (m_rowCount == 0) {
        std::copy_n(row, count, m_firstRow.data());
    } else if (m_rowCount == 1) {
        // Sums are needed from the second row on. What an earlier cell left in them is overwritten
        // here, so Clear only has to reset the count.
        m_sums.resize(count);
        AddSamples(m_firstRow.data(), row, count, m_sums.data());
    } else {
        AddSamples(m_sums.data(), row, count, m_sums.data());
    }
    ++m_rowCount;
}

void RowSums::AverageCells(const std::uint16_t* lastRow, std::int32_t cellPixels, std::int32_t firstPixel,
                           std::int32_t cellCount, std::uint16_t* output) {
    // One added row and the last one make cells of two by two, which need neither 32-bit sums nor
    // m_block.
    if (m_rowCount == 1 && cellPixels == 2) return HalvePixels(lastRow, firstPixel, cellCount, output);
    // The last row counts too: cells 3 pixels wide with two rows added are divided by 9.
    const std::int32_t divisor = cellPixels * (m_rowCount + 1);
    const auto addPixels = cellPixels == 2 ? AddPixels<2> : cellPixels == 3 ? AddPixels<3> : AddPixels<0>;
    // Cells 3 pixels wide go in blocks of 170. A cell wider than a block still gets one of its
    // own.
    const std::int32_t blockCells = std::max(kBlockPixels / cellPixels, 1);
    m_block.resize(3 * std::size_t(blockCells) * cellPixels);
    for (std::int32_t cell = 0; cell < cellCount; cell += blockCells) {
        const std::int32_t cells = std::min(blockCells, cellCount - cell);
        AddLastRow(lastRow, 3 * (firstPixel + cell * cellPixels), 3 * cells * cellPixels);
        // For cells one pixel wide the column sums are already complete.
        if (cellPixels > 1) addPixels(m_block.data(), cellPixels, cells);
        // 32768 samples of at most 65535 add up to less than 2^31, the limit of DivideSmall.
        constexpr std::int32_t mostForSmallSums = 32768;
        if (divisor <= mostForSmallSums) {
            DivideSmall(m_block.data(), 3 * cells, divisor, output + 3 * cell);
        } else {
            Divide(m_block.data(), 3 * cells, divisor, output + 3 * cell);
        }
    }
}

// Fills m_block from its start with the sums of all rows for one stretch of samples. Without added
// rows, the last row is the whole cell.
void RowSums::AddLastRow(const std::uint16_t* lastRow, std::int32_t firstSample, std::int32_t sampleCount) {
    const std::uint16_t* const last = lastRow + firstSample;
    if (m_rowCount == 0) {
        std::copy_n(last, sampleCount, m_block.data());
    } else if (m_rowCount == 1) {
        AddSamples(m_firstRow.data() + firstSample, last, sampleCount, m_block.data());
    } else {
        AddSamples(m_sums.data() + firstSample, last, sampleCount, m_block.data());
    }
}

void RowSums::HalvePixels(const std::uint16_t* lastRow, std::int32_t firstPixel, std::int32_t cellCount,
                          std::uint16_t* output) const {
    PixelHalver halver;
    for (std::int32_t cell = 0; cell < cellCount; cell += PixelHalver::kMostCells) {
        // Each cell covers two source pixels, so the source advances twice as fast as the output.
        const std::int32_t firstSample = 3 * (firstPixel + 2 * cell);
        halver.Halve(m_firstRow.data() + firstSample, lastRow + firstSample,
                     std::min(PixelHalver::kMostCells, cellCount - cell), output + 3 * cell);
    }
}
