// Turns the white-balanced sensor RGB of a capture into working RGB: a colour matrix, less chroma in the
// shadows, grey for nearly neutral pixels, and a tone table. The raw processor owns one, of the class that
// suits its sensor (sensor_color_corrections.h); while nobody changes it, several threads may correct lines.
//
// Lines have three 16-bit samples for each pixel.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "engine/colour/maths/color_matrix.h"

// Where chroma is taken out.
struct ChromaLimits {
    // A pixel whose luminance is below the limit becomes grey; up to the range it is blended.
    CColorVector lumaWeights = {0, 0, 0};
    double shadowLimit = 0;
    double shadowRange = 0;
    // A pixel whose relative chroma is below the low limit becomes grey; up to the high one it is blended.
    double desatLow = 0.01;
    double desatHigh = 0.2;
};

// A quicker way to take the matrix, shadow and desaturation steps, in single precision.
class CRawFastPath {
public:
    virtual ~CRawFastPath() = default;
    virtual void CorrectLine(std::span<std::uint16_t> destination, std::span<const std::uint16_t> source,
                             const std::array<float, 9>& matrix, const std::array<float, 3>& lumaWeights,
                             const ChromaLimits& limits) = 0;
};

class CRawColorCorrection {
public:
    static constexpr double kDefaultTemperature = 5700;

    // An estimated temperature t stands for offset + (t - offset) x scale.
    struct TemperatureMapping {
        double offset = 0;
        double scale = 1;
    };

    CRawColorCorrection(const CColorMatrix& matrix, double gamma);
    virtual ~CRawColorCorrection() = default;
    CRawColorCorrection(const CRawColorCorrection&) = delete;
    CRawColorCorrection& operator=(const CRawColorCorrection&) = delete;

    // --- Settings. A class that has locked its matrix and tone table keeps them. ---

    void SetMatrix(const CColorMatrix& matrix);
    const CColorMatrix& GetMatrix() const { return m_dMatrix; }
    virtual void ScaleColumns(const CColorVector& gains);
    // The matrices of the sensor classes for strong colours: red or warm, orange, green, blue.
    virtual void SetMatrixB(const CColorMatrix& matrix) {}
    virtual void SetMatrixC(const CColorMatrix& matrix) {}
    virtual void SetMatrixD(const CColorMatrix& matrix) {}
    virtual void SetMatrixE(const CColorMatrix& matrix) {}

    void SetShadowParameters(const CColorVector& lumaWeights, double limit, double range);
    void SetDesaturationLimits(double low, double high);
    const ChromaLimits& GetChromaLimits() const { return m_limits; }
    // Not owned; may be null. Only CSimpleColorCorrection uses it.
    void AttachInfo(CRawFastPath* fastPath) { m_pFastPath = fastPath; }

    // --- Tone. The gamma runs from `low` at black to `high` at white. ---

    virtual void BuildToneTable(double low, double high, double power);
    double GetToneLow() const { return m_dToneLow; }
    double GetToneHigh() const { return m_dToneHigh; }
    double GetTonePower() const { return m_dTonePower; }
    // 65536 entries.
    std::span<const std::uint16_t> GetToneTable() const { return m_pToneTable; }
    // Both return fractions from 0 to 1.
    double ApplyToneTable(double fraction) const;
    double InverseTone(std::uint16_t level) const;

    // --- Lines ---

    // Corrects all pixels of the source. The destination may be the source. It changes nothing in the
    // correction, so several threads may correct lines at once.
    virtual void CorrectLine(std::span<std::uint16_t> destination, std::span<const std::uint16_t> source);
    // Undoes the tone table and the matrix.
    void InverseCorrectLine(std::span<std::uint16_t> pixels) const;

    // --- Colour temperature, in kelvin. Wavelengths are in nanometres. ---

    // Of the light for which the matrix holds.
    void SetReferenceTemperature(double kelvin) { m_dReferenceTemperature = kelvin; }
    double GetReferenceTemperature() const { return m_dReferenceTemperature; }
    // Moves the matrix to another light. The base class always moves it to 5700 K.
    virtual void AdaptToTemperature(double kelvin);
    // Of the light under which a neutral patch needs these white-balance gains.
    double EstimateTemperature(const CColorVector& neutral) const;

    virtual CColorVector GetChannelResponse(double wavelength) const;
    virtual CColorVector GetSensitivity(double wavelength) const;
    virtual TemperatureMapping GetTemperatureMapping() const { return {}; }
    virtual CColorMatrix GetSensorMatrix(double fromKelvin, double toKelvin) const { return {}; }

protected:
    // Copies the line and returns true when the camera preferences bypass the correction.
    static bool CopyIfBypassed(std::span<std::uint16_t> destination, std::span<const std::uint16_t> source);

    CColorMatrix m_dMatrix;
    double m_dToneLow = 0;
    double m_dToneHigh = 0;
    double m_dTonePower = 0;
    std::vector<std::uint16_t> m_pToneTable;
    // Whether the table rises, so that InverseTone can bisect it.
    bool m_bToneTableSorted = true;
    ChromaLimits m_limits;
    double m_dReferenceTemperature = kDefaultTemperature;
    CRawFastPath* m_pFastPath = nullptr;
    bool m_bLocked = false;
};
