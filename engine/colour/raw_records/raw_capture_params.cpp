/*
 * Derives starting colour values from the capture parameters: a camera matrix picked by the
 * saturation level, and white-balance gains computed from the temperature in the white-balance
 * code. Codes and levels that are not recognised fall back to daylight and to normal saturation.
 */
#include "engine/colour/raw_records/raw_capture_params.h"

#include <optional>

namespace {

// Nothing for a code that names no temperature.
std::optional<double> GetTemperature(const CRawCaptureParams& params) {
    constexpr std::uint16_t isNoTemperature = 0x8000;
    constexpr int preset = 0b101;
    constexpr int manual = 0b110;
    const std::uint16_t code = params.m_nMaker5;
    // With the top bit clear, the low 14 bits are the temperature itself. Otherwise the top three
    // bits tell a preset from a manual value; the default 40963 is a preset with index 3, which
    // names none.
    if (!(code & isNoTemperature)) return code & 0x3FFF;
    if (code >> 13 == manual) return params.m_nColorTemperature;
    if (code >> 13 != preset) return std::nullopt;
    switch (code & 0xF) {
        case 0:
            return 3200;
        case 1:
            return 4100;
        case 2:
            return 5200;
        case 4:
            return 6000;
        case 5:
            return 7000;
        default:
            return std::nullopt;
    }
}

CColorVector DivideBy(const CColorVector& gains, double divisor) {
    return gains.Divide({divisor, divisor, divisor});
}

}  // namespace

CColorMatrix InitDefaultCameraMatrix(const CRawCaptureParams* params) {
    // Null parameters count as normal saturation.
    switch (params ? params->m_nSaturation : CRawCaptureParams::kNormal) {
        case CRawCaptureParams::kHigh:
            return {0.9799, 0.3589, -0.339, -0.367, 1.612, -0.2451, -0.102, -0.6951, 1.7971};
        case CRawCaptureParams::kLow:
            return {0.5799, 0.5589, -0.139, -0.167, 1.212, -0.0451, 0.098, -0.4951, 1.3971};
        case CRawCaptureParams::kMonochrome:
            return {0.25, 0.6, 0.15, 0.25, 0.6, 0.15, 0.25, 0.6, 0.15};
        default:
            return {0.7799, 0.4589, -0.239, -0.267, 1.412, -0.1451, -0.002, -0.5951, 1.5971};
    }
}

// Two straight lines that meet at the gains of daylight.
CColorVector GainsForColorTemperature(const CRawCaptureParams& params) {
    constexpr double daylight = 5400;
    // The clamp bounds the gains, and a missing temperature becomes daylight.
    const double kelvin = std::clamp(GetTemperature(params).value_or(daylight), 2600.0, 9800.0);
    CColorVector gains(1.45, 1, 1.28);
    if (kelvin < daylight) {
        // At 5400 K both lines give 1.45 and 1.28, so the gains do not jump there. 3200 K gives
        // about 1.22 for red and 1.48 for blue.
        gains = {(kelvin + 8600) * 0.00010357142857142858, 1, (19400 - kelvin) * 0.00009142857142857143};
    } else if (kelvin > daylight) {
        gains = {(kelvin + 16600) * 0.0000659090909090909, 1, (27400 - kelvin) * 0.00005818181818181818};
    }
    if (gains[0] < 1) gains = DivideBy(gains, gains[0]);
    if (gains[2] < gains[1]) gains = DivideBy(gains, gains[2]);
    return gains;
}
