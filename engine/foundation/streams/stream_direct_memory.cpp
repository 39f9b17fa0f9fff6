/*
 * Copies bytes to and from a fixed block at m_position, which stays between 0 and m_blockSize:
 * Read and Write ask Fits before they move it, and Seek clamps it.
 */
#include "engine/foundation/streams/stream_direct_memory.h"

#include <algorithm>
#include <cstring>
#include <stdexcept>

CStreamDirectMemory::CStreamDirectMemory(void* block, std::uint32_t blockSize)
    : m_block(static_cast<std::uint8_t*>(block)), m_blockSize(blockSize) {
    SetLittleEndian();
}

bool CStreamDirectMemory::Fits(std::int32_t count) const {
    // The sum is made in 64 bits so that it can't wrap. At position 98 of 100, 2 bytes fit and 4
    // don't.
    return count >= 0 && std::int64_t{m_position} + count <= m_blockSize;
}

std::int32_t CStreamDirectMemory::Read(void* destination, std::int32_t count) {
    if (count <= 0 || !Fits(count)) return 0;
    std::memcpy(destination, m_block + m_position, count);
    m_position += count;
    return count;
}

void CStreamDirectMemory::Write(const void* source, std::int32_t count) {
    if (!Fits(count)) throw std::runtime_error("Writing past eof direct memory");
    if (count > 0) std::memcpy(m_block + m_position, source, count);
    m_position += count;
}

void CStreamDirectMemory::Seek(std::int64_t position) {
    m_position = static_cast<std::uint32_t>(std::clamp<std::int64_t>(position, 0, m_blockSize));
}
