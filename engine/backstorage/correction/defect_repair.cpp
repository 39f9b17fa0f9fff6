/*
 * Fills in defective raw pixels from their surroundings, in place. CDefectRepair finds the defects
 * of a row in the gain map, works out which neighbours are good and picks a method by that:
 * interpolation along a line for a bad column, a median or an average otherwise. Its rows have to
 * come one after the other from the top, since red and blue defects reuse the green estimates made
 * in the row above. The free functions for dark outliers and for the rest of a column's offset do
 * without that state.
 */
#include "engine/backstorage/correction/defect_repair.h"

#include <cmath>
#include <limits>
#include <optional>

#include "common/wide_loop.h"
#include "engine/rawprocessing/interpolation/pixel_operations.h"
#include "engine/rawprocessing/rgb_image.h"

namespace {

// Levels and differences up to this one are taken for noise.
constexpr std::int32_t kNoiseLevel = 128;
// A row is searched in blocks, most of which hold nothing.
constexpr std::int32_t kSearchBlock = 256;

struct Offset {
    std::int32_t rows;
    std::int32_t columns;
};
// By the bits of DefectNeighbour.
constexpr std::array<Offset, 12> kNeighbours{{{-2, -2},
                                              {-2, 0},
                                              {-2, 2},
                                              {-1, -1},
                                              {-1, 1},
                                              {0, -2},
                                              {0, 2},
                                              {1, -1},
                                              {1, 1},
                                              {2, -2},
                                              {2, 0},
                                              {2, 2}}};

// Takes the minimum of the whole run instead of stopping early, which suits a vectorised loop. A
// single test of it is enough as long as defect codes are smaller than gains.
WIDE_LOOP bool HasDefect(const std::uint16_t* gains, std::int32_t count) {
    std::uint16_t lowest = 0xFFFF;
    for (std::int32_t i = 0; i < count; ++i)
        lowest = std::min(lowest, gains[i]);
    return !IsGain(lowest);
}

WIDE_LOOP bool HasOutlier(const std::int16_t* dark, std::int32_t count, std::int32_t limit) {
    std::int16_t lowest = 0;
    std::int16_t highest = 0;
    for (std::int32_t i = 0; i < count; ++i) {
        lowest = std::min(lowest, dark[i]);
        highest = std::max(highest, dark[i]);
    }
    return lowest < -limit || highest > limit;
}

double GetContrast(std::initializer_list<std::uint16_t> values) {
    const auto [lowest, highest] = std::minmax(values);
    return lowest > 0 ? double(highest) / lowest : std::numeric_limits<double>::max();
}

// Of the other colour's four samples along a line through the pixel.
double GetContrastAlong(const std::uint16_t* p, std::ptrdiff_t step) {
    return GetContrast({p[-3 * step], p[-step], p[step], p[3 * step]});
}

// Whether the three pixels on either side of a bad column are good in all these rows.
bool AreSidesGood(const CorrectionPlanes& planes, std::int32_t x, std::initializer_list<std::int32_t> rows) {
    return std::ranges::all_of(rows, [&](std::int32_t y) {
        return y >= 0 && y < planes.height && !HasDefect(planes.GainRow(y) + x - 3, 3) &&
               !HasDefect(planes.GainRow(y) + x + 1, 3);
    });
}

// The code must have at least one bit set, or the division fails; RepairPixel sees to that.
std::uint16_t AverageNeighbours(const std::uint16_t* p, std::int32_t width, std::uint16_t code) {
    std::int32_t sum = 0;
    std::int32_t count = 0;
    for (std::size_t bit = 0; bit < kNeighbours.size(); ++bit) {
        if (!(code >> bit & 1)) continue;
        sum += p[kNeighbours[bit].rows * width + kNeighbours[bit].columns];
        ++count;
    }
    return static_cast<std::uint16_t>(sum / count);
}

// The last resort, when none of the twelve neighbours will do. The pixel keeps its value if either
// position lies outside the active area, or if both are bad.
std::uint16_t AverageDistantPair(const CorrectionPlanes& planes, std::int32_t x, std::int32_t y) {
    const std::uint16_t* p = planes.Row(y) + x;
    if (!planes.IsActive(x - 4, y) || !planes.IsActive(x + 4, y)) return *p;
    const bool left = planes.IsGoodPixel(x - 4, y);
    const bool right = planes.IsGoodPixel(x + 4, y);
    return left && right ? static_cast<std::uint16_t>((p[-4] + p[4]) / 2) : left ? p[-4] : right ? p[4] : *p;
}

// At a hard edge: extrapolates from the side on which the other colour is flat, if there is one.
std::optional<std::uint16_t> ExtrapolateFromFlatSide(const std::uint16_t* p, std::int32_t w) {
    if (GetContrastAlong(p, 1) <= 2.5) return std::nullopt;
    double lowestContrast = 1.3;
    std::int32_t s = 0;
    // Looks along the row and the four diagonals, at one sample behind the pixel and two ahead.
    // The flattest triple below 1.3 wins; GetContrast rules out zeros.
    for (const std::int32_t step : {1, -1, 1 - w, -w - 1, w - 1, w + 1}) {
        const double contrast = GetContrast({p[-step], p[step], p[3 * step]});
        if (contrast >= lowestContrast) continue;
        lowestContrast = contrast;
        s = step;
    }
    if (s == 0) return std::nullopt;
    // A parabola through those three samples, centred on p[s], gives the other colour at the pixel
    // (minus the slope) and at the neighbour p[2 * s] (plus the slope). That neighbour is scaled
    // by their ratio: with 100, 110 and 120, the curve is 0 and the slope 5, so 230 becomes 230 *
    // 105 / 115 = 210.
    const double curve = (p[-s] + p[3 * s] - 2 * p[s]) / 8.0;
    const double slope = (p[3 * s] - p[-s]) / 4.0;
    return ClampToSample(p[2 * s] * (p[s] + curve - slope) / (p[s] + curve + slope));
}

std::int32_t FindSmoothestLine(const std::uint16_t* p, std::int32_t w) {
    const auto spread = [p](std::int32_t step) { return std::abs(p[-2 * step] - p[2 * step]); };
    return std::min({1, w + 1, 1 - w}, [&](std::int32_t a, std::int32_t b) { return spread(a) < spread(b); });
}

// The other colour's level at the neighbour two steps away, from the samples around that neighbour.
double RefineSide(const std::uint16_t* p, std::int32_t step, bool hasFifth, double level) {
    if (hasFifth) {
        // The samples at -1, 1, 3 and 5 steps lie evenly around the neighbour at 2, hence the
        // midpoint weights of a cubic, 9/16 and -1/16.
        const double cubic = 9.0 / 16 * (p[3 * step] + p[step]) - (p[5 * step] + p[-step]) / 16.0;
        return cubic > kNoiseLevel ? cubic : level;
    }
    const bool isLit = p[3 * step] > kNoiseLevel && p[step] > kNoiseLevel;
    return isLit ? (p[3 * step] + p[step]) / 4.0 + level / 2 : level;
}

// Takes the shape of the edge from the other colour, and the colour ratio from the two neighbours.
std::optional<double> EstimateAcrossEdge(const CorrectionPlanes& planes, std::int32_t x, std::int32_t y,
                                         std::int32_t step) {
    const std::uint16_t* p = planes.Row(y) + x;
    const CubicAlongLine cubic(p, step);
    const double valueBefore = p[-2 * step];
    const double valueAfter = p[2 * step];
    // The levels before and after end up as divisors; RefineSide keeps them above the noise level
    // too.
    if (std::min({cubic.before, cubic.after, valueBefore, valueAfter}) <= kNoiseLevel) return std::nullopt;
    const double before = RefineSide(p, -step, step == 1 && planes.IsGoodPixel(x - 5, y), cubic.before);
    const double after = RefineSide(p, step, step == 1 && planes.IsGoodPixel(x + 5, y), cubic.after);
    // The brighter side counts twice. With a centre of 300, levels of 200 and 400, and neighbours
    // of 200 and 800: 300 * (2 * 800 / 400 + 200 / 200) / 3 = 500.
    const double afterWeight = valueAfter + after >= valueBefore + before ? 2 : 1;
    return cubic.centre * (afterWeight * valueAfter / after + (3 - afterWeight) * valueBefore / before) / 3;
}

double ClampToDiagonals(const std::uint16_t* p, std::int32_t w, double estimate) {
    double lowest = kSaturated;
    double highest = 0;
    for (const std::int32_t side : {-1, 1}) {
        std::int32_t low = std::min(p[side - w], p[side + w]);
        std::int32_t high = std::max(p[side - w], p[side + w]);
        // Where the neighbour in the row is out of the diagonals' range by more than a factor of
        // two, their mean stands for both: 100 and 300 beside 700 become 200 and 200, which
        // narrows the range.
        if (2 * p[2 * side] < low || p[2 * side] > 2 * high) low = high = (low + high) / 2;
        lowest = std::min<double>(lowest, low);
        highest = std::max<double>(highest, high);
    }
    return std::clamp(estimate, lowest, highest);
}

std::int32_t FindLineBesideDefects(const CorrectionPlanes& planes, std::int32_t x, std::int32_t y) {
    if (y <= planes.area.m_top + 3 || y >= planes.area.m_bottom - 4 || !AreSidesGood(planes, x, {y + 1}))
        return 1;
    const std::uint16_t* p = planes.Row(y) + x;
    const auto roughness = [p](std::int32_t s) {
        return std::abs(p[-s] - p[s]) + std::abs(p[-2 * s] - p[2 * s]) + std::abs(p[-3 * s] - p[3 * s]);
    };
    std::int32_t best = 1;
    // A slanted line has to be clearly smoother than the row: if that has a roughness of 400, the
    // line must stay below 300. The second line must also beat the first.
    std::int32_t bar = 3 * roughness(1) / 4;
    for (const std::int32_t step : {1 - planes.width, 1 + planes.width}) {
        if (roughness(step) >= bar) continue;
        bar = roughness(step);
        best = step;
    }
    return best;
}

// For a pixel of a bad column whose row has further defects close by.
std::uint16_t RepairBesideDefects(const CorrectionPlanes& planes, std::int32_t x, std::int32_t y) {
    const std::uint16_t* p = planes.Row(y) + x;
    const std::int32_t c = FindLineBesideDefects(planes, x, y);
    const std::int32_t before = p[-2 * c];
    const std::int32_t after = p[2 * c];
    const auto [low, high] = std::minmax(before, after);
    // An edge in the pixel's own colour, with one side above 1.5 times the other. The pixel then
    // goes as far from `before` to `after` as the other colour has gone by that point.
    if (high - low > kNoiseLevel && 3 * low < 2 * high) {
        // The cubic of CubicAlongLine, times 48.
        const std::int32_t atPixel = 3 * (9 * p[-c] + 9 * p[c] - p[-3 * c] - p[3 * c]);
        const std::int32_t atBefore = 3 * (5 * p[-3 * c] + 15 * p[-c] - 5 * p[c] + p[3 * c]);
        const std::int32_t atAfter = 3 * (p[-3 * c] - 5 * p[-c] + 15 * p[c] + 5 * p[3 * c]);
        if (std::abs(atAfter - atBefore) > 48 * kNoiseLevel) {
            // The test above keeps the divisor from becoming 0: beyond 6144, at least 48 is left
            // after the shift. Shifted differences of 100 and 400 between neighbours of 200 and
            // 400 give a rise of 50, hence 250. The clamp stops a cubic that overshoots.
            const std::int64_t rise =
                std::int64_t{(atPixel - atBefore) >> 7} * (after - before) / ((atAfter - atBefore) >> 7);
            return static_cast<std::uint16_t>(std::clamp<std::int64_t>(before + rise, low, high));
        }
    }
    // The mean of the two neighbours plus the bulge of the other colour: 500 and 520, with 300
    // near and 280 far on both sides, give 510 + 20 = 530. The upper bound keeps the result from
    // passing for saturated.
    return static_cast<std::uint16_t>(
        std::clamp((p[-c] + p[c] + before + after - p[-3 * c] - p[3 * c]) / 2, 0, kSaturated - 1));
}

void RepairDarkOutlier(const CorrectionPlanes& planes, std::int32_t x, std::int32_t y, std::int32_t limit) {
    std::array<std::int32_t, 4> values{};
    std::int32_t count = 0;
    for (const auto [rows, columns] : {Offset{-2, 0}, Offset{0, -2}, Offset{0, 2}, Offset{2, 0}}) {
        if (planes.IsActive(x + columns, y + rows) &&
            std::abs(planes.DarkRow(y + rows)[x + columns]) <= limit)
            values[count++] = planes.Row(y + rows)[x + columns];
    }
    if (count < 2) return;
    // Unused slots are still 0, so the sum of three is right for two values as well.
    const auto [a, b, c, d] = values;
    planes.Row(y)[x] = static_cast<std::uint16_t>(count == 4 ? Median4(a, b, c, d) : (a + b + c) / count);
}

}  // namespace

