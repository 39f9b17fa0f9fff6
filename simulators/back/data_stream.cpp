/*
 * Serves a head and the rows after it as one run of bytes, with a single row in memory. Read
 * collects pieces from GetBytesAt until its target is full or the stream ends, adds zeros, and
 * moves the position on by the whole target.
 */
#include "simulators/back/data_stream.h"

#include <bit>
#include <cstring>

#include "common/hot_loop.h"

// Samples go out straight from memory, as bytes.
static_assert(std::endian::native == std::endian::little);

HOT_LOOP void SwapWords(std::span<std::uint8_t> bytes) {
    for (std::size_t i = 0; i < bytes.size() / 2; ++i)
        std::swap(bytes[2 * i], bytes[2 * i + 1]);
}

CDataStream::CDataStream(Bytes head, int width, int height, RowMaker makeRow, Order order)
    : m_head(std::move(head)),
      m_height(height),
      m_makeRow(std::move(makeRow)),
      m_order(order),
      m_row(width) {}

// Up to the end of the head or of a row.
std::span<const std::uint8_t> CDataStream::GetBytesAt(std::size_t position) {
    if (position < m_head.size()) return std::span(m_head).subspan(position);
    const std::span bytes(reinterpret_cast<std::uint8_t*>(m_row.data()), 2 * m_row.size());
    position -= m_head.size();
    // The row at hand serves until another is asked for; going back makes a row again.
    if (const int row = static_cast<int>(position / bytes.size()); row != m_rowNumber) {
        m_makeRow(m_rowNumber = row, m_row);
        if (m_order == Order::BigEndian) SwapWords(bytes);
    }
    return bytes.subspan(position % bytes.size());
}

void CDataStream::Read(std::span<std::uint8_t> target) {
    std::size_t done = 0;
    while (done < target.size() && m_position + done < GetSize()) {
        const std::span<const std::uint8_t> source = GetBytesAt(m_position + done);
        const std::size_t count = std::min(source.size(), target.size() - done);
        std::memcpy(&target[done], source.data(), count);
        done += count;
    }
    std::ranges::fill(target.subspan(done), 0);
    // This follows the zeros, so that the last byte of an odd length has a partner to change
    // places with.
    if (m_order == Order::Packed) SwapWords(target);
    m_position += target.size();
}
