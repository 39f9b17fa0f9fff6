// Lets one function template read or write a record in both of its forms.
#pragma once

#include "engine/foundation/streams/stream.h"
#include "engine/rawprocessing/records/packed_block.h"

// Counts from the current position to the end of the stream.
inline bool HoldsBytes(CStream& stream, std::size_t count) {
    return stream.GetSize() - stream.Tell() >= static_cast<std::int64_t>(count);
}

// Includes the filler of an odd end: 227 bytes from offset 0 need a block of 228.
inline bool HoldsBytes(const CPackedReader& reader, std::size_t count) {
    return reader.Holds(count);
}

// The length check comes first, so that a stream which is too short leaves the words untouched.
inline bool ReadWords(CStream& stream, std::span<std::uint16_t> words) {
    const auto count = static_cast<std::int32_t>(words.size());
    return HoldsBytes(stream, words.size_bytes()) && stream.ReadInt16Array(words.data(), count) == count;
}

// On failure the words and the reader's offset stay as they were.
inline bool ReadWords(CPackedReader& reader, std::span<std::uint16_t> words) {
    return reader.ReadArray(words);
}

inline void WriteWords(CStream& stream, std::span<const std::uint16_t> words) {
    stream.WriteInt16Array(words.data(), static_cast<std::int32_t>(words.size()));
}

// Reports no failure itself; the writer's IsOK() tells whether everything fitted.
inline void WriteWords(CPackedWriter& writer, std::span<const std::uint16_t> words) {
    writer.WriteArray(words);
}
