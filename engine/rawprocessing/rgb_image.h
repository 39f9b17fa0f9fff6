#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

// A view of interleaved 16-bit RGB pixels, possibly rotated or mirrored. It owns nothing.
struct RgbImage {
    std::uint16_t* origin = nullptr;
    std::int32_t width = 0;
    std::int32_t height = 0;
    // In samples; either may be negative.
    std::ptrdiff_t rowStep = 0;
    std::ptrdiff_t pixelStep = 3;

    static RgbImage Packed(std::uint16_t* samples, std::int32_t width, std::int32_t height) {
        return {samples, width, height, std::ptrdiff_t{width} * 3};
    }

    std::uint16_t* Row(std::int32_t y) const { return origin + y * rowStep; }
    std::uint16_t* Pixel(std::int32_t x, std::int32_t y) const { return Row(y) + x * pixelStep; }
    bool Holds(std::int32_t x, std::int32_t y) const { return x >= 0 && x < width && y >= 0 && y < height; }
    std::size_t SampleCount() const { return std::size_t{3} * width * height; }
    bool IsEmpty() const { return width <= 0 || height <= 0; }

    RgbImage Part(std::int32_t x, std::int32_t y, std::int32_t partWidth, std::int32_t partHeight) const {
        return {Pixel(x, y), partWidth, partHeight, rowStep, pixelStep};
    }
    // For an image that is stored turned clockwise by 0, 90, 180 or 270 degrees: the view as the sensor saw
    // it.
    RgbImage Unrotated(std::int32_t degrees) const {
        if (IsEmpty()) return *this;
        if (degrees == 90) return {Pixel(width - 1, 0), height, width, -pixelStep, rowStep};
        if (degrees == 180) return {Pixel(width - 1, height - 1), width, height, -rowStep, -pixelStep};
        if (degrees == 270) return {Pixel(0, height - 1), height, width, pixelStep, -rowStep};
        return *this;
    }
};

inline void CopyPixel(const std::uint16_t* from, std::uint16_t* to) {
    to[0] = from[0];
    to[1] = from[1];
    to[2] = from[2];
}

// Both have the same size and do not overlap.
inline void CopyPixels(const RgbImage& from, const RgbImage& to) {
    for (std::int32_t y = 0; y < from.height; ++y) {
        for (std::int32_t x = 0; x < from.width; ++x) {
            CopyPixel(from.Pixel(x, y), to.Pixel(x, y));
        }
    }
}

// Truncates; what is not a number becomes 0.
template <class Value>
constexpr std::uint16_t ClampToSample(Value value) {
    return static_cast<std::uint16_t>(std::min<Value>(std::max<Value>(0, value), 65535));
}
