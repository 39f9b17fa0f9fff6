#pragma once

// The numbers of the cursors, icons and texts that the preview and its tools use.

#include <cstdint>

#include "engine/foundation/pixels/rgb_pixel.h"
#include "platform/window/drawing/colours.h"

constexpr int kCursorOnPoint = 104;
constexpr int kCursorPan = 232;
constexpr int kCursorMove = 4000;
// From the top left to the bottom right, and the other diagonal.
constexpr int kCursorFalling = 4001;
constexpr int kCursorRising = 4002;
constexpr int kCursorVertical = 4003;
constexpr int kCursorHorizontal = 4004;

constexpr int kIconPoint = 231;
constexpr int kIconCurrentPoint = 233;

constexpr std::int32_t kStringUpdatingPreview = 41526;

// The preferences keep the colours of grid and crop mask in the low bytes.
inline COLORREF ToScreenColour(const CRGBPixel& colour) {
    return RGB(colour.m_red & 0xFF, colour.m_green & 0xFF, colour.m_blue & 0xFF);
}
