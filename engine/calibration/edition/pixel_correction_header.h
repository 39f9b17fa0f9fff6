#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "engine/rawprocessing/records/packed_block.h"

// The start of a file of pixel correction data; little-endian. Fields without a meaning here are carried
// along.
struct PixelCorrectionHeader {
    static constexpr std::size_t kSize = 192;
    static constexpr std::uint32_t kMagic = 0x4E494147;  // "GAIN"
    static constexpr std::uint32_t kBlockSize = 512;
    static constexpr std::uint32_t kKernelRecordSize = 20;
    // With any of these, black rows, offsets and gains are stored in a variable-length code.
    enum Flag : std::uint32_t {
        kPredicted = 1,
        kCoarseOffsets = 2,
        kCoarseGains = 4,
        kVariableLength = 8,
    };

    // False when there are fewer than kSize bytes.
    bool Read(std::span<const std::uint8_t> bytes);
    // headerLength bytes.
    std::vector<std::uint8_t> Write() const;
    // Where the image begins in a readout.
    std::int32_t GetFirstColumn() const { return leftMargin - xOffset; }
    std::int32_t GetFirstRow() const { return topMargin - yOffset; }
    std::size_t GetPixelCount() const { return std::size_t{width} * height; }

    std::uint32_t magic = kMagic;
    std::uint32_t fileLength = 0;
    std::array<std::uint32_t, 4> reserved{1, 1, 1, 1};
    std::uint32_t headerLength = kBlockSize;
    std::uint32_t flags = 0;
    std::int16_t version = 5;
    BackDate date{2004, 6, 29, 17, 22, 41};
    std::uint8_t kernelShift = 14;
    std::uint16_t reservedAfterShift = 0;
    std::uint16_t width = 3884;
    std::uint16_t height = 2592;
    std::uint16_t xOffset = 4;
    std::uint16_t yOffset = 4;
    std::array<std::uint16_t, 2> farCorner{3880, 2588};
    std::uint16_t blackRows = 0;
    std::uint16_t leftMargin = 64;
    std::uint16_t topMargin = 48;
    // In the readout.
    std::uint16_t firstBlackRow = 6;
    // In 1/256 degrees Celsius.
    std::uint16_t temperature = 5632;
    std::uint16_t checkSum = 0;
    std::array<std::int16_t, 10> backValues{13, 3444, 3940, 514, 618, 8099, -526, -21, -2852, 9631};
    std::uint16_t rangeCount = 2;
    std::uint16_t reservedAfterCount = 0;
    std::uint32_t blackOffset = 0;
    std::uint32_t offsetGainOffset = 0;
    std::uint32_t rowKernelsOffset = 0;
    std::uint32_t defectsOffset = 0;
    std::uint32_t rowKernelSize = kKernelRecordSize;
    // Pairs of key and value, sorted by key.
    std::array<std::array<std::uint16_t, 2>, 10> ranges{{{0, 0}, {65535, 65535}}};
};
