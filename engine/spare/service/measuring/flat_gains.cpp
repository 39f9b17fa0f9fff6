/*
 * Turns a flat frame into gains in 1/0x8000 units and prepares them for storage and checking.
 * ComputeFlatGains aims at one mean per phase for the whole active area, ComputeLocalFlatGains at
 * a mean that moves with the pixel; both pass each pixel through GainOrDefect, which also adds to
 * the defect map. That map then drives ZeroDefectGains, the column markers and the statistics of
 * CheckGainUniformity, so it has to be filled before these run. On cancel the gains are only
 * partly computed, and defects marked until then stay marked.
 */
#include "engine/spare/service/measuring/flat_gains.h"

#include <cmath>

#include "engine/rawprocessing/moments.h"
#include "engine/rawprocessing/raw_frame.h"
#include "engine/rawprocessing/rgb_image.h"
#include "engine/spare/service/calibration_log.h"
#include "engine/spare/service/calibration_step.h"
#include "engine/spare/service/ccd_layout.h"
#include "engine/spare/service/defects/column_sums.h"
#include "engine/spare/service/defects/sensor_defects.h"
#include "engine/spare/service/measuring/region_statistics.h"

namespace {

// The target is a level times 0x8000.
std::uint16_t GainOrDefect(std::uint32_t target, const SensorPlane& image, int x, int y,
                           CSensorDefects& defects) {
    // For a level of 1000 the target is 32768000: a pixel of 800 gets 40960, or 1.25. Pixels from
    // 501 to 2000 keep a gain; 500 would need 65536, which no longer fits 16 bits, and 2001 falls
    // below 0x4000. A zero pixel gets gain 0 and so fails the same test.
    const std::uint32_t gain = image.At(x, y) > 0 ? target / image.At(x, y) : 0;
    if (gain >= kUnityGain / 2 && gain <= UINT16_MAX) return static_cast<std::uint16_t>(gain);
    defects.MarkDefect(x, y);
    return 0;
}

std::uint16_t ColumnMarker(const CSensorDefects& defects, int x) {
    return defects.IsBadColumn(x, 0) ? 0 : kUnityGain;
}

// The starting values lie at the far ends of the range that GainOrDefect lets through, so the
// first value added replaces both. A phase that gets none keeps 2.0 and 0.5, which exceed no limit
// for averages in between.
struct Extremes {
    double lowest = 2.0;
    double highest = 0.5;

    void Add(double value) {
        lowest = std::min(lowest, value);
        highest = std::max(highest, value);
    }
};

// Logs the range of all phases, each beside its own average.
bool IsWithinFivePercent(const char* label, const std::array<Extremes, 4>& phases,
                         const std::array<double, 4>& averages, CCalibrationLog& log) {
    double below = -1e9;
    double above = -1e9;
    for (std::size_t phase = 0; phase < phases.size(); ++phase) {
        // Each figure is the worst of the four phases: a lowest gain of 0.98 beside an average of
        // 1.02 gives 3.92 % below.
        below = std::max(below, 100 * (1 - phases[phase].lowest / averages[phase]));
        above = std::max(above, 100 * (phases[phase].highest / averages[phase] - 1));
    }
    log.LogLine(StringPrintf("%-29s-%.2f%% +%.2f%%", label, below, above));
    return below <= 5 && above <= 5;
}

// Slides a window of 8 x 8 along a row.
void AddBlockMeans(const SensorPlane& gains, const SensorRect& active, int top, const CSensorDefects& defects,
                   std::array<Extremes, 4>& extremes) {
    std::array<int, 4> sums{};
    std::array<int, 4> counts{};
    const auto addColumn = [&](int x, int sign) {
        for (int y = top; y < top + 8; ++y) {
            if (defects.IsDefect(x, y)) continue;
            sums[SiteAt(y, x)] += sign * gains.At(x, y);
            counts[SiteAt(y, x)] += sign;
        }
    };
    // Stops one column short, so the last window starts at right - 9, the last column that
    // CheckGainUniformity accepts for single pixels.
    for (int x = active.left; x < active.right - 1; ++x) {
        addColumn(x, 1);
        if (x < active.left + 7) continue;
        for (int phase = 0; phase < 4; ++phase) {
            // A full window holds 16 pixels of each phase, so a phase is skipped once more than
            // two of them are defects.
            if (counts[phase] >= 14) extremes[phase].Add(sums[phase] / (counts[phase] * double{kUnityGain}));
        }
        // Takes out the oldest column after use, which leaves seven for the next step to complete.
        addColumn(x - 7, -1);
    }
}

}  // namespace

