/*
 * Maps the offsets of a little-endian record to a block whose byte pairs are exchanged. Reader and
 * writer count in record offsets and flip the lowest bit on each access, so fields may begin at
 * odd offsets. Errors collect in m_ok, to be checked once at the end.
 */
#include "engine/rawprocessing/records/packed_block.h"

#include <numeric>

#include "engine/rawprocessing/records/calibration_header.h"

std::uint8_t CPackedReader::StoredByte(std::size_t position) {
    if (position < m_block.size()) return m_block[position];
    m_ok = false;
    return 0;
}

std::uint8_t CPackedReader::ReadUInt8() {
    // Offsets 0, 1, 2, 3 lie at positions 1, 0, 3, 2.
    return StoredByte(m_offset++ ^ 1);
}

std::uint16_t CPackedReader::ReadUInt16() {
    // A statement of its own, because the operands of | have no fixed order of evaluation.
    const std::uint8_t low = ReadUInt8();
    return static_cast<std::uint16_t>(low | ReadUInt8() << 8);
}

// Stored bytes 12 34 56 78 (hex) give 0x56781234 exchanged and 0x78563412 otherwise.
std::uint32_t CPackedReader::ReadUInt32(bool exchanged) {
    std::uint32_t value = 0;
    for (std::int32_t shift = 0; shift < 32; shift += 8) {
        value |= std::uint32_t{exchanged ? ReadUInt8() : StoredByte(m_offset++)} << shift;
    }
    return value;
}

bool CPackedReader::ReadArray(std::span<std::uint16_t> values) {
    if (!Holds(values.size_bytes())) return m_ok = false;
    // Steps of two keep the parity, so one flip for each pointer serves the whole array.
    const std::uint8_t* low = m_block.data() + (m_offset ^ 1);
    const std::uint8_t* high = m_block.data() + ((m_offset + 1) ^ 1);
    for (std::size_t i = 0; i < values.size(); ++i) {
        values[i] = static_cast<std::uint16_t>(low[2 * i] | high[2 * i] << 8);
    }
    m_offset += values.size_bytes();
    return true;
}

void CPackedWriter::WriteUInt8(std::uint8_t value) {
    // The offset advances even when the byte is dropped.
    const std::size_t position = m_offset++ ^ 1;
    if (position < m_block.size()) {
        m_block[position] = value;
    } else {
        m_ok = false;
    }
}

void CPackedWriter::WriteUInt16(std::uint16_t value) {
    WriteUInt8(static_cast<std::uint8_t>(value));
    WriteUInt8(static_cast<std::uint8_t>(value >> 8));
}

void CPackedWriter::WriteUInt32(std::uint32_t value) {
    WriteUInt16(static_cast<std::uint16_t>(value));
    WriteUInt16(static_cast<std::uint16_t>(value >> 16));
}

void CPackedWriter::WriteArray(std::span<const std::uint16_t> values) {
    for (const std::uint16_t value : values) {
        WriteUInt16(value);
    }
}

void CalibrationHeader::StoreCheckWord(std::span<std::uint8_t> block) const {
    // Being odd, this offset puts the two bytes at positions 24 and 27.
    constexpr std::size_t checkWordOffset = 25;
    const auto summed = block.first(static_cast<std::size_t>(size));
    const std::uint32_t sum = std::accumulate(summed.begin(), summed.end(), 0U);
    CPackedWriter(block, checkWordOffset).WriteUInt16(static_cast<std::uint16_t>(sum));
}
