// Interpolates the pixels that the window pass finds textured: green by pattern recognition, checked against
// the colour ratios along both axes, then red and blue by colour ratios. Pixels must come row by row, from
// left to right; it prepares the output ahead of them.
#pragma once

#include <optional>
#include <vector>

#include "engine/rawprocessing/interpolation/adaptive/interpolation_pass.h"

// One byte for each column of a row. The window pass owns the bytes of the present and of the previous row.
enum PixelFlag : std::uint8_t {
    // For how many more rows a saturated sample of this column lies in the window.
    kSaturationCountdown = 0x0F,
    kGreyPatch = 0x10,
    // The red or blue site of this column in this row or the next has its green and its own colour.
    kColorSitePrepared = 0x20,
    kEdgeDirected = 0x80,
};

class CEdgeDirected {
public:
    explicit CEdgeDirected(const CInterpolationPass& pass);

    void BeginRow(std::int32_t y, std::uint8_t* flags, const std::uint8_t* previousFlags);
    // With window sums, the options may ask to take the colour of bright detail from them.
    void InterpolatePixelEdgeDirected(std::int32_t x, const WindowSums* window);

private:
    using Rgb = std::array<std::uint16_t, 3>;

    void PrepareColorSites(std::int32_t x);
    ColorSite EstimateGreenAt(std::int32_t x, std::int32_t y) const;
    void CheckGreenByRatios(std::int32_t x);
    bool TakeColorFromWindow(std::int32_t x, const WindowSums& window) const;
    // A pixel of this row or of the two above as it was before its ratio check.
    const std::uint16_t* Unchecked(std::int32_t x, std::int32_t y) const;

    const CInterpolationPass& m_pass;
    std::int32_t m_y = 0;
    std::uint8_t* m_flags = nullptr;
    const std::uint8_t* m_previousFlags = nullptr;
    std::int32_t m_rowsWithGreens = 1;
    std::vector<std::optional<Rgb>> m_results[3];
};
