/*
 * Turns numbers, arrays and texts into bytes and back on top of the virtual Read and Write. Single
 * words pass through WriteWord and ReadWord, arrays through WriteArray and ReadArray; these swap
 * bytes when MustSwap finds that the stream's order differs from the machine's, so the order must
 * be set before the first value moves. Missing numbers read as 0 without an error; only the counts
 * of the array readers tell.
 */
#include "engine/foundation/streams/stream.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "common/hot_loop.h"
#include "engine/foundation/streams/file_spec.h"

namespace {

// Arrays are converted and written in pieces of this size.
constexpr std::int32_t kChunkBytes = 20480;
// Reading needs no buffer, so its pieces are as large as the processor's cache holds for the conversion.
constexpr std::int32_t kReadChunkBytes = 262144;

std::uint16_t SwapBytes(std::uint16_t value) {
    return __builtin_bswap16(value);
}
std::uint32_t SwapBytes(std::uint32_t value) {
    return __builtin_bswap32(value);
}

HOT_LOOP void SwapArray(std::uint16_t* values, std::int32_t count) {
    for (std::int32_t i = 0; i < count; ++i)
        values[i] = __builtin_bswap16(values[i]);
}
HOT_LOOP void SwapArray(std::uint32_t* values, std::int32_t count) {
    for (std::int32_t i = 0; i < count; ++i)
        values[i] = __builtin_bswap32(values[i]);
}

// A big-endian stream on a little-endian machine compares true with false, so its words are
// swapped; when both orders agree, the bytes go through unchanged.
bool MustSwap(const CStream& stream) {
    return stream.IsBigEndian() != (std::endian::native == std::endian::big);
}

template <class Word>
void WriteWord(CStream& stream, Word value) {
    if (MustSwap(stream)) value = SwapBytes(value);
    stream.Write(&value, sizeof value);
}

template <class Word>
Word ReadWord(CStream& stream) {
    Word value = 0;
    // One missing byte makes the whole value 0, so that half a word is not taken for a number.
    if (stream.Read(&value, sizeof value) != sizeof value) return 0;
    return MustSwap(stream) ? SwapBytes(value) : value;
}

template <class Word>
void WriteArray(CStream& stream, const Word* values, std::int32_t count) {
    // Words are swapped in this copy because the caller's array must stay as it is. It holds 5120
    // 32-bit values, so 12000 of them go out as 5120, 5120 and 1760.
    Word chunk[kChunkBytes / sizeof(Word)];
    const bool swap = MustSwap(stream);
    while (count > 0) {
        const std::int32_t chunkCount = std::min<std::int32_t>(count, std::size(chunk));
        std::memcpy(chunk, values, chunkCount * sizeof(Word));
        if (swap) SwapArray(chunk, chunkCount);
        stream.Write(chunk, chunkCount * static_cast<std::int32_t>(sizeof(Word)));
        values += chunkCount;
        count -= chunkCount;
    }
}

template <class Word>
std::int32_t ReadArray(CStream& stream, Word* values, std::int32_t count) {
    constexpr std::int32_t wordSize = sizeof(Word);
    const bool swap = MustSwap(stream);
    std::int32_t done = 0;
    while (done < count) {
        const std::int32_t chunkCount = std::min(count - done, kReadChunkBytes / wordSize);
        // Reads in place and counts whole values only: when 5 32-bit values are wanted and 10
        // bytes come, readCount is 2.
        const std::int32_t readCount = stream.Read(values + done, chunkCount * wordSize) / wordSize;
        if (swap) SwapArray(values + done, readCount);
        done += readCount;
        if (readCount < chunkCount) break;
    }
    // Clears the values that did not come, with the stray bytes of one that came in part. The
    // maximum keeps the range empty for a negative count.
    std::fill(values + done, values + std::max(done, count), Word{0});
    return done;
}

}  // namespace

CFileSpec CStream::GetFileSpec() const {
    return {};
}

void CStream::WriteUInt16(std::uint16_t value) {
    WriteWord(*this, value);
}

void CStream::WriteUInt32(std::uint32_t value) {
    WriteWord(*this, value);
}

void CStream::WriteFloat(float value) {
    WriteUInt32(std::bit_cast<std::uint32_t>(value));
}

// 1.0 has the high word 0x3FF00000 and the low word 0: a big-endian stream gets the 0 first, a
// little-endian one 0x3FF00000. WriteUInt32 then orders the bytes within each word. ReadDouble
// relies on the same word order, so the two must change together.
void CStream::WriteDouble(double value) {
    const auto bits = std::bit_cast<std::uint64_t>(value);
    const auto low = static_cast<std::uint32_t>(bits);
    const auto high = static_cast<std::uint32_t>(bits >> 32);
    WriteUInt32(m_bigEndian ? low : high);
    WriteUInt32(m_bigEndian ? high : low);
}

void CStream::WriteCString(const char* text) {
    Write(text, static_cast<std::int32_t>(std::strlen(text) + 1));
}

std::uint8_t CStream::ReadUInt8() {
    std::uint8_t value = 0;
    Read(&value, 1);
    return value;
}

std::uint16_t CStream::ReadUInt16() {
    return ReadWord<std::uint16_t>(*this);
}

std::uint32_t CStream::ReadUInt32() {
    return ReadWord<std::uint32_t>(*this);
}

float CStream::ReadFloat() {
    return std::bit_cast<float>(ReadUInt32());
}

double CStream::ReadDouble() {
    std::uint32_t words[2];
    // With only one of the two words there the result is 0, not a number made of one half.
    if (ReadInt32Array(words, 2) != 2) return 0;
    const std::uint64_t low = m_bigEndian ? words[0] : words[1];
    const std::uint64_t high = m_bigEndian ? words[1] : words[0];
    return std::bit_cast<double>(high << 32 | low);
}

void CStream::ReadCString(char* buffer, std::int16_t maximum) {
    for (std::int16_t i = 0; i < maximum; ++i) {
        // Past the end of the data ReadUInt8 gives 0, which closes the text and ends the loop.
        buffer[i] = static_cast<char>(ReadUInt8());
        if (buffer[i] == 0) return;
    }
}

std::string CStream::ReadString() {
    std::string text;
    char character = 0;
    while (Read(&character, 1) == 1 && character != 0)
        text += character;
    return text;
}

void CStream::WriteInt16Array(const std::uint16_t* values, std::int32_t count) {
    WriteArray(*this, values, count);
}

void CStream::WriteInt16Array(const std::int16_t* values, std::int32_t count) {
    // The language lets signed and unsigned words of one size share memory, and swapping looks
    // only at the bits.
    WriteArray(*this, reinterpret_cast<const std::uint16_t*>(values), count);
}

void CStream::WriteInt32Array(const std::uint32_t* values, std::int32_t count) {
    WriteArray(*this, values, count);
}

void CStream::WriteInt32Array(const std::int32_t* values, std::int32_t count) {
    WriteArray(*this, reinterpret_cast<const std::uint32_t*>(values), count);
}

std::int32_t CStream::ReadInt16Array(std::uint16_t* values, std::int32_t count) {
    return ReadArray(*this, values, count);
}

std::int32_t CStream::ReadInt16Array(std::int16_t* values, std::int32_t count) {
    return ReadArray(*this, reinterpret_cast<std::uint16_t*>(values), count);
}

std::int32_t CStream::ReadInt32Array(std::uint32_t* values, std::int32_t count) {
    return ReadArray(*this, values, count);
}

std::int32_t CStream::ReadInt32Array(std::int32_t* values, std::int32_t count) {
    return ReadArray(*this, reinterpret_cast<std::uint32_t*>(values), count);
}
