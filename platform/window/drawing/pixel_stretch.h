// Scales 32-bit pixels straight into a picture: nearest neighbours when it enlarges, means when it shrinks.
// This is how photographs reach the screen, so it makes only what is visible and copies nothing in between.
#pragma once

#include <QImage>
#include <cstddef>
#include <cstdint>

struct CropMask;

// Blue, green, red and a byte without meaning. Not owned.
struct SourcePixels {
    const std::uint8_t* topRow = nullptr;
    std::ptrdiff_t rowStep = 0;  // in bytes; negative for a bottom-up bitmap
    QSize size;
};

// Maps `from` onto `to` and writes the part of it that lies in `clip`, opaque. What `from` holds outside the
// source is left out. All rectangles count physical pixels; `mask` may be null.
void StretchPixels(QImage& target, const QRect& to, const QRect& clip, const SourcePixels& source,
                   const QRect& from, const CropMask* mask);
