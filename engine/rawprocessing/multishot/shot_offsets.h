#pragma once

#include <cstdint>
#include <span>

#include "engine/foundation/geometry/xrect.h"

enum class MultiShotKind : std::int32_t {
    kFourShots = 1,
    kSixteenShots = 2,
};

constexpr MultiShotKind MultiShotKindOf(std::int32_t shotCount) {
    return shotCount < 5 ? MultiShotKind::kFourShots : MultiShotKind::kSixteenShots;
}

// Along each side.
constexpr std::int32_t PixelsPerSample(MultiShotKind kind) {
    return kind == MultiShotKind::kSixteenShots ? 2 : 1;
}

// How far a shot's samples are moved in the assembled image, in its pixels.
struct ShotOffset {
    std::int8_t x = 0;
    std::int8_t y = 0;

    bool operator==(const ShotOffset&) const = default;
};

// In the order in which the shots arrive. Large sensors are moved along another path.
std::span<const ShotOffset> GetDefaultShotOffsets(MultiShotKind kind, bool largeSensor);

// True when an earlier shot lies one sample away diagonally, and has so measured the same pixels' green.
bool RepeatsGreenSites(std::span<const ShotOffset> offsets, std::int32_t shot, std::int32_t step);

// The pixels of the unrotated image that a site of the active area measures in the course of the series.
CXRect GetSiteFootprint(std::span<const ShotOffset> offsets, std::int32_t step, std::int32_t column,
                        std::int32_t row);
