/*
 * Works out the size of a preview scan from the shape of the scanner's full area, then shrinks it
 * to a pixel count and a longest side. The result is both kept in the scanner and returned.
 */
#include "engine/pipeline/scanner.h"

#include <algorithm>
#include <cmath>

#include "engine/imagemodel/frames/frame_manager.h"

CScanSpec CScanner::MakePreviewScanSpec(std::uint32_t pixelLimit) {
    const std::uint32_t width = m_previewBase;
    const float fullWidth = GetMaxWidth();
    const float ratio = fullWidth > 0 ? GetMaxHeight() / fullWidth : 1.0f;
    const auto height = static_cast<std::uint32_t>(std::max(std::lround(ratio * width), 1L));
    CScanSpec spec(width, width, height);
    // FitPixelCount also enlarges a spec that is below the limit, so it runs only above it.
    if (spec.GetPixelCount() > pixelLimit) spec.FitPixelCount(pixelLimit);

    // The long side of the most elongated frame, which the preview's view has room for.
    constexpr float shortSide = 748;
    constexpr std::uint32_t largestSide = 4000;
    std::uint32_t sideLimit = 3900;
    if (m_description) {
        // An aspect ratio of 1.5 gives a limit of 1122 pixels.
        const long longSide = std::lround(GetFrameManager().GetMaxAspectRatio() * shortSide);
        sideLimit = std::min(static_cast<std::uint32_t>(longSide), largestSide);
    }
    spec.FitLongSide(sideLimit);
    m_scanSpec = spec;
    return spec;
}
