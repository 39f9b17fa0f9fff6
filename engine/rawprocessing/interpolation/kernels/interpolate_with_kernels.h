// The interpolation of ordinary captures: CBandDemosaic, band by band on all cores.
#pragma once

#include "engine/rawprocessing/development/bands.h"
#include "engine/rawprocessing/interpolation/interpolation_image.h"

// The options are DemosaicOption bits.
void InterpolateWithKernels(const CInterpolationImage& image, std::uint8_t options,
                            const ProgressStage& progress);
