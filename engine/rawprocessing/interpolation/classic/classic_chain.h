// The passes of the classic interpolation, in their order. Each works on what the one before left in the
// output.
#pragma once

#include "engine/rawprocessing/development/bands.h"
#include "engine/rawprocessing/interpolation/interpolation_image.h"

// Copies the balanced samples to their channels and estimates the missing greens by pattern recognition.
void InterpolateGreenPatterns(double crosstalk, const CInterpolationImage& image);
// Corrects estimated greens whose colour ratio is an isolated extreme along their row or column.
void RefineGreenByRatios(const CInterpolationImage& image, bool alongRows);
// Constant-hue interpolation of the missing reds and blues.
void InterpolateRedBlueByRatios(const CInterpolationImage& image);
// Smooths pixels whose green oscillates, along the oscillation.
void SuppressZipperArtefacts(const CInterpolationImage& image);

struct ChromaCleaning {
    enum Type { kNone = 0, kPickNeutral = 1, kRemoveSpikes = 2 };

    Type type = kPickNeutral;
    bool limitOvershoot = true;
    // A point that is so much brighter than its surroundings may not be more colourful than they are.
    float brightFactor = 1.3f;
    // Of the unsharp mask.
    float amount = 0.5f;
};
void CleanChromaAndSharpen(const CInterpolationImage& image, const ChromaCleaning& cleaning,
                           const ProgressStage& progress);
