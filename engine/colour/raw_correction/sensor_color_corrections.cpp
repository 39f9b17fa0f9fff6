// The corrections that blend toward further matrices for strong colours.

#include "engine/colour/raw_correction/sensor_color_corrections.h"

#include "engine/colour/raw_correction/hue_sectors.h"
#include "engine/colour/raw_correction/pixel_steps.h"
#include "engine/colour/raw_correction/spectral_model.h"

namespace {

// The table's ends fade out toward 300 and 1000 nm.
CColorVector InterpolateResponse(const ResponseTable& table, double wavelength) {
    const auto scaled = [](const CColorVector& row, double factor) { return row.Multiply(Gray(factor)); };
    if (wavelength <= 300 || wavelength >= 1000) return Gray(0);
    // Fades in linearly from nothing at 300 nm: 350 nm gives half of the 400 nm row.
    if (wavelength < 400) return scaled(table.front(), (wavelength - 300) * 0.01);
    // This end fades over 200 nm, from the whole last row at 800 to half of it at 900.
    if (wavelength >= 800) return scaled(table.back(), (1000 - wavelength) * 0.005);
    if (wavelength >= 700) return table.back();

    // Takes the nearest row as the middle of three, so 523 nm is interpolated between the rows for
    // 510, 520 and 530. The clamp keeps both neighbours inside the 31 rows: 404 nm would give row
    // 0 and uses row 1 instead.
    const int row = std::clamp(static_cast<int>((wavelength + 5 - 400) * 0.1), 1, 29);
    const double centre = 400 + 10 * row;
    CColorVector response;
    for (std::size_t channel = 0; channel < 3; ++channel) {
        response[channel] =
            QuadraticInterpolate(centre - 10, table[row - 1][channel], centre, table[row][channel],
                                 centre + 10, table[row + 1][channel], wavelength);
    }
    return response;
}

CColorVector NarrowBandSensitivity(double wavelength) {
    // Row 0 stands for 440 nm. Rounding first makes the division exact: 435 becomes 440 and reads
    // row 0, while 625 becomes 630 and gives row 19, past the end, which counts as no sensitivity.
    const int row = (RoundWavelength(wavelength) - 440) / 10;
    return row >= 0 && row < std::ssize(kNarrowBandSensitivity) ? kNarrowBandSensitivity[row] : Gray(0);
}

void ScaleColumnsOf(std::initializer_list<CColorMatrix*> matrices, const CColorVector& gains) {
    for (CColorMatrix* matrix : matrices)
        *matrix = matrix->ScaleColumns(gains);
}

}  // namespace

// --- Sensor kinds 1 and 2 ---

namespace {

// Without the bonus for green above 100, the weight turns positive once red exceeds 2.1 times the
// mean of green and blue. Red 3000 with green and blue at 1000 gives 3 / 3 - 0.7 = 0.3.
inline double WarmWeight(double r, double g, double b) {
    if (g >= r || b >= r) return 0;
    const double weight = r / ((g + b) / 2) / 3 - 0.7;
    // The bonus starts where blue exceeds 0.7 of green and reaches 0.6 when they are equal.
    // Requiring green above 100 keeps tiny divisors out of the quotient.
    return g > 100 ? weight + std::max(2 * (b - g) / g + 0.6, 0.0) : weight;
}

}  // namespace

// The given matrix becomes only the main one. The two blend matrices start from constants whose
// rows sum to about 1, so equal channels stay equal under them.
CRawColorCorrectionPhilips::CRawColorCorrectionPhilips(double gamma, const CColorMatrix& matrix)
    : CRawColorCorrection(matrix, gamma),
      m_dWarmMatrix(1.6829, -1.0597, 0.3768, -0.0335, 1.9389, -0.9054, -0.0198, -0.9829, 2.0026),
      m_dBlueMatrix(1.8012, -0.9515, 0.1504, -0.6453, 2.0369, -0.3915, 0.2442, -0.8241, 1.5799) {}

void CRawColorCorrectionPhilips::ScaleColumns(const CColorVector& gains) {
    ScaleColumnsOf({&m_dWarmMatrix, &m_dBlueMatrix}, gains);
}

