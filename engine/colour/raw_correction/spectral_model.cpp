/*
 * Models what a sensor sees of daylight by multiplying the light's spectral power, the filter's
 * transmission and the sensor's response. WhiteMatrix uses this, through IntegrateChannels, to
 * lead from one temperature to another, and EstimateTemperature searches for the light that best
 * explains a neutral patch. Both ask the correction object for its response, so a derived class
 * changes the results by overriding it. The base class answers at the end are coarse bands for
 * sensors without measurements.
 */
#include "engine/colour/raw_correction/spectral_model.h"

#include <cmath>

#include "engine/colour/maths/illuminant_spectrum.h"
#include "engine/colour/raw_correction/raw_color_correction.h"

namespace {

constexpr int kWavelengthStep = 10;

// A trapezoid: full from 350 to 600 nm, half at 325 and at 650.
double PlainFilterTransmission(double wavelength) {
    if (wavelength < 300 || wavelength > 700) return 0;
    if (wavelength < 350) return (wavelength - 300) * 0.02;
    return wavelength <= 600 ? 1 : (700 - wavelength) * 0.01;
}

double SensorFilterTransmission(double wavelength) {
    constexpr std::array<double, 7> x = {300, 320, 380, 505, 575, 650, 750};
    constexpr std::array<double, 7> y = {0, 0.1, 0.82, 0.97, 0.79, 0.14, 0};
    if (wavelength <= x.front() || wavelength >= x.back()) return 0;
    std::size_t i = 1;
    // Stops at the first knot not below the wavelength, but at index 5 at the latest, so that a
    // knot remains on either side. 400 nm uses 380, 505 and 575.
    while (i < x.size() - 2 && wavelength > x[i])
        ++i;
    return QuadraticInterpolate(x[i - 1], y[i - 1], x[i], y[i], x[i + 1], y[i + 1], wavelength);
}

CColorVector AddWeighted(const CColorVector& sum, const CColorVector& response, double power) {
    return sum.Add(response.Multiply({power, power, power}));
}

// How far the gains that this light needs are from those of the neutral patch.
double GainError(const CRawColorCorrection& correction, double kelvin, const CColorVector& neutral) {
    CColorVector sums(0, 0, 0);
    for (int wavelength = 400; wavelength <= 650; wavelength += kWavelengthStep) {
        sums = AddWeighted(sums, correction.GetSensitivity(wavelength),
                           DaylightPower(kelvin, wavelength, OpticalFilter::kSensor));
    }
    double error = 0;
    for (std::size_t channel = 0; channel < 3; ++channel) {
        // The gain of a channel is what lifts it to the strongest one: sums of 2, 4 and 1 need
        // gains of 2, 1 and 4. The neutral gains must therefore be scaled so that their smallest
        // is 1.
        error += std::fabs(sums.Max() / sums[channel] - neutral[channel]);
    }
    return error;
}

}  // namespace

int RoundWavelength(double wavelength) {
    // Halves go up: 444 gives 440 and 445 gives 450.
    return kWavelengthStep * static_cast<int>(std::floor((wavelength + 5) / kWavelengthStep));
}

double FilterTransmission(double wavelength, OpticalFilter filter) {
    switch (filter) {
        case OpticalFilter::kPlain:
            return PlainFilterTransmission(wavelength);
        case OpticalFilter::kSensor:
            return SensorFilterTransmission(wavelength);
        case OpticalFilter::kNone:
            break;
    }
    return 1;
}

double DaylightPower(double kelvin, double wavelength, OpticalFilter filter) {
    CIlluminantSpectrum daylight(CIlluminantSpectrum::Type::kDaylight);
    daylight.SetTemperature(kelvin);
    return daylight.GetSpectralPower(wavelength) * FilterTransmission(wavelength, filter);
}

CColorVector IntegrateChannels(const CRawColorCorrection& correction, double kelvin, double centre,
                               double halfWidth, OpticalFilter filter) {
    CColorVector sums(0, 0, 0);
    double count = 0;
    // Both ends are included, so a half width of 10 around 500 averages 490, 500 and 510. A
    // negative half width would leave the count at zero.
    for (double wavelength = centre - halfWidth; wavelength <= centre + halfWidth;
         wavelength += kWavelengthStep) {
        sums = AddWeighted(sums, correction.GetChannelResponse(wavelength),
                           DaylightPower(kelvin, wavelength, filter));
        ++count;
    }
    return sums.Divide({count, count, count});
}

CColorMatrix WhiteMatrix(const CRawColorCorrection& correction, OpticalFilter filter, double fromKelvin,
                         double toKelvin, const CColorVector& wavelengths) {
    // Each row holds one band and each column one channel. The three bands must differ enough in
    // response for the matrix of the starting light to be invertible.
    const auto responseAt = [&](double kelvin) {
        CColorMatrix response;
        for (std::size_t band = 0; band < 3; ++band) {
            response.SetRow(
                band, IntegrateChannels(correction, kelvin, wavelengths[band], kWavelengthStep, filter));
        }
        return response;
    };
    return responseAt(toKelvin).MultiplyInverse(responseAt(fromKelvin));
}

CColorMatrix AdaptMatrix(const CColorMatrix& matrix, const CColorMatrix& white) {
    return white.Multiply(matrix).NormalizeWhite().ScaleRows(matrix.GetRowSums());
}

// --- The model of a sensor of which nothing is known ---

CColorVector CRawColorCorrection::GetChannelResponse(double wavelength) const {
    CColorVector response(0, 0, 0);
    // Exactly one channel responds at each wavelength: red from 580 nm, blue below 490 and green
    // between.
    response[wavelength >= 580 ? 0 : wavelength < 490 ? 2 : 1] = 0.33;
    return response;
}

CColorVector CRawColorCorrection::GetSensitivity(double wavelength) const {
    const int rounded = RoundWavelength(wavelength);
    // After rounding, 490 nm falls between blue and green and counts for no channel.
    const auto inBand = [=](int first, int last) { return rounded >= first && rounded <= last ? 1.0 : 0.0; };
    return {inBand(580, 680), inBand(500, 570), inBand(400, 480)};
}

// Ignores the requested temperature and leads to the default one, so a second call changes
// nothing.
void CRawColorCorrection::AdaptToTemperature(double) {
    if (m_dReferenceTemperature == kDefaultTemperature) return;
    m_dMatrix = AdaptMatrix(m_dMatrix, WhiteMatrix(*this, OpticalFilter::kPlain, m_dReferenceTemperature,
                                                   kDefaultTemperature, {450, 550, 650}));
    m_dReferenceTemperature = kDefaultTemperature;
}

// A grid search, twice refined around the best temperature so far.
double CRawColorCorrection::EstimateTemperature(const CColorVector& neutral) const {
    double best = kDefaultTemperature;
    double bestError = GainError(*this, best, neutral);
    double low = 2500;
    double high = 10000;
    // Covers the whole range in steps of 500, then 500 to either side of the best in steps of 50,
    // then 50 to either side in steps of 5. Only a strictly smaller error replaces the best, so
    // ties keep the earlier find.
    for (const double step : {500, 50, 5}) {
        for (double kelvin = low; kelvin <= high; kelvin += step) {
            const double error = GainError(*this, kelvin, neutral);
            if (error < bestError) {
                best = kelvin;
                bestError = error;
            }
        }
        low = best - step;
        high = best + step;
    }
    // Stretches the distance from the offset: with 4200 and 1.65, a best of 5200 becomes 5850.
    const auto [offset, scale] = GetTemperatureMapping();
    return offset + (best - offset) * scale;
}
