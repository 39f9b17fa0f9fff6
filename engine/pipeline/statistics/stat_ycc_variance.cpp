#include "engine/pipeline/statistics/stat_ycc_variance.h"

#include <cmath>

namespace {

// What differs less from the level is noise.
std::int32_t GetTolerance(std::int32_t level, std::int32_t gain) {
    if (level < gain) return gain / 100;
    const auto noise = static_cast<std::int32_t>(std::sqrt(level / gain));
    return static_cast<std::uint16_t>(noise * level / 25 + gain / 100);
}

std::int32_t CountJumps(const std::uint16_t* samples, std::int32_t pixelCount, std::int32_t gain) {
    std::int32_t level = samples[0];
    std::int32_t tolerance = GetTolerance(level, gain);
    std::int32_t jumps = 0;
    for (std::int32_t i = 0; i < pixelCount; ++i) {
        const std::int32_t value = samples[3 * i];
        if (std::abs(value - level) <= tolerance) continue;
        ++jumps;
        level = value;
        tolerance = GetTolerance(level, gain);
    }
    return jumps;
}

}  // namespace

double CStatYCCVariance::Measure(const std::uint16_t* pixels, std::int32_t pixelCount,
                                 const std::array<std::int32_t, 3>& gains) {
    constexpr std::array<double, 3> weights{0.299, 0.587, 0.114};
    m_means = m_meanSquares = {};
    if (pixelCount <= 0) return 0;
    double score = 0;
    for (std::size_t channel = 0; channel < weights.size(); ++channel) {
        std::uint64_t sum = 0;
        std::uint64_t squares = 0;
        for (std::int32_t i = 0; i < pixelCount; ++i) {
            const std::uint64_t value = pixels[3 * i + channel];
            sum += value;
            squares += value * value;
        }
        const double mean = static_cast<double>(sum) / pixelCount;
        const double meanSquare = static_cast<double>(squares) / pixelCount;
        m_means[channel] = mean;
        m_meanSquares[channel] = meanSquare;
        const double jumps = CountJumps(pixels + channel, pixelCount, gains[channel]) / double(pixelCount);
        // Black has no structure.
        if (mean <= 1) continue;
        score += weights[channel] * meanSquare / (mean * mean - 1) * 10000 * jumps * jumps;
    }
    return score;
}
