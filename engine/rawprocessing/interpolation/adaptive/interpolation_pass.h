// What the passes of the adaptive interpolation share. Positions count from the corner of the pass area.
#pragma once

#include "engine/rawprocessing/interpolation/pass_area.h"
#include "engine/rawprocessing/interpolation/pixel_operations.h"

struct LumaChroma {
    std::int32_t luma;
    std::array<std::int32_t, 2> chroma;
};

struct CInterpolationPass {
    CInterpolationPass(const CInterpolationImage& image, std::uint8_t options);

    const std::uint16_t* Raw(std::int32_t x, std::int32_t y) const {
        return m_pSource + y * m_nSourcePitch + x;
    }
    std::uint16_t Balance(std::int64_t value, int channel) const {
        return ScaleFixed12(value, m_nGains[channel]);
    }
    // From the neighbours that lie inside the pass area.
    void InterpolateBilinearAt(std::int32_t x, std::int32_t y) const;

    // The components are in quarters of a sample.
    LumaChroma ToLumaChromaPixel(const std::uint16_t* rgb) const {
        const auto row = [&](int i) {
            return (m_anToLumaChroma[i] * rgb[0] + m_anToLumaChroma[i + 1] * rgb[1] +
                    m_anToLumaChroma[i + 2] * rgb[2]) >>
                   10;
        };
        return {row(0), {row(3), row(6)}};
    }
    void FromLumaChroma(const LumaChroma& color, std::uint16_t* rgb) const {
        for (int i = 0; i < 3; ++i) {
            const std::int32_t* const row = &m_anFromLumaChroma[3 * i];
            rgb[i] =
                ClampToSample((std::int64_t{row[0]} * color.luma + std::int64_t{row[1]} * color.chroma[0] +
                               std::int64_t{row[2]} * color.chroma[1]) >>
                              14);
        }
    }

    const CInterpolationImage& m_image;
    // DemosaicOption bits.
    std::uint8_t m_nOptions;
    const std::uint16_t* m_pSource;
    std::ptrdiff_t m_nSourcePitch;
    RgbImage m_Output;
    std::int32_t m_nWidth;
    std::int32_t m_nHeight;
    // With 12 fraction bits.
    std::array<std::int32_t, 3> m_nGains;
    FixedMatrix m_anToLumaChroma;
    FixedMatrix m_anFromLumaChroma;
};
