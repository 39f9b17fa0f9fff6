/*
 * Cleans up the image put together from a series, in place: its border, dark areas, defective
 * columns and defective sites. ClearFrame and FillFrame treat the border before and after the
 * shots are placed. CleanDarkAreas first lowers red blocks that stand out, then smooths what is
 * dark. RepairColumns and CSiteRepair rebuild channels from neighbouring pixels, scaled by the
 * channels still sound in the pixel itself. Site repair needs the offsets and step used for
 * placing, since it works out from them which site measured a pixel.
 */
#include "engine/rawprocessing/multishot/series_cleanup.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>

#include "engine/rawprocessing/defect_map.h"
#include "engine/rawprocessing/development/bands.h"
#include "engine/rawprocessing/moments.h"

namespace {

template <class Visit>
void ForEachFramePixel(const RgbImage& image, std::int32_t thickness, const Visit& visit) {
    for (std::int32_t y = 0; y < image.height; ++y) {
        const bool isInnerRow = y >= thickness && y < image.height - thickness;
        for (std::int32_t x = 0; x < image.width; ++x) {
            // Jumps from the left strip to the right one: width 10 and thickness 2 visit 0, 1, 8
            // and 9. In an image too narrow for an inside, the maximum keeps x from going back.
            // The thickness must be at least 1, or the jump would end behind the row.
            if (isInnerRow && x == thickness) x = std::max(x, image.width - thickness);
            visit(x, y);
        }
    }
}

std::int32_t SumOf(const RgbImage& area, int channel) {
    std::int32_t sum = 0;
    for (std::int32_t y = 0; y < area.height; ++y) {
        for (std::int32_t x = 0; x < area.width; ++x) {
            sum += area.Pixel(x, y)[channel];
        }
    }
    return sum;
}

// Lowers the red of a block by what it has above its brightest side, provided the block and its
// surroundings are dark. The caller must leave half a block of room on every side.
void RemoveHotBlock(const RgbImage& image, std::int32_t x, std::int32_t y, std::int32_t size,
                    std::int32_t threshold) {
    const RgbImage block = image.Part(x, y, size, size);
    if (SumOf(block, kGreenChannel) >= threshold - SumOf(block, kBlueChannel)) return;

    const std::int32_t half = size / 2;
    const auto red = [&](std::int32_t left, std::int32_t top, std::int32_t width, std::int32_t height) {
        return SumOf(image.Part(left, top, width, height), kRedChannel);
    };
    const std::int32_t own = red(x, y, size, size);
    // Covers the block with half a block above and below, and the same shape to the left if there
    // is room, four blocks in all. Even red would give the block 25 percent of that; the test
    // below asks for more than 27.5.
    const std::int32_t wide =
        red(x, y - half, size, 2 * size) + (x >= size ? red(x - size, y - half, size, 2 * size) : 0);
    if (wide - own >= threshold || wide * 11 >= own * 40) return;

    const std::int32_t brightestSide = std::max({red(x, y - half, size, half), red(x, y + size, size, half),
                                                 red(x - half, y, half, size), red(x + size, y, half, size)});
    // A side strip has half the pixels of the block, hence the factor 2. With size 4, an own sum
    // of 1600 and a brightest side of 400, the excess is 100 - 50 = 50.
    const std::int32_t excess = own / (size * size) - 2 * brightestSide / (size * size);
    if (brightestSide * 200 >= own * 115 || excess <= 0) return;
    for (std::int32_t i = 0; i < size * size; ++i) {
        std::uint16_t& sample = block.Pixel(i % size, i / size)[kRedChannel];
        sample = ClampToSample(sample - excess);
    }
}

void SmoothDarkRow(const std::uint16_t* const* rows, std::int32_t width, std::int32_t darkLevel,
                   std::uint16_t* output) {
    const std::int32_t limit = darkLevel / 2;
    const std::int32_t knee = limit / 2;
    const std::uint16_t* above = rows[-1];
    const std::uint16_t* own = rows[0];
    const std::uint16_t* below = rows[1];
    for (std::int32_t x = 2; x <= width - 4; ++x) {
        std::array<std::int32_t, 3> sums;
        for (std::int32_t channel = 0, i = 3 * x; channel < 3; ++channel, ++i) {
            // Diagonal neighbours weigh 1 and direct ones 2, which makes 12; the pixel itself is
            // left out.
            sums[channel] = above[i - 3] + above[i + 3] + below[i - 3] + below[i + 3] +
                            2 * (above[i] + below[i] + own[i - 3] + own[i + 3]);
        }
        const std::int32_t darkest = std::ranges::min(sums) / 12;
        // The darkest channel decides, so one dark channel is enough to smooth all three. A dark
        // level below 4 makes the knee 0, which must not reach the division.
        if (darkest >= limit || knee == 0) continue;
        for (std::int32_t channel = 0, i = 3 * x; channel < 3; ++channel, ++i) {
            const std::int64_t mean = sums[channel] / 12;
            // Dark level 400 gives limit 200 and knee 100. A darkest mean of 175 then yields (25 *
            // mean + 75 * own) / 100, so the smoothing fades out towards the limit.
            output[i] = ClampToSample(
                darkest < knee ? (mean + own[i]) / 2
                               : (mean * (limit - darkest) + std::int64_t{own[i]} * (darkest - knee)) / knee);
        }
    }
}

// The estimates of what defective sites have measured.
class CSiteRepair {
public:
    // Keeps references to the frame and the defects and a view of the offsets, so all three must
    // outlive the object.
    CSiteRepair(const RgbImage& image, const RawFrame& frame, const CDefectMap& defects,
                std::span<const ShotOffset> offsets, std::int32_t step)
        : m_image(image), m_frame(frame), m_defects(defects), m_offsets(offsets), m_step(step) {}

