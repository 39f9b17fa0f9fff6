/*
 * Shrinks an image row by row into box averages. Rows gather in the sums until one less than the
 * cell size is there; the next row goes straight into the averaging, and the sums are emptied for
 * the next cells.
 */
#include "engine/pipeline/filters/integral_downsizer.h"

CIntegralDownsizer::CIntegralDownsizer(std::int32_t outputWidth, std::int32_t inputWidth,
                                       std::int32_t inputHeight, std::int32_t outputHeight) {
    Init(outputWidth, inputWidth, inputHeight, outputHeight);
}

void CIntegralDownsizer::Init(std::int32_t outputWidth, std::int32_t inputWidth, std::int32_t inputHeight,
                              std::int32_t outputHeight) {
    m_cellSize = inputWidth / outputWidth;
    m_lastCellWidth = m_cellSize;
    const std::int32_t widerCells = (m_cellSize + 1) * (outputWidth - 1);
    // Takes cells one pixel wider if that leaves something for the last one: 10 pixels to 4 give
    // 3, 3, 3 and 1, while 9 to 4 stay at 2.
    if (widerCells < inputWidth) {
        ++m_cellSize;
        m_lastCellWidth = inputWidth - widerCells;
    }
    m_outputWidth = outputWidth;
    m_sums.SetSize(3 * inputWidth);
}

std::int32_t CIntegralDownsizer::ProcessLine(const std::uint16_t* line, std::uint16_t* output) {
    if (m_cellSize == 0) return kNothingToDo;
    if (m_sums.GetRowCount() < m_cellSize - 1) {
        m_sums.Add(line);
        return kTaken;
    }
    const std::int32_t wholeCells = m_outputWidth - 1;
    m_sums.AverageCells(line, m_cellSize, 0, wholeCells, output);
    m_sums.AverageCells(line, m_lastCellWidth, wholeCells * m_cellSize, 1, output + 3 * wholeCells);
    m_sums.Clear();
    return kLineReady;
}
