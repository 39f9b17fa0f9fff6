/*
 * Measures brightness over a rectangle of a frame: sums, means, phase means, moments and a trimmed
 * mean. The functions that take a rectangle clip it to the frame first, then walk it row by row
 * and gather integers in Mean. The phase variants keep four of these, picked by SiteAt() from row
 * and column. They differ in how they treat defects and outliers; RegionPhaseMeans() alone changes
 * the defect map it is given.
 */
#include "engine/spare/service/measuring/region_statistics.h"

#include <numeric>

#include "engine/pipeline/statistics/median.h"
#include "engine/rawprocessing/moments.h"
#include "engine/rawprocessing/raw_frame.h"
#include "engine/spare/service/defects/sensor_defects.h"

namespace {

struct Mean {
    std::int64_t sum = 0;
    std::int64_t count = 0;

    void Add(std::int64_t value) {
        sum += value;
        ++count;
    }
    // Adds half the divisor before dividing: a sum of 7 over 2 values gives 4, where Truncated()
    // gives 3.
    int Rounded() const { return count > 0 ? static_cast<int>((sum + count / 2) / count) : 0; }
    int Truncated() const { return count > 0 ? static_cast<int>(sum / count) : 0; }
};

PhaseMeans Rounded(const std::array<Mean, 4>& means) {
    return {means[0].Rounded(), means[1].Rounded(), means[2].Rounded(), means[3].Rounded()};
}

}  // namespace

std::int64_t SumRegion(const SensorPlane& image, SensorRect region) {
    region = region.Within(image.Bounds());
    std::int64_t sum = 0;
    // std::accumulate runs until it meets the end pointer, so a rectangle with its left beyond its
    // right must not reach it.
    for (int y = region.top; y < region.bottom && !region.IsEmpty(); ++y)
        sum += std::accumulate(image.Row(y) + region.left, image.Row(y) + region.right, 0);
    return sum;
}

int RegionMean(const SensorPlane& image, SensorRect region, const CSensorDefects& defects) {
    region = region.Within(image.Bounds());
    Mean rows;
    for (int y = region.top; y < region.bottom; ++y) {
        Mean row;
        for (int x = region.left; x < region.right; ++x) {
            if (!defects.IsDefect(x, y)) row.Add(image.At(x, y));
        }
        // Rows weigh the same however many good pixels they have: ten pixels of 100 in one row and
        // a single 200 in the next give 150, not 109. A row without good pixels is left out.
        if (row.count > 0) rows.Add(row.Rounded());
    }
    return rows.Rounded();
}

PhaseMeans RegionPhases(const SensorPlane& image, SensorRect region) {
    region = region.Within(image.Bounds());
    std::array<Mean, 4> means;
    for (int y = region.top; y < region.bottom; ++y) {
        for (int first = region.left; first < std::min(region.left + 2, region.right); ++first) {
            const std::uint16_t* row = image.Row(y);
            int sum = 0;
            for (int x = first; x < region.right; x += 2)
                sum += row[x];
            // The count of every second column from `first` on: columns 0 to 4 give (5 + 1) / 2 =
            // 3 for first = 0 and 2 for first = 1.
            means[SiteAt(y, first)].Add(Mean{sum, (region.right - first + 1) / 2}.Rounded());
        }
    }
    return Rounded(means);
}

PhaseMeans RegionMeanFiltered(const SensorPlane& image, SensorRect region, const SensorPlane& dark) {
    region = region.Within(image.Bounds());
    std::array<Mean, 4> means;
    for (int y = region.top; y < region.bottom; ++y) {
        const auto at = [&](int x) { return image.At(x, y) - (dark ? dark.At(x, y) : 0); };
        // Neighbours of the same colour are two columns away, so two columns at each side have no
        // full triple; a region under five columns wide gives zeros.
        for (int x = region.left + 2; x < region.right - 2; ++x)
            means[SiteAt(y, x)].Add(MedianOf3(at(x - 2), at(x), at(x + 2)));
    }
    return Rounded(means);
}

std::optional<PhaseMeans> RegionPhaseMeans(const SensorPlane& image, SensorRect region,
                                           CSensorDefects& defects) {
    constexpr std::size_t mostSaturated = 50;
    region = region.Within(image.Bounds());
    std::array<Mean, 4> means;
    std::vector<SensorPoint> saturated;
    for (int y = region.top; y < region.bottom; ++y) {
        for (int x = region.left; x < region.right; ++x) {
            // Saturated pixels are set aside until the whole region is read, so that giving up
            // leaves the defect map as it was.
            if (defects.IsDefect(x, y)) continue;
            image.At(x, y) == UINT16_MAX ? saturated.push_back({x, y})
                                         : means[SiteAt(y, x)].Add(image.At(x, y));
        }
        if (saturated.size() > mostSaturated) return std::nullopt;
    }
    for (const auto& [x, y] : saturated)
        defects.MarkDefect(x, y, true);
    return PhaseMeans{means[0].Truncated(), means[1].Truncated(), means[2].Truncated(), means[3].Truncated()};
}

Moments RegionMoments(const SensorPlane& image, SensorRect region, const CSensorDefects& defects,
                      std::span<const int> pattern) {
    region = region.Within(image.Bounds());
    Moments moments;
    for (int y = region.top; y < region.bottom; ++y) {
        for (int x = region.left; x < region.right; ++x) {
            if (!defects.IsDefect(x, y))
                moments.Add(image.At(x, y) -
                            (pattern.empty() ? 0 : pattern[(x - region.left) % pattern.size()]));
        }
    }
    return moments;
}

int TrimmedMean(std::span<const std::uint16_t> values) {
    if (values.size() < 3) return 0;
    const auto [lowest, highest] = std::ranges::minmax(values);
    // One copy of each extreme goes: 10, 20, 30 and 1000 give (1060 - 10 - 1000) / 2 = 25. Fewer
    // than three values would leave nothing to divide by.
    return Mean{std::accumulate(values.begin(), values.end(), std::int64_t{0}) - lowest - highest,
                std::ssize(values) - 2}
        .Rounded();
}
