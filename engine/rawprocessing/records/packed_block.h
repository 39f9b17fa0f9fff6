// The byte order of the blocks in a back's memory: a little-endian structure without padding, stored with
// the two bytes of each 16-bit word exchanged. A block of odd size therefore occupies one byte more.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

class CStream;

constexpr std::size_t StoredSizeOfBlock(std::size_t size) {
    return size + size % 2;
}

// Reads fields one after the other from bytes that it does not own. What lies past their end reads as 0 and
// makes IsOK() false.
class CPackedReader {
public:
    explicit CPackedReader(std::span<const std::uint8_t> block, std::size_t offset = 0)
        : m_block(block), m_offset(offset) {}

    std::uint8_t ReadUInt8();
    std::uint16_t ReadUInt16();
    std::int16_t ReadInt16() { return static_cast<std::int16_t>(ReadUInt16()); }
    // Not exchanged: the four stored bytes as a plain little-endian value.
    std::uint32_t ReadUInt32(bool exchanged = true);
    std::int32_t ReadInt32() { return static_cast<std::int32_t>(ReadUInt32()); }
    // Leaves the values alone unless all are there.
    bool ReadArray(std::span<std::uint16_t> values);

    void Seek(std::size_t offset) { m_offset = offset; }
    void Skip(std::size_t count) { m_offset += count; }
    std::size_t Tell() const { return m_offset; }
    bool Holds(std::size_t count) const { return StoredSizeOfBlock(m_offset + count) <= m_block.size(); }
    bool IsOK() const { return m_ok; }

private:
    std::uint8_t StoredByte(std::size_t position);

    std::span<const std::uint8_t> m_block;
    std::size_t m_offset;
    bool m_ok = true;
};

// The counterpart. What would lie past the end is dropped and makes IsOK() false.
class CPackedWriter {
public:
    explicit CPackedWriter(std::span<std::uint8_t> block, std::size_t offset = 0)
        : m_block(block), m_offset(offset) {}

    void WriteUInt8(std::uint8_t value);
    void WriteUInt16(std::uint16_t value);
    void WriteInt16(std::int16_t value) { WriteUInt16(static_cast<std::uint16_t>(value)); }
    void WriteUInt32(std::uint32_t value);
    void WriteInt32(std::int32_t value) { WriteUInt32(static_cast<std::uint32_t>(value)); }
    void WriteArray(std::span<const std::uint16_t> values);

    void Seek(std::size_t offset) { m_offset = offset; }
    std::size_t Tell() const { return m_offset; }
    bool IsOK() const { return m_ok; }

private:
    std::span<std::uint8_t> m_block;
    std::size_t m_offset;
    bool m_ok = true;
};

// The seven bytes of a date in every record of a back's storage. Source and Sink are a CStream or one of the
// classes above.
struct BackDate {
    std::uint16_t year = 2002;
    std::uint8_t month = 8;
    std::uint8_t day = 19;
    std::uint8_t hour = 13;
    std::uint8_t minute = 21;
    std::uint8_t second = 58;

    template <class Source>
    void Read(Source& source) {
        year = source.ReadUInt16();
        for (std::uint8_t* field : {&month, &day, &hour, &minute, &second}) {
            *field = source.ReadUInt8();
        }
    }
    template <class Sink>
    void Write(Sink& sink) const {
        sink.WriteUInt16(year);
        for (const std::uint8_t field : {month, day, hour, minute, second}) {
            sink.WriteUInt8(field);
        }
    }
    bool operator==(const BackDate&) const = default;
};