    void Repair(std::int32_t row, std::int32_t column) const {
        CXRect region =
            GetSiteFootprint(m_offsets, m_step, column - m_frame.leftMargin, row - m_frame.topMargin);
        region.Intersect(CXRect(0, 0, m_image.width, m_image.height));
        const std::array<std::optional<ChannelGains>, 2> sides = MeasureSurroundings(region);
        // In a defective column only the means from the left and right are used.
        const std::size_t sideCount = IsColumnDefect(row, column) ? 1 : 2;
        for (std::int32_t y = region.m_top; y < region.m_bottom; ++y) {
            for (std::int32_t x = region.m_left; x < region.m_right; ++x) {
                Estimate(x, y, ChannelAt(row, column), std::span(sides).first(sideCount));
            }
        }
    }

private:
    // Looks only downwards, so the last 11 sites of a marked run are treated as single ones.
    bool IsColumnDefect(std::int32_t row, std::int32_t column) const {
        for (std::int32_t below = row + 1; below <= row + 11; ++below) {
            if (!m_defects.IsMarked(below, column)) return false;
        }
        return true;
    }

    // A bit for each channel of the pixel that a defective site has measured.
    std::uint32_t GetBadChannels(std::int32_t x, std::int32_t y) const {
        std::uint32_t channels = 0;
        for (const ShotOffset offset : m_offsets) {
            // The mask works only if the step is a power of two. For step 2 and offset (1, 0),
            // pixel (7, 4) belongs to column 3 and row 2 of the active area; whatever passes
            // divides without a remainder.
            if (((x - offset.x) | (y - offset.y)) & (m_step - 1)) continue;
            const std::int32_t column = m_frame.leftMargin + (x - offset.x) / m_step;
            const std::int32_t row = m_frame.topMargin + (y - offset.y) / m_step;
            if (m_defects.IsMarked(row, column)) channels |= 1U << ChannelAt(row, column);
        }
        return channels;
    }

    // The means of the nearest ring that has sound pixels: of those to the left and right, and of those above
    // and below.
    std::array<std::optional<ChannelGains>, 2> MeasureSurroundings(CXRect ring) const {
        std::array<std::array<Moments, 3>, 2> sums;
        // A pixel adds to all three channels or to none, so the count of channel 0 speaks for the
        // others. After four rings without a sound pixel both means stay empty, and Estimate
        // changes nothing.
        for (std::int32_t radius = 1; radius <= 4 && sums[0][0].count + sums[1][0].count == 0; ++radius) {
            ring.Inset(-1, -1);
            ForEachFramePixel({nullptr, ring.Width(), ring.Height()}, 1,
                              [&](std::int32_t right, std::int32_t down) {
                                  const std::int32_t x = ring.m_left + right;
                                  const std::int32_t y = ring.m_top + down;
                                  if (!m_image.Holds(x, y) || GetBadChannels(x, y) != 0) return;
                                  const bool isBeside = right == 0 || right == ring.Width() - 1;
                                  for (std::int32_t channel = 0; channel < 3; ++channel) {
                                      sums[isBeside ? 0 : 1][channel].Add(m_image.Pixel(x, y)[channel]);
                                  }
                              });
        }
        std::array<std::optional<ChannelGains>, 2> means;
        for (std::size_t side = 0; side < 2; ++side) {
            if (sums[side][0].count > 0)
                means[side] = {sums[side][0].Mean(), sums[side][1].Mean(), sums[side][2].Mean()};
        }
        return means;
    }

    // Takes the side whose sound channels are most like the pixel's.
    void Estimate(std::int32_t x, std::int32_t y, int channel,
                  std::span<const std::optional<ChannelGains>> sides) const {
        std::uint16_t* pixel = m_image.Pixel(x, y);
        // The channel to estimate always counts as bad, so writing it inside the loop does not
        // affect the comparison with the next side.
        const std::uint32_t badChannels = GetBadChannels(x, y) | 1U << channel;
        double smallestDifference = HUGE_VAL;
        for (const std::optional<ChannelGains>& side : sides) {
            if (!side) continue;
            double own = 0;
            double around = 0;
            for (std::int32_t sound = 0; sound < 3; ++sound) {
                if (badChannels >> sound & 1) continue;
                own += pixel[sound];
                around += (*side)[sound];
            }
            if (std::abs(own - around) >= smallestDifference) continue;
            smallestDifference = std::abs(own - around);
            // For a side with red 100, green 200 and blue 50, and a pixel with green 220 and blue
            // 55, red becomes 100 * 275 / 250 = 110. Without any sound channel both sums are 0,
            // and the mean is taken as it is.
            pixel[channel] = ClampToSample((*side)[channel] * (around > 0 ? own / around : 1) + 0.5);
        }
    }

