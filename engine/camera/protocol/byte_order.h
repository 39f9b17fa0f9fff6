// Numbers in the bytes that backs and their files hold. The caller has checked that the bytes are there.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

// A size above 4 keeps only the lowest four bytes, since the higher ones are shifted out.
inline std::uint32_t ReadLittleEndian(std::span<const std::uint8_t> bytes, std::size_t offset,
                                      std::size_t size) {
    std::uint32_t value = 0;
    // Runs from the last byte down, so that the most significant goes in first: 34 12 gives 0x12,
    // then 0x1234.
    for (std::size_t i = size; i-- > 0;)
        value = value << 8 | bytes[offset + i];
    return value;
}

inline std::uint32_t ReadBigEndian(std::span<const std::uint8_t> bytes, std::size_t offset,
                                   std::size_t size) {
    std::uint32_t value = 0;
    for (std::size_t i = 0; i < size; ++i)
        value = value << 8 | bytes[offset + i];
    return value;
}

// Byte 0 is the least significant.
constexpr std::uint8_t ByteOf(std::uint64_t value, std::size_t index) {
    // The index must stay below 8, as a shift by 64 bits or more is undefined.
    return static_cast<std::uint8_t>(value >> (8 * index));
}

inline void WriteLittleEndian(std::span<std::uint8_t> bytes, std::size_t offset, std::size_t size,
                              std::uint32_t value) {
    for (std::size_t i = 0; i < size; ++i)
        bytes[offset + i] = ByteOf(value, i);
}

inline void WriteBigEndian(std::span<std::uint8_t> bytes, std::size_t offset, std::size_t size,
                           std::uint32_t value) {
    // The highest of the `size` bytes goes first: 0x1234 in two bytes becomes 12 34.
    for (std::size_t i = 0; i < size; ++i)
        bytes[offset + i] = ByteOf(value, size - 1 - i);
}

// False too when the bytes end first.
inline bool HasTextAt(std::span<const std::uint8_t> bytes, std::size_t offset, std::string_view text) {
    // Checked first because substr throws for an offset past the end.
    return offset <= bytes.size() &&
           std::string_view(reinterpret_cast<const char*>(bytes.data()), bytes.size())
               .substr(offset)
               .starts_with(text);
}

// A view of the same memory, in the host's byte order, valid only while the samples live.
inline std::span<std::uint8_t> AsBytes(std::span<std::uint16_t> samples) {
    return {reinterpret_cast<std::uint8_t*>(samples.data()), samples.size_bytes()};
}
