// Writes 16-bit samples in either byte order, and leaves them and the stream's own order as they are.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <vector>

#include "engine/foundation/streams/stream.h"
#include "engine/rawprocessing/sample_codes.h"

inline void WriteSamples(CStream& stream, std::span<const std::uint16_t> samples, bool swap) {
    // Small enough to stay in the cache between swapping and writing.
    constexpr std::size_t pieceSize = 128 * 1024;
    std::vector<std::uint16_t> swapped;
    while (!samples.empty()) {
        std::span<const std::uint16_t> piece = samples.first(std::min(samples.size(), pieceSize));
        samples = samples.subspan(piece.size());
        if (swap) {
            swapped.assign(piece.begin(), piece.end());
            ByteSwapInt16Array(swapped);
            piece = swapped;
        }
        stream.Write(piece.data(), static_cast<std::int32_t>(piece.size_bytes()));
    }
}
