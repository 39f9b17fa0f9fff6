// The steps that the raw colour corrections take on each pixel, inline so that a line is one loop.
#pragma once

#include <cmath>

#include "engine/colour/maths/samples.h"
#include "engine/colour/raw_correction/raw_color_correction.h"

// weight x toward + (1 - weight) x color.
inline CColorVector Mix(const CColorVector& color, const CColorVector& toward, double weight) {
    const double rest = 1 - weight;
    return {weight * toward[0] + rest * color[0], weight * toward[1] + rest * color[1],
            weight * toward[2] + rest * color[2]};
}

inline CColorVector Gray(double level) {
    return {level, level, level};
}

inline double Mean(const CColorVector& color) {
    return (color[0] + color[1] + color[2]) / 3;
}

inline double LargestDeviation(const CColorVector& color, double mean) {
    return std::max({std::fabs(color[0] - mean), std::fabs(color[1] - mean), std::fabs(color[2] - mean)});
}

// Chroma in the shadows is mostly noise.
inline CColorVector SuppressShadowChroma(const CColorVector& color, const ChromaLimits& limits) {
    const CColorVector& weights = limits.lumaWeights;
    const double luma = weights[0] * color[0] + weights[1] * color[1] + weights[2] * color[2];
    if (!(luma < limits.shadowRange)) return color;
    if (luma <= limits.shadowLimit) return Gray(luma);
    return Mix(Gray(luma), color, (luma - limits.shadowLimit) / limits.shadowRange);
}

// For a relative chroma below the high limit.
inline CColorVector Desaturate(const CColorVector& color, double gray, double chroma,
                               const ChromaLimits& limits) {
    const double weight = (limits.desatHigh - chroma) / (limits.desatHigh - limits.desatLow);
    return weight >= 1 ? Gray(gray) : Mix(color, Gray(gray), weight);
}

// Toward what another matrix makes of the source pixel. A division by zero may have made the weight infinite,
// or no number at all.
inline void BlendToward(CColorVector& color, const CColorMatrix& matrix, const CColorVector& source,
                        double weight) {
    if (!(weight > 0)) return;
    if (weight >= 1) {
        color = matrix.Apply(source);
        return;
    }
    for (int channel = 0; channel < 3; ++channel) {
        double& value = color[channel];
        if (value < 0) value *= 0.1;
        if (value > kFullScale) value = (value - kFullScale) * 0.5 + kFullScale;
    }
    color = Mix(color, matrix.Apply(source), weight);
}

inline void StoreToned(const CColorVector& color, const std::uint16_t* toneTable, std::uint16_t* samples) {
    for (int channel = 0; channel < 3; ++channel)
        samples[channel] = toneTable[ToSample(color[channel])];
}

// convert(source pixel) gives the colour that goes through the tone table.
template <class Convert>
void ConvertAndTone(const CRawColorCorrection& correction, std::span<std::uint16_t> destination,
                    std::span<const std::uint16_t> source, Convert convert) {
    const std::uint16_t* const toneTable = correction.GetToneTable().data();
    ForEachPixel(source, destination, [=](const std::uint16_t* input, std::uint16_t* output) {
        StoreToned(convert(LoadPixel(input)), toneTable, output);
    });
}

// The whole correction. blend(corrected, source) works on the pixels that are not desaturated.
template <class Blend>
void CorrectPixels(const CRawColorCorrection& correction, std::span<std::uint16_t> destination,
                   std::span<const std::uint16_t> source, Blend blend) {
    const CColorMatrix matrix = correction.GetMatrix();
    const ChromaLimits limits = correction.GetChromaLimits();
    const std::uint16_t* const toneTable = correction.GetToneTable().data();
    ForEachPixel(source, destination, [&](const std::uint16_t* input, std::uint16_t* output) {
        if ((input[0] & input[1] & input[2]) == kFullScale) {
            std::fill_n(output, 3, kFullScale);
            return;
        }
        const CColorVector pixel = LoadPixel(input);
        const double mean = Mean(pixel);
        CColorVector color = SuppressShadowChroma(matrix.Apply(pixel), limits);
        // Of black it is no number, and so below no limit.
        const double chroma = LargestDeviation(pixel, mean) / mean;
        if (chroma < limits.desatHigh) {
            color = Desaturate(color, mean, chroma, limits);
        } else {
            blend(color, pixel);
        }
        StoreToned(color, toneTable, output);
    });
}

inline void CopyLine(std::span<std::uint16_t> destination, std::span<const std::uint16_t> source) {
    if (destination.data() == source.data()) return;
    std::copy_n(source.begin(), std::min(source.size(), destination.size()), destination.begin());
}
