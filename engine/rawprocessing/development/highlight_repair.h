// Hides the coloured fringes around clipped pixels. The clip map has the image's size and rotation.
#pragma once

#include "engine/rawprocessing/development/bands.h"

class CBitMap32Buffer;

// Before the colour correction: brings the brightest channel of each clipped pixel to full scale.
void NormalizeToWhite(const RgbImage& image, const CBitMap32Buffer& clipMap);
// After it: blurs the pixels within the radius of a clipped one with a disc. False on cancel.
bool BlurHighlightEdges(const RgbImage& image, const CBitMap32Buffer& clipMap, std::int32_t radius,
                        const ProgressStage& progress);
