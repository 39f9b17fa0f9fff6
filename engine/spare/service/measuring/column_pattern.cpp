/*
 * Measures a repeating column pattern in two ways and subtracts it. ColumnOffsetProfile works from
 * column sums and counts its entries from the region's left edge, which is how
 * RemovePeriodicColumnOffsets reads them back. ColumnPatternProfile works from single pixels
 * outside the defects and counts from the frame's column 0, as MeanAbovePattern does. The two
 * kinds of profile can't be exchanged unless the region starts at a multiple of the period.
 */
#include "engine/spare/service/measuring/column_pattern.h"

#include "engine/pipeline/statistics/median.h"
#include "engine/rawprocessing/moments.h"
#include "engine/spare/service/defects/column_sums.h"
#include "engine/spare/service/defects/sensor_defects.h"

namespace {

std::vector<int> FromLowest(std::vector<int> levels) {
    const int lowest = std::ranges::min(levels);
    for (int& level : levels)
        level -= lowest;
    return levels;
}

// Shrinks inwards: with a period of 20, columns 7 to 95 become 20 to 80, so each class gets
// equally many columns. Without a whole period inside, left ends up at or beyond right and loops
// over the region do nothing.
SensorRect ToWholePeriods(const SensorRect& region, int period) {
    return region.Columns((region.left + period - 1) / period * period, region.right / period * period);
}

}  // namespace

std::vector<int> ColumnOffsetProfile(const SensorPlane& image, const SensorRect& region) {
    std::vector<int> profile(kColumnPatternPeriod);
    // Two columns are set aside as outer neighbours for the medians: a width of 102 gives 5
    // periods, and the last median reads up to column left + 101.
    const int periods = (region.Width() - 2) / kColumnPatternPeriod;
    if (periods <= 0 || region.IsEmpty()) return profile;
    const ColumnValues sums = SumColumns(image, region);
    for (int i = 1; i <= periods * kColumnPatternPeriod; ++i) {
        const int x = region.left + i;
        // The median keeps a single outlying column from shifting its entry.
        profile[i % kColumnPatternPeriod] +=
            static_cast<int>(MedianOf3(sums[x - 1], sums[x], sums[x + 1]) / region.Height());
    }
    for (int& offset : profile)
        offset /= periods;
    return FromLowest(profile);
}

void RemovePeriodicColumnOffsets(const SensorPlane& image, const SensorRect& region) {
    const std::vector<int> profile = ColumnOffsetProfile(image, region);
    for (int y = region.top; y < region.bottom; ++y) {
        std::uint16_t* row = &image.At(region.left, y);
        for (int i = 0; i < region.Width(); ++i)
            row[i] = static_cast<std::uint16_t>(std::max(row[i] - profile[i % kColumnPatternPeriod], 0));
    }
}

std::vector<int> ColumnPatternProfile(const SensorPlane& image, SensorRect region,
                                      const CSensorDefects& defects, int period) {
    period = std::clamp(period, 1, kColumnPatternPeriod);
    region = ToWholePeriods(region, period);
    std::vector<Moments> classes(period);
    for (int y = region.top; y < region.bottom; ++y) {
        for (int x = region.left; x < region.right; ++x) {
            if (!defects.IsDefect(x, y)) classes[x % period].Add(image.At(x, y));
        }
    }
    std::vector<int> levels;
    for (const Moments& moments : classes)
        levels.push_back(static_cast<int>(moments.Mean() + 0.5));
    return FromLowest(levels);
}

int MeanAbovePattern(const SensorPlane& image, SensorRect region, const CSensorDefects& defects) {
    const std::vector<int> profile = ColumnPatternProfile(image, region, defects);
    region = ToWholePeriods(region, kColumnPatternPeriod);
    Moments above;
    for (int y = region.top; y < region.bottom; ++y) {
        for (int x = region.left; x < region.right; ++x) {
            if (!defects.IsDefect(x, y))
                above.Add(std::max(image.At(x, y) - profile[x % kColumnPatternPeriod], 0));
        }
    }
    return static_cast<int>(above.Mean());
}
