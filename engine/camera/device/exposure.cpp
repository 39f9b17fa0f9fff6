// Sensitivity, neutral balance and colour temperature.
#include <algorithm>
#include <cmath>

#include "engine/camera/camera.h"
#include "engine/camera/device/camera_switches.h"
#include "engine/camera/device/planes_lease.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/colour/raw_correction/raw_color_correction.h"
#include "engine/imagemodel/preferences/preferences.h"
#include "engine/rawprocessing/raw_processor.h"
#include "engine/rawprocessing/target_finder/target_finder.h"

namespace {

// A gain outside 0.01 to 100 is replaced by 1, not moved to the nearest limit: 0.005 gives 1. NaN
// fails both comparisons and gives 1 as well.
float ValidGain(float gain) {
    return gain >= 0.01f && gain <= 100.0f ? gain : 1.0f;
}

CCamera::Gains ToFloats(const ChannelGains& gains) {
    return {static_cast<float>(gains[0]), static_cast<float>(gains[1]), static_cast<float>(gains[2])};
}

// The values -5 to -2 are presets and positive ones are already Kelvin. Zero, -1 and anything
// below -5 fall back to the default.
std::int16_t ToKelvin(std::int16_t valueOrPreset) {
    switch (valueOrPreset) {
        case -5:
            return 5600;
        case -4:
            return 3200;
        case -3:
            return 5000;
        case -2:
            return 6500;
        default:
            return valueOrPreset > 0 ? valueOrPreset : CCamera::kDefaultColorTemperature;
    }
}

// The position is in raw coordinates, so a caller with a picture position converts it by
// ToRawPosition first.
bool IsOnGreyTarget(CRawProcessor& processor, const CXPoint& position) {
    CTargetFinder finder(processor.GetRawPlane(), processor.GetWidth(), processor.GetHeight());
    const ChannelGains gains = processor.GetPreviewGains();
    return finder.FindNeutralTarget(position.m_x, position.m_y, &gains, finder.kChartMode, finder.kChartSize);
}

}  // namespace

void CCamera::SetNeutralGains(float red, float green, float blue) {
    // Each channel is checked by itself, so one bad value doesn't discard the other two.
    m_neutralGains = {ValidGain(red), ValidGain(green), ValidGain(blue)};
}

void CCamera::SetPreviewGains(const CPlanesLease&, float red, float green, float blue) {
    if (m_pRawProcessor)
        m_pRawProcessor->SetPreviewGains({ValidGain(red), ValidGain(green), ValidGain(blue)});
}

std::optional<CCamera::Gains> CCamera::GetPreviewGains() const {
    return m_pRawProcessor ? std::optional(ToFloats(m_pRawProcessor->GetPreviewGains())) : std::nullopt;
}

// The result tells whether a grey target was found, not whether the gains are usable: with a
// processor present they are filled in either way. The colour temperature is set in both cases
// too.
bool CCamera::SetNeutralFromPoint(const CPlanesLease&, Gains& gains, bool findTarget, double x, double y) {
    if (!m_pRawProcessor) return false;
    CRawProcessor& processor = *m_pRawProcessor;
    // With m_bAlwaysReload on nothing is measured, and the caller gets the preview gains that are
    // already in use.
    if (!IsSwitchOn(&CCameraPreferences::m_bAlwaysReload))
        processor.SetPreviewGains(processor.MeasureNeutralGains(x, y));
    gains = ToFloats(processor.GetPreviewGains());

    double kelvin = kDefaultColorTemperature;
    const CRawColorCorrection* correction = processor.GetColorCorrection();
    const bool found = findTarget && correction && IsOnGreyTarget(processor, processor.ToRawPosition(x, y));
    if (found) {
        const ChannelGains neutral = processor.GetPreviewGains();
        const ChannelGains& scale = processor.GetGains();
        // The preview gains work on top of the processor's gains, so the estimate takes their
        // product: 1.5 over 2.0 counts as 3.0.
        kelvin = correction->EstimateTemperature(
            {neutral[0] * scale[0], neutral[1] * scale[1], neutral[2] * scale[2]});
    }
    // The upper limit keeps the value within 16 bits. An estimate of zero or less becomes 0, which
    // SetColorTemperature turns into the default.
    SetColorTemperature(static_cast<std::int16_t>(kelvin > 0 ? std::min(kelvin, 32767.0) : 0));
    return found;
}

