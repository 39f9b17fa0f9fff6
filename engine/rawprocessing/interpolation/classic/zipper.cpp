// The rules are the same in every rotation, so this pass works on the rows as they lie in memory.
#include "engine/rawprocessing/interpolation/classic/classic_chain.h"
#include "engine/rawprocessing/interpolation/pixel_operations.h"

namespace {

// The first two directions are bits that add up to kBoth. The diagonals are found only when
// neither is set and are never combined.
enum Oscillation { kNone = 0, kVertical = 1, kHorizontal = 2, kBoth = 3, kRising = 4, kFalling = 8 };

struct Around {
    std::int32_t operator()(std::int32_t dx, std::int32_t dy, int channel = kGreenChannel) const {
        // The row pointers are indexed from the pixel's own row, so dy may be negative.
        return rows[dy][3 * (x + dx) + channel];
    }
    std::int32_t MeanOfNeighbors(std::int32_t dx, std::int32_t dy) const {
        const Around& green = *this;
        return (green(dx, dy - 1) + green(dx, dy + 1) + green(dx - 1, dy) + green(dx + 1, dy) + 2) >> 2;
    }

    const std::uint16_t* const* rows;
    std::int32_t x;
};

// A diagonal edge whose dark side lies towards (dx, 0) and (0, dy), and along which the green oscillates.
Oscillation FindAlongEdge(const Around& green) {
    const std::int32_t mean = green.MeanOfNeighbors(0, 0);
    const std::int32_t dx = green(-1, 0) < green(1, 0) ? -1 : 1;
    const std::int32_t dy = green(0, -1) < green(0, 1) ? -1 : 1;
    // Both dark sides must be below 3/4 of the mean and both light sides above 4/3 of it. Dark
    // sides of 600 and light sides of 1400 give a mean of 1000 and pass, as the limits are 750 and
    // about 1333.
    if (4 * std::max(green(dx, 0), green(0, dy)) >= 3 * mean ||
        4 * mean >= 3 * std::min(green(-dx, 0), green(0, -dy)))
        return kNone;
    const auto hasSameEdge = [&](std::int32_t x, std::int32_t y) {
        const std::int32_t around = green.MeanOfNeighbors(x, y);
        return std::max(green(x + dx, y), green(x, y + dy)) < around &&
               std::min(green(x - dx, y), green(x, y - dy)) > around;
    };
    // These two lie along the edge. The centre must be darker or lighter than both, and each must
    // show the same edge, though with no minimum contrast.
    const std::int32_t first = green(dx, -dy);
    const std::int32_t second = green(-dx, dy);
    const bool standsOut = green(0, 0) < std::min(first, second) || green(0, 0) > std::max(first, second);
    if (!standsOut || !hasSameEdge(dx, -dy) || !hasSameEdge(-dx, dy)) return kNone;
    // With the dark side to the left and above, the edge runs from bottom left to top right, which
    // is rising.
    return dx == dy ? kRising : kFalling;
}

Oscillation FindOscillation(const Around& green, bool isInnerColumn, bool isInnerRow) {
    const bool vertical =
        isInnerRow && IsZigzag(green(0, -2), green(0, -1), green(0, 0), green(0, 1), green(0, 2));
    const bool horizontal =
        isInnerColumn && IsZigzag(green(-2, 0), green(-1, 0), green(0, 0), green(1, 0), green(2, 0));
    if (vertical || horizontal)
        return static_cast<Oscillation>(vertical * kVertical + horizontal * kHorizontal);
    // Checking the edge at the diagonal neighbours reads two pixels away, so both directions must
    // be inner. A straight zigzag takes precedence.
    return isInnerColumn && isInnerRow ? FindAlongEdge(green) : kNone;
}

void ApplyZipperFilter(const Around& at, Oscillation oscillation, std::uint16_t* pixel) {
    const std::int32_t dx = oscillation == kVertical ? 0 : 1;
    const std::int32_t dy = oscillation == kHorizontal ? 0 : oscillation == kRising ? -1 : 1;
    for (int c = 0; c < 3; ++c) {
        // All three channels are smoothed, though green alone decided. Along a line the weights
        // are 1, 2, 1: 100, 200, 100 gives 602 >> 2 = 150. For kBoth the centre weighs 4 of 8. The
        // added half of the divisor rounds to nearest.
        pixel[c] = static_cast<std::uint16_t>(
            oscillation == kBoth
                ? (4 * at(0, 0, c) + at(0, -1, c) + at(0, 1, c) + at(-1, 0, c) + at(1, 0, c) + 4) >> 3
                : (at(-dx, -dy, c) + 2 * at(0, 0, c) + at(dx, dy, c) + 2) >> 2);
    }
}

}  // namespace

void SuppressZipperArtefacts(const CInterpolationImage& image) {
    const RgbImage view = InMemoryOrder(image.m_Output);
    FilterInPlace(view, 2, {}, [&](const std::uint16_t* const* rows, std::int32_t y, std::uint16_t* output) {
        // The outermost pixels are left alone. In the next ring only the zigzag test along the
        // border can run, since the other would read outside the image.
        if (y == 0 || y == view.height - 1) return;
        for (std::int32_t x = 1; x < view.width - 1; ++x) {
            const Around around{rows, x};
            const Oscillation oscillation =
                FindOscillation(around, x >= 2 && x < view.width - 2, y >= 2 && y < view.height - 2);
            if (oscillation != kNone) ApplyZipperFilter(around, oscillation, output + 3 * x);
        }
    });
}
