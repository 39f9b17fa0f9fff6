// What is done to a series once all its shots are assembled.
#pragma once

#include <cstdint>
#include <span>

#include "engine/rawprocessing/multishot/shot_offsets.h"
#include "engine/rawprocessing/raw_frame.h"
#include "engine/rawprocessing/rgb_image.h"

class CDefectMap;

// The frame is the outer pixels, which not every shot reaches. Filling repeats the nearest inner ones.
void ClearFrame(const RgbImage& image, std::int32_t thickness);
void FillFrame(const RgbImage& image, std::int32_t thickness);

// Removes red blocks that a hot site has left in the dark, and smooths the noise of dark areas.
void CleanDarkAreas(const RgbImage& image, std::int32_t darkLevel, std::int32_t block, std::int32_t rowPhase,
                    std::int32_t columnPhase);

// Gives the columns that a bad sensor column has measured the colour of one of their sides, at the brightness
// of the one channel that it has not. The image is unrotated.
void RepairColumns(const RgbImage& image, std::int32_t firstColumn, std::int32_t endColumn,
                   std::int32_t firstRow, int soundChannel, bool average);

// Estimates what single defective sites have measured from the colour of the pixels around. The image is
// unrotated.
void RepairDefectiveSites(const RgbImage& image, const RawFrame& frame, const CDefectMap& defects,
                          std::span<const ShotOffset> offsets, std::int32_t step);
