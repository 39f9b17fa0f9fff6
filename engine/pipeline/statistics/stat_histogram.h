// How often each level occurs in one channel of some lines. A lone Add makes a histogram of that line;
// between Begin and End lines add up. The results stay until the next Begin.
#pragma once

#include "engine/pipeline/statistics/range_counts.h"
#include "engine/pipeline/statistics/value_bins.h"

class CStatHistogram {
public:
    CStatHistogram(std::uint16_t maximum, std::int16_t minimum, std::uint16_t binWidth) {
        Init(maximum, minimum, binWidth);
    }

    void Init(std::uint16_t maximum, std::int16_t minimum, std::uint16_t binWidth);
    void Begin();
    // Counts every sample whose number is a multiple of the stride, below the sample count. With a reference
    // line the differences from it are counted.
    void Add(const std::uint16_t* samples, std::int32_t sampleCount, std::int32_t stride,
             const std::uint16_t* reference = nullptr);
    void End();
    bool IsAccumulating() const { return m_counts.IsAccumulating() && m_bins.GetBinCount() > 0; }

    float GetInRangePercent() const { return m_counts.GetInRangePercent(); }
    // The level below which so many thousandths of the samples lie. Samples outside of the range are clipped.
    std::int32_t GetPercentileValue(std::int32_t permille, bool excludeClipped) const;
    // How many thousandths of the samples lie at a level or below it.
    std::uint16_t GetCumulativePermille(std::int32_t level, bool excludeClipped) const;
    const std::vector<std::uint32_t>& GetBins() const { return m_bins.GetCounts(); }
    std::uint32_t GetSampleCount() const { return m_counts.GetTotal(); }
    // Makes all counts as if there had been so many samples.
    void Rescale(std::int16_t sampleCount);

private:
    std::int64_t GetCounted(bool excludeClipped) const;

    ValueBins m_bins;
    RangeCounts m_counts;
};