void CRawColorCorrectionPhilips::CorrectLine(std::span<std::uint16_t> destination,
                                             std::span<const std::uint16_t> source) {
    if (CopyIfBypassed(destination, source)) return;
    CorrectPixels(*this, destination, source, [this](CColorVector& color, const CColorVector& pixel) {
        // Both weights are judged on the pixel, not on the colour blended so far, but the second
        // blend works on the result of the first.
        const double r = pixel[0], g = pixel[1], b = pixel[2];
        BlendToward(color, m_dWarmMatrix, pixel, WarmWeight(r, g, b));
        // Positive once blue exceeds twice the mean of the others: 3000 against 1000 and 1000
        // gives 0.5.
        BlendToward(color, m_dBlueMatrix, pixel, b / ((g + r) / 2) * 0.5 - 1);
    });
}

// Each matrix is judged by the wavelengths of its own colours.
void CRawColorCorrectionPhilips::AdaptToTemperature(double kelvin) {
    if (kelvin == m_dReferenceTemperature) return;
    // WhiteMatrix gets this object, so it integrates the response that GetChannelResponse returns
    // here.
    const auto adapt = [&](CColorMatrix& matrix, const CColorVector& wavelengths) {
        matrix = AdaptMatrix(
            matrix, WhiteMatrix(*this, OpticalFilter::kSensor, m_dReferenceTemperature, kelvin, wavelengths));
    };
    adapt(m_dMatrix, {500, 550, 600});
    adapt(m_dBlueMatrix, {400, 450, 500});
    adapt(m_dWarmMatrix, {550, 600, 650});
    // Has to come last, because each of the three adaptations starts from the old reference
    // temperature.
    m_dReferenceTemperature = kelvin;
}

CColorVector CRawColorCorrectionPhilips::GetChannelResponse(double wavelength) const {
    return InterpolateResponse(kPhilipsResponse, wavelength);
}

CColorVector CRawColorCorrectionPhilips::GetSensitivity(double wavelength) const {
    return NarrowBandSensitivity(wavelength);
}

// --- Sensor kind 3 ---

namespace {

// Peaks where green is 0.4 of red and falls to zero at 0.1 and 0.7, beyond which it is negative.
// The second factor is full while blue is at most half of green, so 1000, 400, 100 gives 1.
inline double OrangeWeight(double r, double g, double b) {
    if (g >= r || b >= g) return 0;
    const double nearOrange = 1 - std::fabs(g / r - 0.4) * (10.0 / 3);
    return nearOrange * std::min((1 - b / g) * 2, 1.0);
}

// Measured under three lights; beyond them the nearest one holds.
CColorMatrix KodakMatrixAt(double kelvin) {
    constexpr CColorMatrix tungsten(0.737820177, 0.105904459, 0.231575182, -0.186374838, 0.98485202,
                                    0.289620787, -0.312031605, -0.175445501, 1.551961014);
    constexpr CColorMatrix mixed(0.96720299, 0.004067563, 0.060158695, -0.031177895, 1.002148842, 0.061073136,
                                 -0.045441557, -0.057652262, 1.119161936);
    constexpr CColorMatrix daylight;
    std::array<double, 9> values;
    // Each of the nine coefficients follows its own curve over the temperature.
    for (std::size_t i = 0; i < values.size(); ++i) {
        values[i] = QuadraticInterpolate(3170, tungsten.GetValues()[i], 4460, mixed.GetValues()[i], 5470,
                                         daylight.GetValues()[i], kelvin);
    }
    return values;
}

}  // namespace

// Green, blue and red start as copies of the main matrix and differ from it only once a setter or
// an adaptation changes one of them. Orange has its own constants from the start.
CRawColorCorrectionKodak::CRawColorCorrectionKodak(double gamma, const CColorMatrix& matrix)
    : CRawColorCorrection(matrix, gamma),
      m_dOrangeMatrix(DesaturateMatrix({0.9, -0.2, 0.3876, -0.0766, 1.8073, -0.7307, 0.1, -0.5, 1.4}, 0.8)),
      m_dGreenMatrix(matrix),
      m_dBlueMatrix(matrix),
      m_dRedMatrix(matrix) {}

