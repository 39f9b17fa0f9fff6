// Filters for an interpolated picture that no chain uses at present.
#pragma once

#include "engine/rawprocessing/interpolation/interpolation_image.h"

// Where green is textured, replaces the colour differences by a mean that favours neutral neighbours.
void SmoothChromaInDetail(const CInterpolationImage& image);
// Blurs the shadows, the more the darker they are.
void SmoothDarkAreas(const CInterpolationImage& image);
// For each colour, the mean of the brighter half of its samples around a pixel, three or more from the sides.
ChannelLevels UpperHalfMeans(const CInterpolationImage& image, std::int32_t x, std::int32_t y);
