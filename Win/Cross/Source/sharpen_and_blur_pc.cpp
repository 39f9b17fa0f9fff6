/*
 * Runs each blur pass either through the base class or through filters that are given a vector
 * function for averaging. That function is chosen at construction or by SelectPaths, and
 * UsesVectors is asked again in every pass, so a changed sigma takes effect.
 */
#include "Win/Cross/Source/sharpen_and_blur_pc.h"

#include "Win/Cross/Source/processor.h"
#include "Win/Cross/Source/weighted_means.h"
#include "platform/base/system_info.h"

// Both conditions must hold: SSE2 on another maker's processor gives null, too.
CSharpenAndBlur::AverageLines CSharpenAndBlurPC::ChooseVectors(std::uint32_t features, bool isIntel) {
    return isIntel && (features & kProcessorSSE2) ? GetWeightedMeans() : nullptr;
}

CSharpenAndBlur::AverageLines CSharpenAndBlurPC::GetProcessorsVectors() {
    return ChooseVectors(GetCPUFeatureFlags(), IsGenuineIntel());
}

void CSharpenAndBlurPC::SelectPaths(std::uint32_t features, bool isIntel) {
    m_averageLines = ChooseVectors(features, isIntel);
}

bool CSharpenAndBlurPC::UsesVectors() const {
    // A sigma of 0.005, for example, takes the plain way even with vectors at hand.
    constexpr float leastSigma = 0.01f;
    return m_averageLines && GetBlurSigma() >= leastSigma;
}

void CSharpenAndBlurPC::HorizontalPass(RingLine& line) {
    if (!UsesVectors()) return CSharpenAndBlur::HorizontalPass(line);
    FilterHorizontally(line, m_averageLines);
}

void CSharpenAndBlurPC::VerticalPass() {
    if (!UsesVectors()) return CSharpenAndBlur::VerticalPass();
    FilterVertically(m_averageLines);
}
