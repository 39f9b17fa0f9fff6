/*
 * Works on the interpolated output of an image with three independent functions.
 * SmoothChromaInDetail lets IsTextured choose the pixels and SmoothChromaAtPixel recolour them
 * from an untouched copy. SmoothDarkAreas blends dark samples with their neighbours in place,
 * while UpperHalfMeans only measures.
 */
#include "engine/spare/interpolation/spare_filters.h"

#include <cmath>
#include <numeric>
#include <vector>

#include "engine/rawprocessing/development/bands.h"
#include "engine/rawprocessing/interpolation/classic/opponent_space.h"
#include "engine/rawprocessing/interpolation/pixel_operations.h"

namespace {

// Whether the standard deviation of the measured greens nearby is above a quarter of their mean.
bool IsTextured(const RgbImage& view, const std::uint16_t* pixel, bool isGreenSite) {
    const auto green = GreensAround(view, pixel);
    std::int64_t sum = 0;
    std::int64_t squares = 0;
    for (std::int32_t i = 0; i < 9; ++i) {
        // On a green site the centre and the four corners are measured, elsewhere the four direct
        // neighbours.
        if ((i % 2 == 0) != isGreenSite) continue;
        const std::int64_t level = green(i % 3 - 1, i / 3 - 1) / 8;
        sum += level;
        squares += level * level;
    }
    const std::int64_t count = isGreenSite ? 5 : 4;
    const std::int64_t mean = (sum + 2) / count;
    const std::int64_t variance = std::max<std::int64_t>(squares - sum * mean, 0) / count;
    // Levels of 100, 100, 200 and 200 have mean 150 and variance 2500, a deviation of a third of
    // the mean, so they are textured. The test against half the mean comes before the division and
    // also covers a mean of 0.
    if (mean * mean >= 16 * variance) return false;
    return mean * mean < 4 * variance || (4 * std::sqrt(variance) / mean - 1) * 255 >= 1;
}

void SmoothChromaAtPixel(const RgbImage& view, std::int32_t x, std::int32_t y, const COpponentSpace& space,
                         std::uint16_t* destination) {
    OpponentColor color = space.FromRgb(view.Pixel(x, y));
    if (color.luminance < 4000) return;
    OpponentColor sum{};
    float weights = 0;
    for (std::int32_t dy = -2; dy <= 2; ++dy) {
        for (std::int32_t dx = -2; dx <= 2; ++dx) {
            if (std::abs(dx * dy) == 4 || !view.Holds(x + dx, y + dy)) continue;
            const OpponentColor neighbor = space.FromRgb(view.Pixel(x + dx, y + dy));
            // The weight is 5 while the larger difference is at most 1000, and falls to 1 at 2000;
            // 1500 gives 3. The centre itself takes part, so the sum of weights is never 0.
            const float weight =
                std::clamp((2000 - std::max(neighbor.x, neighbor.z)) * 0.004f + 1, 1.0f, 5.0f);
            sum.x += weight * neighbor.x;
            sum.z += weight * neighbor.z;
            weights += weight;
        }
    }
    // The effect fades in from luminance 4000 to 10000, so there is no visible step at the limit.
    // Luminance itself is kept.
    const float strength = std::min((color.luminance - 4000) / 6000, 1.0f);
    color.x = std::lerp(color.x, sum.x / weights, strength);
    color.z = std::lerp(color.z, sum.z / weights, strength);
    space.ToRgb(color, destination);
}

}  // namespace

void SmoothChromaInDetail(const CInterpolationImage& image) {
    const RgbImage& output = image.m_Output;
    std::vector<std::uint16_t> samples(output.SampleCount());
    const RgbImage copy = RgbImage::Packed(samples.data(), output.width, output.height);
    // Reading from the copy keeps pixels that are already smoothed out of their neighbours' means.
    CopyPixels(output, copy);
    const COpponentSpace space;
    for (std::int32_t y = 1; y < copy.height - 1; ++y) {
        for (std::int32_t x = 1; x < copy.width - 1; ++x) {
            if (IsTextured(copy, copy.Pixel(x, y), IsGreenSite(image.m_nLeft + x, image.m_nTop + y))) {
                SmoothChromaAtPixel(copy, x, y, space, output.Pixel(x, y));
            }
        }
    }
}

void SmoothDarkAreas(const CInterpolationImage& image) {
    const RgbImage view = InMemoryOrder(image.m_Output);
    FilterInPlace(view, 1, {}, [&](const std::uint16_t* const* rows, std::int32_t y, std::uint16_t* output) {
        if (y < 2 || y >= view.height - 2) return;
        for (std::int32_t i = 3 * 2; i < 3 * (view.width - 2); ++i) {
            const std::int32_t cross = rows[-1][i] + rows[1][i] + rows[0][i - 3] + rows[0][i + 3];
            const std::int32_t sum =
                cross + rows[0][i] + rows[-1][i - 3] + rows[-1][i + 3] + rows[1][i - 3] + rows[1][i + 3];
            // The weight reaches 51 at black and ends near a mean of 4000. A sum of 18000 gives
            // 25, so the centre keeps 156 of 256 parts and each direct neighbour adds 25.
            const std::int32_t weight = 51 * (36000 - sum) / 36000;
            if (weight >= 1)
                output[i] =
                    static_cast<std::uint16_t>(((256 - 4 * weight) * rows[0][i] + weight * cross + 127) >> 8);
        }
    });
}

ChannelLevels UpperHalfMeans(const CInterpolationImage& image, std::int32_t x, std::int32_t y) {
    std::vector<std::uint32_t> samples[3];
    for (std::int32_t dy = -3; dy <= 3; ++dy) {
        for (std::int32_t dx = -3; dx <= 3; ++dx) {
            const int channel = ChannelAt(y + dy, x + dx);
            // This cuts the corners off the 7 x 7 square and leaves 37 samples, each counted only
            // for the colour measured there.
            if (std::abs(dx) + std::abs(dy) <= 4)
                samples[channel].push_back(image.OutputPixel(x + dx, y + dy)[channel]);
        }
    }
    ChannelLevels means;
    for (int channel = 0; channel < 3; ++channel) {
        std::ranges::sort(samples[channel]);
        // Of an odd number the middle sample is left out: nine samples give the mean of the
        // brightest four.
        const auto upper = std::span(samples[channel]).last(samples[channel].size() / 2);
        means[channel] = std::accumulate(upper.begin(), upper.end(), 0u) / upper.size();
    }
    return means;
}
