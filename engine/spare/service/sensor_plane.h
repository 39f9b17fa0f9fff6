// Rectangles of a sensor and a view of its samples.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>

// Right and bottom are exclusive.
struct SensorRect {
    int left = 0;
    int top = 0;
    int right = 0;
    int bottom = 0;

    int Width() const { return right - left; }
    int Height() const { return bottom - top; }
    bool IsEmpty() const { return right <= left || bottom <= top; }
    bool Contains(int x, int y) const { return x >= left && x < right && y >= top && y < bottom; }
    SensorRect Columns(int first, int end) const { return {first, top, end, bottom}; }
    SensorRect Rows(int first, int end) const { return {left, first, right, end}; }
    SensorRect Inset(int x, int y) const { return {left + x, top + y, right - x, bottom - y}; }
    SensorRect Within(const SensorRect& other) const {
        return {std::max(left, other.left), std::max(top, other.top), std::min(right, other.right),
                std::min(bottom, other.bottom)};
    }
    bool operator==(const SensorRect&) const = default;
};

// The samples are not owned.
struct SensorPlane {
    std::uint16_t* samples = nullptr;
    int width = 0;
    int height = 0;

    explicit operator bool() const { return samples != nullptr; }
    std::uint16_t* Row(int y) const { return samples + std::size_t(y) * width; }
    std::uint16_t& At(int x, int y) const { return Row(y)[x]; }
    SensorRect Bounds() const { return {0, 0, width, height}; }
    std::span<std::uint16_t> All() const { return {samples, std::size_t(width) * height}; }
    std::span<std::uint8_t> Bytes() const {
        return {reinterpret_cast<std::uint8_t*>(samples), All().size_bytes()};
    }
    void CopyFrom(const SensorPlane& other) const { std::ranges::copy(other.All(), samples); }
};

// By SiteAt: red, green of the red rows, green of the blue rows, blue.
using PhaseMeans = std::array<int, 4>;

// The first of `size` places around a centre, moved so that all lie in [first, end).
constexpr int StartOfWindow(int centre, int size, int first, int end) {
    return std::max(std::min(centre - size / 2, end - size), first);
}

// The first place from `first` on that has the parity.
constexpr int FirstOfParity(int first, int parity) {
    return first + ((first ^ parity) & 1);
}
