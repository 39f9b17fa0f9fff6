/*
 * Sends each pass of the filter to the vector code while UsesVectors holds, and otherwise to the
 * base class.
 */
#include "Win/Cross/Source/imaging/sharpen_and_blur_pc.h"

#include "Win/Cross/Source/imaging/weighted_means.h"
#include "platform/base/system_info.h"

CSharpenAndBlur::AverageLines CSharpenAndBlurPC::ChooseVectors(std::uint32_t features) {
    // Null, without SSE2 or from GetWeightedMeans, keeps both passes on the plain way.
    return features & kProcessorSSE2 ? GetWeightedMeans() : nullptr;
}

void CSharpenAndBlurPC::HorizontalPass(RingLine& line) {
    if (!UsesVectors()) return CSharpenAndBlur::HorizontalPass(line);
    FilterHorizontally(line, m_averageLines);
}

void CSharpenAndBlurPC::VerticalPass() {
    if (!UsesVectors()) return CSharpenAndBlur::VerticalPass();
    FilterVertically(m_averageLines);
}
