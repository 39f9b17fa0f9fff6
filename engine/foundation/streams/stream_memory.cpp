/*
 * Reads and writes a growing vector at m_position, which may lie past the end: Read then returns
 * 0, and Write fills the gap.
 */
#include "engine/foundation/streams/stream_memory.h"

#include <algorithm>
#include <cstring>

std::int32_t CStreamMemory::Read(void* destination, std::int32_t count) {
    const std::int64_t left = std::max<std::int64_t>(GetSize() - m_position, 0);
    count = static_cast<std::int32_t>(std::min<std::int64_t>(std::max(count, 0), left));
    if (count == 0) return 0;
    std::memcpy(destination, m_bytes.data() + m_position, count);
    m_position += count;
    return count;
}

void CStreamMemory::Write(const void* source, std::int32_t count) {
    if (count <= 0) return;
    // The new bytes start as zeros: after Seek(20) in 10 bytes, writing 4 makes 24, with zeros at
    // 10 to 19.
    if (m_position + count > GetSize()) m_bytes.resize(m_position + count);
    std::memcpy(m_bytes.data() + m_position, source, count);
    m_position += count;
}

void CStreamMemory::Seek(std::int64_t position) {
    m_position = std::max<std::int64_t>(position, 0);
}

void CStreamMemory::SetLength(std::int64_t length) {
    m_bytes.resize(std::max<std::int64_t>(length, 0));
}
