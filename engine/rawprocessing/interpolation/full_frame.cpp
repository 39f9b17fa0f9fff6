/*
 * Interpolates the whole frame into a packed buffer, without white balance. InterpolateFullFrame
 * runs its passes in place, each on the result of the one before: greens, their refinement along
 * rows and columns, reds and blues, smoothing of brightness zigzags, calming of strong colours and
 * repair of clipped samples. If progress reporting asks it to stop, the frame stays as the last
 * finished pass left it. A border two pixels wide stays black, and later passes rely on that.
 * InterpolateRedBlueLog fills reds and blues of such a frame through logarithm tables instead.
 */
#include "engine/rawprocessing/interpolation/full_frame.h"

#include <cmath>
#include <vector>

#include "engine/rawprocessing/interpolation/ratio_lines.h"
#include "engine/rawprocessing/interpolation/rows.h"
#include "engine/rawprocessing/interpolation/strong_colors.h"

namespace {

// Estimates never look like a clipped sample.
constexpr std::uint32_t kHighestEstimate = kSaturated - 1;

template <class Visit>
void ForInnerPixels(const RgbImage& frame, const Visit& visit) {
    ForRows(2, frame.height - 2, [&](std::int32_t y) {
        for (std::int32_t x = 2; x < frame.width - 2; ++x) {
            visit(frame.Pixel(x, y), x, y);
        }
    });
}

// At corners the site's own sample carries the detail, at the colour ratio of its surroundings.
std::int32_t EstimateGreen(const RgbImage& frame, const std::uint16_t* pixel, const std::uint16_t* raw,
                           std::ptrdiff_t pitch) {
    const auto green = GreensAround(frame, pixel);
    const GreenPattern pattern = GreenPattern::Around(green);
    if (!pattern.IsFallingCorner() && !pattern.IsRisingCorner()) return EstimateGreenByPattern(green);
    // The site and the four of its colour two pixels away, against the twelve greens around it. A
    // sample of 600 with an own mean of 500 and a green mean of 1000 gives 1200. The own mean is 0
    // only when the five samples sum to 2 or less, and then the sample itself serves as green.
    const std::int32_t ownMean = (raw[-2 * pitch] + raw[2 * pitch] + raw[-2] + raw[2] + *raw + 2) / 5;
    const std::int32_t greenMean =
        (pattern.up + pattern.down + pattern.left + pattern.right + SumFarGreens(green) + 6) / 12;
    return ownMean > 0 ? static_cast<std::int32_t>(
                             std::min<double>(double(greenMean) / ownMean * *raw, kHighestEstimate))
                       : *raw;
}

void InterpolateGreenFullFrame(const CInterpolationImage& image, const RgbImage& frame) {
    ForRows(0, frame.height, [&](std::int32_t y) {
        std::fill_n(frame.Row(y), 3 * frame.width, 0);
        // Row height - 2 gets greens although it belongs to the border, because the estimates in
        // the row above read them.
        if (y < 2 || y >= frame.height - 1) return;
        // Green sites have x + y odd: even rows start at 3, odd ones at 2.
        for (std::int32_t x = 3 - y % 2; x < frame.width - 2; x += 2) {
            frame.Pixel(x, y)[kGreenChannel] =
                static_cast<std::uint16_t>(SmoothGreenDiagonal(&image.Sample(x, y), image.m_nPitch));
        }
    });
    // Starts only when all measured greens are in place, since an estimate also reads rows below
    // its own.
    ForInnerPixels(frame, [&](std::uint16_t* pixel, std::int32_t x, std::int32_t y) {
        if (IsGreenSite(x, y)) return;
        pixel[OwnChannel(y)] = image.Sample(x, y);
        pixel[kGreenChannel] =
            static_cast<std::uint16_t>(EstimateGreen(frame, pixel, &image.Sample(x, y), image.m_nPitch));
    });
    // This row has served the estimates. Left in place, its greens beside empty reds and blues
    // would count as a ratio of 0 and darken the colours of the row above.
    if (frame.height >= 2) std::fill_n(frame.Row(frame.height - 2), 3 * frame.width, 0);
}

void RefineGreenAlongLines(const RgbImage& view) {
    ForRows(2, view.height - 2, [&](std::int32_t row) {
        RefineGreensOfRow(
            view, 0, 0, row,
            [](const ColorSite& before, const ColorSite& site, const ColorSite& after, const std::uint16_t*) {
                const ColorSite* const neighbor = FindRatioNeighbor(before, site, after);
                // Without a usable ratio the green stays. Otherwise a neighbour with green 1200
                // and own 600 suggests 1400 for a site with own 700, before KeepSideOfOwn and the
                // cap.
                if (!neighbor || neighbor->own == 0) return site.green;
                return std::min(KeepSideOfOwn(site, neighbor->green * site.own / neighbor->own),
                                kHighestEstimate);
            });
    });
}

void InterpolateRedBlueFullFrame(const RgbImage& frame) {
    ForInnerPixels(frame, [&](std::uint16_t* pixel, std::int32_t x, std::int32_t y) {
        const auto transfer = [&, green = std::uint32_t{pixel[kGreenChannel]}](
                                  std::int32_t dx, std::int32_t dy, int channel) -> std::uint64_t {
            const std::uint16_t* const neighbor = frame.Pixel(x + dx, y + dy);
            // A neighbour in the black border has no ratio, so it counts as grey and contributes
            // the pixel's own green.
            return neighbor[kGreenChannel] != 0 ? neighbor[channel] * green / neighbor[kGreenChannel] : green;
        };
        FillRedBlue(pixel, x, y, transfer, kHighestEstimate);
    });
}

void SmoothZigzagsOfRow(const RgbImage& view, std::int32_t row) {
    // Of the last eight pixels, before any smoothing.
    std::uint32_t lumas[8];
    const auto luma = [&](std::int32_t x) -> std::uint32_t& { return lumas[x & 7]; };
    const auto measure = [&](std::int32_t x) { luma(x) = WeightedLuma(view.Pixel(x, row)); };
    const auto smooth = [&](std::int32_t x) {
        // A luma of 0 cannot be divided by. Otherwise all channels are scaled alike, which keeps
        // the hue: a luma of 400 between two of 200 becomes 300, and a sample of 800 becomes 600.
        if (luma(x) == 0) return;
        const std::uint32_t smoothed = (luma(x - 1) + luma(x + 1) + 2 * luma(x)) >> 2;
        for (std::uint16_t& sample : std::span(view.Pixel(x, row), 3)) {
            sample = static_cast<std::uint16_t>(std::min(sample * smoothed / luma(x), kHighestEstimate));
        }
    };
    for (std::int32_t x = 3; x < 7; ++x) {
        measure(x);
    }
    constexpr std::int32_t shortestZigzag = 5;
    bool rises = luma(6) > luma(5);
    std::int32_t length = 2;
    for (std::int32_t x = 5; x < view.width - 2; ++x) {
        measure(x + 2);
        // Tells whether pixel x + 1 is a peak or a dip. Equal lumas are no turn.
        const bool turns = rises ? luma(x + 2) < luma(x + 1) : luma(x + 2) > luma(x + 1);
        if (turns) {
            rises = !rises;
            // The third turn in a row makes the zigzag long enough. The first turning pixel, x -
            // 1, is caught up on here, the second is smoothed just below and the third in the next
            // step.
            if (++length == shortestZigzag) smooth(x - 1);
        }
        if (length >= shortestZigzag) smooth(x);
        // Reset only after smoothing, because pixel x was itself a turn when a long zigzag ends
        // here.
        if (!turns) length = 2;
    }
}

void SmoothLumaZigzags(const RgbImage& view) {
    // The first step already measures pixel 7, so a row needs at least eight.
    if (view.width > 7) ForRows(2, view.height - 2, [&](std::int32_t row) { SmoothZigzagsOfRow(view, row); });
}

// A clipped red or blue beside a clipped green takes its value from the direction in which green is not
// clipped.
void RepairClippedSamples(const RgbImage& frame) {
    // Reads at green sites and writes at red and blue ones, so the order of the pixels does not
    // matter. The neighbours' values of this colour are interpolated ones, so the pass must follow
    // the red and blue interpolation.
    ForInnerPixels(frame, [&](std::uint16_t* pixel, std::int32_t x, std::int32_t y) {
        std::uint16_t* const own = pixel + OwnChannel(y);
        if (IsGreenSite(x, y) || *own != kSaturated) return;
        const auto green = GreensAround(frame, pixel);
        if (std::max(green(-1, 0), green(1, 0)) == kSaturated) {
            if (green(0, -1) < kSaturated)
                *own = static_cast<std::uint16_t>((own[-frame.rowStep] + own[frame.rowStep]) >> 1);
        } else if (std::max(green(0, -1), green(0, 1)) == kSaturated) {
            *own = static_cast<std::uint16_t>((own[-3] + own[3]) >> 1);
        }
    });
}

}  // namespace

