/*
 * Works out the kernels and tables in advance, so that the filter only has to multiply and look up
 * while lines pass. Both kernels are sampled from Gauss curves over one common set of taps, and
 * their sums are matched when colours are blurred. The amounts are indexed by level, the noise
 * ramp by difference.
 */
#include "engine/pipeline/filters/sharpening_tables.h"

#include <algorithm>
#include <cmath>

#include "engine/foundation/application/application_services.h"
#include "engine/foundation/application/debug_values.h"
#include "engine/pipeline/lines/sample_levels.h"

namespace {

constexpr std::int32_t kLevels = kMaxLevel + 1;

// The exponent has no factor of one half, so at a distance of one sigma the weight is 3678 of
// 10000. A sigma of 0 leaves the neighbours without weight, and a negative one weights all taps
// alike.
std::int32_t GetGaussWeight(std::int32_t x, float sigma) {
    if (sigma == 0) sigma = 0.1f;
    if (sigma < 0) return 10000;
    const double distance = x / static_cast<double>(sigma);
    return static_cast<std::int32_t>(std::exp(-distance * distance) * 10000);
}

void AddTap(SharpeningKernels::Taps& taps, std::int32_t weight) {
    taps.weights.push_back(weight);
    taps.total += weight;
}

void ScaleTaps(SharpeningKernels::Taps& taps, float factor) {
    for (std::int32_t& weight : taps.weights) {
        weight = static_cast<std::int32_t>(weight * factor);
    }
}

void UpdateTotal(SharpeningKernels::Taps& taps) {
    taps.total = 0;
    for (const std::int32_t weight : taps.weights) {
        taps.total += weight;
    }
}

// The sums of both kernels shall be alike, and sums of products fit into 32 bits.
void Equalize(SharpeningKernels& kernels) {
    // Sigmas of 1 and 1.5 give sums of 17722 and 26202 over five taps. The sharp weights then grow
    // by about 1.4785, the middle one to 14785.
    SharpeningKernels::Taps& smaller =
        kernels.sharp.total < kernels.blur.total ? kernels.sharp : kernels.blur;
    const std::int32_t total = std::max(kernels.sharp.total, kernels.blur.total);
    if (smaller.total < total) {
        ScaleTaps(smaller, static_cast<float>(total) / static_cast<float>(smaller.total));
        smaller.total = total;
    }
    const std::int32_t largest =
        std::max(kernels.sharp.weights[kernels.radius], kernels.blur.weights[kernels.radius]);
    if (largest <= 65500) return;
    // One factor for both keeps their sums close together. They are added up again because scaling
    // cuts each weight to a whole number.
    for (SharpeningKernels::Taps* taps : {&kernels.sharp, &kernels.blur}) {
        ScaleTaps(*taps, 65000.0f / static_cast<float>(largest));
        UpdateTotal(*taps);
    }
}

}  // namespace

SharpeningKernels MakeSharpeningKernels(float sharpSigma, float blurSigma) {
    SharpeningKernels kernels;
    const auto addTaps = [&](std::int32_t x) {
        AddTap(kernels.sharp, GetGaussWeight(x, sharpSigma));
        AddTap(kernels.blur, GetGaussWeight(x, blurSigma));
    };
    constexpr std::int32_t leastWeight = 1000;
    constexpr std::int32_t largestRadius = 4;
    for (std::int32_t x = -largestRadius; x <= largestRadius; ++x) {
        // A tap stays when either kernel gives it more than a tenth of the middle weight, so both
        // keep the same taps. A sigma of 1.5 gives 1690 at a distance of 2 but 183 at 3, which
        // makes a radius of 2.
        if (std::max(GetGaussWeight(x, sharpSigma), GetGaussWeight(x, blurSigma)) > leastWeight) addTaps(x);
    }
    if (kernels.sharp.weights.size() < 3) {
        // Starting afresh also clears the totals, in which the middle tap is already counted.
        kernels = {};
        for (const std::int32_t x : {-1, 0, 1}) {
            addTaps(x);
        }
    }
    kernels.radius = static_cast<std::int32_t>(kernels.sharp.weights.size()) / 2;
    if (blurSigma != 0) Equalize(kernels);
    return kernels;
}

// Two curves meet at the dark limit, where both have a slope of 3.
std::vector<std::int16_t> MakeSharpeningAmounts(std::int32_t amount, std::uint16_t darkLimit, bool negative) {
    amount = std::clamp<std::int32_t>(amount, INT16_MIN, INT16_MAX);
    std::vector<std::int16_t> amounts(kLevels, static_cast<std::int16_t>(amount));
    if (amount <= 0) return amounts;
    const double limit = std::min<std::int32_t>(darkLimit, kMaxLevel);
    // For an amount of 120 this is about 7447. Times the scale of 220 / 16384 that makes 100, and
    // less 100 it is 0, so nothing changes at the dark limit. The clamp departs from this for
    // amounts below about 64 or above about 1538.
    const double levelAtLimit = std::clamp(1638400.0 / (amount + 100), 1000.0, 10000.0);
    const double rest = kMaxLevel - limit;
    const auto scale = static_cast<float>((amount + 100) / 16384.0);
    // p and q bend the dark curve from 0 at black to levelAtLimit, and r makes the bright one end
    // at kMaxLevel. With a dark limit of 0 no level is dark, and p and q go unused.
    const auto p = static_cast<float>((3 * limit - levelAtLimit) / (limit * limit));
    const auto q = static_cast<float>(3 - (6 * limit - 2 * levelAtLimit) / limit);
    const auto r = static_cast<float>((kMaxLevel - levelAtLimit - 3 * rest) / (rest * rest));
    for (std::int32_t level = 0; level < kLevels; ++level) {
        const bool isDark = level < limit;
        const double x = level - limit;
        const auto value = static_cast<float>(isDark ? level * (level * static_cast<double>(p) + q)
                                                     : levelAtLimit + x * (x * static_cast<double>(r) + 3));
        if (value > 0 && value < kLevels) {
            amounts[level] = static_cast<std::int16_t>(static_cast<double>(value) * scale - 100);
        } else {
            amounts[level] = static_cast<std::int16_t>(isDark ? -100 : amount);
        }
    }
    if (negative) std::reverse(amounts.begin(), amounts.end());
    return amounts;
}

std::vector<std::uint8_t> MakeNoiseRamp(std::uint16_t noiseLimit) {
    constexpr std::int32_t leastWidth = 128;
    const std::int32_t limit = noiseLimit;
    const std::int32_t chosenWidth = GetDebugValue(DebugValue::kSharpeningRampWidth) * (limit / 4) / 10;
    const std::int32_t width =
        GetDebugValue(DebugValue::kSharpeningRampWidth) != 0 ? chosenWidth : std::max(limit / 4, leastWidth);
    if (limit == 0) return {};
    std::vector<std::uint8_t> ramp(kLevels, 255);
    // With a limit of 640 and the default width of 160, differences up to 480 weigh 0, 560 weighs
    // 127, and from 640 on the weight is 255.
    for (std::int32_t difference = 0; difference < std::min(limit, kLevels); ++difference) {
        const std::int32_t step = difference + width - limit;
        ramp[difference] = static_cast<std::uint8_t>(step < 0 ? 0 : step * 255 / std::max(width, 1));
    }
    return ramp;
}
