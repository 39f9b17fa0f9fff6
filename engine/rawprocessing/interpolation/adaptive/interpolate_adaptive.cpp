#include "engine/rawprocessing/interpolation/adaptive/interpolate_adaptive.h"

#include "engine/rawprocessing/interpolation/adaptive/window_pass.h"
#include "engine/rawprocessing/interpolation/interpolate_cfa.h"

namespace {

// Repeats the picture outwards, keeping the colour of every row and column.
void FillMargins(const CInterpolationImage& image) {
    constexpr std::int32_t depth = 4;
    const CXRect& source = image.m_SourceRect;
    for (std::int32_t y = image.m_nTop; y < image.m_nBottom; ++y) {
        for (std::int32_t x = image.m_nLeft - 1; x >= std::max(image.m_nLeft - depth, source.m_left); --x) {
            image.Sample(x, y) = image.Sample(x + 2, y);
        }
        for (std::int32_t x = image.m_nRight; x < std::min(image.m_nRight + depth, source.m_right); ++x) {
            image.Sample(x, y) = image.Sample(x - 2, y);
        }
    }
    const auto copyRow = [&](std::int32_t from, std::int32_t to) {
        if (from < source.m_bottom)
            std::copy_n(&image.Sample(source.m_left, from), source.Width(), &image.Sample(source.m_left, to));
    };
    for (std::int32_t y = std::max(image.m_nTop - depth, source.m_top); y < image.m_nTop; ++y) {
        copyRow(2 * image.m_nTop - y, y);
    }
    for (std::int32_t y = image.m_nBottom; y < std::min(image.m_nBottom + depth, source.m_bottom); ++y) {
        copyRow(y - 2, y);
    }
}

}  // namespace

void InterpolateAdaptive(const CInterpolationImage& image, std::uint8_t options,
                         const ProgressStage& progress) {
    if (!image.m_pBuffer) FillMargins(image);
    InterpolateBorderStrips(image);
    SaturateBrightDefects(image);
    if (!progress.Report(0, 1)) return;

    const CInterpolationPass pass(image, options);
    if ((options & (kAdaptiveChain | kCubicPass)) == kCubicPass) return InterpolateCubic(pass);
    const ProgressStage lastFifth = progress.Part(4, 5);
    if (!CAdaptiveWindowPass(pass).Run({progress.queues, progress.start, progress.length * 4 / 5})) return;
    const std::int32_t darkDetail = options >> 1 & 3;
    if (darkDetail > 0)
        EnhanceDarkDetail(InMemoryOrder(pass.m_Output), 1.2, (darkDetail + 1) * 0.4, GetLumaChromaMatrix(),
                          lastFifth);
}
