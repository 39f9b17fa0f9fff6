/*
 * Copies three 16-bit samples for each pixel, so four pixels come to 24 bytes; no pixels give 0.
 */
#include "engine/imagemodel/pixel_correction.h"

#include <algorithm>

std::int32_t CPixelCorrection::Convert(const std::uint16_t* source, std::uint16_t* destination,
                                       std::int32_t pixelCount) {
    if (pixelCount <= 0) return 0;
    std::copy_n(source, 3 * pixelCount, destination);
    return 6 * pixelCount;
}
