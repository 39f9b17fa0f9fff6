// Averages the columns that each target pixel covers in a row of a picture that is being shrunk.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "platform/window/drawing/covered_pixels.h"

// Which source pixels make each column, in the order in which SIMD instructions take them.
struct ColumnTaps {
    // Columns are averaged four at a time.
    static constexpr int kColumns = 4;

    ColumnTaps(const CoveredPixels& columns);
    std::size_t FindWeights(std::size_t column, int group) const {
        return ((column / kColumns * groups + group) * kColumns + column % kColumns) * CoveredPixels::kGroup;
    }

    int groups;
    // Where each column's taps begin in the row, in bytes.
    std::vector<std::uint32_t> offsets;
    // How far that is from the first of four columns, in each of the value's bytes.
    std::vector<std::uint32_t> distances;
    // The first groups of four columns, then the next groups of the same.
    std::vector<std::int8_t> weights;
};

class ColumnMeans {
public:
    // What the processor has. Each makes the same pixels.
    enum class Simd { None, Avx2, Avx512 };
    static Simd GetSimd();

    ColumnMeans(const CoveredPixels& columns, int sourceWidth, Simd simd = GetSimd());

    // The part of a source row that is covered, to be filled before it is averaged.
    std::span<std::uint8_t> GetPixels() { return std::span(m_pixels).first(m_covered); }
    // Writes one opaque pixel for each column.
    void Average(std::uint32_t* row) const;

private:
    // Writes as many pixels as come in fours.
    using AverageFours = void (*)(const ColumnTaps& taps, const std::uint8_t* pixels, std::uint32_t* row);
    static AverageFours Choose(const CoveredPixels& columns, Simd simd);
    std::uint32_t AverageOne(std::size_t column) const;

    ColumnTaps m_taps;
    AverageFours m_averageFours;
    std::size_t m_covered;
    std::vector<std::uint8_t> m_pixels;
};
