/*
 * Adds up counts from one end of the histogram until they exceed the number of samples that may be
 * clipped, and returns the level reached.
 */
#include "engine/pipeline/statistics/histogram.h"

#include <numeric>

namespace {

// How many samples may be clipped.
std::uint64_t GetThreshold(std::uint64_t total, std::int8_t percent) {
    if (percent < 0) return 0;
    // Of 1,000,000 samples, 0 allows 8000 and 1 allows 10,000.
    const double share = percent == 0 ? 0.008 : percent * 0.01;
    return static_cast<std::uint64_t>(total * share);
}

}  // namespace

std::uint64_t CHistogram::GetTotal() const {
    return std::accumulate(m_counts.begin(), m_counts.end(), std::uint64_t{0});
}

std::int32_t CHistogram::GetShadowLevel(std::int8_t percent) const {
    const std::uint64_t threshold = GetThreshold(GetTotal(), percent);
    std::int32_t level = 0;
    std::uint64_t sum = m_counts[level];
    // With a threshold of 9, counts of 5, 4, 10 stop at level 2. An empty histogram runs through
    // to 255.
    while (sum <= threshold && level < kLevels - 1) {
        sum += m_counts[++level];
    }
    return level;
}

std::int32_t CHistogram::GetHighlightLevel(std::int8_t percent) const {
    const std::uint64_t threshold = GetThreshold(GetTotal(), percent);
    std::int32_t level = kLevels - 1;
    std::uint64_t sum = m_counts[level];
    // Here an empty histogram ends at 0.
    while (sum <= threshold && level > 0) {
        sum += m_counts[--level];
    }
    return level;
}
