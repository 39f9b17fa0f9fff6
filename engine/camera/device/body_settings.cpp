// The chosen camera body, with its shutter and aperture.
#include "engine/camera/camera.h"

#include <utility>

#include "engine/camera/device/camera_switches.h"
#include "engine/camera/live_video/back_live_video.h"
#include "engine/camera/protocol/body_tables.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/foundation/devices/exposure_codes.h"
#include "engine/imagemodel/preferences/preferences.h"

// With automatic detection on, the requested body is ignored in favour of kBodyDigital. The
// protocol's own result is dropped, and IsBodyRefused decides afterwards from the body that the
// protocol then holds.
BackResult CCamera::SetCameraBody(std::int32_t body, bool keep) {
    m_nCameraBody = IsSwitchOn(&CCameraPreferences::m_bAutoBodyDetection) ? kBodyDigital : body;
    (void)m_pProtocol->SetCameraBody(m_nCameraBody, keep);
    return IsBodyRefused() ? BackResult::kBodyRefused : BackResult::kOK;
}

// A refusal shows as kBodyUnsupported in the protocol although another body was chosen. Only bank
// backs are judged this way, and codes from kBodyDigital upwards never count as refused.
bool CCamera::IsBodyRefused() const {
    return GetBackType() == BackType::kBank && m_pProtocol->GetCameraBody() == kBodyUnsupported &&
           m_nCameraBody != kBodyUnsupported && m_nCameraBody < kBodyDigital;
}

// The flag "all" matters for bank backs only: it widens the answer from the bodies for the
// attached adapter to those offered for bank backs in general.
bool CCamera::IsBodyAccepted(std::int32_t body, bool all) {
    if (body == 0) return false;
    if (GetBackType() == BackType::kEdition) return body == kBodyEdition || body == kBodyEdition5;
    // Code 122 passes here, while 123 passes only if it is kBodyUnsupported or not below
    // kBodyDigital.
    if (GetBackType() != BackType::kBank)
        return body <= 122 || body >= kBodyDigital || body == kBodyUnsupported;
    if (body == kBodyDigital) return true;
    return all ? IsOfferedForBankBacks(body) : IsOfferedForAdapter(body, m_pProtocol->GetAdapter());
}

bool CCamera::BodyHasShutterControl() const {
    return m_pProtocol->BodySupportsShutterControl(m_nCameraBody);
}

bool CCamera::BodyHasApertureControl() const {
    return m_pProtocol->BodySupportsApertureControl(m_nCameraBody);
}

bool CCamera::IsBodyOfFamily() const {
    return IsRolleiWithControls(m_nCameraBody);
}

bool CCamera::HasStandardBodyClass() {
    const std::uint8_t adapter = m_pProtocol->GetAdapter();
    return adapter != kAdapterZ7S && adapter != kAdapterFlashSync;
}

void CCamera::RefreshBody() {
    m_pProtocol->RefreshCameraBody();
}

void CCamera::SetShutterIndex(std::int32_t index) {
    m_nShutterIndex = index;
    (void)m_pProtocol->SetShutterIndex(index);
    // The index is sent at once in any case. If the back isn't idle, the flag makes
    // GiveOwedSettings send it again later.
    if (!m_pProtocol->IsIdle()) SetFlag(kOwesExposure);
}

void CCamera::SetAperture(std::int32_t index) {
    SetApertureCode(index);
    // Live video has one of its own, and gives this one to the body when it ends.
    if (!IsLiveVideoOn()) (void)m_pProtocol->SetAperture(index, false);
    if (!m_pProtocol->IsIdle()) SetFlag(kOwesExposure);
}

void CCamera::GiveOwedSettings() {
    // While the protocol has unread settings nothing is sent, and the flag stays up for a later
    // call.
    if (m_pProtocol->HasUnreadSettings()) return;
    if (HasFlag(kOwesExposure)) {
        // Cleared before the two setters run, because each raises it again if the back is still
        // busy. Clearing it afterwards would lose that debt.
        SetFlag(kOwesExposure, false);
        SetShutterIndex(m_nShutterIndex);
        SetAperture(m_chosenAperture);
    }
    if (m_pProtocol->HasDisplayOtherIso()) (void)m_pProtocol->UpdateDisplaySetup();
}

void CCamera::SetLiveAperture(std::int32_t index) {
    // The exchange stores the new index and gives back the old one, so the value is kept even if
    // no video runs. Only a real change during live video costs a restart.
    const bool isChanged = std::exchange(m_nLiveAperture, index) != index;
    if (isChanged && IsLiveVideoOn()) m_liveVideo->Restart();
}

void CCamera::SetBodyTiming(std::uint16_t milliseconds) {
    (void)m_pProtocol->RefreshCameraSettings(milliseconds);
    m_nBodyTiming = milliseconds;
}

std::optional<std::uint16_t> CCamera::GetBodyTimingValue() {
    // Bodies outside the family aren't asked at all and give no value, just like a failed read.
    const std::optional<BodySettings> settings =
        IsBodyOfFamily() ? m_pProtocol->GetBodySettings() : std::nullopt;
    return settings ? std::optional(settings->timing) : std::nullopt;
}

std::uint16_t CCamera::GetDefaultBodyTiming(std::int32_t body) {
    return CCameraBackProtocol::GetBodyTimingDefaults(body).second;
}

void CCamera::SetShotDurationSeconds(std::uint16_t seconds) {
    m_nShotDurationSeconds = seconds;
    // The protocol counts in milliseconds: 3 seconds become 3000. The largest argument, 65535,
    // gives 65535000 and still fits 32 bits.
    m_pProtocol->SetFlashRechargeTime(seconds * 1000u);
}

std::optional<CCamera::BodyLimits> CCamera::GetBodySettings() {
    const std::optional<BodySettings> settings = m_pProtocol->GetBodySettings();
    if (!settings) return std::nullopt;
    // The shutter limit is turned round to count from the last index, and a body whose fastest
    // shutter lies beyond that index gets 0 instead of a negative limit.
    return BodyLimits{settings->highestAperture, settings->lowestAperture,
                      std::max(kLastShutterIndex - settings->fastestShutter, 0)};
}

CCamera::CaptureSettings CCamera::ExportCaptureSettings(CPreferences& preferences) const {
    // Those of the back before keep their camera until the settings of this one are in use.
    const std::uint32_t former = preferences.GetBackOfSettings();
    // The camera type is written only if the preferences belong to no back yet, which is serial 0,
    // or to this one.
    if (former == 0 || former == m_pProtocol->GetSerialNumber()) preferences.SetCameraType(m_nCameraBody);
    // The delay is filed under its body, so it is written whichever back the settings belong to.
    preferences.SetFlashDelay(m_nCameraBody, static_cast<std::int16_t>(m_nBodyTiming));
    // A scale that was set explicitly wins. Otherwise it is worked out from the processor's
    // present gains.
    return {m_nApertureIndex, m_nShutterIndex, m_exposureScale.value_or(GetExposureScale())};
}

std::optional<std::int16_t> CCamera::ReadTemperature() {
    std::int16_t temperature = 0;
    return m_pProtocol->GetTemperature(temperature) == BackResult::kOK ? std::optional(temperature)
                                                                       : std::nullopt;
}
