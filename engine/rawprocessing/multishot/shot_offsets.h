#pragma once

#include <cstdint>
#include <span>

enum class MultiShotKind : std::int32_t {
    kFourShots = 1,
    kSixteenShots = 2,
};

constexpr MultiShotKind MultiShotKindOf(std::int32_t shotCount) {
    return shotCount < 5 ? MultiShotKind::kFourShots : MultiShotKind::kSixteenShots;
}

// How far a shot's samples are moved in the assembled image, in its pixels.
struct ShotOffset {
    std::int8_t x = 0;
    std::int8_t y = 0;

    bool operator==(const ShotOffset&) const = default;
};

// In the order in which the shots arrive. Large sensors are moved along another path.
std::span<const ShotOffset> GetDefaultShotOffsets(MultiShotKind kind, bool largeSensor);
