#pragma once

#include <cstdint>

// The size of a preview scan in pixels, at the resolution that leads to it.
class CScanSpec {
public:
    CScanSpec() = default;
    CScanSpec(std::uint32_t resolution, std::uint32_t width, std::uint32_t height, std::uint32_t left = 0,
              std::uint32_t top = 0)
        : m_resolution(resolution), m_width(width), m_height(height), m_left(left), m_top(top) {}

    std::uint32_t GetResolution() const { return m_resolution; }
    std::uint32_t GetWidth() const { return m_width; }
    std::uint32_t GetHeight() const { return m_height; }
    std::uint32_t GetLeft() const { return m_left; }
    std::uint32_t GetTop() const { return m_top; }
    std::uint32_t GetPixelCount() const { return m_width * m_height; }

    // Changes all sizes with the resolution; fractions are cut off.
    void Rescale(std::uint32_t resolution);
    void FitPixelCount(std::uint32_t limit);
    void FitLongSide(std::uint32_t limit);

private:
    std::uint32_t m_resolution = 0;
    std::uint32_t m_width = 0;
    std::uint32_t m_height = 0;
    std::uint32_t m_left = 0;
    std::uint32_t m_top = 0;
};
