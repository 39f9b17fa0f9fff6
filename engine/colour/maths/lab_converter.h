// Converts 16-bit camera RGB to L*a*b* and back, and to the luminance and difference channels that the raw
// processor filters. Once its matrix is set, any number of threads may use it.
//
// Lines have three values for each pixel and may be converted in place. L* and the luminance are unsigned,
// the other two channels are signed values kept in the same 16-bit words.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "engine/colour/maths/color_matrix.h"

class CLabConverter {
public:
    static constexpr CColorMatrix kDefaultMatrix = {0.607, 0.174, 0.2,     0.299, 0.578,
                                                    0.114, 0,     0.06601, 1.111};
    // D65.
    static constexpr CColorVector kWhite = {95.05, 100, 108.9};

    // The matrix leads from RGB to XYZ.
    explicit CLabConverter(const CColorMatrix& matrix = kDefaultMatrix);

    void SetLabConversionMatrix(const CColorMatrix& matrix = kDefaultMatrix);
    // b x a.
    void SetProductMatrix(const CColorMatrix& a, const CColorMatrix& b) {
        SetLabConversionMatrix(b.Multiply(a));
    }
    const CColorMatrix& GetMatrix() const { return m_dMatrix; }
    const CColorVector& GetWhite() const { return kWhite; }
    // L*a*b* of the RGB white.
    const CColorVector& GetWhiteLab() const { return m_dWhiteLab; }

    // From a lookup table up to about 1.3.
    double CubeRoot(double value) const;
    CColorVector XYZToLab(const CColorVector& xyz) const;
    CColorVector LabToXYZ(const CColorVector& lab) const;

    // L* x 655.35, a* x 258, b* x 258.
    void RGBLineToLab16(std::span<const std::uint16_t> rgb, std::span<std::uint16_t> lab) const;
    void Lab16LineToRGB(std::span<const std::uint16_t> lab, std::span<std::uint16_t> rgb) const;

private:
    double Compress(double value) const;

    std::vector<std::uint16_t> m_pCubeRoot;
    CColorMatrix m_dInverse;
    CColorMatrix m_dMatrix;
    CColorVector m_dWhiteLab;
};

// Y, X - Y and Y - Z, scaled so that no channel can leave its range.
void RawToLumaChroma(const CLabConverter& converter, std::span<const std::uint16_t> source,
                     std::span<std::uint16_t> destination);
void LumaChromaToRaw(const CLabConverter& converter, std::span<const std::uint16_t> source,
                     std::span<std::uint16_t> destination);
