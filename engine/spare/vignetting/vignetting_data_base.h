// The light fall-off of four lenses, as gains at the limits of rings around the optical centre.
#pragma once

#include <array>
#include <cstdint>

// In pixels.
constexpr std::int32_t kVignettingRingWidth = 149;
// The tables end at 2384 pixels; the other slots are 0.
constexpr std::int32_t kVignettingLimits = 17;
constexpr std::int32_t kVignettingSlots = 22;
constexpr std::int32_t kVignettingUnitGain = 8192;

using VignettingValues = std::array<std::int32_t, kVignettingSlots>;

struct VignettingEntry {
    // In units of 1/8192.
    VignettingValues base{};
    // The gain's rise for each squared pixel up to the next limit, times 65536.
    VignettingValues slopes{};
};

struct LensSetting {
    std::int32_t lens = 0;
    std::int32_t focalLength = 0;
    // Ten times the f-number.
    std::int32_t aperture = 0;
};

constexpr std::int64_t GetSquaredRingLimit(std::int64_t ring) {
    return ring * ring * kVignettingRingWidth * kVignettingRingWidth;
}

// These three return false and change nothing unless the lens is 1 to 4. The lookup takes the next longer
// focal length, and the mean of the two apertures around one that isn't listed.
bool LookupVignettingEntry(const LensSetting& setting, VignettingEntry& entry);
// From gains in thousandths to the entries of a gain map.
bool ToSignedOffsets(std::int32_t lens, VignettingValues& values);
// From brightness in thousandths, in the entry's base values, to gains of at most 3 and their slopes.
bool ToGainsAndSlopes(std::int32_t lens, VignettingEntry& entry);

// A text file for inspection, in the working folder.
void WriteVignettingDataBase(const LensSetting& setting, const VignettingEntry& entry);