CubicAlongLine::CubicAlongLine(const std::uint16_t* pixel, std::ptrdiff_t step) {
    const double farBefore = pixel[-3 * step];
    const double nearBefore = pixel[-step];
    const double nearAfter = pixel[step];
    const double farAfter = pixel[3 * step];
    // The coefficients of centre + slope * t + square * t^2 + cube * t^3, with t in steps from the
    // pixel; solving for them gives 1/48, here 0.0208. Samples of 100, 200, 300 and 400 lead to a
    // centre of 250, and to about 150 and 350 before and after.
    const double square = (farAfter + farBefore - nearAfter - nearBefore) / 16;
    const double cube = (nearBefore - nearAfter) / 16 + 0.0208 * (farAfter - farBefore);
    const double slope = 9.0 / 16 * (nearAfter - nearBefore) + 0.0208 * (farBefore - farAfter);
    centre = 9.0 / 16 * (nearBefore + nearAfter) - (farBefore + farAfter) / 16;
    before = centre + 4 * square - 8 * cube - 2 * slope;
    after = centre + 4 * square + 8 * cube + 2 * slope;
}

std::uint16_t ComputeDefectFlags(const CorrectionPlanes& planes, std::int32_t x, std::int32_t y) {
    constexpr std::uint16_t direct = kFarUp | kFarLeft | kFarRight | kFarDown;
    constexpr std::uint16_t diagonal = kFarUpLeft | kFarUpRight | kFarDownLeft | kFarDownRight;
    std::uint16_t good = 0;
    for (std::size_t bit = 0; bit < kNeighbours.size(); ++bit) {
        if (planes.IsGoodPixel(x + kNeighbours[bit].columns, y + kNeighbours[bit].rows)) good |= 1 << bit;
    }
    // In a bad column the pixels above and below are defects too, so an entry of 0 comes down to
    // kFarLeft | kFarRight at most, the code by which RepairPixel knows a column. Near neighbours
    // are used only if the entry names them.
    return good & (planes.GainRow(y)[x] | (good & direct ? direct : diagonal));
}

