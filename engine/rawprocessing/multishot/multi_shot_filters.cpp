/*
 * Balances, smooths and sharpens RGB images in place. SmoothChroma and SmoothMicroStep convert the
 * image to luminance and chroma, filter the two separately and convert it back; without a
 * converter, the luminance filters work on all three channels instead. A filter is a kernel that
 * sees one sample through Neighbours, and FilterChannels runs it over the pixels inside a border.
 * A step that returns false ends the chain, and the conversion back is then skipped too.
 */
#include "engine/rawprocessing/multishot/multi_shot_filters.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "engine/rawprocessing/development/luma_chroma.h"

namespace {

// One sample of a row and those of its channel around it.
struct Neighbours {
    // Points at the entry of the middle row, so negative offsets reach the rows above.
    const std::uint16_t* const* rows;
    // Counts samples and not pixels, which is why At moves in steps of 3 to stay in the channel.
    std::int32_t index;

    std::int32_t At(std::int32_t right, std::int32_t down) const { return rows[down][index + 3 * right]; }
    std::int32_t Centre() const { return At(0, 0); }
    // The four positions that quarter turns make of this one.
    std::int32_t Ring(std::int32_t right, std::int32_t down) const {
        // (1, 0) gives the direct neighbours and (1, 1) the diagonal ones; (2, 1) and (1, 2)
        // together give the eight a knight's move away.
        return At(right, down) + At(-down, right) + At(-right, -down) + At(down, -right);
    }
    std::int32_t Orthogonal() const { return Ring(1, 0); }
    std::int32_t Diagonal() const { return Ring(1, 1); }
    // The weights 3 + 4 * 2 + 4 add up to 15, so a flat area keeps its level.
    std::int32_t Blurred() const { return (3 * Centre() + 2 * Orthogonal() + Diagonal()) / 15; }

