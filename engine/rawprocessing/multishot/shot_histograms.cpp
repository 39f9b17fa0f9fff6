/*
 * Counts the sample levels of each shot by colour site and compares a later shot with the first by
 * rank, not by position: the same number of darkest samples is averaged in both. The constructor
 * fixes these numbers from the first shot and Match applies them to the later one, which presumes
 * equally many samples. The black offset comes first, because the ratio of brightness is taken
 * from levels to which it has been added.
 */
#include "engine/rawprocessing/multishot/shot_histograms.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <vector>

#include "engine/rawprocessing/raw_processor.h"

namespace {

using Histogram = std::vector<std::uint32_t>;

std::array<Histogram, 4> CountLevels(const CRawProcessor& shot) {
    const RawFrame& frame = shot.GetFrame();
    std::array<Histogram, 4> histograms;
    histograms.fill(Histogram(65536));
    // A last odd row or column is left out, so the four sites count equally many samples.
    for (std::int32_t row = frame.topMargin; row < frame.topMargin + (frame.ActiveHeight() & ~1); ++row) {
        const std::uint16_t* samples = &shot.GetRawPlane()[frame.RowStart(row)];
        std::uint32_t* first = histograms[SiteAt(row, frame.leftMargin)].data();
        std::uint32_t* second = histograms[SiteAt(row, frame.leftMargin + 1)].data();
        for (std::int32_t column = frame.leftMargin; column + 1 < frame.EndColumn(); column += 2) {
            ++first[samples[column]];
            ++second[samples[column + 1]];
        }
    }
    return histograms;
}

struct DarkestSamples {
    // How many levels they take up.
    std::int32_t levels = 0;
    double mean = 0;
};

// Walks up from level 0 until count samples are taken, the last level perhaps in part. With 3
// samples at level 1 and 5 at level 2, a count of 4 gives 3 levels and a mean of (3 + 2) / 4 =
// 1.25.
DarkestSamples MeasureDarkest(const Histogram& histogram, std::int64_t count) {
    DarkestSamples darkest;
    std::int64_t sum = 0;
    for (std::int64_t left = count; left > 0 && darkest.levels < std::ssize(histogram); ++darkest.levels) {
        const std::int64_t taken = std::min<std::int64_t>(left, histogram[darkest.levels]);
        sum += taken * darkest.levels;
        left -= taken;
    }
    if (count > 0) darkest.mean = static_cast<double>(sum) / count;
    return darkest;
}

// Each shot sees a row and a column of the scene that the first one doesn't. So many samples may lie
// elsewhere.
std::int64_t GetSlack(std::int64_t samples) {
    return 2 * static_cast<std::int64_t>(std::sqrt(samples));
}

// Where hardly any samples lie, few of them decide how far the darkest reach.
bool IsDenseAt(const Histogram& histogram, std::int64_t count, std::int64_t slack) {
    constexpr std::int32_t tolerance = 16;
    return MeasureDarkest(histogram, count + slack).levels -
               MeasureDarkest(histogram, std::max<std::int64_t>(count - slack, 0)).levels <=
           tolerance;
}

// Fewer where some of the next samples, which are much brighter, would change the mean; none where too few
// are left.
std::int64_t CountComparable(const Histogram& histogram, std::int64_t count, std::int64_t samples) {
    constexpr double brightest = 8;
    const std::int64_t slack = GetSlack(samples);
    // With a mean of 500, the samples up to slack beyond count may take up 4000 levels. Otherwise
    // about 5 % of the count goes in each round, and the added 1 makes the loop end for small
    // counts too.
    while (count > slack && MeasureDarkest(histogram, std::min(count + slack, samples)).levels >
                                brightest * MeasureDarkest(histogram, count).mean) {
        count -= count / 20 + 1;
    }
    return count > slack ? count : 0;
}

}  // namespace

SiteGain SiteGain::FromLevels(std::int32_t offset, std::int64_t firstLevel, std::int64_t ownLevel) {
    // Halving both keeps the ratio: 40000 and 30000 become 20000 and 15000.
    const std::int32_t divisor = std::max(firstLevel, ownLevel) > 32000 ? 2 : 1;
    const auto numerator = static_cast<std::int32_t>(firstLevel / divisor);
    const auto denominator = static_cast<std::int32_t>(ownLevel / divisor);
    // The neutral gain drops the offset too.
    return numerator > 0 && denominator > 0 ? SiteGain{offset, numerator, denominator} : SiteGain{};
}

CShotHistograms::CShotHistograms(const CRawProcessor& firstShot) {
    constexpr std::int32_t highlightLevel = 40960;
    const std::array<Histogram, 4> histograms = CountLevels(firstShot);
    for (std::size_t i = 0; i < m_sites.size(); ++i) {
        const Histogram& histogram = histograms[i];
        Site& site = m_sites[i];
        const std::int64_t samples = std::accumulate(histogram.begin(), histogram.end(), std::int64_t{0});
        site.darkCount = samples / 20;
        site.darkLevel = MeasureDarkest(histogram, site.darkCount).levels;
        // Without a dark count, Match leaves the offset at 0 but still compares the brightness.
        if (site.darkLevel > 1000 || !IsDenseAt(histogram, site.darkCount, GetSlack(samples)))
            site.darkCount = 0;
        site.linearCount =
            std::accumulate(histogram.begin(), histogram.begin() + highlightLevel, std::int64_t{0});
        site.linearCount = CountComparable(histogram, site.linearCount, samples);
        site.linearMean = MeasureDarkest(histogram, site.linearCount).mean;
    }
}

std::optional<SiteGains> CShotHistograms::Match(const CRawProcessor& laterShot) const {
    const std::array<Histogram, 4> histograms = CountLevels(laterShot);
    SiteGains gains;
    for (std::size_t i = 0; i < m_sites.size(); ++i) {
        const Site& site = m_sites[i];
        // One site without comparable samples gives up the match for all four.
        if (site.linearCount == 0) return std::nullopt;
        const std::int32_t offset =
            site.darkCount > 0 ? site.darkLevel - MeasureDarkest(histograms[i], site.darkCount).levels : 0;
        // If the first shot's dark level is 260 and this one's 250, the offset is 10; means of
        // 4000 and 1990 then give 4000 / 2000, a gain of 2.
        const double mean = MeasureDarkest(histograms[i], site.linearCount).mean + offset;
        gains[i] = SiteGain::FromLevels(offset, static_cast<std::int64_t>(site.linearMean),
                                        static_cast<std::int64_t>(mean));
    }
    return gains;
}
