#include "engine/pipeline/statistics/stat_ycc_histogram.h"

#include <algorithm>

#include "common/hot_loop.h"

// Some pixels of a line, split into what is counted.
struct CStatYccHistogram::PixelBlock {
    static constexpr std::int32_t kSize = 256;

    std::int32_t count;
    std::int32_t luma[kSize];
    std::int32_t redDifference[kSize];
    std::int32_t blueDifference[kSize];
};

namespace {

template <typename Block>
[[gnu::always_inline]] inline void SplitPixel(std::int32_t red, std::int32_t green, std::int32_t blue,
                                              std::int32_t i, Block& block) {
    const double sum = double{0.114f} * blue + double{0.587f} * green + double{0.299f} * red;
    const auto luma = static_cast<std::int32_t>(sum);
    block.luma[i] = luma;
    block.redDifference[i] = red - luma;
    block.blueDifference[i] = blue - luma;
}

template <typename Block>
HOT_LOOP void SplitPixels(const std::uint16_t* pixels, Block& block) {
    for (std::int32_t i = 0; i < block.count; ++i) {
        SplitPixel(pixels[3 * i], pixels[3 * i + 1], pixels[3 * i + 2], i, block);
    }
}

template <typename Block>
HOT_LOOP void SplitDifferences(const std::uint16_t* pixels, const std::uint16_t* reference, Block& block) {
    for (std::int32_t i = 0; i < block.count; ++i) {
        SplitPixel(pixels[3 * i] - reference[3 * i], pixels[3 * i + 1] - reference[3 * i + 1],
                   pixels[3 * i + 2] - reference[3 * i + 2], i, block);
    }
}

// Differences are cut off towards zero, and the outermost bins take what lies beyond them.
void CountDifference(std::int32_t difference, const ValueBins::Finder& magnitude, std::int32_t middle,
                     std::int32_t binCount, std::uint32_t* counters) {
    const std::int32_t steps = magnitude.FindBin(std::abs(difference));
    const std::int32_t bin = middle + (difference < 0 ? -steps : steps);
    ++counters[std::clamp(bin, 0, binCount - 1)];
}

}  // namespace

void CStatYccHistogram::Init(std::uint16_t fullScale, std::uint16_t maximum, std::int16_t minimum,
                             std::uint16_t binWidth) {
    if (maximum == 0) maximum = fullScale;
    m_bins[kLuma].Init(minimum / binWidth, (maximum - minimum) / binWidth, binWidth);
    const auto initDifferences = [&](Channel channel, double largestShare) {
        const double bins = fullScale * largestShare / binWidth;
        m_bins[channel].Init(static_cast<std::int32_t>(-bins),
                             std::max(static_cast<std::int32_t>(2 * bins), 1), binWidth);
    };
    initDifferences(kRedDifference, 0.701);
    initDifferences(kBlueDifference, 0.886);
    m_counts = {};
}

void CStatYccHistogram::Begin() {
    for (ValueBins& bins : m_bins) {
        bins.Clear();
    }
    m_counts.Begin();
}

void CStatYccHistogram::End() {
    m_counts.End();
}

void CStatYccHistogram::Add(const std::uint16_t* pixels, std::int32_t sampleCount,
                            const std::uint16_t* reference) {
    if (m_bins[kLuma].GetBinCount() == 0) return;
    const bool isAlone = !m_counts.IsAccumulating();
    if (isAlone) Begin();
    PixelBlock block;
    for (std::int32_t first = 0; first < sampleCount; first += 3 * PixelBlock::kSize) {
        block.count = std::min((sampleCount - first) / 3, PixelBlock::kSize);
        if (reference) {
            SplitDifferences(pixels + first, reference + first, block);
        } else {
            SplitPixels(pixels + first, block);
        }
        Count(block);
    }
    if (isAlone) End();
}

void CStatYccHistogram::Count(const PixelBlock& block) {
    const ValueBins::Finder luma = m_bins[kLuma].GetFinder();
    const ValueBins::Finder magnitude(0, m_bins[kLuma].GetWidth());
    const std::int32_t lumaCount = m_bins[kLuma].GetBinCount();
    const std::int32_t redCount = m_bins[kRedDifference].GetBinCount();
    const std::int32_t blueCount = m_bins[kBlueDifference].GetBinCount();
    const std::int32_t redMiddle = -m_bins[kRedDifference].GetFirstBin();
    const std::int32_t blueMiddle = -m_bins[kBlueDifference].GetFirstBin();
    std::uint32_t* const lumaCounters = m_bins[kLuma].GetCounters();
    std::uint32_t* const redCounters = m_bins[kRedDifference].GetCounters();
    std::uint32_t* const blueCounters = m_bins[kBlueDifference].GetCounters();
    std::uint32_t below = 0;
    std::uint32_t above = 0;
    for (std::int32_t i = 0; i < block.count; ++i) {
        const std::int32_t bin = luma.FindBin(block.luma[i]);
        if (bin < 0) {
            ++below;
        } else if (bin >= lumaCount) {
            ++above;
        } else {
            ++lumaCounters[bin];
            CountDifference(block.redDifference[i], magnitude, redMiddle, redCount, redCounters);
            CountDifference(block.blueDifference[i], magnitude, blueMiddle, blueCount, blueCounters);
        }
    }
    m_counts.Add(block.count, below, above);
}

// Colours are never counted for clipped pixels.
std::int64_t CStatYccHistogram::GetCounted(Channel channel, bool excludeClipped) const {
    return excludeClipped || channel != kLuma ? m_counts.GetInRange() : m_counts.GetTotal();
}

std::int32_t CStatYccHistogram::GetPercentileValue(std::int32_t permille, Channel channel,
                                                   bool excludeClipped) const {
    const std::int64_t counted = GetCounted(channel, excludeClipped);
    if (m_counts.IsTooFew(counted)) return 0;
    const std::int64_t target = counted * std::clamp(permille, 0, 1000) / 1000;
    return m_bins[channel].FindLevel(std::max<std::int64_t>(target, 1));
}

std::uint16_t CStatYccHistogram::GetCumulativePermille(std::int32_t level, Channel channel,
                                                       bool excludeClipped) const {
    const std::int64_t counted = GetCounted(channel, excludeClipped);
    if (m_counts.IsTooFew(counted)) return 0;
    const std::uint64_t below = channel == kLuma && excludeClipped ? 0 : m_counts.GetBelow();
    const double share = (m_bins[channel].CountUpTo(level) + below) * 1000.0 / counted;
    return static_cast<std::uint16_t>(std::min(share + 0.5, 65535.0));
}

void CStatYccHistogram::Rescale(std::int16_t pixelCount) {
    if (m_counts.IsAccumulating() || m_counts.GetTotal() == 0 || pixelCount < 0) return;
    for (ValueBins& bins : m_bins) {
        bins.Rescale(m_counts.GetTotal(), pixelCount);
    }
    m_counts.Rescale(pixelCount);
}
