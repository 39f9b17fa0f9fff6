// The sums of absolute differences between neighbouring samples of each colour, in a window of 10 x 10
// samples that slides along a mosaic. Where only green varies, the detail is too fine for red and blue to see
// it.
#pragma once

#include <cstdlib>

#include "engine/rawprocessing/interpolation/pass_area.h"

class CGradientWindow {
public:
    // How many differences each sum has.
    static constexpr std::int32_t kGreenPairs = (WindowSums::kSize - 1) * (WindowSums::kSize - 1);
    static constexpr std::int32_t kColorPairs = WindowSums::kSize * (WindowSums::kHalf - 1);

    // The window is a stack of lines, rows or columns, and slides from line to line. `corner` is its first
    // sample; `line` and `position` are that sample's coordinates along and across the direction of travel.
    void Begin(const std::uint16_t* corner, std::ptrdiff_t lineStep, std::ptrdiff_t sampleStep,
               std::int32_t line, std::int32_t position) {
        *this = {};
        m_corner = corner;
        m_lineStep = lineStep;
        m_sampleStep = sampleStep;
        m_line = line;
        m_position = position;
        for (std::int32_t i = 0; i < WindowSums::kSize; ++i) {
            Count(i, -std::min(i, 2), 1);
        }
    }
    void Advance() {
        Count(0, 2, -1);
        m_corner += m_lineStep;
        ++m_line;
        Count(WindowSums::kSize - 1, -2, 1);
    }

    std::int64_t Red() const { return m_colors[0]; }
    std::int64_t Blue() const { return m_colors[1]; }
    std::int64_t Green() const { return m_green; }

private:
    // Adds or subtracts the differences inside a line, and those to the lines up to `reach` away from it.
    void Count(std::int32_t index, std::int32_t reach, std::int32_t sign) {
        const std::uint16_t* const samples = m_corner + index * m_lineStep;
        const std::ptrdiff_t next = reach < 0 ? -m_lineStep : m_lineStep;
        const std::int32_t line = m_line + index;
        std::int32_t color = 0;
        std::int32_t green = 0;
        for (std::int32_t i = 0; i < WindowSums::kSize; ++i) {
            const std::uint16_t* const p = samples + i * m_sampleStep;
            if (((line + m_position + i) & 1) == 0) {
                if (i + 2 < WindowSums::kSize) color += std::abs(*p - p[2 * m_sampleStep]);
                if (std::abs(reach) == 2) color += std::abs(*p - p[2 * next]);
            } else if (reach != 0) {
                if (i > 0) green += std::abs(*p - p[next - m_sampleStep]);
                if (i + 1 < WindowSums::kSize) green += std::abs(*p - p[next + m_sampleStep]);
            }
        }
        m_colors[line & 1] += sign * color;
        m_green += sign * green;
    }

    const std::uint16_t* m_corner = nullptr;
    std::ptrdiff_t m_lineStep = 0;
    std::ptrdiff_t m_sampleStep = 0;
    std::int32_t m_line = 0;
    std::int32_t m_position = 0;
    std::int32_t m_colors[2] = {};
    std::int32_t m_green = 0;
};
