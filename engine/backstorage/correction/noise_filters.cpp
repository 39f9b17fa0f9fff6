/*
 * Tones down noisy raw pixels, one row at a time and in place, by comparing them with nearby
 * samples of the same colour and, in most filters, with the ratios of the other colours. Three of
 * the four filters read through CWindow, so that pixels already changed do not affect the rest;
 * for this the row history has to be fed from the top down. LimitSpikes reads the planes directly
 * and so builds on its own results. Pixels near the left and right edges of the active area are
 * left alone.
 */
#include "engine/backstorage/correction/noise_filters.h"

#include <array>
#include <cstdlib>
#include <limits>
#include <numeric>

#include "common/wide_loop.h"
#include "engine/rawprocessing/rgb_image.h"

namespace {

// The unchanged rows around one row.
class CWindow {
public:
    // Keeps the row before any pointer is taken, and thus before a filter writes to it. Rows
    // beyond the frame are replaced by its first or last row.
    CWindow(const CorrectionPlanes& planes, CRowHistory& history, std::int32_t y) {
        history.Keep(planes, y);
        for (std::int32_t i = 0; i < std::ssize(m_rows); ++i)
            m_rows[i] = history.Row(planes, std::clamp(y + i - CRowHistory::kReach, 0, planes.height - 1));
    }
    const std::uint16_t* operator[](std::int32_t offset) const {
        return m_rows[CRowHistory::kReach + offset];
    }

private:
    std::array<const std::uint16_t*, 2 * CRowHistory::kReach + 1> m_rows;
};

// Of the eight neighbours of the same colour: their sum, and their range widened by half on either side.
struct Surroundings {
    Surroundings(const CWindow& rows, std::int32_t x) {
        const std::array<std::int32_t, 8> values{rows[-2][x - 2], rows[-2][x],    rows[-2][x + 2],
                                                 rows[0][x - 2],  rows[0][x + 2], rows[2][x - 2],
                                                 rows[2][x],      rows[2][x + 2]};
        const auto [lowest, highest] = std::ranges::minmax(values);
        // Neighbours from 100 to 140 give a margin of 20 and a range of 80 to 160.
        const std::int32_t margin = (highest - lowest) / 2;
        low = std::max(lowest - margin, 0);
        high = highest + margin;
        sum = std::accumulate(values.begin(), values.end(), 0);
    }
    std::int32_t low;
    std::int32_t high;
    std::int32_t sum;
};

// The 48 samples within four steps.
std::int32_t SumDisc(const CWindow& rows, std::int32_t x) {
    // How far each row of the disc reaches, by its distance from the middle: 9 + 2 * (7 + 7 + 5 +
    // 1) = 49 samples, less the pixel itself, which is taken off at the start. CRowHistory::kReach
    // must therefore be at least 4.
    constexpr std::array<std::int32_t, 5> reaches{4, 3, 3, 2, 0};
    std::int32_t sum = -rows[0][x];
    for (std::int32_t offset = -4; offset <= 4; ++offset) {
        const std::int32_t reach = reaches[std::abs(offset)];
        sum = std::accumulate(rows[offset] + x - reach, rows[offset] + x + reach + 1, sum);
    }
    return sum;
}

std::uint16_t SmoothPixel(const CWindow& rows, std::int32_t x, std::int64_t variance) {
    const Surroundings around(rows, x);
    const std::int32_t value = std::clamp<std::int32_t>(rows[0][x], around.low, around.high);
    // Sixteen times the brightness, by a binomial kernel.
    const std::int64_t brightness = 4 * value +
                                    2 * (rows[-1][x] + rows[1][x] + rows[0][x - 1] + rows[0][x + 1]) +
                                    rows[-1][x - 1] + rows[-1][x + 1] + rows[1][x - 1] + rows[1][x + 1];
    // From a level of twice the variance upwards nothing is smoothed, and the disc need not be
    // summed.
    if (brightness >= 32 * variance) return ClampToSample(value);
    const std::int64_t ownColor = value + around.sum;
    const std::int64_t disc = SumDisc(rows, x);
    // The mean of nine samples of this colour, times the brightness here relative to the disc:
    // (ownColor / 9) * (brightness / 16) / (disc / 48). 900, 1760 and 4800 give 100 * 110 / 100 =
    // 110, so detail shared by the colours survives. A very dark disc gives no usable ratio and
    // may even be 0.
    const std::int64_t smooth = disc <= 1000 ? ownColor / 9 : ownColor * brightness / (3 * disc);
    // A result at or beyond the limits is dropped in favour of the clamped pixel.
    if (smooth <= around.low || smooth >= around.high) return ClampToSample(value);
    if (brightness <= 16 * variance) return ClampToSample(smooth);
    // Fades from the smooth value to the pixel's own, with weights that add up to about the
    // variance: for a variance of 100 and a brightness of 2400, both are 50.
    return ClampToSample(
        (((32 * variance - brightness) >> 4) * smooth + ((brightness - 16 * variance) >> 4) * value) /
        variance);
}

// What a neighbour would be at the pixel, if it followed the other colour on its way there.
inline std::int32_t Carry(std::uint16_t neighbour, std::uint16_t near, std::uint16_t far) {
    // Also bounds the result: 65535 * 65535 / 101 is about 42 million, so that sums of four, and
    // products with an allowance of up to 12, still fit in 32 bits.
    constexpr std::uint16_t lowestDivisor = 101;
    // Too low a divisor makes the ratio 1 / 1. A branch would keep the loop from being vectorised.
    const auto isUsable = static_cast<std::uint16_t>(-(far >= lowestDivisor));
    const auto orOne = [=](std::uint16_t value) {
        return static_cast<std::uint16_t>(((value ^ 1) & isUsable) ^ 1);
    };
    // 400 with 150 near and 200 far becomes 300; with 100 far it stays 400.
    return static_cast<std::int32_t>(float(neighbour) * float(orOne(near)) / float(orOne(far)));
}

inline std::int32_t Choose(bool condition, std::int32_t ifTrue, std::int32_t ifFalse) {
    const std::int32_t mask = -static_cast<std::int32_t>(condition);
    return (ifTrue & mask) | (ifFalse & ~mask);
}

template <class Value>
inline Value Min4(Value a, Value b, Value c, Value d) {
    return std::min(std::min(a, b), std::min(c, d));
}

template <class Value>
inline Value Max4(Value a, Value b, Value c, Value d) {
    return std::max(std::max(a, b), std::max(c, d));
}

struct OutlierRules {
    bool raisesCold;
    bool lowersHot;
    // With all rules at once, a pixel that is neither a peak nor in the shadows skips the last two.
    bool skipsOrdinary;
    // In sixteenths of the brightest neighbour.
    std::int32_t allowance;
    // 0 leaves the shadows alone.
    std::int32_t shadowLevel;
};

WIDE_LOOP void LimitOutliersInRow(std::uint16_t* __restrict target, const CWindow rows, std::int32_t first,
                                  std::int32_t end, const OutlierRules rules) {
    // The blend is computed for each pixel, even when the shadows are left alone, so the divisor
    // must not be 0.
    const float shadowDivisor = float(std::max(rules.shadowLevel, 1));
    const std::int32_t raisesCold = -std::int32_t{rules.raisesCold};
    const std::int32_t lowersHot = rules.lowersHot;
    const std::int32_t takesAll = !rules.skipsOrdinary;
    const std::uint16_t* own = rows[0];
    for (std::int32_t x = first; x < end; ++x) {
        const std::uint16_t up = rows[-2][x], down = rows[2][x], left = own[x - 2], right = own[x + 2];
        const std::int32_t fromUp = Carry(up, rows[-1][x], rows[-3][x]);
        const std::int32_t fromDown = Carry(down, rows[1][x], rows[3][x]);
        const std::int32_t fromLeft = Carry(left, own[x - 1], own[x - 3]);
        const std::int32_t fromRight = Carry(right, own[x + 1], own[x + 3]);
        const std::int32_t highest = Max4(up, down, left, right);
        const std::int32_t sum = up + down + left + right;

        // The lowest of eight values, the neighbours as they are and as carried to the pixel: only
        // a pixel below all of them is raised. With the rule off, the mask turns this floor into
        // 0.
        const std::int32_t floor =
            std::min<std::int32_t>(Min4(up, down, left, right), Min4(fromUp, fromDown, fromLeft, fromRight));
        const std::int32_t raised = std::max<std::int32_t>(own[x], floor & raisesCold);
        const std::int32_t peak = std::max(highest, Max4(fromUp, fromDown, fromLeft, fromRight));
        const std::int32_t value =
            Choose(lowersHot, std::min(raised, peak + (peak * rules.allowance >> 4)), raised);

        const std::int32_t mean = Choose(lowersHot, fromUp + fromDown + fromLeft + fromRight, sum + 2) >> 2;
        const std::int32_t dim = std::min(mean, rules.shadowLevel);
        // Shrinks the distance from the mean by dim / shadowLevel: a level of 100, a mean of 60
        // and a value of 80 give 60 * 120 / 100 = 72. At half the level that factor is 1/2, so the
        // plain average used below it joins on without a jump.
        const auto blended =
            static_cast<std::int32_t>(float(dim) * float(rules.shadowLevel + value - dim) / shadowDivisor);
        const std::int32_t calm = Choose(mean > rules.shadowLevel / 2, blended, (mean + value + 1) >> 1);
        const std::int32_t isTaken = takesAll | (raised > highest) | (sum < 4 * rules.shadowLevel);
        target[x] = static_cast<std::uint16_t>(
            std::min(Choose(isTaken, Choose(mean < rules.shadowLevel, calm, value), raised), kSaturated));
    }
}

struct SpikeRules {
    std::int32_t step;
    std::int32_t base;
    std::int32_t weight;
    double ratio;
};
// By gain shift.
constexpr std::array<SpikeRules, 4> kSpikeRules{
    {{4, 200, 0, 2.0}, {3, 175, 2, 1.8}, {2, 150, 5, 1.6}, {1, 125, 7, 1.2}}};

// How high a pixel may be, whose brightest neighbour of the same colour lies at that offset.
double GetSpikeLimit(const std::uint16_t* p, std::int32_t w, std::int32_t brightest,
                     const SpikeRules& rules) {
    const std::int32_t neighbour = p[brightest];
    // By the first set of rules, a neighbour of 500 allows 200 + 500 * 4 / 5 = 600 more, hence a
    // threshold of 1100.
    const std::int32_t allowance = std::min(1000, rules.base + neighbour * rules.step / 5);
    const double threshold = neighbour + allowance;
    if (*p <= threshold) return threshold;
    // At right angles to the direction of the neighbour, where the samples beside it and beside
    // the pixel are of the same other colour.
    const std::int32_t across = std::abs(brightest) == 2 ? w : 1;
    const double besidePixel = p[-across] + p[across];
    const double besideNeighbour = p[brightest - across] + p[brightest + across];
    const auto [low, high] = std::minmax({p[-w - 1], p[-w + 1], p[w - 1], p[w + 1]});
    // The allowance is at least 125, so neither divisor below can be 0.
    if (low < allowance || besideNeighbour < 2 * allowance) return threshold;
    // The other colours show a highlight here too.
    return std::max(threshold,
                    neighbour * rules.ratio * std::max(besidePixel / besideNeighbour, double(high) / low));
}

}  // namespace