void CDefectRepair::RepairRow(const CorrectionPlanes& planes, std::int32_t y) {
    if (!planes.IsActiveRow(y)) return;
    // Drops the estimates of two rows ago; those of the row above, under the other parity, are
    // still needed.
    m_greenEstimates[y % 2].clear();
    const std::uint16_t* gains = planes.GainRow(y);
    for (std::int32_t start = planes.area.m_left; start < planes.area.m_right; start += kSearchBlock) {
        const std::int32_t end = std::min(start + kSearchBlock, planes.area.m_right);
        if (!HasDefect(gains + start, end - start)) continue;
        for (std::int32_t x = start; x < end; ++x) {
            if (!IsGain(gains[x])) planes.Row(y)[x] = RepairPixel(planes, x, y);
        }
    }
}

std::uint16_t CDefectRepair::RepairPixel(const CorrectionPlanes& planes, std::int32_t x, std::int32_t y) {
    const std::uint16_t* p = planes.Row(y) + x;
    const std::int32_t w = planes.width;
    const std::uint16_t code = ComputeDefectFlags(planes, x, y);
    if (code == (kFarLeft | kFarRight) && x >= planes.area.m_left + 3) {
        const bool isAlone = std::ranges::all_of(
            std::array{-3, -1, 1, 3}, [&](std::int32_t step) { return planes.IsGoodPixel(x + step, y); });
        return isAlone ? RepairInColumn(planes, x, y) : RepairBesideDefects(planes, x, y);
    }
    if (code == (kNearUpLeft | kNearUpRight | kNearDownLeft | kNearDownRight))
        return static_cast<std::uint16_t>(Median4(p[-w - 1], p[w - 1], p[w + 1], p[-w + 1]));
    return code != 0 ? AverageNeighbours(p, w, code) : AverageDistantPair(planes, x, y);
}

