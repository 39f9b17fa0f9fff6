// What the user chooses for a JPEG file.
#pragma once

#include <cstdint>

// From the smallest file to the best picture. The preferences store the number, and may hold any other one.
enum class JpegQuality : std::int16_t {
    kNotChosen = -1,
    kMinimum = 0,
    kLow = 256,
    kNormal = 512,
    kHigh = 768,
    kMaximum = 1023,
    kLossless = 1024,
};

struct JpegOptions {
    JpegQuality quality = JpegQuality::kNotChosen;
};
