// How often each luminance, and each difference of red and of blue from it, occurs in RGB pixels. It is used
// like CStatHistogram. Pixels whose luminance lies outside of the range count as clipped, and their colours
// don't count.
#pragma once

#include <array>

#include "engine/pipeline/statistics/range_counts.h"
#include "engine/pipeline/statistics/value_bins.h"

class CStatYccHistogram {
public:
    enum Channel : std::int32_t { kLuma = 0, kRedDifference = 1, kBlueDifference = 2 };

    // The full scale is the largest level of a sample, and says how large the differences can be. A maximum
    // of 0 stands for it.
    CStatYccHistogram(std::uint16_t fullScale, std::uint16_t maximum, std::int16_t minimum,
                      std::uint16_t binWidth) {
        Init(fullScale, maximum, minimum, binWidth);
    }

    void Init(std::uint16_t fullScale, std::uint16_t maximum, std::int16_t minimum, std::uint16_t binWidth);
    void Begin();
    // The sample count is three times the number of pixels. With a reference line the differences from it are
    // counted.
    void Add(const std::uint16_t* pixels, std::int32_t sampleCount, const std::uint16_t* reference = nullptr);
    void End();
    bool IsAccumulating() const { return m_counts.IsAccumulating() && m_bins[kLuma].GetBinCount() > 0; }

    float GetInRangePercent() const { return m_counts.GetInRangePercent(); }
    // 0 when there is too little to go by.
    std::int32_t GetPercentileValue(std::int32_t permille, Channel channel, bool excludeClipped) const;
    std::uint16_t GetCumulativePermille(std::int32_t level, Channel channel, bool excludeClipped) const;
    const std::vector<std::uint32_t>& GetBins(Channel channel) const { return m_bins[channel].GetCounts(); }
    std::uint32_t GetPixelCount() const { return m_counts.GetTotal(); }
    void Rescale(std::int16_t pixelCount);

private:
    struct PixelBlock;

    std::int64_t GetCounted(Channel channel, bool excludeClipped) const;
    void Count(const PixelBlock& block);

    std::array<ValueBins, 3> m_bins;
    RangeCounts m_counts;
};