std::uint16_t CDefectRepair::RepairInColumn(const CorrectionPlanes& planes, std::int32_t x, std::int32_t y) {
    const std::uint16_t* p = planes.Row(y) + x;
    const auto mean = static_cast<std::uint16_t>((p[-2] + p[2]) / 2);
    std::int32_t step = 1;
    // Slanted lines take the other colour from up to three rows away, so they are tried only where
    // the sides are good in the odd rows around.
    if (m_advanced && y > planes.area.m_top && y < planes.area.m_bottom - 1 &&
        AreSidesGood(planes, x, {y - 5, y - 3, y - 1, y + 1, y + 3, y + 5})) {
        if (const auto value = ExtrapolateFromFlatSide(p, planes.width)) return *value;
        step = FindSmoothestLine(p, planes.width);
    }

    const auto [lowest, highest] = std::minmax({p[-3 * step], p[-step], p[step], p[3 * step]});
    if (highest - lowest > kNoiseLevel && GetContrastAlong(p, step) > 1.3) {
        const std::optional<double> estimate = EstimateAcrossEdge(planes, x, y, step);
        return estimate ? ClampToSample(FollowGreen(p, planes.width, x, y, *estimate)) : mean;
    }
    // No edge: scales the darker neighbour by the other colour around the pixel, relative to that
    // around the neighbour. A neighbour of 300 with 200 on either side, and 220 across the pixel,
    // gives 300 * 420 / 400 = 315.
    const std::int32_t side = p[2 * step] <= p[-2 * step] ? step : -step;
    const std::int64_t around = p[3 * side] + p[side];
    return around > kNoiseLevel ? ClampToSample(std::int64_t{p[-side] + p[side]} * p[2 * side] / around)
                                : mean;
}

