// The last step of every interpolation. They all carry the detail of a site's own sample over to the colours
// that it lacks. In a strong colour that sample is nearly dark, and its noise would land on the bright ones
// many times larger.
#pragma once

#include "engine/rawprocessing/interpolation/interpolation_image.h"

// Where one colour is much brighter than another all around, a level that lies beyond those of the nearest
// samples of its colour becomes their mean. The output holds the area, which begins with a red site.
void CalmStrongColors(const CInterpolationImage& image, const CXRect& area, const RgbImage& output,
                      const ChannelGains& gains);