    // For a peak or dip along a direction: how many of its two neighbours are the opposite.
    std::int32_t CountZigzags(std::int32_t right, std::int32_t down) const {
        const std::int32_t before = At(-right, -down);
        const std::int32_t after = At(right, down);
        const std::int32_t sign = Centre() > before && Centre() > after   ? 1
                                  : Centre() < before && Centre() < after ? -1
                                                                          : 0;
        // The sign lets one comparison serve peaks and dips, and 0 makes both fail. In 5, 1, 6, 2,
        // 2 the peak 6 has a dip on its left, as 5 > 1, but none on its right: the count is 1.
        return (sign * (At(-2 * right, -2 * down) - before) > 0) +
               (sign * (At(2 * right, 2 * down) - after) > 0);
    }
    std::int32_t SmoothedAlong(std::int32_t right, std::int32_t down) const {
        return (At(-right, -down) + 2 * Centre() + At(right, down)) / 4;
    }
};

// Replaces some channels of all pixels but those of the border by kernel(neighbours, x).
template <class Kernel>
bool FilterChannels(const RgbImage& image, std::int32_t border, std::int32_t firstChannel,
                    std::int32_t endChannel, const ProgressStage& progress, const Kernel& kernel) {
    return FilterInPlace(image, border, progress,
                         [&](const std::uint16_t* const* rows, std::int32_t y, std::uint16_t* output) {
                             if (y < border || y >= image.height - border) return;
                             for (std::int32_t channel = firstChannel; channel < endChannel; ++channel) {
                                 for (std::int32_t x = border; x < image.width - border; ++x) {
                                     // The cast keeps just the low 16 bits, so a kernel for
                                     // luminance has to clamp its result first, as
                                     // CLuminanceFilter::Apply does.
                                     output[3 * x + channel] = static_cast<std::uint16_t>(
                                         kernel(Neighbours{rows, 3 * x + channel}, x));
                                 }
                             }
                         });
}

bool AverageChroma(const RgbImage& image, std::int32_t greyBelow, std::int32_t fullColorFrom,
                   const ProgressStage& progress) {
    return FilterChannels(image, 1, 1, 3, progress, [=](const Neighbours& around, std::int32_t x) {
        std::int32_t sum = 0;
        for (std::int32_t down = -1; down <= 1; ++down) {
            sum +=
                ChromaOf(around.At(-1, down)) + ChromaOf(around.At(0, down)) + ChromaOf(around.At(1, down));
        }
        const std::int32_t luminance = around.rows[0][3 * x];
        if (luminance >= fullColorFrom) return sum / 9;
        // Colour fades in between the limits: with 1000 and 3000, a luminance of 2000 and a sum of
        // 900, the result is 50 instead of 100. The division is reached only between the limits,
        // so its divisor is positive.
        return luminance <= greyBelow ? 0 : (luminance - greyBelow) * sum / (fullColorFrom - greyBelow) / 9;
    });
}

// The weight of the pixel above for each column modulo 4; that of the one below is what it lacks of 128.
using PhaseWeights = std::array<std::int32_t, 4>;

// At horizontal edges the level of a pixel tells how far it lies below its left neighbour.
std::optional<PhaseWeights> MeasurePhaseWeights(const RgbImage& image) {
    std::array<double, 4> offsets{};
    std::array<std::int32_t, 4> counts{};
    for (std::int32_t y = 1; y < image.height - 1; ++y) {
        for (std::int32_t x = 1; x < image.width; ++x) {
            const std::int32_t above = *image.Pixel(x - 1, y - 1);
            const std::int32_t below = *image.Pixel(x - 1, y + 1);
            // Goes on only where one level is less than about half the other. On flatter ground a
            // little noise would look like a large shift.
            if (above >= below / 2 && below >= above / 2) continue;
            // The crossing is the height, in rows from the left neighbour, at which that column
            // reaches this pixel's level; positive means below. A distance of a row or more lies
            // outside the three samples and is dropped.
            const auto crossing =
                SolveParabolaCrossing(*image.Pixel(x, y), above, *image.Pixel(x - 1, y), below);
            if (!crossing || std::abs(*crossing) >= 1) continue;
            offsets[x % 4] += *crossing;
            ++counts[x % 4];
        }
    }
    // Each phase needs more than 1000 edges, which also rules out a division by 0.
    if (std::ranges::min(counts) <= 1000) return std::nullopt;
    std::ranges::transform(offsets, counts, offsets.begin(), std::divides());

    std::array<double, 4> shifts;
    double meanShift = 0;
    double largest = 0;
    for (std::size_t phase = 0; phase < 4; ++phase) {
        const double previous = offsets[(phase + 3) % 4];
        // Only columns that lie higher and lower in turn are corrected, so the steps from column
        // to column must change sign each time.
        if (offsets[phase] * previous >= 0) return std::nullopt;
        largest = std::max(largest, std::abs(previous));
        // The smaller of the column's own step and the reversed step before it. Both have the same
        // sign, since the steps alternate.
        shifts[phase] = std::abs(previous) <= std::abs(offsets[phase]) ? -previous : offsets[phase];
        meanShift += shifts[phase] / 4;
    }
    // Previous runs through all four steps, so largest covers them all. Without weights,
    // SmoothAgain uses its other kernel.
    if (largest < 0.02) return std::nullopt;
    PhaseWeights weights;
    std::ranges::transform(shifts, weights.begin(), [&](double shift) {
        // Steps of 0.1, -0.1, 0.1 and -0.1 give the weights 70, 58, 70 and 58: a column that shows
        // what lies lower takes more from above. No shift gives 64, an even split.
        return std::clamp(static_cast<std::int32_t>(std::lround((shift - meanShift + 1) * 64)), 0, 128);
    });
    return weights;
}

// The luminance of an image, or each channel of one that is still RGB.
class CLuminanceFilter {
public:
    CLuminanceFilter(const RgbImage& image, bool isLumaChroma)
        : m_image(image), m_channels(isLumaChroma ? 1 : 3) {}

    template <class Kernel>
    bool Apply(const ProgressStage& progress, const Kernel& kernel) const {
        // The border is 2 because CountZigzags and the wider rings reach two pixels away.
        // Sharpening can leave the sample range, hence the clamp.
        return FilterChannels(
            m_image, 2, 0, m_channels, progress,
            [&](const Neighbours& around, std::int32_t x) { return ClampToSample(kernel(around, x)); });
    }

