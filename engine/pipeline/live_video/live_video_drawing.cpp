/*
 * Draws dots, circles and straight lines into one of the two bitmaps of a block, where the detail
 * flag picks the whole picture or the detail. SetLiveVideoBitmap has to hand over the view's bits
 * first, since a bitmap without bits takes no dots. Circles and lines put their pixels through
 * PutLiveVideoDot, which drops what lies outside.
 */
#include "engine/pipeline/live_video/live_video_drawing.h"

#include <algorithm>
#include <utility>

bool SetLiveVideoBitmap(LiveVideoBlock& block, bool detail, std::uint8_t* bits, std::int32_t width,
                        std::int32_t height, std::int32_t stride) {
    block.bitmaps[detail] = {bits, width, height, stride};
    return detail;
}

void PutLiveVideoDot(LiveVideoBlock& block, bool detail, std::int32_t column, std::int32_t row,
                     const LiveVideoColor& color, bool isDouble) {
    const LiveVideoBitmap& bitmap = block.bitmaps[detail];
    // A double dot is judged by its upper left pixel: at column -1 it vanishes whole, while at the
    // last column it is cut to one pixel wide.
    if (!bitmap.bits || column < 0 || column >= bitmap.width || row < 0 || row >= bitmap.height) return;
    const std::int32_t size = isDouble ? 2 : 1;
    for (std::int32_t y = row; y < std::min(row + size, bitmap.height); ++y) {
        for (std::int32_t x = column; x < std::min(column + size, bitmap.width); ++x) {
            std::copy(color.begin(), color.end(), bitmap.bits + std::ptrdiff_t{y} * bitmap.stride + 4 * x);
        }
    }
}

void DrawLiveVideoCircle(LiveVideoBlock& block, bool detail, std::int32_t centreColumn,
                         std::int32_t centreRow, std::int32_t radius, const LiveVideoColor& color,
                         bool isDouble) {
    const auto put = [&](std::int32_t dy, std::int32_t dx) {
        PutLiveVideoDot(block, detail, centreColumn + dx, centreRow + dy, color, isDouble);
    };
    std::int32_t height = radius;
    for (std::int32_t i = 0; i <= height; ++i) {
        // Walks one eighth of the circle and mirrors it. For radius 5 the height is 5, 4, 4, 4, 3
        // for i from 0 to 4, and then i has passed it.
        if (height * height + i * i > radius * radius) --height;
        put(height, i);
        put(i, height);
        put(-height, i);
        put(i, -height);
        // At i = 0 the mirrored dots would fall on the four just drawn.
        if (i == 0) continue;
        put(height, -i);
        put(-i, height);
        put(-height, -i);
        put(-i, -height);
    }
}

void DrawLiveVideoLine(LiveVideoBlock& block, bool detail, std::int32_t column1, std::int32_t row1,
                       std::int32_t column2, std::int32_t row2, const LiveVideoColor& color, bool isThick) {
    const LiveVideoBitmap& bitmap = block.bitmaps[detail];
    const std::int32_t thickness = isThick ? 2 : 1;
    if (row1 == row2) {
        if (column1 > column2) std::swap(column1, column2);
        // Cutting the range to the bitmap first keeps far-off ends from costing a long loop.
        for (std::int32_t x = std::max(column1, 0); x <= std::min(column2, bitmap.width - 1); ++x) {
            for (std::int32_t i = 0; i < thickness; ++i) {
                PutLiveVideoDot(block, detail, x, row1 + i, color, false);
            }
        }
    } else if (column1 == column2) {
        if (row1 > row2) std::swap(row1, row2);
        for (std::int32_t y = std::max(row1, 0); y <= std::min(row2, bitmap.height - 1); ++y) {
            for (std::int32_t i = 0; i < thickness; ++i) {
                PutLiveVideoDot(block, detail, column1 + i, y, color, false);
            }
        }
    }
}
