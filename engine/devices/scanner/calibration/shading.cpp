/*
 * Corrects raw sensor lines in two steps: SubtractDark takes the dark level off in place, then
 * Compose picks each colour from its line and multiplies by a factor. Those factors are a copy
 * derived from the white gains, so new gains have no effect until PrepareComposing has run.
 * Clearing dark or white also drops the validity, which has to be set again after measuring.
 * During a scan DarkMonitor collects masked samples, from which GetDarkFactor works out the scale
 * to pass to SubtractDark.
 */
#include "engine/devices/scanner/calibration/shading.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>

#include "common/wide_loop.h"
#include "engine/pipeline/lines/sample_levels.h"

namespace {

// Twice a full line of three colours, 2 * 3 * 8016 = 48096 samples, so a line of 24048 that starts
// at any pixel stays inside the arrays.
constexpr std::size_t kArraySize = 2 * 3 * kMaxRawPixels;

// The difference is formed in 32 bits and may go below zero before it is limited: 100 - 150 gives
// 0 instead of wrapping to a bright value.
WIDE_LOOP void Subtract(std::uint16_t* __restrict samples, const std::int32_t* __restrict dark,
                        std::size_t count) {
    for (std::size_t i = 0; i < count; ++i) {
        samples[i] = static_cast<std::uint16_t>(std::min(std::max(samples[i] - dark[i], 0), 0xFFFF));
    }
}

HOT_LOOP void SubtractScaled(std::uint16_t* __restrict samples, const std::int32_t* __restrict dark,
                             std::size_t count, float factor) {
    for (std::size_t i = 0; i < count; ++i) {
        const auto level = static_cast<std::int32_t>(samples[i] - factor * dark[i]);
        samples[i] = static_cast<std::uint16_t>(std::min(std::max(level, 0), 0xFFFF));
    }
}

// The colours repeat after 96 samples, which fill whole SIMD vectors: masks pick them without shuffles.
constexpr std::size_t kBlock = 96;
// 96 is divisible by 3, so each block starts with red again and the same masks fit all blocks.
constexpr auto kColourMasks = [] {
    std::array<std::array<std::uint16_t, kBlock>, 3> masks{};
    for (std::size_t i = 0; i < kBlock; ++i) {
        masks[i % 3][i] = 0xFFFF;
    }
    return masks;
}();

WIDE_LOOP void ComposeSamples(const std::uint16_t* __restrict red, const std::uint16_t* __restrict green,
                              const std::uint16_t* __restrict blue, const float* __restrict factors,
                              std::uint16_t* __restrict line, std::size_t count) {
    const auto compose = [&](std::size_t first, std::size_t length) __attribute__((always_inline)) {
        for (std::size_t j = 0; j < length; ++j) {
            const std::size_t i = first + j;
            // Just one mask is set for each sample, so the OR selects: sample 97 is the second of
            // its block and comes from green.
            const std::uint16_t raw = (red[i] & kColourMasks[0][j]) | (green[i] & kColourMasks[1][j]) |
                                      (blue[i] & kColourMasks[2][j]);
            const auto level = static_cast<std::int32_t>(raw * factors[i]);
            line[i] = static_cast<std::uint16_t>(level < kMaxLevel ? level : kMaxLevel);
        }
    };
    std::size_t first = 0;
    // Whole blocks have a length known at compile time, which helps vectorising. Of 200 samples,
    // 192 go here and the last 8 to the call below.
    for (; first + kBlock <= count; first += kBlock) {
        compose(first, kBlock);
    }
    compose(first, count - first);
}

}  // namespace

CShading::CShading()
    : m_darkSums(kArraySize), m_whiteGains(kArraySize, kUnityWhiteGain), m_factors(kArraySize, 1.0f) {}

void CShading::ClearDarkSums() {
    std::ranges::fill(m_darkSums, 0);
    Invalidate();
}

void CShading::SetUnityGains() {
    std::ranges::fill(m_whiteGains, kUnityWhiteGain);
    m_take = 0;
    Invalidate();
}

// SetUnityGains resets the take to 0, so the new take is set after it. The returned span is the
// gain array itself, and gains beyond sampleCount stay at unity.
std::span<float> CShading::ClearWhite(std::int32_t take, std::size_t sampleCount) {
    SetUnityGains();
    m_take = take;
    const std::span<float> white = GetWhiteGains().first(sampleCount);
    std::ranges::fill(white, 0.0f);
    return white;
}

void CShading::StartDriftMonitor() {
    m_drift = Drift();
}

void CShading::DarkMonitor(std::span<const std::uint16_t> maskedSamples) {
    if (!m_drift) return;
    const std::int32_t sum = std::accumulate(maskedSamples.begin(), maskedSamples.end(), 0);
    m_drift->recent.Add(sum);
    // Counting starts with the 101st line, so this average trails the first one.
    if (++m_drift->linesSeen > 100) m_drift->later.Add(sum);
    // The reference is taken once, when the recent average first fills, and then stays for the
    // rest of the scan.
    if (m_drift->reference == 0 && m_drift->recent.IsFull()) {
        m_drift->reference = static_cast<std::int32_t>(m_drift->recent.GetAverage());
    }
}

std::int32_t CShading::GetLongDarkMean() const {
    return m_drift ? static_cast<std::int32_t>(m_drift->later.GetAverage()) : 0;
}

// How the dark level compares with that of the calibration.
double CShading::GetDarkFactor() const {
    if (!m_drift || !m_drift->later.IsFull()) return 1.0;
    // With both averages at 1100 and a reference of 1000, 1100² / (1100 * 1000) gives 1.1. A
    // divisor of 0 gives 1.0.
    const double divisor = m_drift->recent.GetAverage() * m_drift->reference;
    constexpr double farBeyondAnyDrift = 100;
    return divisor > 0 ? std::min(std::pow(GetLongDarkMean(), 2) / divisor, farBeyondAnyDrift) : 1.0;
}

void CShading::SubtractDark(std::span<std::uint16_t> samples, std::size_t firstSample,
                            double darkFactor) const {
    const std::int32_t* const dark = m_darkSums.data() + firstSample;
    // The exact comparison is meant for the literal 1.0 that GetDarkFactor returns without drift
    // data; it allows the cheaper integer loop.
    if (darkFactor == 1.0) return Subtract(samples.data(), dark, samples.size());
    SubtractScaled(samples.data(), dark, samples.size(), static_cast<float>(darkFactor));
}

// A larger factor than the limit saturates any sample but 0 as well.
void CShading::PrepareComposing(bool applyGains) {
    // A gain of 15000 becomes 1.5. The whole array is converted, so Compose may start at any
    // sample.
    std::ranges::transform(m_whiteGains, m_factors.begin(), [applyGains](float gain) {
        return applyGains ? std::min<float>(gain / kUnityWhiteGain, kMaxLevel) : 1.0f;
    });
}

// firstSample shifts only the factors. The raw pointers must already stand at the first sample
// wanted, and that has to be a red one.
void CShading::Compose(const std::uint16_t* red, const std::uint16_t* green, const std::uint16_t* blue,
                       std::size_t firstSample, std::span<std::uint16_t> line) const {
    ComposeSamples(red, green, blue, m_factors.data() + firstSample, line.data(), line.size());
}
