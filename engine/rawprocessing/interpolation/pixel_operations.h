// The arithmetic that the interpolation passes share. Samples are 16-bit values held in wider integers.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>

#include "engine/rawprocessing/raw_frame.h"
#include "engine/rawprocessing/rgb_image.h"

constexpr std::int32_t kSaturated = 65535;

constexpr bool IsEven(std::int32_t value) {
    return (value & 1) == 0;
}
constexpr bool IsGreenSite(std::int32_t x, std::int32_t y) {
    return !IsEven(x + y);
}
// The colour that a row holds beside green, and the one that it lacks.
constexpr int OwnChannel(std::int32_t row) {
    return 2 * (row & 1);
}
constexpr int OtherChannel(std::int32_t row) {
    return 2 - OwnChannel(row);
}
// The first red or blue site of a row from column x on.
constexpr std::int32_t FirstColorSite(std::int32_t x, std::int32_t y) {
    return x + IsGreenSite(x, y);
}

// The gain has 12 fraction bits.
constexpr std::uint16_t ScaleFixed12(std::int64_t value, std::int32_t gain) {
    return ClampToSample(value * gain >> 12);
}

constexpr std::uint32_t ScaleFixed12Unclamped(std::uint32_t value, std::uint32_t gain) {
    return static_cast<std::uint32_t>(std::uint64_t{value} * gain >> 12);
}

constexpr std::uint16_t ApplyChannelGain(std::int32_t value, int channel, const ChannelGains& gains) {
    return ClampToSample(value * gains[channel]);
}

constexpr std::uint32_t WeightedLuma(const std::uint16_t* rgb) {
    return (3 * rgb[0] + 4 * rgb[1] + rgb[2]) >> 3;
}

// The table has an entry for each sample value.
constexpr std::uint16_t LookupClamped(std::int32_t index, std::span<const std::uint16_t> table) {
    return index < 0 ? 0 : index > kSaturated ? kSaturated : table[index];
}

// A ratio is formed only with a divisor that is safely above the noise.
constexpr std::uint32_t ScaleByRatio(std::uint32_t value, std::uint32_t numerator, std::uint32_t divisor) {
    return divisor >= 128 ? std::min<std::uint32_t>(value * numerator / divisor, kSaturated) : value;
}

// The source pixel's colour at the target pixel's brightness (constant-hue interpolation).
inline std::uint32_t TransferRatio(const std::uint16_t* source, const std::uint16_t* target, int channel) {
    return ScaleByRatio(source[channel], target[kGreenChannel], source[kGreenChannel]);
}

constexpr std::int32_t ClampToRange4(std::int32_t value, std::int32_t a, std::int32_t b, std::int32_t c,
                                     std::int32_t d) {
    return std::clamp(value, std::min({a, b, c, d}), std::max({a, b, c, d}));
}

constexpr std::int32_t SumOfMiddleTwo(std::int32_t a, std::int32_t b, std::int32_t c, std::int32_t d) {
    return a + b + c + d - std::min({a, b, c, d}) - std::max({a, b, c, d});
}
constexpr std::int32_t Median4(std::int32_t a, std::int32_t b, std::int32_t c, std::int32_t d) {
    return (SumOfMiddleTwo(a, b, c, d) + 1) >> 1;
}

// The cubic (-1, 9, 9, -1) / 16 halfway between the inner samples.
constexpr std::int32_t Cubic4(std::int32_t innerA, std::int32_t outerA, std::int32_t innerB,
                              std::int32_t outerB) {
    return ClampToSample((9 * (innerA + innerB) - outerA - outerB) / 16);
}

// The same separably, at the centre of the square p[0], p[a], p[b], p[a + b].
inline std::int32_t CubicMidpoint2DPlane(const std::uint16_t* p, std::ptrdiff_t a, std::ptrdiff_t b) {
    const auto line = [&](std::ptrdiff_t o) { return Cubic4(p[o], p[o - b], p[o + b], p[o + 2 * b]); };
    return Cubic4(line(0), line(-a), line(a), line(2 * a));
}

