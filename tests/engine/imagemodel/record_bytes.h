// Records in tests are compared as the bytes of a big-endian stream, written like "0B 01 00".
#pragma once

#include <cstdint>
#include <sstream>
#include <string>
#include <vector>

#include "engine/foundation/streams/stream_memory.h"
#include "engine/foundation/streams/streamable.h"

// Reading stops at the first token that is not hexadecimal, and the rest is dropped without an
// error. A value above FF keeps its low eight bits.
inline std::vector<std::uint8_t> FromHex(const std::string& text) {
    std::istringstream input(text);
    std::vector<std::uint8_t> bytes;
    for (unsigned value; input >> std::hex >> value;) {
        bytes.push_back(static_cast<std::uint8_t>(value));
    }
    return bytes;
}

// The space goes in front of each byte but the first, so empty input gives empty text. Byte 11
// splits into digits 0 and 11 and becomes "0B".
inline std::string ToHex(const std::vector<std::uint8_t>& bytes) {
    constexpr char digits[] = "0123456789ABCDEF";
    std::string text;
    for (const std::uint8_t byte : bytes) {
        if (!text.empty()) text += ' ';
        text += digits[byte >> 4];
        text += digits[byte & 15];
    }
    return text;
}

inline std::vector<std::uint8_t> WriteRecord(const CStreamable& record) {
    CStreamMemory stream;
    record.Write(stream);
    return stream.GetBytes();
}

// Returns how many bytes the record took.
inline std::int64_t ReadRecord(CStreamable& record, const std::vector<std::uint8_t>& bytes) {
    // Bytes left after the record cause no failure here; a caller that cares compares the result
    // with bytes.size().
    CStreamMemory stream(bytes);
    record.Read(stream);
    return stream.Tell();
}