bool ComputeFlatGains(const SensorPlane& gains, const SensorPlane& image, const SensorRect& active,
                      bool headroom, CSensorDefects& defects, const CalibrationStep& step) {
    const PhaseMeans means = RegionPhases(image, active);
    // The means are whole numbers, so 0.25 is the smallest average above zero; the floor only
    // matters for an all-black frame, where it prevents a division by zero.
    const double exactMean = std::max((means[0] + means[1] + means[2] + means[3]) / 4.0, 0.25);
    // The headroom factor is about 1.0155: a saturated sample that is left at 64535 after 1000 of
    // black level comes back to 65535.
    const double scale = MeanOf(means) / exactMean * kUnityGain * (headroom ? 65535.0 / 64535 : 1);
    std::array<std::uint32_t, 4> targets;
    std::ranges::transform(means, targets.begin(),
                           [&](int mean) { return static_cast<std::uint32_t>(mean * scale + 0.5); });

    // Pixels outside the active area keep this gain of 1.0.
    std::ranges::fill(gains.All(), kUnityGain);
    for (int y = active.top; y < active.bottom; ++y) {
        if (y % 100 == 0 && !step.Report(y, image.height)) return false;
        for (int x = active.left; x < active.right; ++x)
            gains.At(x, y) = GainOrDefect(targets[SiteAt(y, x)], image, x, y, defects);
    }
    return true;
}

bool ComputeLocalFlatGains(const SensorPlane& gains, const SensorPlane& image, const SensorRect& active,
                           CSensorDefects& defects, const CalibrationStep& step) {
    constexpr int window = 64;
    std::ranges::fill(gains.All(), kUnityGain);
    std::vector<std::uint32_t> totals(image.width + 2);
    for (int y = active.top; y < active.bottom; ++y) {
        if (y % 40 == 0 && !step.Report(y, image.height)) return false;
        // The window is 64 rows high, of which only the 32 with the parity of y are summed, since
        // the others hold different phases.
        const int top = StartOfWindow(y, window, active.top, active.bottom);
        const ColumnValues sums =
            SumColumns(image, active.Rows(FirstOfParity(top, y & 1), top + window).Within(active), 2);
        // Differences of the totals are right although they wrap.
        for (int x = 0; x < image.width; ++x)
            totals[x + 2] = totals[x] + static_cast<std::uint32_t>(sums[x]);
        for (int x = active.left; x < active.right; ++x) {
            const int first = FirstOfParity(StartOfWindow(x, window, active.left, active.right), x & 1);
            // The difference covers 32 x 32 pixels of one phase. Their sum times 32 is the mean
            // times 0x8000, as GainOrDefect expects, and at full scale it still fits 32 bits.
            gains.At(x, y) =
                GainOrDefect(32 * (totals[std::min(first + window, image.width + (x & 1))] - totals[first]),
                             image, x, y, defects);
        }
    }
    return true;
}

void ZeroDefectGains(const SensorPlane& gains, const CSensorDefects& defects, bool badColumnRow) {
    defects.GetMap().ForEach([&](int x, int y) { gains.At(x, y) = 0; });
    // Has to come after the zeros, because the markers replace whatever row 0 held.
    for (int x = 0; x < gains.width && badColumnRow; ++x)
        gains.At(x, 0) = ColumnMarker(defects, x);
}