// The greens of red and of blue rows differ a little. From the shadows to the midtones a green is blended
// more and more with the sum of its `count` diagonal neighbours, which are of the other kind.
inline std::int32_t SmoothGreenDiagonal(std::int32_t value, std::int32_t sum, std::int32_t count = 4) {
    constexpr std::int32_t low = 6553;
    constexpr std::int32_t high = 22000;
    if (value < low) return value;
    if (value >= high) return (sum + 4 * value) / (count + 4);
    const double weight = double(value - low) / (high - low) / (count + 4);
    // In this form equal greens stay exactly as they are.
    return static_cast<std::int32_t>(value + weight * (sum - count * value));
}
inline std::int32_t SmoothGreenDiagonal(const std::uint16_t* p, std::ptrdiff_t pitch) {
    return SmoothGreenDiagonal(*p, p[-pitch - 1] + p[-pitch + 1] + p[pitch - 1] + p[pitch + 1]);
}

// Bilinear interpolation from those neighbours of (x, y) for which `exists(x, y)` holds.
template <class Sample, class Exists>
std::array<std::int32_t, 3> InterpolateBilinearPixel(std::int32_t x, std::int32_t y, const Sample& sample,
                                                     const Exists& exists, bool rounds = false) {
    std::array<std::int32_t, 3> sums{};
    std::array<std::int32_t, 3> counts{};
    for (std::int32_t row = y - 1; row <= y + 1; ++row) {
        for (std::int32_t column = x - 1; column <= x + 1; ++column) {
            if (!exists(column, row)) continue;
            sums[ChannelAt(row, column)] += sample(column, row);
            ++counts[ChannelAt(row, column)];
        }
    }
    for (int channel = 0; channel < 3; ++channel) {
        sums[channel] = (sums[channel] + rounds * (counts[channel] / 2)) / std::max(counts[channel], 1);
    }
    sums[ChannelAt(y, x)] = sample(x, y);
    return sums;
}

// --- Green at red and blue sites by pattern recognition ---

// The four greens around a site, and which of them lie above their mean.
struct GreenPattern {
    enum Bit { kDown = 1, kRight = 2, kLeft = 4, kUp = 8 };

    GreenPattern(std::int32_t up, std::int32_t down, std::int32_t left, std::int32_t right)
        : up(up), down(down), left(left), right(right) {
        const std::int32_t mean = (up + down + left + right + 2) >> 2;
        bits = (down > mean) * kDown + (right > mean) * kRight + (left > mean) * kLeft + (up > mean) * kUp;
    }
    // green(dx, dy) reads a neighbour.
    template <class Green>
    static GreenPattern Around(const Green& green) {
        return {green(0, -1), green(0, 1), green(-1, 0), green(1, 0)};
    }

    bool IsStripe() const { return bits == kLeft + kRight || bits == kUp + kDown; }
    bool IsFallingCorner() const { return bits == kDown + kRight || bits == kUp + kLeft; }
    bool IsRisingCorner() const { return bits == kDown + kLeft || bits == kUp + kRight; }
    std::int32_t Median() const { return Median4(up, down, left, right); }
    std::int32_t Clamp(std::int32_t value) const { return ClampToRange4(value, up, down, left, right); }

    std::int32_t up, down, left, right;
    std::int32_t bits;
};

// The eight greens a knight's move away.
template <class Green>
std::int32_t SumFarGreens(const Green& green) {
    return green(-1, -2) + green(1, -2) + green(-2, -1) + green(2, -1) + green(-2, 1) + green(2, 1) +
           green(-1, 2) + green(1, 2);
}

// The median for flat areas and edges, a sharpened median for stripes, a diagonal cubic across corners.
template <class Green>
std::int32_t EstimateGreenByPattern(const Green& green) {
    const GreenPattern pattern = GreenPattern::Around(green);
    if (pattern.IsStripe()) return pattern.Clamp(2 * pattern.Median() - ((SumFarGreens(green) + 4) >> 3));
    if (!pattern.IsFallingCorner() && !pattern.IsRisingCorner()) return pattern.Median();
    const std::int32_t side = pattern.IsFallingCorner() ? 1 : -1;
    const auto mean = [](std::int32_t a, std::int32_t b) { return (a + b + 1) >> 1; };
    return pattern.Clamp(
        Cubic4(mean(pattern.up, green(-side, 0)), mean(green(-side, -2), green(-2 * side, -1)),
               mean(pattern.down, green(side, 0)), mean(green(side, 2), green(2 * side, 1))));
}

