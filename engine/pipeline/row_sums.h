#pragma once

#include <cstdint>
#include <vector>

// The sums of some rows, sample by sample: box filters add rows first, which is quickest, and the pixels of
// each cell once for every row that they give out. Cells have up to 65536 pixels.
class RowSums {
public:
    void SetSize(std::int32_t samples) { m_sums.assign(samples, 0); }
    void Clear() { m_sums.assign(m_sums.size(), 0); }
    void Add(const std::uint16_t* row);
    // Averages cells of so many pixels, from a pixel on; `rows` is the number of rows in the sums.
    void AverageCells(std::int32_t cellPixels, std::int32_t firstPixel, std::int32_t cellCount,
                      std::int32_t rows, std::uint16_t* output);

private:
    std::vector<std::uint32_t> m_sums;
    std::vector<std::uint32_t> m_cells;
};
