#include "engine/pipeline/statistics/stat_line_variance.h"

#include <algorithm>

CStatLineVariance::CStatLineVariance(std::int32_t samplesPerLine, std::int32_t stride,
                                     std::int32_t blockLines)
    : m_stride(stride),
      m_blockLines(std::clamp(blockLines, 5, 50)),
      m_columns(samplesPerLine / stride),
      m_variances(m_columns.size()) {}

void CStatLineVariance::Begin() {
    std::fill(m_columns.begin(), m_columns.end(), Column{});
    m_linesAdded = 0;
    m_active = true;
}

void CStatLineVariance::AddLine(const std::uint16_t* samples) {
    if (!m_active) return;
    for (Column& column : m_columns) {
        column.sum += *samples;
        column.blockSquares += std::uint64_t{*samples} * *samples;
        samples += m_stride;
    }
    if (++m_linesAdded % m_blockLines != 0) return;
    for (Column& column : m_columns) {
        column.squaredBlockSums += static_cast<double>(column.sum) * column.sum;
        column.squares += static_cast<double>(column.blockSquares);
        column.sum = 0;
        column.blockSquares = 0;
    }
}

void CStatLineVariance::End() {
    if (!m_active) return;
    const std::int32_t lines = m_linesAdded / m_blockLines * m_blockLines;
    std::transform(m_columns.begin(), m_columns.end(), m_variances.begin(), [&](const Column& column) {
        return lines == 0 ? 0 : (column.squares - column.squaredBlockSums / m_blockLines) / lines;
    });
    m_active = false;
}
