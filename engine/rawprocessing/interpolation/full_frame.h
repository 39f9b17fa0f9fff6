// An interpolation of the whole frame, unrotated and without white balance: green by patterns, red and blue
// by colour ratios, then a smoothing of luminance zigzags. A frame of two pixels stays black.
#pragma once

#include "engine/rawprocessing/development/bands.h"
#include "engine/rawprocessing/interpolation/interpolation_image.h"

void InterpolateFullFrame(const CInterpolationImage& image, const ProgressStage& progress);

// The red and blue step with geometric means, through tables of logarithms. Not used at present.
void InterpolateRedBlueLog(const RgbImage& frame);
