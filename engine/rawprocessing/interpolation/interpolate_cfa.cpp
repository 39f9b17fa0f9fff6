/*
 * Picks one demosaicing method and runs it under a shared progress stage. A bilinear request or a
 * tiny output takes the simple path; otherwise the option bits lead either to the classic chain, a
 * fixed series of passes with cancel checks between them, or to the kernel or adaptive
 * interpolation. Those two get a mosaic already corrected for crosstalk, whereas the classic chain
 * takes the coefficient into its green pass. Strong colours are calmed last, on the interpolated
 * pixels.
 */
#include "engine/rawprocessing/interpolation/interpolate_cfa.h"

#include "engine/pipeline/tasks/task_queues.h"
#include "engine/rawprocessing/interpolation/adaptive/interpolate_adaptive.h"
#include "engine/rawprocessing/interpolation/bilinear.h"
#include "engine/rawprocessing/interpolation/classic/classic_chain.h"
#include "engine/rawprocessing/interpolation/green_crosstalk.h"
#include "engine/rawprocessing/interpolation/kernels/interpolate_with_kernels.h"
#include "engine/rawprocessing/interpolation/pass_area.h"
#include "engine/rawprocessing/interpolation/strong_colors.h"
#include "engine/rawprocessing/preference_switches.h"

namespace {

// Returns false on cancel.
bool RunClassicChain(const CInterpolationImage& image, double crosstalk, const ChromaCleaning& cleaning,
                     const ProgressStage& progress) {
    const auto goesOnAt = [&](std::int32_t percent) { return progress.Report(percent, 100); };
    // The width is that of the whole source, margins included. A work size of 100 bytes per column
    // skips the zipper pass but still allows the cleaning.
    const auto hasBytesPerColumn = [&](std::size_t bytes) {
        return image.m_nWorkSize >= bytes * image.m_SourceRect.Width();
    };
    if (!goesOnAt(5)) return false;
    InterpolateGreenPatterns(crosstalk, image);
    if (!goesOnAt(20)) return false;
    RefineGreenByRatios(image, true);
    if (!goesOnAt(30)) return false;
    RefineGreenByRatios(image, false);
    if (!goesOnAt(40)) return false;
    InterpolateRedBlueByRatios(image);
    if (!goesOnAt(60)) return false;
    if (hasBytesPerColumn(135)) SuppressZipperArtefacts(image);
    if (!goesOnAt(70)) return false;
    // The last pass reports within the rest of the stage: a length of 200 gives a start of 140 and
    // a length of 60. This relies on the stage starting at 0, as InterpolateCFA sets it.
    const std::int32_t start = progress.length * 70 / 100;
    if (hasBytesPerColumn(60))
        CleanChromaAndSharpen(image, cleaning, {progress.queues, start, progress.length - start});
    return true;
}

ChromaCleaning ChooseCleaning(InterpolationMode mode, bool cleanChroma) {
    const bool removesSpikes = mode == InterpolationMode::kPreferredWithoutSpikes;
    ChromaCleaning cleaning;
    cleaning.type = !cleanChroma    ? ChromaCleaning::kNone
                    : removesSpikes ? ChromaCleaning::kRemoveSpikes
                                    : ChromaCleaning::kPickNeutral;
    cleaning.brightFactor = removesSpikes ? 1.15f : 1.3f;
    return cleaning;
}

}  // namespace

void InterpolateCFA(bool estimateCrosstalk, InterpolationMode mode, const CInterpolationImage& image,
                    CTaskQueues* queues, bool cleanChroma) {
    const ProgressStage progress{queues, 0, queues ? queues->GetRemaining() : 0};
    // Without preferences the value 7 lies below kAdaptiveChain, so the classic chain runs.
    const std::uint8_t options = gCameraPreferences ? gCameraPreferences->m_nDemosaicOptions : 7;
    // The other methods need neighbours on all sides.
    const bool isTiny = image.m_Output.width < 4 || image.m_Output.height < 4;
    if (mode == InterpolationMode::kBilinear || isTiny) {
        InterpolateBilinearBalanced(image, progress);
    } else {
        if (estimateCrosstalk && options < kAdaptiveChain) progress.Report(2, 100);
        const double crosstalk = estimateCrosstalk ? EstimateGreenCrosstalk(image) : 0;
        if (options < kAdaptiveChain) {
            // A cancel ends here, before the colours are calmed and completion is reported.
            if (!RunClassicChain(image, crosstalk, ChooseCleaning(mode, cleanChroma), progress)) return;
        } else {
            if (crosstalk > kNegligibleCrosstalk) CorrectGreenCrosstalk(image, crosstalk);
            (options & kBandKernels ? InterpolateWithKernels : InterpolateAdaptive)(image, options, progress);
        }
        CalmStrongColors(image, GetPassArea(image), GetPassOutput(image), image.m_Gains);
    }
    progress.Report(1, 1);
}
