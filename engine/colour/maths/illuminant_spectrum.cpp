/*
 * Computes the spectral power of a light source from its type and temperature. GetSpectralPower
 * clamps the wavelength and then takes one of two paths: Planck's law for a black body, or for
 * daylight a mixture of three tabulated functions, weighted by the chromaticity that DaylightLocus
 * finds for the temperature. The type sets a default temperature, so a temperature of one's own
 * has to be set after the type.
 */
#include "engine/colour/maths/illuminant_spectrum.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace {

// The daylight basis functions of CIE publication 15, every 10 nm.
constexpr double kFirstWavelength = 300;
// Both ends are included: (830 - 300) / 10 + 1 = 54 samples, the size of the tables.
constexpr double kLastWavelength = 830;
using BasisFunction = std::array<float, 54>;
// At 560 nm, sample 26, the three functions are 100, 0 and 0, so daylight has the power 100 there
// at whatever temperature.
constexpr BasisFunction kS0 = {0.04f,  6.0f,   29.6f,  55.3f,  57.3f,  61.8f,  61.5f,  68.8f,  63.4f,
                               65.8f,  94.8f,  104.8f, 105.9f, 96.8f,  113.9f, 125.6f, 125.5f, 121.3f,
                               121.3f, 113.5f, 113.1f, 110.8f, 106.5f, 108.8f, 105.3f, 104.4f, 100.0f,
                               96.0f,  95.1f,  89.1f,  90.5f,  90.3f,  88.4f,  84.0f,  85.1f,  81.9f,
                               82.6f,  84.9f,  81.3f,  71.9f,  74.3f,  76.4f,  63.3f,  71.7f,  77.0f,
                               65.2f,  47.7f,  68.6f,  65.0f,  66.0f,  61.0f,  53.3f,  58.9f,  61.9f};
constexpr BasisFunction kS1 = {0.02f,  4.5f,   22.4f,  42.0f,  40.6f,  41.6f,  38.0f,  42.4f,  38.5f,
                               35.0f,  43.4f,  46.3f,  43.9f,  37.1f,  36.7f,  35.9f,  32.6f,  27.9f,
                               24.3f,  20.1f,  16.2f,  13.2f,  8.6f,   6.1f,   4.2f,   1.9f,   0.0f,
                               -1.6f,  -3.5f,  -3.5f,  -5.8f,  -7.2f,  -8.6f,  -9.5f,  -10.9f, -10.7f,
                               -12.0f, -14.0f, -13.6f, -12.0f, -13.3f, -12.9f, -10.6f, -11.6f, -12.2f,
                               -10.2f, -7.8f,  -11.2f, -10.4f, -10.6f, -9.7f,  -8.3f,  -9.3f,  -9.8f};
constexpr BasisFunction kS2 = {0.0f,  2.0f,  4.0f,  8.5f,  7.8f,  6.7f,  5.3f,  6.1f,  3.0f,  1.2f,  -1.1f,
                               -0.5f, -0.7f, -1.2f, -2.6f, -2.9f, -2.8f, -2.6f, -2.6f, -1.8f, -1.5f, -1.3f,
                               -1.2f, -1.0f, -0.5f, -0.3f, 0.0f,  0.2f,  0.5f,  2.1f,  3.2f,  4.1f,  4.7f,
                               5.1f,  6.7f,  7.3f,  8.6f,  9.8f,  10.2f, 8.3f,  9.6f,  8.5f,  7.0f,  7.6f,
                               8.0f,  6.7f,  5.2f,  7.4f,  6.8f,  7.0f,  6.4f,  5.5f,  6.1f,  6.5f};

// Planck's law.
double BlackBodyPower(double kelvin, double wavelength) {
    // The constants are in SI units, hence metres. The result isn't normalized: at 2856 K and 560
    // nm it is about 8.4e11, against 100 for daylight, so powers compare only within one of the
    // two models.
    const double metres = wavelength * 1e-9;
    return 3.7415e-16 / (std::pow(metres, 5) * (std::exp(0.014388 / (metres * kelvin)) - 1));
}

// Of the nearest sample.
double DaylightPower(double kelvin, double wavelength) {
    const auto [x, y] = DaylightLocus(kelvin);
    // The weights m1 and m2 are chosen so that the mixture has the chromaticity x, y; both share
    // this divisor.
    const double divisor = 0.0241 + 0.2562 * x - 0.7341 * y;
    const double m1 = (-1.3515 - 1.7703 * x + 5.9114 * y) / divisor;
    const double m2 = (0.03 - 31.4424 * x + 30.0717 * y) / divisor;
    // Adding 5 before the integer division rounds to the nearest 10 nm: 554 gives 259 / 10 = 25
    // (550 nm), 555 gives 26 (560 nm). The wavelength must already lie in 300 ... 830, where the
    // index runs from 0 to 53.
    const auto sample = static_cast<std::size_t>(wavelength + 5 - kFirstWavelength) / 10;
    return kS0[sample] + m1 * kS1[sample] + m2 * kS2[sample];
}

}  // namespace

Chromaticity DaylightLocus(double kelvin) {
    const double square = kelvin * kelvin;
    const double cube = square * kelvin;
    // Two cubic fits in 1 / kelvin that change over at 7000 K; y then follows from x alone. 6500 K
    // gives about x = 0.3128, y = 0.3292.
    const double x = kelvin < 7000 ? -4.607e9 / cube + 2.9678e6 / square + 99.11 / kelvin + 0.244063
                                   : -2.0064e9 / cube + 1.9018e6 / square + 247.48 / kelvin + 0.23704;
    return {x, -3 * x * x + 2.87 * x - 0.275};
}

void CIlluminantSpectrum::SetType(Type type) {
    // Replaces a temperature set earlier, even when the type stays the same.
    m_type = type;
    switch (type) {
        case Type::kBlackBody:
            m_temperature = 2856;
            break;
        case Type::kWarmDaylight:
            m_temperature = 4870;
            break;
        case Type::kCoolDaylight:
            m_temperature = 6770;
            break;
        case Type::kDaylight:
            m_temperature = 5700;
            break;
    }
}

void CIlluminantSpectrum::SetTemperature(double kelvin) {
    m_temperature = static_cast<float>(std::clamp(kelvin, 2500.0, 25000.0));
}

double CIlluminantSpectrum::GetSpectralPower(double wavelength) const {
    // Keeps the table index of DaylightPower in range, and applies to the black body as well.
    wavelength = std::clamp(wavelength, kFirstWavelength, kLastWavelength);
    switch (m_type) {
        case Type::kBlackBody:
            return BlackBodyPower(m_temperature, wavelength);
        case Type::kWarmDaylight:
        case Type::kCoolDaylight:
        case Type::kDaylight:
            return DaylightPower(m_temperature, wavelength);
    }
    // Reached only when m_type holds a number that isn't one of the enumerators.
    return 0;
}
