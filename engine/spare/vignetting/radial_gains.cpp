/*
 * Works out a lens's gain from the distance to the optical centre, and either fills maps with it
 * or multiplies raw samples by it in place. RadialGain and the two profile functions draw on a
 * VignettingEntry; the Build functions store its gains through Store, and the Apply functions hand
 * a gain function to UpperHalf::Multiply. Multiplication counts 8192 as a gain of one. Trackers
 * carry their ring from point to point, so they work best on neighbouring points.
 */
#include "engine/spare/vignetting/radial_gains.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "engine/spare/vignetting/ring_tracker.h"
#include "engine/spare/vignetting/vignetting_tables.h"

namespace {

constexpr int kGainBits = 13;
constexpr std::int32_t kMapUnit = 128;

std::uint16_t ClampToSample(std::int64_t value) {
    return static_cast<std::uint16_t>(std::clamp<std::int64_t>(value, 0, 65535));
}

// Interpolates linearly in the squared distance, and extrapolates beyond the last limit.
class RadialGain {
public:
    explicit RadialGain(const VignettingEntry& entry) : m_entry(entry) {}

    // The slopes are in 1/65536 of a gain unit per unit of squared distance: 10 past the ring's
    // limit with a slope of 32768 adds 5. The search starts from the ring of the previous call.
    std::int64_t At(std::int64_t x, std::int64_t y) {
        const std::int64_t square = x * x + y * y;
        const std::int32_t ring = m_tracker.MoveTo(square);
        return m_entry.base[ring] + (((square - GetSquaredRingLimit(ring)) * m_entry.slopes[ring]) >> 16);
    }

    std::int16_t GetMapEntry(std::int32_t x, std::int32_t y) {
        // A gain of 12288, which is 1.5, becomes 12288 * 128 / 8192 - 128 = 64. The clamp comes
        // first and limits the result to -128 to 895, which fits 16 bits.
        return static_cast<std::int16_t>(ClampToSample(At(x, y)) * kMapUnit / kVignettingUnitGain - kMapUnit);
    }

private:
    const VignettingEntry& m_entry;
    CRingTracker m_tracker{kVignettingLimits - 1};
};

void Store(const GainMap& map, std::int32_t column, std::int32_t row, std::int16_t entry) {
    const std::size_t index = std::size_t(row) * map.width + column;
    // A column beyond the width would land in the next row, and a negative row would wrap round in
    // the unsigned index, so both are checked by themselves.
    if (column >= 0 && column < map.width && row >= 0 && index < map.entries.size())
        map.entries[index] = entry;
}

// Rounds up, so a last partial step still counts: 0 to 10 in steps of 4 gives 3, for 0, 4 and 8.
std::int32_t CountSteps(std::int32_t first, std::int32_t end, std::int32_t step) {
    return (end - first + step - 1) / step;
}

// The upper half of a capture whose sides are rounded down to multiples of 4.
struct UpperHalf {
    // rows is worked out from width, so width has to be declared before it. A full width below 4
    // becomes 0, which also avoids a division by zero. With multiples of 4 the quarter map has
    // even sides, and its four phases fill it completely.
    UpperHalf(std::span<std::uint16_t> samples, std::int32_t fullWidth)
        : raw(samples),
          stride(fullWidth),
          width(std::max(fullWidth, 0) & ~3),
          rows(width > 0 ? (static_cast<std::int32_t>(samples.size() / fullWidth) & ~3) / 2 : 0) {}

    // Multiplies by gain(horizontal offset, vertical offset), in the rows down to the least vertical offset.
    template <class Gain>
    void Multiply(std::int32_t leastOffset, Gain gain) const {
        for (std::int32_t offset = rows - 1; offset >= leastOffset; --offset) {
            std::uint16_t* row = &raw[std::size_t(rows - 1 - offset) * stride];
            for (std::int32_t x = 0; x < width; ++x)
                row[x] = ClampToSample((row[x] * std::int64_t{gain(std::abs(x - (width / 2 + 1)), offset)}) >>
                                       kGainBits);
        }
    }

    template <class MakeProfile>
    void MultiplySeparably(const LensSetting& setting, MakeProfile makeProfile) const {
        std::vector<std::uint16_t> profile(std::max(width, rows));
        makeProfile(setting, profile);
        // An unknown lens would turn the picture black.
        if (profile.empty() || profile[0] == 0) return;
        Multiply(1, [&](std::int32_t x, std::int32_t y) {
            // Both factors count 8192 as one, so it is shifted out once: 10240 and 12288, or 1.25
            // and 1.5, give 15360, or 1.875.
            return (std::int64_t{profile[x]} * profile[y]) >> kGainBits;
        });
    }

    std::span<std::uint16_t> raw;
    std::int32_t stride;
    std::int32_t width;
    std::int32_t rows;
};

}  // namespace

void BuildGainMap(const VignettingEntry& entry, std::int32_t start, std::int32_t firstRow,
                  std::int32_t endRow, const GainMap& map, std::int32_t step) {
    step = std::max(step, 1);
    RadialGain gain(entry);
    VisitSerpentine(CountSteps(0, map.width, step), CountSteps(firstRow, endRow, step), [&](int i, int j) {
        const std::int32_t row = firstRow + j * step;
        Store(map, i * step, row, gain.GetMapEntry(i * step, start - row));
    });
}

