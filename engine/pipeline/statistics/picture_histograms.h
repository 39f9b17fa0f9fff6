#pragma once

#include <array>
#include <cstdint>

#include "engine/pipeline/statistics/histogram.h"

// What was counted in a picture at one time. Channel 0 is all colours together, then come red, green and
// blue.
class CPictureHistograms {
public:
    explicit CPictureHistograms(const std::array<CHistogram::Counts, 3>& colours);

    const CHistogram& GetHistogram(std::int32_t channel) const { return m_histograms[channel]; }

    // For drawing: in per cent of the largest bin.
    using Bins = std::array<std::uint8_t, CHistogram::kLevels>;
    std::array<Bins, 4> GetBins() const;

    float GetAverageLevel() const;
    std::int32_t GetMaximumLevel() const;
    // The fraction of the samples that have the highest level there is.
    float GetClippedShare() const;
    // The highest level that clips at most 0.8 % of a colour's samples.
    std::int32_t GetHistogramClipLevel() const;

private:
    std::array<CHistogram, 4> m_histograms;
};
