/*
 * Interpolates the mosaic in two parts: the border strips pixel by pixel, then the even-aligned
 * area inside them in parallel bands. Both use one set of parameters, which lives on this stack
 * frame until ParallelFor is done. The order matters, because SaturateBrightDefects changes the
 * mosaic in place and has to finish before a band reads it.
 */
#include "engine/rawprocessing/interpolation/kernels/interpolate_with_kernels.h"

#include "engine/foundation/threads/parallel_for.h"
#include "engine/rawprocessing/interpolation/interpolate_cfa.h"
#include "engine/rawprocessing/interpolation/kernels/band_demosaic.h"

void InterpolateWithKernels(const CInterpolationImage& image, std::uint8_t options,
                            const ProgressStage& progress) {
    const CXRect area = GetPassArea(image);
    const CColorMatrix toLumaChroma = GetLumaChromaMatrix();
    const CKernelParams params{.input = &image.Sample(area.m_left, area.m_top),
                               .inputStride = image.m_nPitch,
                               .gains = image.m_Gains,
                               .output = GetPassOutput(image),
                               .toLumaChroma = ToFixed12(toLumaChroma),
                               .toRgb = ToFixed12(toLumaChroma.Inverse()),
                               .chromaFilter = (options & kNoChromaFilter) == 0,
                               .gradientTest = (options & kGradientTest) != 0};
    InterpolateBorderStrips(image,
                            [&](std::uint16_t* pixel) { CLumaChromaStage::SharpenAlone(params, pixel); });
    SaturateBrightDefects(image);
    const ProgressStage stage{progress.queues, progress.start, progress.length * 4 / 5};
    if (!stage.Report(0, 1)) return;
    // A part of a picture has the bands of the whole, since the rows beside a cut can depend on it.
    const std::int32_t beforeArea = (area.m_top - image.m_PictureRect.m_top) % CKernelParams::kBandRows & ~1;
    // Band limits are counted from the top of the picture. If the area begins 500 rows below it,
    // beforeArea is 180, and the first band [-180, 140) is cut to [0, 140), ending at picture row
    // 640.
    ParallelFor(
        -beforeArea, area.Height(), CKernelParams::kBandRows,
        [&](std::int32_t start, std::int32_t end) {
            CBandDemosaic(params, std::max(start, 0), end).ProcessBand();
        },
        stage.Over(area.Height() + beforeArea));
}
