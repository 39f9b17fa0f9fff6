// The relative spectral power of a black body or of CIE daylight. A plain value. Temperatures are in kelvin,
// wavelengths in nanometres.
#pragma once

#include <cstdint>

struct Chromaticity {
    double x;
    double y;
};

Chromaticity DaylightLocus(double kelvin);

// In hertz.
constexpr double WavelengthToFrequency(double wavelength) {
    return 3e17 / wavelength;
}

class CIlluminantSpectrum {
public:
    // The kinds of daylight differ only in their default temperatures.
    enum class Type : std::int32_t { kBlackBody = 0, kWarmDaylight = 1, kCoolDaylight = 2, kDaylight = 3 };

    explicit CIlluminantSpectrum(Type type) { SetType(type); }

    // With its default temperature.
    void SetType(Type type);
    // From 2500 to 25000.
    void SetTemperature(double kelvin);
    double GetTemperature() const { return m_temperature; }
    // The wavelength is clamped to 300 ... 830.
    double GetSpectralPower(double wavelength) const;

private:
    Type m_type = Type::kDaylight;
    float m_temperature = 5700;
};
