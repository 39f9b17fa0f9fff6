// The adaptive interpolation: the window pass with an optional enhancement of dark detail, or the cubic pass.
#pragma once

#include "engine/rawprocessing/development/bands.h"

class CColorMatrix;
struct CInterpolationImage;
struct CInterpolationPass;

// The options are DemosaicOption bits. It overwrites the margins of a plane.
void InterpolateAdaptive(const CInterpolationImage& image, std::uint8_t options,
                         const ProgressStage& progress);

// Separable cubic interpolation of each colour. The two lowest option bits choose a channel to show as grey.
void InterpolateCubic(const CInterpolationPass& pass);

// A one-sided unsharp mask: pushes a luma that is below the Gaussian mean of its neighbourhood further down.
// The region's pixels lie side by side in memory.
void EnhanceDarkDetail(const RgbImage& region, double sigma, double amount, const CColorMatrix& toLumaChroma,
                       const ProgressStage& progress);
