/*
 * Fills the border, then lets the options choose between the cubic pass and the window pass. The
 * enhancement of dark detail needs finished output, so it runs last, and not at all after a
 * cancel.
 */
#include "engine/rawprocessing/interpolation/adaptive/interpolate_adaptive.h"

#include "engine/rawprocessing/interpolation/adaptive/window_pass.h"
#include "engine/rawprocessing/interpolation/interpolate_cfa.h"

void InterpolateAdaptive(const CInterpolationImage& image, std::uint8_t options,
                         const ProgressStage& progress) {
    InterpolateBorderStrips(image);
    SaturateBrightDefects(image);
    if (!progress.Report(0, 1)) return;

    const CInterpolationPass pass(image, options);
    if ((options & (kAdaptiveChain | kCubicPass)) == kCubicPass) return InterpolateCubic(pass);
    const ProgressStage lastFifth = progress.Part(4, 5);
    if (!CAdaptiveWindowPass(pass).Run({progress.queues, progress.start, progress.length * 4 / 5})) return;
    // 0 skips the step; 1, 2 and 3 give amounts of 0.8, 1.2 and 1.6.
    const std::int32_t darkDetail = options >> 1 & 3;
    if (darkDetail > 0)
        EnhanceDarkDetail(InMemoryOrder(pass.m_Output), 1.2, (darkDetail + 1) * 0.4, GetLumaChromaMatrix(),
                          lastFifth);
}
