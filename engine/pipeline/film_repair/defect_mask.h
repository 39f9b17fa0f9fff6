#pragma once

#include <cstdint>
#include <cstring>

// What is wrong with a pixel. The line labels name the direction in which a line runs.
enum DefectLabel : std::uint8_t {
    kClean = 0,
    kIsolatedPoint = 1,
    kVerticalLine = 2,
    kHorizontalLine = 3,
    // From the upper left to the lower right.
    kFallingLine = 4,
    // From the upper right to the lower left.
    kRisingLine = 5,
    kScratchBody = 7,
    kDust = 8,
    // Next to dust and dark itself, or a gap between dust pixels.
    kDustHalo = 9,
    kHole = 11,
};

constexpr bool IsLineLabel(std::uint8_t label) {
    return label >= kVerticalLine && label <= kRisingLine;
}
constexpr bool IsScratchLabel(std::uint8_t label) {
    return IsLineLabel(label) || label == kScratchBody;
}

// A view of the labels of a band of lines, one byte for each pixel.
struct DefectMask {
    std::uint8_t* labels;
    std::int32_t width;
    std::int32_t firstLine;
    std::int32_t lastLine;

    std::uint8_t* Row(std::int32_t line) const { return labels + std::ptrdiff_t{line - firstLine} * width; }
    std::uint8_t& At(std::int32_t x, std::int32_t line) const { return Row(line)[x]; }
    bool Contains(std::int32_t x, std::int32_t line) const {
        return x >= 0 && x < width && line >= firstLine && line <= lastLine;
    }
    std::size_t GetPixelCount() const {
        return lastLine < firstLine ? 0 : std::size_t(lastLine - firstLine + 1) * width;
    }
};

// The first pixel from x on that has a label, or the width. Nearly all pixels are clean and are passed eight
// at a time.
inline std::int32_t FindLabel(const std::uint8_t* row, std::int32_t x, std::int32_t width) {
    while (x + 8 <= width) {
        std::uint64_t eight;
        std::memcpy(&eight, row + x, 8);
        if (eight != 0) break;
        x += 8;
    }
    while (x < width && row[x] == kClean) {
        ++x;
    }
    return x;
}
