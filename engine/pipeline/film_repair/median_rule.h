#pragma once

#include <cstdint>

// Takes each centre pixel to the median, channel by channel, of itself and the two pixels beside it, unless
// it is the brightest or the darkest of the three in two channels: then it is a detail of the picture and
// stays. The lines hold three samples for each pixel; the output is none of them.
void ApplyMedianRule(const std::uint16_t* before, const std::uint16_t* centre, const std::uint16_t* after,
                     std::uint16_t* output, std::int32_t pixelCount);
