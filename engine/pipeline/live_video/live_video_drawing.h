// Marks that the live-video windows draw into the pictures of a camera back.
#pragma once

#include <array>
#include <cstdint>

#include "engine/pipeline/live_video/live_video_params.h"

// The picture that a view shows, with four bytes for each pixel. The view owns the bits.
struct LiveVideoBitmap {
    std::uint8_t* bits = nullptr;
    std::int32_t width = 0;
    std::int32_t height = 0;
    // Bytes from one row to the next.
    std::int32_t stride = 0;
};

// What a camera back keeps for its live pictures: first the whole picture, then the detail.
struct LiveVideoBlock {
    std::array<CLiveVideoParams, 2> params;
    std::array<LiveVideoBitmap, 2> bitmaps;
};

// Copied as it stands.
using LiveVideoColor = std::array<std::uint8_t, 4>;

// Returns the detail flag.
bool SetLiveVideoBitmap(LiveVideoBlock& block, bool detail, std::uint8_t* bits, std::int32_t width,
                        std::int32_t height, std::int32_t stride);

// What lies outside the picture is not drawn. Double dots are two pixels wide and high.
void PutLiveVideoDot(LiveVideoBlock& block, bool detail, std::int32_t column, std::int32_t row,
                     const LiveVideoColor& color, bool isDouble);
void DrawLiveVideoCircle(LiveVideoBlock& block, bool detail, std::int32_t centreColumn,
                         std::int32_t centreRow, std::int32_t radius, const LiveVideoColor& color,
                         bool isDouble);
// Only level and upright lines are drawn.
void DrawLiveVideoLine(LiveVideoBlock& block, bool detail, std::int32_t column1, std::int32_t row1,
                       std::int32_t column2, std::int32_t row2, const LiveVideoColor& color, bool isThick);