// Green is clamped to its diagonal neighbours; red and blue then follow the green pixel above them.
double CDefectRepair::FollowGreen(const std::uint16_t* pixel, std::int32_t width, std::int32_t x,
                                  std::int32_t y, double estimate) {
    constexpr std::size_t mostEstimates = 20;
    if ((x ^ y) & 1) {
        auto& estimates = m_greenEstimates[y % 2];
        // Further defects of the row go unrecorded, and the red and blue ones below them keep
        // their own estimate.
        if (estimates.size() < mostEstimates) estimates.emplace_back(x, ClampToSample(estimate));
        return ClampToDiagonals(pixel, width, estimate);
    }
    if (GetContrastAlong(pixel, 1) <= 1.5) return estimate;
    for (const auto& [column, green] : m_greenEstimates[1 - y % 2]) {
        // Follows the change from the green estimate to its final value: 400 that ended up as 300
        // takes an estimate of 800 down to 600.
        if (column == x && green > 0) return estimate * pixel[-width] / green;
    }
    return estimate;
}

std::int32_t GetDarkLimit(std::int32_t integrationTime) {
    // Falls by two for every three milliseconds: 2500 at 500, 1500 at 2000, and 1200 from 2450 up
    // to 15000.
    return integrationTime > 15000 ? 500 : std::max(2500 + 2 * (500 - integrationTime) / 3, 1200);
}

void RepairDarkOutliers(const CorrectionPlanes& planes, std::int32_t y, std::int32_t limit) {
    if (!planes.IsActiveRow(y)) return;
    const std::int16_t* dark = planes.DarkRow(y);
    for (std::int32_t start = planes.area.m_left; start < planes.area.m_right; start += kSearchBlock) {
        const std::int32_t end = std::min(start + kSearchBlock, planes.area.m_right);
        if (!HasOutlier(dark + start, end - start, limit)) continue;
        for (std::int32_t x = start; x < end; ++x) {
            // Defects of the gain map are left to CDefectRepair.
            if (std::abs(dark[x]) > limit && (!planes.gainMap || planes.IsGoodPixel(x, y)))
                RepairDarkOutlier(planes, x, y, limit);
        }
    }
}

void RepairBadColumn(const CorrectionPlanes& planes, std::int32_t x, std::int32_t y, double tolerance) {
    if (!planes.IsActive(x, y)) return;
    const std::uint16_t* above = planes.Row(y - 2) + x;
    const std::uint16_t* below = planes.Row(y + 2) + x;
    // All four lie outside the column, and the highest and the lowest are dropped: 100, 110, 120
    // and 900 give 115. With a tolerance of 20, a value of 130 then becomes 115, while 140 stays.
    const std::int32_t estimate = SumOfMiddleTwo(above[-2], above[2], below[-2], below[2]) / 2;
    std::uint16_t& value = planes.Row(y)[x];
    if (std::abs(value - estimate) < tolerance) value = static_cast<std::uint16_t>(estimate);
}