void CRawColorCorrectionKodak::ScaleColumns(const CColorVector& gains) {
    ScaleColumnsOf({&m_dOrangeMatrix, &m_dGreenMatrix, &m_dBlueMatrix, &m_dRedMatrix}, gains);
}

void CRawColorCorrectionKodak::SetMatrixE(const CColorMatrix& matrix) {
    m_dBlueMatrix = matrix;
    // A new blue matrix also discards the threshold that AdaptToTemperature may have lowered, so
    // the order of the two calls matters.
    m_dBlueThreshold = kDaylightBlueThreshold;
}

void CRawColorCorrectionKodak::BuildToneTable(double low, double high, double power) {
    CRawColorCorrection::BuildToneTable(low, high, power);
    constexpr int toeLength = 50;
    // Replaces the entries below 50 by a straight line from zero to entry 50, which the base class
    // must have filled before. If that entry is 400, entry 10 becomes 80.
    for (int i = 0; i < toeLength; ++i) {
        m_pToneTable[i] = static_cast<std::uint16_t>(i * m_pToneTable[toeLength] / toeLength);
    }
}

void CRawColorCorrectionKodak::CorrectLine(std::span<std::uint16_t> destination,
                                           std::span<const std::uint16_t> source) {
    if (CopyIfBypassed(destination, source)) return;
    CorrectPixels(*this, destination, source, [this](CColorVector& color, const CColorVector& pixel) {
        const double r = pixel[0], g = pixel[1], b = pixel[2];
        // The four blends run in sequence, each on the colour the previous one left, so their
        // order affects the result.
        BlendToward(color, m_dOrangeMatrix, pixel, OrangeWeight(r, g, b));
        // Red counts from 1.75 times the mean of the others. Blue counts from 2.25 times at the
        // daylight threshold of 0.9, but already from 1.25 times at 0.5. Green counts as soon as
        // it exceeds the mean.
        BlendToward(color, m_dRedMatrix, pixel, r / ((g + b) / 2) * 0.4 - 0.7);
        BlendToward(color, m_dBlueMatrix, pixel, b / ((g + r) / 2) * 0.4 - m_dBlueThreshold);
        BlendToward(color, m_dGreenMatrix, pixel, g / ((b + r) / 2) - 1);
    });
}

void CRawColorCorrectionKodak::AdaptToTemperature(double kelvin) {
    if (kelvin == m_dReferenceTemperature) return;
    const CColorMatrix change = GetSensorMatrix(m_dReferenceTemperature, kelvin);
    // The blue matrix is left out here; for it only the threshold follows the temperature.
    for (CColorMatrix* matrix : {&m_dMatrix, &m_dOrangeMatrix, &m_dGreenMatrix})
        *matrix = change.Multiply(*matrix);
    // Mixes 30 percent of the change itself into the red matrix before applying the change to the
    // mixture.
    m_dRedMatrix = change.Multiply(m_dRedMatrix.Scale(0.7).Add(change.Scale(0.3)));
    // Rises from 0.5 at 3000 K and below, through 0.7 at 4000 K, and meets the daylight value of
    // 0.9 at 5000 K without a jump.
    m_dBlueThreshold = kelvin < 5000 ? 0.5 + std::max(kelvin - 3000, 0.0) * 0.0002 : kDaylightBlueThreshold;
    m_dReferenceTemperature = kelvin;
}

CColorVector CRawColorCorrectionKodak::GetChannelResponse(double wavelength) const {
    return InterpolateResponse(kKodakResponse, wavelength);
}

CColorVector CRawColorCorrectionKodak::GetSensitivity(double wavelength) const {
    return NarrowBandSensitivity(wavelength);
}

CColorMatrix CRawColorCorrectionKodak::GetSensorMatrix(double fromKelvin, double toKelvin) const {
    // Equal temperatures cancel out to the identity, apart from rounding.
    return KodakMatrixAt(fromKelvin).Inverse().Multiply(KodakMatrixAt(toKelvin));
}

