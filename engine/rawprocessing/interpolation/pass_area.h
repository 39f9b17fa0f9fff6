// What the adaptive and the kernel interpolation share. Both work on the pass area: the image's rectangle,
// shrunk to even bounds, so that its first pixel is red.
#pragma once

#include <array>
#include <functional>

#include "engine/colour/maths/color_matrix.h"
#include "engine/rawprocessing/interpolation/interpolation_image.h"

CXRect GetPassArea(const CInterpolationImage& image);
RgbImage GetPassOutput(const CInterpolationImage& image);

// Interpolates the odd rows and columns around the pass area bilinearly, and hands each of their pixels to
// finish.
void InterpolateBorderStrips(const CInterpolationImage& image,
                             const std::function<void(std::uint16_t* pixel)>& finish = {});
// Makes bright samples that a stored capture's mask marks as clipped saturated again.
void SaturateBrightDefects(const CInterpolationImage& image);

// From camera RGB to the luma and the two colour differences of ITU-R BT.601.
CColorMatrix GetLumaChromaMatrix();

// A matrix with 12 fraction bits, row by row.
using FixedMatrix = std::array<std::int32_t, 9>;
FixedMatrix ToFixed12(const CColorMatrix& matrix);

// The statistics of a window of 10 x 10 samples, for each of the four sites of the Bayer pattern.
struct WindowSums {
    static constexpr std::int32_t kHalf = 5;
    static constexpr std::int32_t kSize = 2 * kHalf;
    static constexpr std::uint32_t kCount = kHalf * kHalf;
    // Squares are shifted by this before they are added, so that their sums fit 32 bits.
    static constexpr std::int32_t kShift = 5;

    static constexpr std::uint32_t Square(std::uint32_t sample) { return sample * sample >> kShift; }

    // Whether the site's standard deviation is above roughly 11 % of its mean.
    bool IsTextured(int site) const {
        constexpr std::uint32_t tolerance = kCount * kCount * 40 >> kShift;
        const std::uint32_t level = sums[site] >> kShift;
        const std::uint32_t square = squares[site];
        const std::uint32_t power =
            square < UINT32_MAX / kCount ? square * kCount >> kShift : (square >> kShift) * kCount;
        return level >= 256 && power > level * level &&
               power - level * level > (level >> 8) * (level >> 8) * tolerance;
    }
    std::uint32_t GreenSum() const { return sums[1] + sums[2]; }

    std::array<std::uint32_t, 4> sums{};
    std::array<std::uint32_t, 4> squares{};
};
