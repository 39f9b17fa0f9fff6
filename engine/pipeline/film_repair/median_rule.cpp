#include "engine/pipeline/film_repair/median_rule.h"

#include <algorithm>

#include "common/hot_loop.h"
#include "engine/pipeline/statistics/median.h"

namespace {

// A pixel is brightest in two channels when its low digit is at least 2, darkest when the high digit is.
constexpr std::uint16_t kBrightest = 1;
constexpr std::uint16_t kDarkest = 4;

HOT_LOOP void TakeMedians(const std::uint16_t* __restrict before, const std::uint16_t* __restrict centre,
                          const std::uint16_t* __restrict after, std::uint16_t* __restrict medians,
                          std::uint16_t* __restrict extremes, std::int32_t count) {
    for (std::int32_t i = 0; i < count; ++i) {
        const std::uint16_t a = before[i];
        const std::uint16_t c = centre[i];
        const std::uint16_t b = after[i];
        medians[i] = MedianOf3(a, b, c);
        const std::uint16_t brightest = (c > a) & (c >= b) ? kBrightest : 0;
        const std::uint16_t darkest = (c <= a) & (c <= b) ? kDarkest : 0;
        extremes[i] = brightest + darkest;
    }
}

// Which of a pixel's three samples each one is, as masks, so that the loop over them needs no steps of three.
constexpr std::int32_t kBlockPixels = 256;
struct ChannelMasks {
    std::uint16_t masks[3][3 * kBlockPixels];
};
constexpr ChannelMasks kChannels = [] {
    ChannelMasks channels{};
    for (std::int32_t i = 0; i < 3 * kBlockPixels; ++i) {
        channels.masks[i % 3][i] = 0xFFFF;
    }
    return channels;
}();

// The counts have two samples more on both sides.
HOT_LOOP void KeepDetails(const std::uint16_t* __restrict centre, const std::uint16_t* __restrict extremes,
                          std::uint16_t* __restrict output, std::int32_t count) {
    std::uint16_t sums[3 * kBlockPixels + 2];
    for (std::int32_t i = 0; i < count + 2; ++i) {
        sums[i] = extremes[i - 2] + extremes[i - 1] + extremes[i];
    }
    for (std::int32_t i = 0; i < count; ++i) {
        // The sum that covers exactly the pixel ends at its last sample.
        const std::uint16_t counts = (sums[i + 2] & kChannels.masks[0][i]) |
                                     (sums[i + 1] & kChannels.masks[1][i]) |
                                     (sums[i] & kChannels.masks[2][i]);
        const bool keeps = ((counts & 3) >= 2) | (counts >= 2 * kDarkest);
        const std::uint16_t detail = centre[i];
        const std::uint16_t median = output[i];
        output[i] = keeps ? detail : median;
    }
}

}  // namespace

void ApplyMedianRule(const std::uint16_t* before, const std::uint16_t* centre, const std::uint16_t* after,
                     std::uint16_t* output, std::int32_t pixelCount) {
    std::uint16_t extremes[3 * kBlockPixels + 4] = {};
    for (std::int32_t first = 0; first < pixelCount; first += kBlockPixels) {
        const std::int32_t count = 3 * std::min(kBlockPixels, pixelCount - first);
        const std::int32_t offset = 3 * first;
        TakeMedians(before + offset, centre + offset, after + offset, output + offset, extremes + 2, count);
        KeepDetails(centre + offset, extremes + 2, output + offset, count);
    }
}