    RgbImage m_image;
    const RawFrame& m_frame;
    const CDefectMap& m_defects;
    std::span<const ShotOffset> m_offsets;
    std::int32_t m_step;
};

}  // namespace

void ClearFrame(const RgbImage& image, std::int32_t thickness) {
    ForEachFramePixel(image, thickness,
                      [&](std::int32_t x, std::int32_t y) { std::fill_n(image.Pixel(x, y), 3, 0); });
}

void FillFrame(const RgbImage& image, std::int32_t thickness) {
    // In a smaller image the lower bound of the clamps would exceed the upper one, which
    // std::clamp does not allow.
    if (std::min(image.width, image.height) <= 2 * thickness) return;
    ForEachFramePixel(image, thickness, [&](std::int32_t x, std::int32_t y) {
        CopyPixel(image.Pixel(std::clamp(x, thickness, image.width - 1 - thickness),
                              std::clamp(y, thickness, image.height - 1 - thickness)),
                  image.Pixel(x, y));
    });
}

void CleanDarkAreas(const RgbImage& image, std::int32_t darkLevel, std::int32_t block, std::int32_t rowPhase,
                    std::int32_t columnPhase) {
    // Limits the sum over a block, at one and a half times the dark level: level 100 and block 4
    // give 2400.
    const std::int32_t threshold = darkLevel * block * block * 3 / 2;
    for (std::int32_t y = rowPhase >= block / 2 ? rowPhase : rowPhase + block; y + 2 * block < image.height;
         y += block) {
        for (std::int32_t x = columnPhase + block / 2; x + 2 * block < image.width; x += block) {
            RemoveHotBlock(image, x, y, block, threshold);
        }
    }
    // Comes after the blocks, since smoothing first would spread their excess into the neighbours.
    FilterInPlace(image, 1, {}, [&](const std::uint16_t* const* rows, std::int32_t y, std::uint16_t* output) {
        if (y >= 2 && y <= image.height - 3) SmoothDarkRow(rows, image.width, darkLevel, output);
    });
}

void RepairColumns(const RgbImage& image, std::int32_t firstColumn, std::int32_t endColumn,
                   std::int32_t firstRow, int soundChannel, bool average) {
    // Below it a ratio of two samples is mostly noise.
    constexpr std::int32_t noiseLevel = 128;
    if (firstColumn < 1 || endColumn >= image.width) return;
    for (std::int32_t y = std::max(firstRow, 2); y <= image.height - 3; ++y) {
        const std::uint16_t* left = image.Pixel(firstColumn - 1, y);
        const std::uint16_t* right = image.Pixel(endColumn, y);
        for (std::int32_t x = firstColumn; x < endColumn; ++x) {
            std::uint16_t* pixel = image.Pixel(x, y);
            const std::int32_t level = pixel[soundChannel];
            if (std::min({pixel[soundChannel], left[soundChannel], right[soundChannel]}) <= noiseLevel)
                continue;
            // Takes the neighbour closer in the sound channel; the right one wins a tie, unless
            // both are equal there.
            const bool takeRight =
                left[soundChannel] != right[soundChannel] &&
                std::abs(level - right[soundChannel]) <= std::abs(level - left[soundChannel]);
            const std::uint16_t* side = takeRight ? right : left;
            for (std::int32_t channel = 0; channel < 3; ++channel) {
                const auto [lowest, highest] = std::minmax(left[channel], right[channel]);
                if (channel == soundChannel || lowest <= noiseLevel) continue;
                // At level 500, a side with 400 in the sound channel and 200 in this one gives 200
                // * 500 / 400 = 250, which is then held between the two neighbours. The noise test
                // above also rules out a divisor of 0.
                const auto value = std::clamp<std::int64_t>(
                    std::int64_t{side[channel]} * level / side[soundChannel], lowest, highest);
                pixel[channel] = static_cast<std::uint16_t>(average ? (value + pixel[channel]) / 2 : value);
            }
        }
    }
}

void RepairDefectiveSites(const RgbImage& image, const RawFrame& frame, const CDefectMap& defects,
                          std::span<const ShotOffset> offsets, std::int32_t step) {
    const CSiteRepair repair(image, frame, defects, offsets, step);
    // The marks do not change here, so a pixel that GetBadChannels reports stays out of the means
    // even after its repair.
    for (std::int32_t row = frame.topMargin; row < frame.EndRow(); ++row) {
        defects.ForEachInRow(row, frame.leftMargin, frame.EndColumn(),
                             [&](std::int32_t column) { repair.Repair(row, column); });
    }
}
