/*
 * Corrects rows of RGB samples pixel by pixel. The matrix gives the colour, dark results are drawn
 * towards their luminance, and pixels that were nearly grey in the source are drawn towards their
 * source mean. The three source values are read before the pixel is written, so source and
 * destination may be the same row. An incomplete pixel at the end is left alone.
 */
#include "engine/rawprocessing/development/fast_color_path.h"

#include <algorithm>
#include <cmath>

#include "engine/colour/raw_correction/raw_color_correction.h"
#include "engine/rawprocessing/rgb_image.h"

namespace {

class CFastColorPath : public CRawFastPath {
public:
    void CorrectLine(std::span<std::uint16_t> destination, std::span<const std::uint16_t> source,
                     const std::array<float, 9>& m, const std::array<float, 3>& luma,
                     const ChromaLimits& limits) override {
        const auto shadowLimit = static_cast<float>(limits.shadowLimit);
        const auto shadowRange = static_cast<float>(limits.shadowRange);
        const auto desatHigh = static_cast<float>(limits.desatHigh);
        // The lower bound keeps the division defined when both limits are equal; the transition
        // then becomes a hard step.
        const auto desatRange = static_cast<float>(std::max(limits.desatHigh - limits.desatLow, 1e-9));
        for (std::size_t i = 0; i + 3 <= std::min(source.size(), destination.size()); i += 3) {
            const float r = source[i], g = source[i + 1], b = source[i + 2];
            const float color[] = {m[0] * r + m[1] * g + m[2] * b, m[3] * r + m[4] * g + m[5] * b,
                                   m[6] * r + m[7] * g + m[8] * b};
            const float luminance = luma[0] * color[0] + luma[1] * color[1] + luma[2] * color[2];
            const float colorKept =
                luminance < shadowRange ? std::max(0.0F, (luminance - shadowLimit) / shadowRange) : 1;
            const float mean = (r + g + b) / 3;
            const float chroma =
                std::max({std::abs(r - mean), std::abs(g - mean), std::abs(b - mean)}) / std::max(mean, 0.1F);
            // With limits of 0.05 and 0.15, the pixel 110, 100, 90 has a chroma of 0.1 and comes
            // out half grey.
            const float greyness = std::clamp((desatHigh - chroma) / desatRange, 0.0F, 1.0F);
            for (std::size_t channel = 0; channel < 3; ++channel) {
                const float shaded = luminance + colorKept * (color[channel] - luminance);
                destination[i + channel] = ClampToSample(greyness * mean + (1 - greyness) * shaded);
            }
        }
    }
};

}  // namespace

CRawFastPath& GetFastColorPath() {
    static CFastColorPath path;
    return path;
}
