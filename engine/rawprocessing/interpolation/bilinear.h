// The quick bilinear interpolations, and small tools for looking at an interpolation's output.
#pragma once

#include "engine/rawprocessing/development/bands.h"
#include "engine/rawprocessing/interpolation/interpolation_image.h"

class CStream;

// Of the rectangle, with white balance.
void InterpolateBilinearBalanced(const CInterpolationImage& image, const ProgressStage& progress);
// Of the whole frame, unrotated and without white balance. A frame of one pixel stays black. With a region
// only that is written, in its place in the whole frame, and its greens are not smoothed.
void InterpolateBilinear(const CInterpolationImage& image, const ProgressStage& progress);

void FillOutput(const CInterpolationImage& image, const std::array<std::uint16_t, 3>& color);
void GreyFromGreen(const CInterpolationImage& image);
// Writes the pixels as they are in memory. The first 2 x 2 show the colours of their filters instead.
void DumpOutput(const CInterpolationImage& image, CStream& stream);
