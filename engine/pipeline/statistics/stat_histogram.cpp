#include "engine/pipeline/statistics/stat_histogram.h"

#include <algorithm>

void CStatHistogram::Init(std::uint16_t maximum, std::int16_t minimum, std::uint16_t binWidth) {
    m_bins.Init(minimum / binWidth, (maximum - minimum) / binWidth, binWidth);
    m_counts = {};
}

void CStatHistogram::Begin() {
    m_bins.Clear();
    m_counts.Begin();
}

void CStatHistogram::End() {
    m_counts.End();
}

void CStatHistogram::Add(const std::uint16_t* samples, std::int32_t sampleCount, std::int32_t stride,
                         const std::uint16_t* reference) {
    if (m_bins.GetBinCount() == 0) return;
    const bool isAlone = !m_counts.IsAccumulating();
    if (isAlone) Begin();

    const ValueBins::Finder finder = m_bins.GetFinder();
    const std::int32_t binCount = m_bins.GetBinCount();
    std::uint32_t* const counters = m_bins.GetCounters();
    std::uint32_t below = 0;
    std::uint32_t above = 0;
    for (std::int32_t i = 0; i < sampleCount; i += stride) {
        const std::int32_t bin = finder.FindBin(reference ? samples[i] - reference[i] : samples[i]);
        if (bin < 0) {
            ++below;
        } else if (bin >= binCount) {
            ++above;
        } else {
            ++counters[bin];
        }
    }
    m_counts.Add((std::max(sampleCount, 0) + stride - 1) / stride, below, above);
    if (isAlone) End();
}

std::int64_t CStatHistogram::GetCounted(bool excludeClipped) const {
    return excludeClipped ? m_counts.GetInRange() : m_counts.GetTotal();
}

std::int32_t CStatHistogram::GetPercentileValue(std::int32_t permille, bool excludeClipped) const {
    permille = std::clamp(permille, 0, 1000);
    const std::int64_t counted = GetCounted(excludeClipped);
    if (m_counts.IsTooFew(counted)) {
        // Too little to go by: as if all levels were alike.
        return m_bins.GetLevel((m_bins.GetBinCount() - 1) * permille / 1000);
    }
    const std::int64_t target = counted * permille / 1000 - (excludeClipped ? 0 : m_counts.GetBelow());
    return m_bins.FindLevel(target == 0 ? 1 : target);
}

std::uint16_t CStatHistogram::GetCumulativePermille(std::int32_t level, bool excludeClipped) const {
    const std::int64_t counted = GetCounted(excludeClipped);
    if (m_counts.IsTooFew(counted)) return 0;
    const std::uint64_t sum = m_bins.CountUpTo(level) + (excludeClipped ? 0 : m_counts.GetBelow());
    return static_cast<std::uint16_t>(sum * 1000.0 / counted + 0.5);
}

void CStatHistogram::Rescale(std::int16_t sampleCount) {
    if (m_counts.IsAccumulating() || m_counts.GetTotal() == 0 || sampleCount < 0) return;
    m_bins.Rescale(m_counts.GetTotal(), sampleCount);
    m_counts.Rescale(sampleCount);
}
