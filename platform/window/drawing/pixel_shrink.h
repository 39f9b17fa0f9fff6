// Shrinks 32-bit pixels by averaging: each target pixel shows the mean of the area that it covers, edges by
// their share, so that fine detail doesn't turn into steps and patterns.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

// Along one axis, what some neighbouring target pixels cover of the source.
class CoveredPixels {
public:
    // Taps are weighted in groups of four.
    static constexpr int kGroup = 4;
    static constexpr int kWeightSum = 64;

    // The pixels `fromStart` to `fromStart + from` are drawn as `to` pixels. `first` is the first of these
    // that counts, and `nearest` has the source pixel at the middle of each from there on.
    CoveredPixels(int fromStart, int from, int to, int first, std::span<const int> nearest, int sourceLength);

    std::size_t GetCount() const { return m_firsts.size(); }
    int GetGroups() const { return m_groups; }
    int GetFirst(std::size_t place) const { return m_firsts[place]; }
    // One for each tap.
    std::span<const std::int8_t> GetWeights(std::size_t place) const {
        return std::span(m_weights).subspan(place * m_groups * kGroup, m_groups * kGroup);
    }

private:
    void AddArea(std::int64_t start, int fromStart, int from, int to, int sourceLength);

    std::size_t m_groups;
    std::vector<int> m_firsts;
    std::vector<std::int8_t> m_weights;
};

class PixelShrinker {
public:
    // `topRow` is the source's, and `rowStep` counts bytes.
    PixelShrinker(const std::uint8_t* topRow, std::ptrdiff_t rowStep, int sourceWidth, CoveredPixels columns,
                  CoveredPixels rows);

    // Writes one pixel for each of the columns.
    void MakeRow(std::size_t place, std::uint32_t* row);

private:
    void AverageRows(std::size_t place);
    std::uint32_t AverageColumns(std::size_t column) const;
    std::size_t AverageWithAvx2(std::uint32_t* row) const;
    void AddChannelWeights(std::span<const std::int8_t> weights);

    const std::uint8_t* m_topRow;
    std::ptrdiff_t m_rowStep;
    CoveredPixels m_columns, m_rows;
    // Of the covered columns, byte by byte.
    std::vector<std::uint16_t> m_sums;
    std::vector<std::uint8_t> m_means;
    // Where each column's taps begin in the means.
    std::vector<std::uint32_t> m_offsets;
    // As AVX2 takes them, for four columns at a time.
    std::vector<std::int8_t> m_channelWeights;
};
