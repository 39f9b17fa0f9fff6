// A second version of the window pass, and small routines of its family. No setting chooses them at present.
// Flat areas take their hue from a smaller window, grey patches count as flat, and the correction also finds
// isolated peaks and diagonal staircases.
#pragma once

#include "engine/rawprocessing/interpolation/adaptive/window_pass.h"

class CAdaptiveWindowPassVariant : public CAdaptiveWindowPass {
public:
    explicit CAdaptiveWindowPassVariant(const CInterpolationPass& pass);

private:
    void InterpolateRow(std::int32_t y) override;
    void CorrectRow(std::int32_t y, const RgbImage& corrected) override;

    bool IsGreyRegion(std::int32_t left, std::int32_t top) const;
    int FindPattern(std::int32_t x, std::int32_t y, std::uint8_t flags) const;
    void CorrectEdgeChroma(const Around& at, std::int32_t x, std::int32_t y, int pattern, LumaChroma& color);
    LumaChroma BandAverageColour(std::int32_t column, const std::uint8_t* flags) const;
    static void CorrectGreyPatch(const Around& at, LumaChroma& color);

    const std::int32_t m_innerHalf;
    CSlidingWindow m_inner;
    // The fractions of red and of blue in the four samples of a grey cell, in 1/65536.
    std::array<double, 2> m_greyFractions;
};

// Takes the mean of the two neighbours in each of four directions. Where a colour difference of the reference
// lies beyond all four, it becomes that of the direction with the nearest colour. Returns that direction.
std::int32_t ChooseChromaByDirection(const CInterpolationPass& pass, LumaChroma& reference, std::int32_t x,
                                     std::int32_t y, std::int32_t startDirection);
// Whether the greens around a pixel, two or more from the sides, vary clearly more than the reds and blues.
bool IsDetailPixel(const CInterpolationPass& pass, std::int32_t x, std::int32_t y);
// Bilinear, with the greens of both kinds of rows evened out.
void InterpolateBilinearPass(const CInterpolationPass& pass);