void ClampToNeighbours(const CorrectionPlanes& planes, CRowHistory& history, std::int32_t y) {
    const CXRect& area = planes.area;
    if (y < area.m_top + 2 || y > area.m_bottom - 5) return;
    const CWindow rows(planes, history, y);
    for (std::int32_t x = area.m_left + 2; x < area.m_right - 2; ++x) {
        const Surroundings around(rows, x);
        planes.Row(y)[x] = ClampToSample(std::clamp<std::int32_t>(rows[0][x], around.low, around.high));
    }
}

void SmoothShadows(const CorrectionPlanes& planes, CRowHistory& history, std::int32_t y,
                   std::int32_t variance) {
    const CXRect& area = planes.area;
    // A variance of 0 turns the filter off. The margins cover the four steps that SumDisc reaches.
    if (variance == 0 || y < area.m_top + 4 || y > area.m_bottom - 9) return;
    const CWindow rows(planes, history, y);
    for (std::int32_t x = area.m_left + 4; x < area.m_right - 4; ++x)
        planes.Row(y)[x] = SmoothPixel(rows, x, variance);
}

void LimitOutliers(const CorrectionPlanes& planes, CRowHistory& history, std::int32_t y,
                   const NoiseSettings& settings) {
    constexpr std::uint8_t allRules = kRaiseCold | kLowerHot | kCalmShadows;
    const CXRect& area = planes.area;
    if (y < area.m_top + 3 || y > area.m_bottom - 6) return;
    // The allowance shrinks with the integration time: 12 up to 500, 6 at 1000, and 0 above 6000,
    // where the peak itself becomes the limit.
    const OutlierRules rules{
        .raisesCold = (settings.options & kRaiseCold) != 0,
        .lowersHot = (settings.options & kLowerHot) != 0,
        .skipsOrdinary = (settings.options & allRules) == allRules,
        .allowance = settings.integrationTime > 499 ? 6000 / settings.integrationTime : 12,
        .shadowLevel = settings.options & kCalmShadows ? settings.shadowThreshold / 2 : 0};
    LimitOutliersInRow(planes.Row(y), CWindow(planes, history, y), area.m_left + 3, area.m_right - 3, rules);
}

