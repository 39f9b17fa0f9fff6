/*
 * Keeps the counts of equally wide bins and leads from a number of values to a level and back. All
 * methods rely on the first bin and width that Init sets, so it comes first.
 */
#include "engine/pipeline/statistics/value_bins.h"

#include <algorithm>
#include <numeric>

void ValueBins::Init(std::int32_t firstBin, std::int32_t binCount, std::int32_t width) {
    m_firstBin = firstBin;
    m_width = width;
    m_counts.assign(std::max(binCount, 0), 0);
}

// With width 10 and first bin 0 the offsets are 131080 and 13108: the value -1 becomes 131079,
// then 13107, and lands in bin -1, where plain division would give 0.
ValueBins::Finder::Finder(std::int32_t firstBin, std::int32_t width)
    : m_reciprocal((std::uint64_t{1} << kReciprocalBits) / width + 1) {
    constexpr std::int32_t mostNegative = 131072;
    const std::int32_t offsetBins = mostNegative / width + 1;
    m_valueOffset = offsetBins * width;
    m_binOffset = offsetBins + firstBin;
}

std::int32_t ValueBins::FindLevel(std::int64_t valueCount) const {
    std::int32_t bin = 0;
    while (valueCount > 0 && bin < GetBinCount()) {
        valueCount -= m_counts[bin++];
    }
    return GetLevel(bin);
}

std::int32_t ValueBins::GetLevel(std::int32_t bin) const {
    // Gives the bin's end nearer to zero: with width 10, -30 becomes -20 while 20 stays.
    const std::int32_t level = (m_firstBin + bin) * m_width;
    return level < 0 ? level + m_width : level;
}

std::uint64_t ValueBins::CountUpTo(std::int32_t level) const {
    const std::int32_t binCount = std::clamp(level / m_width - m_firstBin + 1, 0, GetBinCount());
    return std::accumulate(m_counts.begin(), m_counts.begin() + binCount, std::uint64_t{0});
}

std::uint32_t ValueBins::RescaleCount(std::uint32_t count, std::uint32_t total, std::uint32_t newTotal) {
    // Doubling keeps the added half whole: 1 of 2 becomes 12 / 4 = 3 of 5. The total must not be
    // zero.
    return static_cast<std::uint32_t>((std::uint64_t{count} * newTotal * 2 + total) /
                                      (std::uint64_t{total} * 2));
}

void ValueBins::Rescale(std::uint32_t total, std::uint32_t newTotal) {
    for (std::uint32_t& count : m_counts) {
        count = RescaleCount(count, total, newTotal);
    }
}
