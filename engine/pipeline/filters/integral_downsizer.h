#pragma once

#include <cstdint>

#include "engine/pipeline/filters/row_sums.h"

// A plain box filter for small copies of images. All cells are squares of the same size but for the last one
// of a row, and rows after the last whole cell are never given out: sizes that don't divide evenly lose
// pixels at the right and at the bottom.
class CIntegralDownsizer {
public:
    CIntegralDownsizer(std::int32_t outputWidth, std::int32_t inputWidth, std::int32_t inputHeight,
                       std::int32_t outputHeight);

    // Begins a new image.
    void Init(std::int32_t outputWidth, std::int32_t inputWidth, std::int32_t inputHeight,
              std::int32_t outputHeight);

    // It does not enlarge: then there is nothing to do.
    enum Result : std::int32_t { kNothingToDo = 0, kTaken = 1, kLineReady = 3 };
    std::int32_t ProcessLine(const std::uint16_t* line, std::uint16_t* output);

private:
    RowSums m_sums;
    std::int32_t m_cellSize = 0;
    std::int32_t m_lastCellWidth = 0;
    std::int32_t m_outputWidth = 0;
};