void CCamera::SetExposureScale(float scale) {
    // Kept even without a processor, so that ExportCaptureSettings can still return it.
    m_exposureScale = scale;
    if (!m_pRawProcessor || !gCameraPreferences) return;
    ChannelGains gains;
    // With a scale of 2, a channel scale of 1.5 and a variant scale of 1 the gain is 3.
    // GetExposureScale undoes this from the green channel: 3 / 1.5 * 1 gives 2 again.
    std::ranges::transform(gCameraPreferences->m_afChannelScale, gains.begin(),
                           [&](double channel) { return scale * channel / GetVariantScale(); });
    m_pRawProcessor->SetGains(gains);
}

void CCamera::SetExposureScaleAndDisplay(float scale) {
    SetExposureScale(scale);
    (void)m_pProtocol->UpdateDisplaySetup();
}

float CCamera::GetExposureScale() const {
    const double channel = GetCameraPreferences().m_afChannelScale[kGreenChannel];
    // A missing processor or a green scale of zero gives a factor of 1, which also avoids a
    // division by zero.
    const double factor =
        m_pRawProcessor && channel > 0 ? m_pRawProcessor->GetGains()[kGreenChannel] / channel : 1.0;
    return static_cast<float>(factor * GetVariantScale());
}

std::int32_t CCamera::GetSensitivityLimit() const {
    return GetBackType() == BackType::kEdition ? 1600 : GetBackType() == BackType::kBank ? 400 : 100;
}

double CCamera::GetLog2Exposure(double level) const {
    constexpr double noLight = -100;
    if (!m_pRawProcessor) return noLight;
    // The level has passed the tone table, so the light behind it is found by the inverse.
    const CRawColorCorrection* correction = m_pRawProcessor->GetColorCorrection();
    double value = std::min(level, 1.0);
    // Only values strictly between 0 and 1 go through the inverse table: 0.5 is looked up as
    // 32767. Full level stays 1 and gives 0 stops.
    if (correction && value > 0 && value < 1)
        value = correction->InverseTone(static_cast<std::uint16_t>(value * 65535));
    // The logarithm has no finite value at zero, so darkness is reported as -100 stops.
    return value > 0 ? std::log2(value) : noLight;
}

// The way back from GetLog2Exposure: -1 stop is 0.5 of the light, which then passes the tone table
// if there is a correction.
double CCamera::ExposureFromLog2(double stops) const {
    if (!m_pRawProcessor) return 0;
    const CRawColorCorrection* correction = m_pRawProcessor->GetColorCorrection();
    return correction ? correction->ApplyToneTable(std::exp2(stops)) : std::exp2(stops);
}

std::int16_t CCamera::SetColorTemperature(std::int16_t value) {
    const std::int16_t kelvin = ToKelvin(value);
    // Returns before the lease is taken if nothing would change. The caller gets the resolved
    // Kelvin value even without a processor.
    if (!m_pRawProcessor || kelvin == GetColorTemperature()) return kelvin;
    // A capture that is being developed reads the colour correction.
    const CPlanesLease planes(*this);
    m_pRawProcessor->SetColorTemperature(kelvin);
    if (m_pPreferences) m_pPreferences->SetColorTemperature(kelvin);
    if (CRawColorCorrection* correction = m_pRawProcessor->GetColorCorrection())
        correction->AdaptToTemperature(kelvin);
    return kelvin;
}

std::int16_t CCamera::GetColorTemperature() const {
    return m_pRawProcessor ? m_pRawProcessor->GetColorTemperature() : kDefaultColorTemperature;
}

void CCamera::ApplyColorCorrection(std::uint16_t* destination, const std::uint16_t* source,
                                   std::int32_t pixels) {
    // Three values per pixel, so 100 pixels make 300. The multiplication is done in size_t from
    // the start.
    const std::size_t count = std::size_t{3} * pixels;
    CRawColorCorrection* correction = m_pRawProcessor ? m_pRawProcessor->GetColorCorrection() : nullptr;
    // Without a correction the destination is left unwritten, and the source isn't copied to it.
    if (correction) correction->CorrectLine({destination, count}, {source, count});
}
