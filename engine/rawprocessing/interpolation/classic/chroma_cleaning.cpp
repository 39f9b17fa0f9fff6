/*
 * Filters the interpolated output in place: each pixel's two colour differences are cleaned first,
 * then its luminance is sharpened or limited. CleanChromaAndSharpen converts rows to opponent
 * colours in a ring of five, and CleanPixel computes a pixel from the 5 x 5 unfiltered colours
 * around it. The result goes straight back to RGB in the same image. The outer two rows and
 * columns are left as they are.
 */
#include <cmath>
#include <vector>

#include "engine/rawprocessing/interpolation/classic/classic_chain.h"
#include "engine/rawprocessing/interpolation/classic/opponent_space.h"
#include "engine/rawprocessing/interpolation/pixel_operations.h"

namespace {

struct Offset {
    std::int32_t dx;
    std::int32_t dy;
};
using NeighborOrder = std::array<Offset, 8>;

struct Around {
    // The pixel's own row is the middle one of five, so dx and dy may run from -2 to 2 and x must
    // stay two columns away from either side.
    const OpponentColor& operator()(std::int32_t dx, std::int32_t dy) const { return rows[2 + dy][x + dx]; }
    float Luminance(std::int32_t dx, std::int32_t dy) const { return (*this)(dx, dy).luminance; }
    // Of the pixel at an offset and of the three that quarter turns bring there.
    float SumTurned(std::int32_t dx, std::int32_t dy) const {
        return Luminance(dx, dy) + Luminance(-dy, dx) + Luminance(-dx, -dy) + Luminance(dy, -dx);
    }
    std::array<float, 4> Direct(float OpponentColor::*part) const {
        const Around& at = *this;
        return {at(-1, 0).*part, at(1, 0).*part, at(0, -1).*part, at(0, 1).*part};
    }

