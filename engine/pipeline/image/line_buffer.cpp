/*
 * Keeps lines of 16-bit samples in one block of equal slots. Push copies a line into the slot at
 * the write index, and Pop hands out a pointer into the block and moves the read index on. Equal
 * indices mean an empty ring, so one slot stays unused.
 */
#include "engine/pipeline/image/line_buffer.h"

#include <algorithm>
#include <new>

CLineBuffer::CLineBuffer(std::int32_t width, std::int64_t budget) : m_samplesPerLine(3 * width) {
    // With one slot the ring would be empty and full at once.
    constexpr std::int64_t fewestSlots = 2;
    constexpr std::int64_t mostSlots = 1 << 24;
    // Three samples of two bytes make 6 bytes a pixel: a width of 1000 and a budget of 600000 give
    // 100 slots.
    std::int64_t slots = std::clamp(budget / (std::int64_t{6} * width), fewestSlots, mostSlots);
    while (true) {
        m_data.reset(new (std::nothrow) std::uint16_t[slots * m_samplesPerLine]);
        if (m_data || slots <= 5) break;
        slots /= 2;
    }
    m_slotCount = static_cast<std::int32_t>(slots);
}

std::uint16_t* CLineBuffer::GetSlot(std::int32_t index) const {
    return m_data.get() + std::size_t(index) * m_samplesPerLine;
}

void CLineBuffer::Push(const std::uint16_t* line) {
    if (IsFull()) return;
    std::copy_n(line, m_samplesPerLine, GetSlot(m_writeIndex));
    m_writeIndex = NextIndex(m_writeIndex);
}

std::uint16_t* CLineBuffer::Pop() {
    std::uint16_t* const line = GetSlot(m_readIndex);
    if (!IsEmpty()) m_readIndex = NextIndex(m_readIndex);
    return line;
}

std::int32_t CLineBuffer::GetFreePercent() const {
    // The write index may have wrapped: with 10 slots, write 2 and read 8 give -6, then 4 queued
    // lines and 60 per cent free.
    std::int32_t queued = m_writeIndex - m_readIndex;
    if (queued < 0) queued += m_slotCount;
    return static_cast<std::int32_t>(std::int64_t{m_slotCount - queued} * 100 / m_slotCount);
}
