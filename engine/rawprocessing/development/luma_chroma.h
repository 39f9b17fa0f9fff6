// What the filters share that work on luminance and two signed colour differences.
#pragma once

#include "engine/rawprocessing/development/bands.h"

class CLabConverter;

// Both return false on cancel, and do nothing without a converter.
bool ToLumaChroma(const RgbImage& image, const CLabConverter* converter, const ProgressStage& progress);
bool FromLumaChroma(const RgbImage& image, const CLabConverter* converter, const ProgressStage& progress);

inline std::int32_t ChromaOf(std::uint16_t sample) {
    return static_cast<std::int16_t>(sample);
}

// Flattens colour differences that stand out from both their neighbours and their surroundings.
bool SuppressChromaImpulses(const RgbImage& image, const CLabConverter& converter,
                            const ProgressStage& progress);