void BuildSensorGainTable(const SensorPlane& table, const SensorPlane& gains, const CCDLayout& layout,
                          const CSensorDefects& defects, bool badColumnRow) {
    const std::vector<int> rows = layout.GetImageRows();
    const std::vector<int> columns = layout.GetImageColumns();
    std::ranges::fill(table.All(), kUnityGain);
    for (int y = 0; y < table.height; ++y) {
        // The binary search relies on the layout giving its rows in ascending order.
        const bool isImageRow = std::ranges::binary_search(rows, y);
        if (!isImageRow && !badColumnRow) continue;
        for (const int x : columns)
            table.At(x, y) = isImageRow ? gains.At(x, y) : ColumnMarker(defects, x);
    }
}

void QuantizeGains(const SensorPlane& gains, int bits) {
    if (bits < 1 || bits > 15) return;
    const int unit = 1 << (16 - bits);
    // With 8 bits the unit is 256, and 0x8090 becomes 0x8100. The cap keeps gains near the top
    // from overflowing: 0xFFF0 becomes 0xFF00. Zero stays zero, and gains from 0x4000 up never
    // round down to it, so the defect mark remains distinct.
    for (std::uint16_t& gain : gains.All())
        gain = static_cast<std::uint16_t>(std::min(gain + unit / 2, 0xFFFF) & -unit);
}

int EstimateDeltaCodedSize(const SensorPlane& gains) {
    int size = 0;
    // Two rows up lies the nearest pixel of the same phase in that column. The first two rows have
    // no such partner and aren't counted.
    for (std::size_t i = 2 * gains.width; i < gains.All().size(); ++i) {
        const int difference = gains.samples[i] - gains.samples[i - 2 * gains.width];
        size += difference < -127 || difference > 126 ? 2 : 1;
    }
    return size;
}

std::uint16_t FlatQuadGain(const SensorPlane& gains, int value, int x, int y) {
    // Adding 2 rounds the mean of the four gains. The 64-bit type is needed because a full-scale
    // value times a gain near 2 overflows an int. A value of 1000 with a mean gain of 0x9000 gives
    // 1125.
    const std::int64_t gain = (SumRegion(gains, {x, y, x + 2, y + 2}) + 2) / 4;
    return ClampToSample(static_cast<int>(ClampToSample(value) * gain >> 15));
}

bool CheckGainUniformity(const SensorPlane& gains, const SensorRect& active, const CSensorDefects& defects,
                         CCalibrationLog& log) {
    const SensorRect corners{active.left, active.top, active.right - 8, active.bottom - 8};
    std::array<Moments, 4> all;
    std::array<Extremes, 4> pixels;
    std::array<Extremes, 4> blocks;
    for (int y = active.top; y < active.bottom; ++y) {
        for (int x = active.left; x < active.right; ++x) {
            if (defects.IsDefect(x, y)) continue;
            all[SiteAt(y, x)].Add(gains.At(x, y));
            if (corners.Contains(x, y)) pixels[SiteAt(y, x)].Add(gains.At(x, y) / double{kUnityGain});
        }
        if (y < corners.bottom) AddBlockMeans(gains, active, y, defects, blocks);
    }
    std::array<double, 4> averages;
    std::ranges::transform(all, averages.begin(),
                           [](const Moments& moments) { return moments.Mean() / kUnityGain; });
    log.LogLine(StringPrintf("CCD Gain average             R: %g  G1: %g  G2: %g  B: %g", averages[0],
                             averages[1], averages[2], averages[3]));
    // Both checks run before their results are combined, so the second line is logged even when
    // the first check fails.
    const bool arePixelsEven = IsWithinFivePercent("Random Non-Uniformity(RNU)", pixels, averages, log);
    const bool areBlocksEven = IsWithinFivePercent("Low Pass Shading", blocks, averages, log);
    return arePixelsEven && areBlocksEven && std::ranges::min(averages) >= 0.5 &&
           std::ranges::max(averages) <= 1.9;
}