void InterpolateFullFrame(const CInterpolationImage& image, const ProgressStage& progress) {
    const RgbImage frame = RgbImage::Packed(image.m_OutputBuffer.data(), image.m_SourceRect.Width(),
                                            image.m_SourceRect.Height());
    const auto goesOnAt = [&](std::int32_t percent) { return progress.Report(percent, 100); };
    InterpolateGreenFullFrame(image, frame);
    if (!goesOnAt(25)) return;
    RefineGreenAlongLines(frame);
    if (!goesOnAt(29)) return;
    RefineGreenAlongLines(Transposed(frame));
    if (!goesOnAt(37)) return;
    InterpolateRedBlueFullFrame(frame);
    if (!goesOnAt(58)) return;
    SmoothLumaZigzags(frame);
    if (!goesOnAt(70)) return;
    SmoothLumaZigzags(Transposed(frame));
    if (!goesOnAt(88)) return;
    // Even bounds keep the mosaic's phase and whole 2 x 2 cells: a width of 4001 gives columns 2
    // to 3997. The factors of 1 leave out white balance.
    const CXRect inner(2, 2, (frame.width - 2) & ~1, (frame.height - 2) & ~1);
    if (!inner.IsEmpty())
        CalmStrongColors(image, inner, frame.Part(2, 2, inner.Width(), inner.Height()), {1, 1, 1});
    RepairClippedSamples(frame);
}

