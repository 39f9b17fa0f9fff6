/*
 * Hands out scan lines one at a time from a block that is refilled from the scanner once it is
 * used up. Delivered lines are counted, so the last block asks only for the lines that remain.
 */
#include "engine/pipeline/source/read_buffer.h"

#include <algorithm>

namespace {

std::int32_t GetLinesPerRead(const CScanDataSource& scanner, std::int32_t width, std::int32_t maximumLines) {
    if (!scanner.ReadsSeveralLines()) return 1;
    // A pixel takes 6 bytes, three samples of 16 bits. With transfers of 65536 bytes and 4000
    // pixels a line, 2 lines fit.
    const std::int32_t transferLines = scanner.GetMaxTransferSize() / (6 * std::max(width, 1));
    return std::max(std::min(maximumLines, transferLines), 1);
}

}  // namespace

CReadBuffer::CReadBuffer(std::int32_t totalLines, std::int32_t width, std::uint8_t dataType,
                         CScanDataSource& scanner, std::int32_t maximumLines)
    : m_scanner(scanner),
      m_totalLines(totalLines),
      m_samplesPerLine(3 * width),
      m_dataType(dataType),
      m_blockLines(GetLinesPerRead(scanner, width, maximumLines)),
      m_block(std::size_t(m_blockLines) * m_samplesPerLine) {
    Refill(std::min(m_blockLines, totalLines));
}

void CReadBuffer::Refill(std::int32_t lines) {
    m_linesInBlock = std::clamp(lines, 0, m_blockLines);
    m_nextInBlock = 0;
    if (m_linesInBlock == 0) return;
    m_scanner.ReadScanData(m_block.data(), m_linesInBlock * m_samplesPerLine, m_dataType, m_linesInBlock);
}

std::uint16_t* CReadBuffer::NextLine() {
    const std::int32_t linesLeft = m_totalLines - m_linesDelivered;
    if (m_nextInBlock >= m_linesInBlock && linesLeft > 0) Refill(std::min(m_blockLines, linesLeft));
    if (m_nextInBlock < m_linesInBlock) {
        ++m_nextInBlock;
        ++m_linesDelivered;
    }
    // At the end of the scan the position stays put, which gives the last line again.
    return &m_block[std::size_t(std::max(m_nextInBlock - 1, 0)) * m_samplesPerLine];
}
