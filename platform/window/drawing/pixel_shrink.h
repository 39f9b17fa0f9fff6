// Shrinks 32-bit pixels by averaging: each target pixel shows the mean of the area that it covers, edges by
// their share, so that fine detail doesn't turn into steps and patterns.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "platform/window/drawing/column_means.h"
#include "platform/window/drawing/covered_pixels.h"

class PixelShrinker {
public:
    // `topRow` is the source's, and `rowStep` counts bytes.
    PixelShrinker(const std::uint8_t* topRow, std::ptrdiff_t rowStep, int sourceWidth,
                  const CoveredPixels& columns, CoveredPixels rows);

    // Writes one opaque pixel for each of the columns.
    void MakeRow(std::size_t place, std::uint32_t* row);

private:
    void AverageRows(std::size_t place);

    // Of the first covered column.
    const std::uint8_t* m_topRow;
    std::ptrdiff_t m_rowStep;
    CoveredPixels m_rows;
    // Of the covered columns, byte by byte.
    std::vector<std::uint16_t> m_sums;
    ColumnMeans m_columns;
};