void InterpolateRedBlueLog(const RgbImage& frame) {
    std::vector<std::int32_t> logarithms(kSaturated + 1);
    std::vector<std::uint16_t> powers(kSaturated + 1);
    for (std::int32_t i = 0; i <= kSaturated; ++i) {
        // Each doubling is 4096 steps, so 1024 is stored as 40960 and powers[40960] gives 1024
        // back. 0 shares the entry of 1, as it has no logarithm.
        logarithms[i] = i > 0 ? ClampToSample(4096 * std::log2(i) + 0.5) : 0;
        powers[i] = ClampToSample(std::exp2(i / 4096.0));
    }
    ForInnerPixels(frame, [&](std::uint16_t* pixel, std::int32_t x, std::int32_t y) {
        const auto pair = [&](std::int32_t dx, std::int32_t dy, int channel) {
            const auto transfer = [&](const std::uint16_t* neighbor) {
                // Multiplies by the ratio of the greens. A red of 512 at green 1024, moved to
                // green 2048, gives 36864 + 45056 - 40960 = 40960, which is 1024.
                return logarithms[neighbor[channel]] + logarithms[pixel[kGreenChannel]] -
                       logarithms[neighbor[kGreenChannel]];
            };
            return transfer(frame.Pixel(x - dx, y - dy)) + transfer(frame.Pixel(x + dx, y + dy));
        };
        const auto put = [&](int channel, std::int32_t index) {
            // A dark colour beside a bright green can make the index negative, hence the clamped
            // lookup.
            pixel[channel] = LookupClamped(index, powers);
        };
        if (IsGreenSite(x, y)) {
            // Halving the sum of two logarithms gives the geometric mean. In a green site's row
            // the neighbours hold the row's own colour, and in its column the other one.
            put(OwnChannel(y), (pair(1, 0, OwnChannel(y)) + 1) / 2);
            put(OtherChannel(y), (pair(0, 1, OtherChannel(y)) + 1) / 2);
        } else {
            put(OtherChannel(y), (pair(1, 1, OtherChannel(y)) + pair(1, -1, OtherChannel(y)) + 2) / 4);
        }
    });
}