// --- Sensor kinds 4 and 6 ---

CRawColorCorrectionKAF_16802C::CRawColorCorrectionKAF_16802C(double gamma, const CColorMatrix& matrix)
    : CRawColorCorrection(matrix, gamma),
      m_dRedMatrix(matrix),
      m_dBlueMatrix(matrix),
      m_dGreenMatrix(matrix) {
    // The rows sum to 0.9642, 1 and 0.8249, the XYZ of D50 white, so equal camera channels land on
    // that white.
    constexpr CColorMatrix toXYZ(0.647967, 0.337186, -0.020953, 0.240772, 0.906682, -0.147454, 0.028989,
                                 -0.281321, 1.077242);
    const auto isPlainGamma = [](double toneGamma) { return std::fabs(toneGamma - 2.2) < 0.01; };
    const CCameraPreferences& preferences = GetCameraPreferences();
    // Prepares only what the current colour method needs. CorrectLine reads the method again for
    // each line, so an object should not outlive a change of that preference.
    switch (preferences.m_nColorMethod) {
        case ColorMethod::kSingleMatrix:
            SetMatrix(GetOutputColorMatrix(preferences.m_nOutputColors).Multiply(toXYZ));
            break;
        case ColorMethod::kSectorsOptimized:
        case ColorMethod::kSectorsFilmCurve:
            m_dSectorMatrix = MakeSectorMatrices(kKAF16802Sectors, CColorVector(), preferences);
            if (isPlainGamma(preferences.m_fGammaLow) && isPlainGamma(preferences.m_fGammaHigh))
                m_dSectorScale = 1.4;
            SetMatrix(CColorMatrix());
            break;
        case ColorMethod::kNormal:
        case ColorMethod::kNoCorrection:
            break;
    }
}

void CRawColorCorrectionKAF_16802C::ScaleColumns(const CColorVector& gains) {
    ScaleColumnsOf({&m_dRedMatrix, &m_dBlueMatrix, &m_dGreenMatrix}, gains);
}

void CRawColorCorrectionKAF_16802C::CorrectLine(std::span<std::uint16_t> destination,
                                                std::span<const std::uint16_t> source) {
    if (CopyIfBypassed(destination, source)) return;
    switch (GetCameraPreferences().m_nColorMethod) {
        case ColorMethod::kNormal:
            return CorrectPixels(*this, destination, source,
                                 [this](CColorVector& color, const CColorVector& pixel) {
                                     const double r = pixel[0], g = pixel[1], b = pixel[2];
                                     // The weights for red and blue count green more than the
                                     // remaining channel. Red 2500 over 1000 and 1000 gives 0.5,
                                     // and so does blue at 1700.
                                     BlendToward(color, m_dRedMatrix, pixel, r / (0.7 * g + 0.3 * b) - 2);
                                     BlendToward(color, m_dBlueMatrix, pixel, b / (0.7 * g + 0.3 * r) - 1.2);
                                     // Starts at 1.2 times the mean of red and blue and climbs
                                     // steeply: green 1300 over 1000 and 1000 gives 0.3.
                                     BlendToward(color, m_dGreenMatrix, pixel, 6 * g / (r + b) - 3.6);
                                 });
        case ColorMethod::kSingleMatrix:
            return ConvertAndTone(*this, destination, source,
                                  [this](const CColorVector& pixel) { return m_dMatrix.Apply(pixel); });
        case ColorMethod::kSectorsOptimized:
        case ColorMethod::kSectorsFilmCurve:
            return ConvertAndTone(*this, destination, source, [this](const CColorVector& pixel) {
                // The scaled pixel serves both to choose the sector matrix and as its input, so
                // the factor carries through to the result.
                const CColorVector scaled(m_dSectorScale * pixel[0], m_dSectorScale * pixel[1],
                                          m_dSectorScale * pixel[2]);
                return SectorMatrix(m_dSectorMatrix, scaled).Apply(scaled);
            });
        case ColorMethod::kNoCorrection:
            return CopyLine(destination, source);
    }
}