    bool SmoothZigzags(bool onlyClearOnes, const ProgressStage& progress) const {
        const std::int32_t needed = onlyClearOnes ? 2 : 1;
        return Apply(progress, [=](const Neighbours& around, std::int32_t) {
            // The row is tested first, so where both directions zigzag, the smoothing runs along
            // the row.
            if (around.CountZigzags(1, 0) >= needed) return around.SmoothedAlong(1, 0);
            if (around.CountZigzags(0, 1) >= needed) return around.SmoothedAlong(0, 1);
            return onlyClearOnes ? around.Centre() : (4 * around.Centre() + around.Orthogonal()) / 8;
        });
    }

    bool SmoothAgain(const std::optional<PhaseWeights>& weights, const ProgressStage& progress) const {
        return Apply(progress, [&](const Neighbours& around, std::int32_t x) {
            if (x < 4) return around.Centre();
            const std::int32_t sides = around.At(-1, 0) + around.At(1, 0);
            if (weights) {
                // The two vertical weights share 128; with 64 for each side and 256 for the
                // centre, the total is 512.
                const std::int32_t up = (*weights)[x % 4];
                return (up * around.At(0, -1) + (128 - up) * around.At(0, 1) + 64 * sides +
                        256 * around.Centre()) /
                       512;
            }
            // The weight of the left and right neighbours: more where the row zigzags, less where
            // only the column does. The divisor follows it, as 2 * 2 + 8 + 2 * side.
            const std::int32_t side = around.CountZigzags(1, 0) > 0   ? 3
                                      : around.CountZigzags(0, 1) > 0 ? 1
                                                                      : 2;
            return (2 * (around.At(0, -1) + around.At(0, 1)) + side * sides + 8 * around.Centre()) /
                   (12 + 2 * side);
        });
    }

    bool Sharpen(SeriesSharpening sharpening, const ProgressStage& progress) const {
        return Apply(progress, [=](const Neighbours& around, std::int32_t) {
            if (sharpening == SeriesSharpening::kGentle) {
                // The weights 1024 + 4 - 4 * 32 make 900, so flat areas keep their level. The
                // other two kernels balance likewise: 4 - 3 = 1, and the orthogonal and diagonal
                // sums cancel out.
                return (1024 * around.Centre() + around.Diagonal() - 32 * around.Orthogonal()) / 900;
            }
            if (sharpening == SeriesSharpening::kUnsharpMask)
                return 4 * around.Centre() - 3 * around.Blurred();
            return (3 * around.Centre() + 2 * (around.Orthogonal() - around.Diagonal())) / 3;
        });
    }

private:
    RgbImage m_image;
    std::int32_t m_channels;
};

}  // namespace

std::optional<double> SolveParabolaCrossing(double level, double before, double middle, double after) {
    const double slope = (after - before) / 2;
    // With the samples at -1, 0 and 1, the parabola is curvature * t * t + slope * t + middle. For
    // 0, 10 and 40, slope is 20 and curvature 10; the level 20 is met at about 0.41 and -2.41, and
    // the one nearer the middle is returned.
    const double curvature = after - slope - middle;
    // A straight line has to be solved separately, as the formula below divides by the curvature.
    // A flat one has no single crossing.
    if (curvature == 0) return slope != 0 ? std::optional((level - middle) / slope) : std::nullopt;
    const double discriminant = slope * slope - 4 * curvature * (middle - level);
    if (discriminant < 0) return std::nullopt;
    const double first = (std::sqrt(discriminant) - slope) / (2 * curvature);
    const double second = (-std::sqrt(discriminant) - slope) / (2 * curvature);
    return std::abs(second) < std::abs(first) ? second : first;
}