// Reads the greens around an output pixel.
inline auto GreensAround(const RgbImage& image, const std::uint16_t* pixel) {
    return [green = pixel + kGreenChannel, right = image.pixelStep, down = image.rowStep](
               std::int32_t dx, std::int32_t dy) -> std::int32_t { return green[dx * right + dy * down]; };
}

// --- Green at red and blue sites by colour ratios ---

struct ColorSite {
    std::uint32_t own;
    std::uint32_t green;
};

// When the ratio of a site's own colour to its green is further from 1 than that of both neighbours: the
// neighbour whose ratio is nearer to the site's. Otherwise null.
inline const ColorSite* FindRatioNeighbor(const ColorSite& before, const ColorSite& site,
                                          const ColorSite& after) {
    const auto isBelow = [](const ColorSite& a, const ColorSite& b) {
        return a.own * b.green < b.own * a.green;
    };
    if (site.own < site.green && isBelow(site, before) && isBelow(site, after)) {
        return isBelow(after, before) ? &after : &before;
    }
    if (site.green < site.own && isBelow(before, site) && isBelow(after, site)) {
        return isBelow(before, after) ? &after : &before;
    }
    return nullptr;
}

// A new green must not cross the site's own colour.
inline std::uint32_t KeepSideOfOwn(const ColorSite& site, std::uint32_t green) {
    return site.own < site.green ? std::max(green, site.own) : std::min(green, site.own);
}

// Moves an extreme ratio to its neighbour's: fully where red and blue are equal, not at all from 2 : 1 on.
inline std::uint32_t BlendGreenByRatio(const ColorSite& before, const ColorSite& site, const ColorSite& after,
                                       std::uint32_t otherMean) {
    const ColorSite* const neighbor = FindRatioNeighbor(before, site, after);
    if (!neighbor) return site.green;
    const std::uint32_t green = KeepSideOfOwn(site, ScaleByRatio(neighbor->green, site.own, neighbor->own));
    if (site.own == otherMean) return green;
    const auto [smaller, larger] = std::minmax(site.own, otherMean);
    if (larger >= 2 * smaller) return site.green;
    const double weight = 2 - double(larger) / smaller;
    return ClampToSample((1 - weight) * site.green + weight * green);
}

// Whether five values in a line go up and down in turn.
constexpr bool IsZigzagPeak(std::int32_t a, std::int32_t b, std::int32_t centre, std::int32_t d,
                            std::int32_t e) {
    return a > b && b < centre && centre > d && d < e;
}
constexpr bool IsZigzagValley(std::int32_t a, std::int32_t b, std::int32_t centre, std::int32_t d,
                              std::int32_t e) {
    return a < b && b > centre && centre < d && d > e;
}
constexpr bool IsZigzag(std::int32_t a, std::int32_t b, std::int32_t centre, std::int32_t d, std::int32_t e) {
    return IsZigzagPeak(a, b, centre, d, e) || IsZigzagValley(a, b, centre, d, e);
}

// The Bayer pattern is symmetric about its diagonal, so a pass along rows also serves columns.
inline RgbImage Transposed(const RgbImage& image) {
    return {image.origin, image.height, image.width, image.pixelStep, image.rowStep};
}

// The same pixels in the order in which they lie in memory.
inline RgbImage InMemoryOrder(RgbImage image) {
    if (std::abs(image.pixelStep) != 3) image = Transposed(image);
    return {image.Pixel(image.pixelStep < 0 ? image.width - 1 : 0, image.rowStep < 0 ? image.height - 1 : 0),
            image.width, image.height, std::abs(image.rowStep)};
}
