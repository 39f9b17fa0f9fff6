/*
 * Holds the paths of the shots and derives from them which shots repeat the green of an earlier
 * one and which pixels a site covers over the series.
 */
#include "engine/rawprocessing/multishot/shot_offsets.h"

#include <algorithm>
#include <cstdlib>

namespace {

constexpr ShotOffset kFourShots[] = {{0, 0}, {0, -1}, {1, 0}, {1, -1}};
constexpr ShotOffset kFourShotsOfLargeSensor[] = {{1, 0}, {0, 0}, {1, -1}, {0, -1}};
// Each pair of x from 0 to 3 and y from -2 to 1 occurs once, here and in the other order below.
constexpr ShotOffset kSixteenShots[] = {{0, 1}, {0, -1}, {2, 1}, {2, -1}, {0, 0}, {0, -2}, {2, 0}, {2, -2},
                                        {1, 1}, {1, -1}, {3, 1}, {3, -1}, {1, 0}, {1, -2}, {3, 0}, {3, -2}};
constexpr ShotOffset kSixteenShotsOfLargeSensor[] = {{3, 1},  {1, 1},  {3, -1}, {1, -1}, {2, 1},  {0, 1},
                                                     {2, -1}, {0, -1}, {3, 0},  {1, 0},  {3, -2}, {1, -2},
                                                     {2, 0},  {0, 0},  {2, -2}, {0, -2}};

}  // namespace

std::span<const ShotOffset> GetDefaultShotOffsets(MultiShotKind kind, bool largeSensor) {
    if (kind == MultiShotKind::kSixteenShots) return largeSensor ? kSixteenShotsOfLargeSensor : kSixteenShots;
    return largeSensor ? kFourShotsOfLargeSensor : kFourShots;
}

// False for the first shot. In kFourShots with a step of 1, shot 2 at (1, 0) repeats shot 1 at (0,
// -1).
bool RepeatsGreenSites(std::span<const ShotOffset> offsets, std::int32_t shot, std::int32_t step) {
    return std::ranges::any_of(offsets.first(shot), [&](const ShotOffset& earlier) {
        return std::abs(earlier.x - offsets[shot].x) == step && std::abs(earlier.y - offsets[shot].y) == step;
    });
}

CXRect GetSiteFootprint(std::span<const ShotOffset> offsets, std::int32_t step, std::int32_t column,
                        std::int32_t row) {
    // The offsets must not be empty. With kSixteenShots and a step of 2, column 10 and row 10 give
    // columns 20 to 23 and rows 18 to 21. Nothing is clipped: row 0 begins at -2.
    const auto [left, right] = std::ranges::minmax(offsets, {}, &ShotOffset::x);
    const auto [top, bottom] = std::ranges::minmax(offsets, {}, &ShotOffset::y);
    return {step * column + left.x, step * row + top.y, step * column + right.x + 1,
            step * row + bottom.y + 1};
}
