// The forms in which backs store and send samples.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

// The linear value of an 8-bit code of a back's preview.
std::uint16_t DecodeCompandedSample(std::uint8_t code);

void ByteSwapInt16Array(std::span<std::uint16_t> values);

// Rounds the values to 14 bits and packs them in place, most significant bit first and without gaps, into
// words in host order. Returns the number of words used.
std::size_t PackTable14Bit(std::span<std::uint16_t> values);
// The reverse, in place: fills all of the span from the packed words at its start.
void ExpandTable14Bit(std::span<std::uint16_t> values);
