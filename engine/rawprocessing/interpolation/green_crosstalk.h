// Corrections of the mosaic itself. A green in a blue row picks up some light of the reds above and below it.
#pragma once

#include "engine/rawprocessing/interpolation/interpolation_image.h"

constexpr double kNegligibleCrosstalk = 0.0001;

// The fraction of each red neighbour that such a green has too much, measured in the flat red areas of
// the whole picture. 0 to 0.05.
double EstimateGreenCrosstalk(const CInterpolationImage& image);
void CorrectGreenCrosstalk(const CInterpolationImage& image, double coefficient);

// Rebuilds a column, at least three away from the source's sides, from its neighbours.
void RepairColumn(const CInterpolationImage& image, std::int32_t column);
