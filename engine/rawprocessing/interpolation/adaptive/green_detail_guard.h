// Prevents false colour where only green sees the detail: such a pixel gets its green as brightness and the
// window's colour. It judges the pixels whose window lies inside the pass area, row by row from left to
// right.
#pragma once

#include "engine/rawprocessing/interpolation/adaptive/interpolation_pass.h"
#include "engine/rawprocessing/interpolation/gradient_window.h"

class CGreenDetailGuard {
public:
    explicit CGreenDetailGuard(const CInterpolationPass& pass) : m_pass(pass) {}

    void BeginRow(std::int32_t row);
    // Moves the window. Returns false for a pixel that cannot be judged.
    bool AdvancePixel(std::int32_t column);
    bool IsGreenDetail(const WindowSums& window) const;
    void WriteRatioColour(const WindowSums& window, std::uint16_t* pixel) const;

    // All of the above, and a second test for fine patterns of low contrast. Returns whether it wrote the
    // pixel.
    bool Judge(std::int32_t column, const WindowSums& window, std::uint16_t* pixel);

private:
    bool IsAntiCorrelated() const;
    std::uint32_t SumBrighterSamples(int site, std::uint32_t sum) const;

    const CInterpolationPass& m_pass;
    CGradientWindow m_gradients;
    std::int32_t m_row = 0;
    std::int32_t m_column = 0;
    bool m_rowActive = false;
};