void BuildGainMapPaired(const VignettingEntry& entry, std::int32_t start, std::int32_t firstColumn,
                        std::int32_t end, const GainMap& map) {
    RadialGain gain(entry);
    VisitSerpentine(CountSteps(firstColumn, map.width, 2), CountSteps(start, end, 2), [&](int i, int j) {
        // The horizontal distance counts from firstColumn. With start 0 and end 6, the offsets 0,
        // 2 and 4 go to rows 4, 2 and 0.
        Store(map, firstColumn + 2 * i, start + end - 2 - 2 * j, gain.GetMapEntry(2 * i, start + 2 * j));
    });
}

void BuildQuarterMapPhase(const VignettingEntry& entry, std::int32_t phaseX, std::int32_t phaseY,
                          const GainMap& map) {
    if (map.width <= 0) return;
    const auto height = static_cast<std::int32_t>(map.entries.size() / map.width);
    RadialGain gain(entry);
    // The map is symmetric about its diagonal.
    for (std::int32_t y = 0; y < std::min(map.width, height); y += 2) {
        // Starting at the diagonal halves the work, since each value serves two places. In phase 0
        // of a map 8 wide and 4 high, x = 6 and y = 0 goes to row 2, while its mirror image would
        // be in row -4 and Store drops it.
        for (std::int32_t x = y; x < std::max(map.width, height); x += 2) {
            const std::int16_t value = gain.GetMapEntry(x, y);
            Store(map, phaseX + x, phaseY + height - 2 - y, value);
            Store(map, phaseX + y, phaseY + height - 2 - x, value);
        }
    }
}

void RadialProfileBySquare(const LensSetting& setting, std::span<std::uint16_t> profile) {
    VignettingEntry entry;
    LookupVignettingEntry(setting, entry);
    RadialGain gain(entry);
    for (std::int64_t radius = 0; radius < std::ssize(profile); ++radius)
        profile[radius] = ClampToSample(gain.At(radius, 0));
}

std::int32_t RadialProfileByRadius(const LensSetting& setting, std::span<std::uint16_t> profile) {
    VignettingEntry entry;
    LookupVignettingEntry(setting, entry);
    // One ring less than RadialGain allows, because the slope needs base[ring + 1]. Radii further
    // out go on along the last line.
    CRingTracker tracker(kVignettingLimits - 2);
    std::int32_t slope = 0;
    for (std::int64_t radius = 0; radius < std::ssize(profile); ++radius) {
        const std::int32_t ring = tracker.MoveTo(radius * radius);
        slope = (entry.base[ring + 1] - entry.base[ring]) * 65536 / kVignettingRingWidth;
        profile[radius] =
            ClampToSample(entry.base[ring] + ((slope * (radius - ring * kVignettingRingWidth)) >> 16));
    }
    return slope;
}

void ApplySeparableProfile(const LensSetting& setting, std::span<std::uint16_t> raw, std::int32_t width) {
    UpperHalf(raw, width).MultiplySeparably(setting, RadialProfileByRadius);
}

void ApplySeparableProfileBySquare(const LensSetting& setting, std::span<std::uint16_t> raw,
                                   std::int32_t width) {
    UpperHalf(raw, width).MultiplySeparably(setting, RadialProfileBySquare);
}

void ApplyGainTableBySquare(std::span<std::uint16_t> raw, std::int32_t width) {
    UpperHalf(raw, width).Multiply(0, [](std::int64_t x, std::int64_t y) {
        const std::int64_t square = (x * x + y * y) >> 2;
        // Stops one short of the last slot, so that index + 1 exists. An x of 600 with y = 0 gives
        // 360000 / 4 = 90000, so slot 1 and a remainder of 24464.
        const std::int64_t index = std::min<std::int64_t>(square >> 16, kVignettingSlots - 2);
        const std::int32_t slope = (kGainsBySquare[index + 1] - kGainsBySquare[index]) / 4;
        // The division by 4 above and this shift by 14 together divide by the slot's 65536. With
        // slots 400 apart the slope is 100, and a remainder of 24464 adds 149.
        return kGainsBySquare[index] + (((square & 0xFFFF) * slope) >> 14);
    });
}

void ApplyGainTableByRadius(std::span<std::uint16_t> raw, std::int32_t width) {
    UpperHalf(raw, width).Multiply(0, [](double x, double y) {
        return GetGainByRadius(static_cast<std::int32_t>(std::sqrt(x * x + y * y) + 0.5));
    });
}

void TestVignettingCorrection(std::span<std::uint16_t> raw, std::int32_t width) {
    constexpr LensSetting kSetting{.lens = 1, .focalLength = 0, .aperture = 28};
    VignettingEntry entry;
    LookupVignettingEntry(kSetting, entry);
    const UpperHalf half(raw, width);
    std::vector<std::int16_t> entries(std::size_t(half.width / 2) * half.rows);
    const GainMap map{entries, half.width / 2};
    for (std::int32_t phase = 0; phase < 4; ++phase)
        BuildQuarterMapPhase(entry, phase % 2, phase / 2, map);
    WriteVignettingDataBase(kSetting, entry);
    half.Multiply(0, [&](std::int32_t x, std::int32_t y) {
        // x reaches width / 2 + 1, two beyond the map's last column, which then stands in for
        // them.
        const std::int16_t offset =
            entries[std::size_t(half.rows - 1 - y) * map.width + std::min(x, map.width - 1)];
        // Turns the entry back into a gain: 64 gives (64 + 128) * 64 = 12288.
        return (offset + kMapUnit) * (kVignettingUnitGain / kMapUnit);
    });
}
