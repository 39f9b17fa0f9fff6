/*
 * Converts directory entries between their 12 bytes in a stream and CTag. Reading and writing both
 * take the width of the value's parts from GetPartSize, so an entry can go to a file of the other
 * byte order with its values unchanged. GetValue picks the first of the packed values.
 */
#include "engine/rawfiles/tiff/tag.h"

#include <array>

#include "engine/foundation/streams/stream.h"

CTag::CTag(CStream& stream) {
    m_nTag = stream.ReadUInt16();
    m_nType = stream.ReadUInt16();
    m_nCount = stream.ReadUInt32();
    m_nValue = 0;
    // GetPartSize depends on the type and the count, which must therefore be read first.
    switch (GetPartSize()) {
        case 1:
            for (std::uint32_t shift = 0; shift < 32; shift += 8) {
                m_nValue |= std::uint32_t{stream.ReadUInt8()} << shift;
            }
            break;
        case 2:
            // The first value goes to the low half: 3 and 7 become 0x00070003, in either byte
            // order.
            m_nValue = stream.ReadUInt16();
            m_nValue |= std::uint32_t{stream.ReadUInt16()} << 16;
            break;
        default:
            m_nValue = stream.ReadUInt32();
    }
}

void CTag::Write(CStream& stream) const {
    stream.WriteUInt16(m_nTag);
    stream.WriteUInt16(m_nType);
    stream.WriteUInt32(m_nCount);
    switch (GetPartSize()) {
        case 1:
            for (std::uint32_t shift = 0; shift < 32; shift += 8) {
                stream.WriteUInt8(static_cast<std::uint8_t>(m_nValue >> shift));
            }
            break;
        case 2:
            stream.WriteUInt16(static_cast<std::uint16_t>(m_nValue));
            stream.WriteUInt16(static_cast<std::uint16_t>(m_nValue >> 16));
            break;
        default:
            stream.WriteUInt32(m_nValue);
    }
}

std::uint32_t CTag::GetTypeSize(std::uint16_t type) {
    // Indexed by the type number: type 5, a rational, has 8 bytes.
    constexpr std::array<std::uint8_t, 13> sizes = {0, 1, 1, 2, 4, 8, 1, 1, 2, 4, 8, 4, 8};
    return type < sizes.size() ? sizes[type] : 0;
}

std::uint32_t CTag::GetValue() const {
    if (IsOutOfLine()) return m_nValue;
    switch (m_nType) {
        case kTiffByte:
        case kTiffAscii:
        case kTiffSByte:
        case kTiffUndefined:
            // The first byte is the lowest: 2, 3, 0, 0 are kept as 0x00000302 and give 2.
            return m_nValue & 0xFF;
        case kTiffShort:
            return m_nValue & 0xFFFF;
        case kTiffLong:
            return m_nValue;
        default:
            return 0;
    }
}

// An entry without data, such as the one of a directory's child, holds a place in the file.
std::uint32_t CTag::GetPartSize() const {
    const std::uint32_t size = GetTypeSize();
    return m_nCount == 0 || IsOutOfLine() || size == 0 || size > 4 ? 4 : size;
}
