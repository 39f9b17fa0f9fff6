/*
 * Converts samples between compact codes and 16-bit values. The two table functions work in place
 * and are counterparts: packing squeezes eight values into seven words, and expanding needs a span
 * as long as the unpacked table.
 */
#include "engine/rawprocessing/sample_codes.h"

#include <algorithm>

#include "common/hot_loop.h"

// Each segment continues where the previous one ends: code 40 gives (40 - 24) * 64 = 1024, as (40
// - 8) * 32 would. The last endCode exceeds any byte, so the search succeeds.
std::uint16_t DecodeCompandedSample(std::uint8_t code) {
    struct Segment {
        std::int32_t endCode, origin, step;
    };
    static constexpr Segment segments[] = {{16, 0, 16},      {40, 8, 32},     {120, 24, 64},
                                           {168, 72, 128},   {216, 120, 256}, {232, 168, 512},
                                           {248, 200, 1024}, {256, 224, 2048}};
    const Segment& segment =
        *std::ranges::find_if(segments, [&](const Segment& s) { return code < s.endCode; });
    return static_cast<std::uint16_t>((code - segment.origin) * segment.step);
}

HOT_LOOP void ByteSwapInt16Array(std::span<std::uint16_t> values) {
    for (std::uint16_t& value : values) {
        value = static_cast<std::uint16_t>(value << 8 | value >> 8);
    }
}

std::size_t PackTable14Bit(std::span<std::uint16_t> values) {
    std::size_t words = 0;
    std::uint32_t bits = 0;
    std::int32_t bitCount = 0;
    for (const std::uint32_t value : values) {
        // Rounds to the nearest multiple of 4; the cap keeps 65535 from becoming 16384, which
        // needs 15 bits.
        bits = bits << 14 | std::min((value + 2) >> 2, 0x3FFFU);
        bitCount += 14;
        if (bitCount >= 16) {
            bitCount -= 16;
            values[words++] = static_cast<std::uint16_t>(bits >> bitCount);
        }
    }
    // Left-aligns the remaining bits, as ExpandTable14Bit expects them.
    if (bitCount > 0) values[words++] = static_cast<std::uint16_t>(bits << (16 - bitCount));
    return words;
}

// From the end backwards: a value never lies before the words that hold its code.
void ExpandTable14Bit(std::span<std::uint16_t> values) {
    for (std::size_t i = values.size(); i-- > 0;) {
        const std::size_t word = i * 14 / 16;
        const std::size_t skipped = i * 14 % 16;
        // With at most 2 bits skipped, the code fits in one word, and the next may lie past the
        // end.
        const std::uint32_t bits = std::uint32_t{values[word]} << 16 | (skipped > 2 ? values[word + 1] : 0);
        values[i] = static_cast<std::uint16_t>(bits << skipped >> 16 & 0xFFFC);
    }
}