    const OpponentColor* const* rows;
    std::int32_t x;
};

// The order in which neighbours are tried is the sensor's, but the rows in memory may be rotated.
NeighborOrder GetNeighborOrder(const RgbImage& sensorView) {
    const auto toMemory = [](std::ptrdiff_t step) {
        const std::int32_t sign = step < 0 ? -1 : 1;
        return std::abs(step) == 3 ? Offset{sign, 0} : Offset{0, sign};
    };
    // In a view turned by a quarter, a step to the right can be one row down in memory, {0, 1},
    // and a step down one pixel back, {-1, 0}. The first neighbour {-1, 0} then becomes {0, -1}.
    const Offset right = toMemory(sensorView.pixelStep);
    const Offset down = toMemory(sensorView.rowStep);
    NeighborOrder order = {{{-1, 0}, {1, 0}, {-1, -1}, {-1, 1}, {0, -1}, {0, 1}, {1, -1}, {1, 1}}};
    for (Offset& offset : order) {
        offset = {offset.dx * right.dx + offset.dy * down.dx, offset.dx * right.dy + offset.dy * down.dy};
    }
    return order;
}

float RemoveSpike(float value, const std::array<float, 4>& neighbors) {
    // A value of 0 is never a spike, nor is one that only equals its most extreme neighbour. 900
    // among 100, 200, 300 and 200 becomes their mean, 200.
    const bool isSpike =
        value > 0 ? value > std::ranges::max(neighbors) : value < 0 && value < std::ranges::min(neighbors);
    return isSpike ? (neighbors[0] + neighbors[1] + neighbors[2] + neighbors[3]) / 4 : value;
}

float LimitChromaToNeighbours(float value, const std::array<float, 4>& neighbors) {
    // 500 among 80, 90, 120 and 200 becomes 80. A single neighbour at or below 0 brings a positive
    // value down to 0, and negative values are treated as the mirror image.
    if (value > 0) return std::min(value, std::max(std::ranges::min(neighbors), 0.0f));
    return std::max(value, std::min(std::ranges::max(neighbors), 0.0f));
}

void PickMostNeutral(const Around& at, const NeighborOrder& order, OpponentColor& color) {
    for (const auto& [dx, dy] : order) {
        const OpponentColor& candidate = at(dx, dy);
        // Both differences must shrink, and both come from the same neighbour, so no new hue is
        // mixed. The order matters: from (100, 100), trying (50, 90) before (80, 20) ends at (50,
        // 90), the reverse at (80, 20).
        if (std::abs(candidate.x) < std::abs(color.x) && std::abs(candidate.z) < std::abs(color.z)) {
            color.x = candidate.x;
            color.z = candidate.z;
        }
    }
}

float SharpenLuminance(const Around& at, const NeighborOrder& order, float blurred, float amount,
                       bool limitOvershoot) {
    const float luminance = at.Luminance(0, 0);
    if (limitOvershoot) {
        std::int32_t lowest = INT32_MAX;
        std::int32_t highest = INT32_MIN;
        std::int32_t sum = 0;
        for (const auto& [dx, dy] : order) {
            const auto level = static_cast<std::int32_t>(at.Luminance(dx, dy));
            lowest = std::min(lowest, level);
            highest = std::max(highest, level);
            sum += level;
        }
        // With neighbours from 1000 to 1200 and a mean of 1100 the range is 900 to 1300, so 1500
        // becomes 1300. A limited pixel is returned without sharpening, which would push it out of
        // the range again.
        const float limited = std::clamp<float>(luminance, 2 * lowest - (sum >> 3), 2 * highest - (sum >> 3));
        if (limited != luminance) return limited;
    }
    return luminance + amount * (luminance - blurred);
}

OpponentColor CleanPixel(const Around& at, const NeighborOrder& order, const ChromaCleaning& cleaning) {
    OpponentColor color = at(0, 0);
    // Stays 0 unless the type is kPickNeutral, so the other types sharpen by the full amount.
    // Otherwise it is taken before the colour is replaced: up to 1000 sharpens fully, 2000 by
    // half, 3000 and above not at all.
    float saturation = 0;
    if (cleaning.type == ChromaCleaning::kRemoveSpikes) {
        color.x = RemoveSpike(color.x, at.Direct(&OpponentColor::x));
        color.z = RemoveSpike(color.z, at.Direct(&OpponentColor::z));
    } else if (cleaning.type == ChromaCleaning::kPickNeutral) {
        saturation = std::max(std::abs(color.x), std::abs(color.z));
        if (saturation < 500) PickMostNeutral(at, order, color);
    }
    // The weights add up to 808: 256 + 4 * 94 + 4 * 35 + 4 * 5 + 8 * 2. The four far corners are
    // left out.
    const float blurred = (256 * color.luminance + 94 * at.SumTurned(1, 0) + 35 * at.SumTurned(1, 1) +
                           5 * at.SumTurned(2, 0) + 2 * (at.SumTurned(2, 1) + at.SumTurned(1, 2))) /
                          808;
    if (color.luminance > blurred * cleaning.brightFactor) {
        color.x = LimitChromaToNeighbours(color.x, at.Direct(&OpponentColor::x));
        color.z = LimitChromaToNeighbours(color.z, at.Direct(&OpponentColor::z));
    }
    // Saturated colours are not sharpened.
    const float amount =
        std::max(cleaning.amount, 0.0f) * std::clamp((3000 - saturation) * 0.0005f, 0.0f, 1.0f);
    color.luminance = SharpenLuminance(at, order, blurred, amount, cleaning.limitOvershoot);
    return color;
}

}  // namespace

void CleanChromaAndSharpen(const CInterpolationImage& image, const ChromaCleaning& cleaning,
                           const ProgressStage& progress) {
    const RgbImage view = InMemoryOrder(image.m_Output);
    // Taken from the unchanged output view, because the steps of the view in memory order no
    // longer tell the rotation.
    const NeighborOrder order = GetNeighborOrder(image.m_Output);
    const COpponentSpace space;
    ForEachBand(view, 2, progress, [&](const ImageBand& band) {
        std::vector<OpponentColor> ring(std::size_t{5} * view.width);
        const auto rowOf = [&](std::int32_t y) { return &ring[std::size_t(y % 5) * view.width]; };
        const std::int32_t first = std::max(band.first, 2);
        // Rows are converted two ahead of the one being written, so the ring holds a row's old
        // colours before it is overwritten. The first four turns only fill the ring.
        for (std::int32_t ahead = first - 2; ahead < std::min(band.end + 2, view.height); ++ahead) {
            const std::uint16_t* const source = band.Row(ahead);
            for (std::int32_t x = 0; x < view.width; ++x) {
                rowOf(ahead)[x] = space.FromRgb(source + 3 * x);
            }
            const std::int32_t y = ahead - 2;
            if (y < first) continue;
            const OpponentColor* const rows[] = {rowOf(y - 2), rowOf(y - 1), rowOf(y), rowOf(y + 1),
                                                 rowOf(y + 2)};
            for (std::int32_t x = 2; x < view.width - 2; ++x) {
                space.ToRgb(CleanPixel({rows, x}, order, cleaning), view.Pixel(x, y));
            }
        }
    });
}
