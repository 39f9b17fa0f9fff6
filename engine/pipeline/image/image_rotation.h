#pragma once

#include <cstdint>
#include <functional>
#include <span>

class CStream;

struct ImageToRotate {
    std::int32_t width;
    std::int32_t height;
    // Rows of pixels with 1 bit end with a whole byte.
    std::int32_t pixelBits;
};

// Copies an image from the start of one stream to the present place of another, turned clockwise by 90, 180
// or 270 degrees. It holds bands of rows in memory, never the whole image. False when it was cancelled.
bool RotateImage(CStream& source, CStream& output, const ImageToRotate& image, std::int32_t degrees,
                 std::int32_t memory, const std::function<bool()>& isCancelled);

// Of a small picture with three bytes for each pixel: mirrors it from left to right, then turns it clockwise.
void MirrorAndRotate(std::span<std::uint8_t> rgb, std::int32_t& width, std::int32_t& height, bool mirror,
                     std::int32_t degrees);
