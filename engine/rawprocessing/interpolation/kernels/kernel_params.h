// What the bands of one kernel interpolation share.
#pragma once

#include "engine/rawprocessing/interpolation/pass_area.h"

struct CKernelParams {
    static constexpr std::int32_t kBandRows = 320;
    // In 1/128.
    static constexpr std::int32_t kSharpenAmount = 40;

    // A mosaic that begins with red, of the output's size, before white balance.
    const std::uint16_t* input;
    std::ptrdiff_t inputStride;
    ChannelGains gains;
    RgbImage output;
    FixedMatrix toLumaChroma;
    FixedMatrix toRgb;
    bool chromaFilter;
    bool gradientTest;
};

// How a pixel is interpolated. The order matters: all from kTextured on are textured.
enum class PixelState : std::uint8_t {
    kFlat = 0,
    kGradient = 1,
    kBorder = 2,
    kTextured = 4,
    kUndecidedGreen = 5,
    kHorizontalZipper = 6,
    kVerticalZipper = 7,
};

using RgbSamples = std::array<std::uint16_t, 3>;
