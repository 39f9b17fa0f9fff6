// The places in BackInfo::block, the settings that an old back's sensor unit holds.
#pragma once

#include <cstddef>
#include <cstdint>

enum OldInfoPlace : std::size_t {
    kInfoVersionWord = 2,
    // Sixteen of three bytes.
    kInfoTriples = 4,
    // Four of six bytes. The first word of the first is 0 when the sensor cannot be moved.
    kInfoChannels = 60,
    kInfoLevelWord = 88,
    kInfoOffsetWord = 90,
    kInfoBigValue = 92,
    kInfoLowBits = 98,
    kInfoFlagWord = 106,
    kInfoVariant = 108,
    kInfoOrientation = 110,
    // Three of 32 bits, which only older firmware has.
    kInfoMemoryValues = 116,
};

// Of the level word.
constexpr double DecodeOldGain(std::uint16_t code) {
    return 1 + 0.0087890625 * code;
}

// Of the offset word, in millivolts.
constexpr double DecodeOldOffset(std::uint16_t code) {
    constexpr double rangeOffsets[] = {0, 200, -200, -400};
    return (code & 0x80 ? -300.0 : 300.0) * (code & 0x7F) / 128 + rangeOffsets[code >> 8 & 3];
}