bool ApplyWhiteBalance(const RgbImage& image, const ChannelGains& gains, const ProgressStage& progress) {
    return ForEachRow(image, progress, [&](std::span<std::uint16_t> row, std::int32_t) {
        for (std::size_t i = 0; i < row.size(); i += 3) {
            // A clipped channel no longer tells the pixel's hue, and the gains would tint it, so
            // the whole pixel becomes white.
            const bool saturated = std::max({row[i], row[i + 1], row[i + 2]}) == 65535;
            for (std::size_t channel = 0; channel < 3; ++channel) {
                row[i + channel] = saturated ? 65535 : ClampToSample(row[i + channel] * gains[channel] + 0.5);
            }
        }
    });
}

bool SmoothChroma(const RgbImage& image, const ChromaSmoothing& settings, const ProgressStage& progress) {
    const bool smoothChroma = settings.converter && settings.smoothChroma;
    const bool sharpen = settings.sharpening != SeriesSharpening::kNone;
    if (!smoothChroma && !sharpen) return true;
    const std::int32_t passes = settings.twoPasses ? 2 : 1;
    std::int32_t stage = 0;
    // Counts the two conversions and, for each pass, one step for chroma and two for sharpening: 2
    // + 2 * 3 = 8 with everything on. A step added below must be counted here as well.
    const auto nextStage = [&] { return progress.Part(stage++, 2 + passes * (smoothChroma + 2 * sharpen)); };

    if (!ToLumaChroma(image, settings.converter, nextStage())) return false;
    const CLuminanceFilter luminance(image, settings.converter != nullptr);
    // Measured before the first pass changes the levels that reveal the shifts; only the second
    // pass uses the weights.
    const auto weights = settings.twoPasses && sharpen ? MeasurePhaseWeights(image) : std::nullopt;
    for (std::int32_t pass = 0; pass < passes; ++pass) {
        if (smoothChroma && !AverageChroma(image, settings.greyBelow, settings.fullColorFrom, nextStage()))
            return false;
        if (!sharpen) continue;
        const bool smoothed =
            pass == 0 ? luminance.SmoothZigzags(settings.sharpening == SeriesSharpening::kGentle, nextStage())
                      : luminance.SmoothAgain(weights, nextStage());
        if (!smoothed || !luminance.Sharpen(settings.sharpening, nextStage())) return false;
    }
    return FromLumaChroma(image, settings.converter, nextStage());
}

bool SmoothMicroStep(const RgbImage& image, const CLabConverter* converter, bool sharpen,
                     const ProgressStage& progress) {
    const auto blur = [](const Neighbours& around, std::int32_t) {
        const auto alongRow = [&](std::int32_t down) {
            // Moving the row pointer makes SmoothedAlong work on another row. Adding the three
            // rows as 1, 2, 1 completes the 3 x 3 blur.
            return Neighbours{around.rows + down, around.index}.SmoothedAlong(1, 0);
        };
        return (alongRow(-1) + 2 * alongRow(0) + alongRow(1)) / 4;
    };
    const auto unsharpMask = [=](const Neighbours& around, std::int32_t) {
        if (!converter) return 3 * around.Centre() - 2 * around.Blurred();
        // The weights 164 + 240 + 88 + 12 + 4 + 4 add up to 512, the divisor below.
        const std::int32_t blurred = 164 * around.Centre() + 60 * around.Orthogonal() +
                                     22 * around.Diagonal() + 3 * around.Ring(2, 0) + around.Ring(2, 1) +
                                     around.Ring(1, 2);
        return 3 * around.Centre() - 2 * (blurred / 512);
    };
    // The && keeps the steps in order and stops at the first failure. With both limits at 0,
    // AverageChroma takes the plain mean everywhere.
    return ToLumaChroma(image, converter, progress.Part(0, 5)) &&
           FilterChannels(image, 1, 0, converter ? 1 : 3, progress.Part(1, 5), blur) &&
           (!converter || AverageChroma(image, 0, 0, progress.Part(2, 5))) &&
           (!sharpen ||
            CLuminanceFilter(image, converter != nullptr).Apply(progress.Part(3, 5), unsharpMask)) &&
           FromLumaChroma(image, converter, progress.Part(4, 5));
}
