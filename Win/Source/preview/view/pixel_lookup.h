#pragma once

// Maps the pixels of a screen picture through a lookup table for each channel.

#include <array>
#include <cstdint>
#include <span>

using LevelTable = std::array<std::uint8_t, 256>;

struct LevelTables {
    LevelTable red;
    LevelTable green;
    LevelTable blue;
};

class PixelLookup {
public:
    explicit PixelLookup(const LevelTables& tables);

    // Four bytes for each pixel: blue, green, red, and one that becomes 0.
    void Apply(std::span<const std::uint8_t> from, std::uint8_t* to) const;

private:
    const LevelTables m_tables;
    // Blue, green, red; each entry is shifted to its channel's place in a pixel.
    std::array<std::array<std::uint32_t, 256>, 3> m_shifted;
};
