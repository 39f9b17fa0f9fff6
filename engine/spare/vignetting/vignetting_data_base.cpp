/*
 * Builds a lens's gain table for one setting and converts such tables between units. The lookup
 * finds the focal length, then the listed apertures on both sides of the wanted one, builds an
 * entry for each in units of 1/4096 and averages them in units of 1/8192. The two conversions work
 * in place, so a second call would take results for input.
 */
#include "engine/spare/vignetting/vignetting_data_base.h"

#include <algorithm>
#include <string>

#include "engine/foundation/texts/string_printf.h"
#include "engine/rawprocessing/dump_file.h"
#include "engine/spare/vignetting/vignetting_tables.h"

namespace {

constexpr std::int32_t kStoredUnitGain = 4096;
constexpr std::int32_t kLargestGain = 3 * kVignettingUnitGain;

bool IsKnownLens(std::int32_t lens) {
    return lens >= 1 && lens <= 4;
}

void ComputeSlopes(VignettingEntry& entry) {
    entry.slopes = {};
    for (std::int32_t k = 0; k + 1 < kVignettingLimits; ++k) {
        const std::int64_t rise = entry.base[k + 1] - entry.base[k];
        // The divisor grows with the radius: 22201 for the first ring, 66603 for the second. A
        // rise of 10 over the first gives 655360 / 22201 = 29.
        entry.slopes[k] =
            static_cast<std::int32_t>(rise * 65536 / (GetSquaredRingLimit(k + 1) - GetSquaredRingLimit(k)));
    }
    // No limit follows the last one, so it takes the slope before it.
    entry.slopes[kVignettingLimits - 1] = entry.slopes[kVignettingLimits - 2];
}

VignettingEntry MakeStoredEntry(const LensFallOff::Aperture& aperture) {
    VignettingEntry entry;
    // Stretches the shape so that its last gain becomes outerGain. If the shape ended at 8192 and
    // outerGain were 6144, a gain of 6144 would become 4096 + 2048 * 2048 / 4096 = 5120.
    std::ranges::transform(kFallOffShape, entry.base.begin(), [&](std::int32_t gain) {
        return kStoredUnitGain + (gain - kStoredUnitGain) * (aperture.outerGain - kStoredUnitGain) /
                                     (kFallOffShape.back() - kStoredUnitGain);
    });
    ComputeSlopes(entry);
    return entry;
}

const LensFallOff& FindFocalLength(const LensSetting& setting) {
    const auto groups = std::ranges::equal_range(kLensFallOffs, setting.lens, {}, &LensFallOff::lens);
    // The search leaves out the last entry, so a longer focal length than any listed ends there.
    // The lens needs at least one entry.
    return *std::ranges::lower_bound(groups.begin(), groups.end() - 1, setting.focalLength, {},
                                     &LensFallOff::focalLength);
}

std::string ListValues(const LensSetting& setting, const VignettingValues& values) {
    std::string line = StringPrintf("%d, %d, ", setting.focalLength, setting.aperture);
    for (std::int32_t k = 0; k < kVignettingLimits; ++k)
        line += StringPrintf("%d, ", values[k]);
    return line + "\n";
}

}  // namespace

bool LookupVignettingEntry(const LensSetting& setting, VignettingEntry& entry) {
    if (!IsKnownLens(setting.lens)) return false;
    const auto& apertures = FindFocalLength(setting).apertures;
    const auto upper = std::ranges::lower_bound(apertures.begin(), apertures.end() - 1, setting.aperture, {},
                                                &LensFallOff::Aperture::key);
    // With apertures 28 and 40 listed, 35 gives upper at 40 and first at 28. A listed aperture, or
    // one outside the list, gives the same entry twice, which the mean doesn't alter.
    const bool isBetween = upper != apertures.begin() && upper->key > setting.aperture;
    const VignettingEntry first = MakeStoredEntry(*(upper - isBetween));
    const VignettingEntry second = MakeStoredEntry(*upper);
    const auto mean = [](std::int32_t a, std::int32_t b) {
        return (a + b) / 2 * (kVignettingUnitGain / kStoredUnitGain);
    };
    std::ranges::transform(first.base, second.base, entry.base.begin(), mean);
    std::ranges::transform(first.slopes, second.slopes, entry.slopes.begin(), mean);
    return true;
}

bool ToSignedOffsets(std::int32_t lens, VignettingValues& values) {
    if (!IsKnownLens(lens)) return false;
    // 1000 becomes 0, 1500 becomes 192 - 128 = 64, and a slot with 0 becomes -128.
    for (std::int32_t& value : values)
        value = static_cast<std::int32_t>(std::int64_t{value} * 128 / 1000 - 128);
    return true;
}

bool ToGainsAndSlopes(std::int32_t lens, VignettingEntry& entry) {
    if (!IsKnownLens(lens)) return false;
    for (std::int32_t k = 0; k < kVignettingSlots; ++k) {
        std::int32_t& value = entry.base[k];
        // Brightness 500 gives 16384, a gain of 2. Below 334 the limit of 24576 takes over, also
        // for zero and negative values, which count as 1.
        value = k < kVignettingLimits
                    ? std::min(1000 * kVignettingUnitGain / std::max(value, 1), kLargestGain)
                    : 0;
    }
    ComputeSlopes(entry);
    return true;
}

void WriteVignettingDataBase(const LensSetting& setting, const VignettingEntry& entry) {
    const auto [lens, focalLength, aperture] = setting;
    std::string text = StringPrintf("Lens [ID]\t%d\nFocal length [mm]\t%d\nAperature [x10]\t%d\n", lens,
                                    focalLength, aperture);
    text += StringPrintf("Vignetting data base %d\n", kVignettingUnitGain) + ListValues(setting, entry.base);
    text += "Diff Vignetting data base : 65536\n" + ListValues(setting, entry.slopes);
    text += "\nRadius\tVign Scale\tDiff Vign Scale\n";
    for (std::int32_t k = 0; k < kVignettingLimits; ++k)
        text += StringPrintf("%d\t%d\t%d\n", k * kVignettingRingWidth, entry.base[k], entry.slopes[k]);
    WriteDumpFileInWorkingFolder(StringPrintf("VignData_%.2d_%.4d_%.3d.txt", lens, focalLength, aperture),
                                 text);
}
