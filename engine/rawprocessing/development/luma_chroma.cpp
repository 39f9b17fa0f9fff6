/*
 * Converts images between raw colour and a luminance with two signed differences, and removes
 * isolated spikes from the differences. The spike filter converts the image, sweeps it once along
 * the rows and once along the columns, and converts it back, all in place. The steps are chained
 * so that a cancel in one stops the rest, which can leave the image in the intermediate form.
 */
#include "engine/rawprocessing/development/luma_chroma.h"

#include <algorithm>

#include "engine/colour/maths/lab_converter.h"

namespace {

// Also the width of the border that Sweep leaves alone, so that the box never reads outside the
// image.
constexpr std::int32_t kBoxRadius = 3;

// The mean of 7 x 7 = 49 samples, the centre included. `sample` must point at a colour difference,
// as the steps lead to the same channel of other pixels.
std::int32_t BoxMean(const std::uint16_t* sample, const RgbImage& image) {
    std::int32_t sum = 0;
    for (std::int32_t y = -kBoxRadius; y <= kBoxRadius; ++y) {
        for (std::int32_t x = -kBoxRadius; x <= kBoxRadius; ++x) {
            sum += ChromaOf(sample[y * image.rowStep + x * image.pixelStep]);
        }
    }
    return sum / ((2 * kBoxRadius + 1) * (2 * kBoxRadius + 1));
}

// `step` leads to the next sample of the sweep. A negative impulse is treated as a positive one mirrored.
void SuppressChromaImpulse(std::uint16_t* sample, std::ptrdiff_t step, const RgbImage& image) {
    const std::int32_t sign = ChromaOf(*sample) < 0 ? -1 : 1;
    const auto at = [&](std::ptrdiff_t offset) { return sign * ChromaOf(sample[offset]); };
    const std::int32_t value = at(0);
    // Only a strict peak along the sweep goes on, so a plateau of two equal samples is kept.
    if (value == 0 || value <= at(-step) || value <= at(step)) return;
    // The peak must also exceed twice the mean of its box. A value of 400 over a mean of 100
    // passes; over a mean of 200 it stays.
    if (2 * sign * BoxMean(sample, image) >= value) return;
    // The larger of the vertical and horizontal neighbour means replaces the peak: 60 and 80
    // against 100 and 120 gives 110. The minimum below keeps a correction from raising the value.
    const std::int32_t flat =
        std::max(at(-image.rowStep) + at(image.rowStep), at(-image.pixelStep) + at(image.pixelStep)) / 2;
    *sample = static_cast<std::uint16_t>(sign * std::min(value, flat));
}

// Each sample sees those before it corrected already, so this runs on one thread.
bool Sweep(const RgbImage& image, std::ptrdiff_t step, const ProgressStage& progress) {
    for (std::int32_t y = kBoxRadius; y < image.height - kBoxRadius; ++y) {
        if (y % 100 == 0 && !progress.Report(y, image.height)) return false;
        for (std::int32_t x = kBoxRadius; x < image.width - kBoxRadius; ++x) {
            // Offsets 1 and 2 are the colour differences; the luminance at offset 0 is not
            // touched.
            SuppressChromaImpulse(image.Pixel(x, y) + 1, step, image);
            SuppressChromaImpulse(image.Pixel(x, y) + 2, step, image);
        }
    }
    return true;
}

}  // namespace

bool ToLumaChroma(const RgbImage& image, const CLabConverter* converter, const ProgressStage& progress) {
    return !converter || ForEachRow(image, progress, [&](std::span<std::uint16_t> row, std::int32_t) {
        RawToLumaChroma(*converter, row, row);
    });
}

bool FromLumaChroma(const RgbImage& image, const CLabConverter* converter, const ProgressStage& progress) {
    return !converter || ForEachRow(image, progress, [&](std::span<std::uint16_t> row, std::int32_t) {
        LumaChromaToRaw(*converter, row, row);
    });
}

bool SuppressChromaImpulses(const RgbImage& image, const CLabConverter& converter,
                            const ProgressStage& progress) {
    return ToLumaChroma(image, &converter, progress.Part(0, 4)) &&
           Sweep(image, image.pixelStep, progress.Part(1, 4)) &&
           Sweep(image, image.rowStep, progress.Part(2, 4)) &&
           FromLumaChroma(image, &converter, progress.Part(3, 4));
}
