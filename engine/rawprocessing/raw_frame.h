// The geometry of a sensor's frame and the layout of its colour filter array.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

// Red, green and blue, in this order.
using ChannelGains = std::array<double, 3>;
using ChannelLevels = std::array<std::uint32_t, 3>;
// Of a row's even and odd columns.
using ParityMeans = std::array<std::uint32_t, 2>;

constexpr int kRedChannel = 0;
constexpr int kGreenChannel = 1;
constexpr int kBlueChannel = 2;

// 1.0 in a gain map.
constexpr std::uint16_t kUnityGain = 0x8000;
// A sample from this level on has overflowed the sensor or its converter.
constexpr std::int32_t kClipLevel = 65280;

// The Bayer pattern is fixed to frame coordinates, margins included.
constexpr int ChannelAt(std::int32_t row, std::int32_t column) {
    return (row & 1) + (column & 1);
}

// Tells the two greens apart: red, green in a red row, green in a blue row, blue.
constexpr int SiteAt(std::int32_t row, std::int32_t column) {
    return (row & 1) * 2 + (column & 1);
}

// A frame of samples with masked margins around its active area.
struct RawFrame {
    std::int32_t width = 0;
    std::int32_t height = 0;
    std::int32_t leftMargin = 0;
    std::int32_t rightMargin = 0;
    std::int32_t topMargin = 0;
    std::int32_t bottomMargin = 0;

    // The first column and row after the active area.
    std::int32_t EndColumn() const { return width - rightMargin; }
    std::int32_t EndRow() const { return height - bottomMargin; }
    std::int32_t ActiveWidth() const { return EndColumn() - leftMargin; }
    std::int32_t ActiveHeight() const { return EndRow() - topMargin; }
    std::size_t SampleCount() const { return std::size_t(width) * height; }
    std::size_t RowStart(std::int32_t row) const { return std::size_t(row) * width; }
    bool IsActiveRow(std::int32_t row) const { return row >= topMargin && row < EndRow(); }
    bool HasActiveArea() const {
        return leftMargin >= 0 && rightMargin >= 0 && topMargin >= 0 && bottomMargin >= 0 &&
               std::int64_t{leftMargin} + rightMargin < width &&
               std::int64_t{topMargin} + bottomMargin < height;
    }
    bool operator==(const RawFrame&) const = default;
};
