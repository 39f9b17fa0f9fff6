/*
 * Estimates go straight back into the plane that is being read. That works because a marked site
 * is never taken as a source, so no estimate feeds another and the order of the rows does not
 * change the result. The map supplies the marked columns of a row, and each of them gets the
 * rounded-down mean of its unmarked neighbours.
 */
#include "engine/rawprocessing/corrections/defect_interpolation.h"

#include <algorithm>
#include <cstdlib>

#include "engine/rawprocessing/defect_map.h"

namespace {

std::uint16_t EstimateSample(std::span<const std::uint16_t> plane, const RawFrame& frame,
                             const CDefectMap& defects, std::int32_t row, std::int32_t column) {
    const int channel = ChannelAt(row, column);
    std::uint32_t sum = 0;
    std::uint32_t count = 0;
    const auto take = [&](std::int32_t down, std::int32_t right) {
        const std::int32_t y = row + down;
        const std::int32_t x = column + right;
        if (!frame.IsActiveRow(y) || x < frame.leftMargin || x >= frame.EndColumn()) return;
        if (ChannelAt(y, x) != channel || defects.IsMarked(y, x)) return;
        sum += plane[frame.RowStart(y) + x];
        ++count;
    };

    // The first try is at the closest sites of the same colour: the four diagonals for green, two
    // steps up, down, left and right for the others.
    for (const std::int32_t side : {-1, 1}) {
        if (channel == kGreenChannel) {
            take(side, -1);
            take(side, 1);
        } else {
            take(2 * side, 0);
            take(0, 2 * side);
        }
    }
    for (std::int32_t radius = 1; count == 0 && radius <= kDefectSearchRadius; ++radius) {
        for (std::int32_t down = -radius; down <= radius; ++down) {
            // The rows at distance radius are walked in full, those between only at both ends, so
            // each ring adds just its own outline.
            const std::int32_t step = std::abs(down) == radius ? 1 : 2 * radius;
            for (std::int32_t right = -radius; right <= radius; right += step) {
                take(down, right);
            }
        }
    }
    return static_cast<std::uint16_t>(count > 0 ? sum / count : 0);
}

}  // namespace

void InterpolateDefects(std::span<std::uint16_t> plane, const RawFrame& frame, const CDefectMap& defects,
                        std::int32_t firstRow, std::int32_t endRow) {
    for (std::int32_t row = std::max(firstRow, frame.topMargin); row < std::min(endRow, frame.EndRow());
         ++row) {
        defects.ForEachInRow(row, frame.leftMargin, frame.EndColumn(), [&](std::int32_t column) {
            plane[frame.RowStart(row) + column] = EstimateSample(plane, frame, defects, row, column);
        });
    }
}
