// The raw colour corrections of the sensors. Most blend toward further matrices where a pixel is strongly
// coloured. Those that offer colour methods take the method from the camera preferences.
#pragma once

#include <array>
#include <vector>

#include "engine/colour/raw_correction/chroma_map.h"
#include "engine/colour/raw_correction/raw_color_correction.h"

// One matrix for each of twelve sectors of the hue circle.
using SectorMatrices = std::array<CColorMatrix, 12>;

// Sensor kinds 1 and 2.
class CRawColorCorrectionPhilips : public CRawColorCorrection {
public:
    CRawColorCorrectionPhilips(double gamma, const CColorMatrix& matrix);

    // Leaves the main matrix as it is.
    void ScaleColumns(const CColorVector& gains) override;
    void SetMatrixB(const CColorMatrix& matrix) override { m_dWarmMatrix = matrix; }
    void SetMatrixE(const CColorMatrix& matrix) override { m_dBlueMatrix = matrix; }
    void CorrectLine(std::span<std::uint16_t> destination, std::span<const std::uint16_t> source) override;
    void AdaptToTemperature(double kelvin) override;
    CColorVector GetChannelResponse(double wavelength) const override;
    CColorVector GetSensitivity(double wavelength) const override;

private:
    CColorMatrix m_dWarmMatrix;
    CColorMatrix m_dBlueMatrix;
};

// Sensor kind 3.
class CRawColorCorrectionKodak : public CRawColorCorrection {
public:
    CRawColorCorrectionKodak(double gamma, const CColorMatrix& matrix);

    // Leaves the main matrix as it is.
    void ScaleColumns(const CColorVector& gains) override;
    void SetMatrixB(const CColorMatrix& matrix) override { m_dRedMatrix = matrix; }
    void SetMatrixC(const CColorMatrix& matrix) override { m_dOrangeMatrix = matrix; }
    void SetMatrixD(const CColorMatrix& matrix) override { m_dGreenMatrix = matrix; }
    void SetMatrixE(const CColorMatrix& matrix) override;
    // With a linear toe.
    void BuildToneTable(double low, double high, double power) override;
    void CorrectLine(std::span<std::uint16_t> destination, std::span<const std::uint16_t> source) override;
    void AdaptToTemperature(double kelvin) override;
    CColorVector GetChannelResponse(double wavelength) const override;
    CColorVector GetSensitivity(double wavelength) const override;
    TemperatureMapping GetTemperatureMapping() const override { return {4200, 1.65}; }
    CColorMatrix GetSensorMatrix(double fromKelvin, double toKelvin) const override;

private:
    static constexpr double kDaylightBlueThreshold = 0.9;

    CColorMatrix m_dOrangeMatrix;
    CColorMatrix m_dGreenMatrix;
    CColorMatrix m_dBlueMatrix;
    CColorMatrix m_dRedMatrix;
    double m_dBlueThreshold = kDaylightBlueThreshold;
};

// Sensor kinds 4 and 6.
class CRawColorCorrectionKAF_16802C : public CRawColorCorrection {
public:
    CRawColorCorrectionKAF_16802C(double gamma, const CColorMatrix& matrix);

    // Leaves the main matrix as it is.
    void ScaleColumns(const CColorVector& gains) override;
    void SetMatrixB(const CColorMatrix& matrix) override { m_dRedMatrix = matrix; }
    void SetMatrixD(const CColorMatrix& matrix) override { m_dGreenMatrix = matrix; }
    void SetMatrixE(const CColorMatrix& matrix) override { m_dBlueMatrix = matrix; }
    void CorrectLine(std::span<std::uint16_t> destination, std::span<const std::uint16_t> source) override;

private:
    CColorMatrix m_dRedMatrix;
    CColorMatrix m_dBlueMatrix;
    CColorMatrix m_dGreenMatrix;
    SectorMatrices m_dSectorMatrix;
    double m_dSectorScale = 1;
};

// Sensor kinds 4 and 6 when the camera preferences ask for it: a fixed matrix, a film-like curve that their
// high gamma selects, and a gamma. It is locked.
class CSimpleColorCorrection : public CRawColorCorrection {
public:
    CSimpleColorCorrection(const CColorMatrix& matrix, double gamma);

    void CorrectLine(std::span<std::uint16_t> destination, std::span<const std::uint16_t> source) override;

private:
    void ApplyCurves(std::span<std::uint16_t> pixels, std::uint16_t knee) const;

    std::vector<std::uint16_t> m_pGammaTable;
    std::uint16_t m_nKnee = 0;
};

// The edition back, sensor kind 7.
class CMarloColorCorrection : public CRawColorCorrection {
public:
    CMarloColorCorrection(const CColorMatrix& matrix, const CColorVector& gains, double gamma);
    CMarloColorCorrection(const CColorMatrix& matrix, double gamma)
        : CMarloColorCorrection(matrix, CColorVector(), gamma) {}

    // Builds the matrices of the colour method, and reads the colour map.
    void SetupMethod(const CColorVector& gains);
    void CorrectLine(std::span<std::uint16_t> destination, std::span<const std::uint16_t> source) override;

private:
    void AfterSetup();

    CColorMatrix m_dOutputMatrix;
    SectorMatrices m_dSectorMatrix;
    ChromaMap m_chromaMap;
};
