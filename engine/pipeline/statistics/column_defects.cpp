/*
 * Reduces each column of the rectangle to one level, subtracts the median of its neighbourhood,
 * and keeps what stands out from the noise. The steps build on each other: levels go into the
 * profile, peaks into the defects array, and noise and threshold come from those peaks. The
 * defects array is then thinned in place, so it holds raw peaks until the last loop.
 */
#include "engine/pipeline/statistics/column_defects.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "engine/pipeline/statistics/median.h"

namespace {

// Five medians of three rows each. Rows beyond the last full group are ignored: of 40 rows, 30
// count.
constexpr std::int32_t kGroupRows = 15;

// The mean of medians over groups of fifteen rows, which hot pixels and fine detail don't reach.
std::uint16_t GetColumnLevel(const std::uint16_t* column, std::int32_t stride, std::int32_t groups) {
    std::uint64_t sum = 0;
    for (std::int32_t group = 0; group < groups; ++group) {
        std::array<std::uint16_t, 5> medians;
        for (std::uint16_t& median : medians) {
            // One outlier in three rows disappears here, and the median of five then tolerates two
            // spoiled triples in a group.
            median = MedianOf3(column[0], column[stride], column[2 * std::ptrdiff_t{stride}]);
            column += 3 * std::ptrdiff_t{stride};
        }
        sum += MedianOf5(medians);
    }
    return static_cast<std::uint16_t>(sum / groups);
}

// How much each column is brighter than the median around it.
void KeepPeaks(const std::uint16_t* profile, std::uint16_t* peaks, std::int32_t count) {
    // The two columns at either edge lack a full neighbourhood and stay 0, so they are never
    // reported.
    std::fill_n(peaks, count, std::uint16_t{0});
    for (std::int32_t i = 2; i < count - 2; ++i) {
        // Levels of 100, 100, 180, 100, 100 give the middle column a peak of 80. Up to two bright
        // columns among the five leave the median at the background.
        const std::uint16_t median =
            MedianOf5({profile[i - 2], profile[i - 1], profile[i], profile[i + 1], profile[i + 2]});
        peaks[i] = profile[i] > median ? profile[i] - median : 0;
    }
}

// The variance of the columns that are like their neighbours.
bool MeasureNoise(const std::uint16_t* peaks, std::int32_t count, std::uint16_t& noise) {
    constexpr std::int32_t likeness = 100;
    double sum = 0;
    double squares = 0;
    std::int32_t counted = 0;
    for (std::int32_t i = 1; i < count - 1; ++i) {
        const double peak = peaks[i];
        // A lone spike is left out, since it would inflate the noise: peaks of 0, 500, 0 have a
        // median of 0, and 500 is over the limit.
        if (std::abs(peaks[i] - MedianOf3(peaks[i - 1], peaks[i], peaks[i + 1])) > likeness) continue;
        sum += peak;
        squares += peak * peak;
        ++counted;
    }
    if (counted <= 1) return false;
    const double mean = sum / counted;
    const double variance = (squares - counted * mean * mean) / (counted - 1);
    // Rounding can push a tiny variance below 0, and a large one may not fit 16 bits.
    noise = static_cast<std::uint16_t>(std::clamp(variance, 0.0, 65535.0));
    return true;
}

}  // namespace

void FindColumnDefects(std::uint16_t* defects, const std::uint16_t* frame, std::int32_t stride,
                       std::uint16_t* profile, std::uint16_t& noise, std::uint16_t& threshold,
                       std::int32_t& defectCount, const CXRect& rectangle) {
    constexpr std::int32_t leastThreshold = 8;
    const std::int32_t groups = rectangle.Height() / kGroupRows;
    const std::int32_t count = rectangle.Width();
    if (groups <= 0 || count <= 0) return;
    // Scratch space is allocated only for an array that the caller leaves out.
    std::vector<std::uint16_t> ownProfile(profile ? 0 : count);
    std::vector<std::uint16_t> ownDefects(defects ? 0 : count);
    if (!profile) profile = ownProfile.data();
    if (!defects) defects = ownDefects.data();

    const std::uint16_t* const corner = frame + std::ptrdiff_t{rectangle.m_top} * stride + rectangle.m_left;
    for (std::int32_t i = 0; i < count; ++i) {
        profile[i] = GetColumnLevel(corner + i, stride, groups);
    }
    KeepPeaks(profile, defects, count);
    // A rectangle of fewer than four columns ends here, with noise, threshold and count untouched.
    if (!MeasureNoise(defects, count, noise)) return;
    // A noise of 3 gives the minimum of 8, one of 50 gives 100.
    threshold = static_cast<std::uint16_t>(std::clamp(2 * noise, leastThreshold, 65535));

    defectCount = 0;
    // The left neighbour is already settled when a column is compared with it. Above the
    // threshold, 40, 60, 50 becomes 0, 60, 0; of two equal neighbours the right one stays.
    for (std::int32_t i = 1; i < count; ++i) {
        if (defects[i] <= threshold) {
            defects[i] = 0;
            continue;
        }
        ++defectCount;
        // Of two neighbours only the stronger one stays.
        if (defects[i - 1] != 0) defects[defects[i] < defects[i - 1] ? i : i - 1] = 0;
    }
}
