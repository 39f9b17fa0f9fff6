/*
 * Derives the combined histogram from the three colours once, in the constructor, and answers all
 * questions from these four. The average, maximum and clipped share read the combined channel,
 * while the clip level looks at the colours separately. The bins for drawing are scaled here too.
 */
#include "engine/pipeline/statistics/picture_histograms.h"

#include <algorithm>
#include <functional>

using Counts = CHistogram::Counts;

CPictureHistograms::CPictureHistograms(const std::array<Counts, 3>& colours) {
    Counts sums{};
    for (std::size_t colour = 0; colour < colours.size(); ++colour) {
        m_histograms[colour + 1].SetCounts(colours[colour]);
        // Adds level by level, so channel 0 counts three samples for a pixel that has all three
        // colours.
        std::ranges::transform(sums, colours[colour], sums.begin(), std::plus());
    }
    m_histograms[0].SetCounts(sums);
}

namespace {

std::uint32_t FindLargestCount(const CHistogram& histogram) {
    // Clipped samples would dwarf all others.
    const Counts& counts = histogram.GetCounts();
    // Leaves out levels 0 and 255.
    return *std::max_element(counts.begin() + 1, counts.end() - 1);
}

// A level that has samples shows at least a trace.
CPictureHistograms::Bins MakeBins(const CHistogram& histogram, std::uint32_t largest) {
    CPictureHistograms::Bins bins;
    std::ranges::transform(histogram.GetCounts(), bins.begin(), [largest](std::uint32_t count) {
        // The product needs 64 bits, as a count above about 42.9 million would overflow 32. Levels
        // 0 and 255 can exceed 100 per cent, since they don't take part in the largest count, and
        // are cut at 255.
        const std::uint64_t percent =
            std::min<std::uint64_t>(std::uint64_t{count} * 100 / std::max(largest, 1u), 255);
        // Two samples against a largest count of 1000 come to 0 per cent and are raised to 1; a
        // single sample is not raised.
        return static_cast<std::uint8_t>(count > 1 ? std::max<std::uint64_t>(percent, 1) : percent);
    });
    return bins;
}

}  // namespace

std::array<CPictureHistograms::Bins, 4> CPictureHistograms::GetBins() const {
    const auto& [all, red, green, blue] = m_histograms;
    // The colours share one scale, so their heights can be compared; the combined channel has its
    // own.
    const std::uint32_t largest =
        std::max({FindLargestCount(red), FindLargestCount(green), FindLargestCount(blue)});
    return {MakeBins(all, FindLargestCount(all)), MakeBins(red, largest), MakeBins(green, largest),
            MakeBins(blue, largest)};
}

float CPictureHistograms::GetAverageLevel() const {
    const std::uint64_t sampleCount = m_histograms[0].GetTotal();
    std::uint64_t levelSum = 0;
    for (std::size_t level = 0; level < CHistogram::kLevels; ++level) {
        levelSum += level * m_histograms[0].GetCounts()[level];
    }
    // An empty picture gives 0 instead of a division by zero.
    return sampleCount > 0 ? static_cast<float>(double(levelSum) / sampleCount) : 0.0f;
}

std::int32_t CPictureHistograms::GetMaximumLevel() const {
    // A negative percentage allows no clipping, so this is the highest level with a sample, or 0
    // without samples.
    return m_histograms[0].GetHighlightLevel(-1);
}

float CPictureHistograms::GetClippedShare() const {
    const std::uint64_t total = m_histograms[0].GetTotal();
    return total > 0 ? static_cast<float>(double(m_histograms[0].GetCounts().back()) / total) : 0.0f;
}

// The brightest colour decides: levels of 240, 250 and 230 give 250.
std::int32_t CPictureHistograms::GetHistogramClipLevel() const {
    // The 0.8 per cent are the histogram's own default.
    return std::max({m_histograms[1].GetHighlightLevel(0), m_histograms[2].GetHighlightLevel(0),
                     m_histograms[3].GetHighlightLevel(0)});
}
