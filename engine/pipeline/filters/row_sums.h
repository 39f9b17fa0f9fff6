#pragma once

#include <cstdint>
#include <vector>

// The sums of some rows, sample by sample: box filters add rows first, which is quickest, and the pixels of
// each cell once for every row that they give out. Cells have up to 65536 pixels.
class RowSums {
public:
    void SetSize(std::int32_t samples) {
        m_firstRow.resize(samples);
        m_rowCount = 0;
    }
    void Add(const std::uint16_t* row);
    // Averages cells of so many pixels, from a pixel on, over the rows that were added and a last one, which
    // was not.
    void AverageCells(const std::uint16_t* lastRow, std::int32_t cellPixels, std::int32_t firstPixel,
                      std::int32_t cellCount, std::uint16_t* output);
    std::int32_t GetRowCount() const { return m_rowCount; }
    void Clear() { m_rowCount = 0; }

private:
    void AddLastRow(const std::uint16_t* lastRow, std::int32_t firstSample, std::int32_t sampleCount);
    void HalvePixels(const std::uint16_t* lastRow, std::int32_t firstPixel, std::int32_t cellCount,
                     std::uint16_t* output) const;

    std::int32_t m_rowCount = 0;
    // One row stays as it is, until there are more to add up.
    std::vector<std::uint16_t> m_firstRow;
    std::vector<std::uint32_t> m_sums;
    // Some cells with all their rows.
    std::vector<std::uint32_t> m_block;
};