void LimitSpikes(const CorrectionPlanes& planes, std::int32_t y, std::int32_t gainShift) {
    const CXRect& area = planes.area;
    if (y < area.m_top || y > area.m_bottom - 3) return;
    const SpikeRules& rules = kSpikeRules[std::clamp(gainShift, 0, 3)];
    const std::int32_t w = planes.width;
    for (std::int32_t x = area.m_left + 2; x < area.m_right - 2; ++x) {
        // The pixel to the left has already been limited when this one is compared with it, the
        // one to the right has not.
        std::uint16_t* p = planes.Row(y) + x;
        const std::int32_t brightest =
            std::max({-2 * w, -2, 2, 2 * w}, [p](std::int32_t a, std::int32_t b) { return p[a] < p[b]; });
        const auto value =
            static_cast<std::int32_t>(std::min<double>(*p, GetSpikeLimit(p, w, brightest, rules)));
        // Mixes in the neighbours by sixty-fourths: with a weight of 7, four of 100 and a value of
        // 200 give (2800 + 7200) / 64 = 156. Because of the minimum, this can only lower the
        // pixel; a weight of 0 changes nothing.
        const std::int32_t sum = p[-2 * w] + p[-2] + p[2] + p[2 * w];
        *p = ClampToSample(std::min(value, (rules.weight * sum + (64 - 4 * rules.weight) * value) / 64));
    }
}
