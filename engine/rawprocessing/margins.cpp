/*
 * Fills up to four rows and columns on each side of the active area with samples from an even
 * number of sites away, which keeps the Bayer colour. The columns come first, because the rows are
 * then copied in full width, corners included.
 */
#include "engine/rawprocessing/margins.h"

#include <algorithm>

void FillMargins(std::span<std::uint16_t> plane, const RawFrame& frame) {
    constexpr std::int32_t depth = 4;
    if (!frame.HasActiveArea() || frame.ActiveWidth() < 2) return;
    const auto rowAt = [&](std::int32_t y) { return plane.subspan(frame.RowStart(y), frame.width); };
    for (std::int32_t y = frame.topMargin; y < frame.EndRow(); ++y) {
        const std::span<std::uint16_t> row = rowAt(y);
        for (std::int32_t x = frame.leftMargin - 1; x >= std::max(frame.leftMargin - depth, 0); --x) {
            // Going outwards matters: the third column copies the first, which is already filled.
            row[x] = row[x + 2];
        }
        for (std::int32_t x = frame.EndColumn(); x < std::min(frame.EndColumn() + depth, frame.width); ++x) {
            row[x] = row[x - 2];
        }
    }
    for (std::int32_t y = std::max(frame.topMargin - depth, 0); y < frame.topMargin; ++y) {
        const std::int32_t mirrored = 2 * frame.topMargin - y;
        if (mirrored < frame.height) std::ranges::copy(rowAt(mirrored), rowAt(y).begin());
    }
    for (std::int32_t y = std::max(frame.EndRow(), 2); y < std::min(frame.EndRow() + depth, frame.height);
         ++y) {
        std::ranges::copy(rowAt(y - 2), rowAt(y).begin());
    }
}
