/*
 * Binds the passes to their area of the image and converts gains and colour matrices to fixed
 * point once for all pixels. The bilinear fallback averages raw samples and applies the gains
 * last.
 */
#include "engine/rawprocessing/interpolation/adaptive/interpolation_pass.h"

// The width and height read m_Output, so it must stay declared before them.
CInterpolationPass::CInterpolationPass(const CInterpolationImage& image, std::uint8_t options)
    : m_image(image),
      m_nOptions(options),
      m_pSource(&image.Sample(GetPassArea(image).m_left, GetPassArea(image).m_top)),
      m_nSourcePitch(image.m_nPitch),
      m_Output(GetPassOutput(image)),
      m_nWidth(m_Output.width),
      m_nHeight(m_Output.height),
      m_anToLumaChroma(ToFixed12(GetLumaChromaMatrix())),
      m_anFromLumaChroma(ToFixed12(GetLumaChromaMatrix().Inverse())) {
    // Gains come from files. Beyond this one, every sample but 0 is clipped anyway.
    constexpr double highestGain = 65536;
    for (int channel = 0; channel < 3; ++channel) {
        // With 0.0 as the first argument, std::max turns a NaN into 0. A gain of 1.5 becomes 6144,
        // and the highest becomes 2^28, which fits 32 bits.
        const double gain = std::min(std::max(0.0, image.m_Gains[channel]), highestGain);
        m_nGains[channel] = static_cast<std::int32_t>(gain * 4096 + 0.5);
    }
}

void CInterpolationPass::InterpolateBilinearAt(std::int32_t x, std::int32_t y) const {
    const auto color = InterpolateBilinearPixel(
        x, y, [this](std::int32_t column, std::int32_t row) { return *Raw(column, row); },
        [this](std::int32_t column, std::int32_t row) { return m_Output.Holds(column, row); });
    for (int channel = 0; channel < 3; ++channel) {
        m_Output.Pixel(x, y)[channel] = Balance(color[channel], channel);
    }
}
