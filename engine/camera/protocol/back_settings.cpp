// The back's display, its remote mode, its sensors and its clock.
#include <cmath>

#include "engine/camera/camera.h"
#include "engine/camera/pages/bank_pages.h"
#include "engine/camera/pages/edition_pages.h"
#include "engine/camera/protocol/body_tables.h"
#include "engine/camera/protocol/byte_order.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/camera/protocol/vendor_opcodes.h"
#include "engine/foundation/devices/exposure_codes.h"
#include "engine/imagemodel/preferences/preferences.h"

namespace {

constexpr std::uint32_t kFirstFirmwareWithDisplaySetup = 130;
constexpr std::uint32_t kIsoMayNotHaveArrived = 0;

// The scale has been through floats, which may leave it a hair below its whole number.
std::uint32_t ToDisplay(float scale) {
    return static_cast<std::uint32_t>(std::max(scale + 0.001f, 0.0f));
}

}  // namespace

BackResult CCameraBackProtocol::UpdateDisplaySetup() {
    if (!Is(BackType::kBank) || !HasFirmware(kFirstFirmwareWithDisplaySetup) || m_Body.code == kBodyDigital) {
        return BackResult::kNotInFirmware;
    }
    // What was changed at the back has to be read first.
    if (!IsIdle() || m_events.remoteSetupChanged) return BackResult::kOK;
    (void)WriteDisplayPage();
    return WriteIdleCapturePage();
}

BackResult CCameraBackProtocol::WriteDisplayPage() {
    const auto status = ReadFullStatus();
    // It may be another back since the last look, or has new settings of its own.
    if (m_events.remoteSetupChanged) return BackResult::kOK;
    CModePageDisplaySetup page;
    if (const BackResult result = ReadModePage(page); result != BackResult::kOK) return result;
    if (page.Get(page.kCameraBody) != GetCameraBody() || page.Get(page.kApertureIndex) != m_Body.aperture ||
        page.Get(page.kShutterIndex) != m_Body.shutter) {
        page.Set(page.kCameraBody, GetCameraBody());
        page.Set(page.kApertureIndex, m_Body.aperture);
        page.Set(page.kShutterIndex, m_Body.shutter);
        m_Body.sync = BodySync::kSendSettings;
    }
    page.Set(page.kPostDelay, 0x7FFF);
    page.Set(page.kCameraDelay, m_releaseDelay);
    // Not that of an older picture, which may be in the planes.
    if (const std::optional<float> scale =
            m_camera ? m_camera->GetChosenExposureScale() : std::optional<float>())
        page.Set(page.kISO, ToDisplay(*scale));
    if (status) page.Set(page.kAdapter, status->GetAdapter());
    const BackResult result = WriteModePage(page);
    NoteIsoOfDisplay(result == BackResult::kOK ? page.Get(page.kISO) : kIsoMayNotHaveArrived);
    return result;
}

std::optional<std::uint32_t> CCameraBackProtocol::GetKnownIsoOfDisplay() const {
    const CPreferences* const preferences = m_camera ? m_camera->GetPreferences() : nullptr;
    return preferences ? preferences->GetIsoOfDisplay(GetSerialNumber()) : std::nullopt;
}

std::optional<float> CCameraBackProtocol::ReadIsoOfNewBack() {
    if (!Is(BackType::kBank) || !HasFirmware(kFirstFirmwareWithDisplaySetup) || GetKnownIsoOfDisplay())
        return std::nullopt;
    CModePageDisplaySetup page;
    if (ReadModePage(page) != BackResult::kOK || page.Get(page.kISO) == 0) return std::nullopt;
    return static_cast<float>(page.Get(page.kISO));
}

void CCameraBackProtocol::NoteIsoOfDisplay(std::uint32_t iso) {
    if (m_camera && m_camera->GetPreferences())
        m_camera->GetPreferences()->SetIsoOfDisplay(GetSerialNumber(), iso);
}

bool CCameraBackProtocol::HasDisplayOtherIso() const {
    const std::optional<std::uint32_t> known = GetKnownIsoOfDisplay();
    const std::optional<float> scale = m_camera ? m_camera->GetChosenExposureScale() : std::nullopt;
    return Is(BackType::kBank) && known && scale && *known != ToDisplay(*scale);
}

// The host may have chosen another one while it couldn't tell the display. Only an ISO that the display
// hasn't got from the host was chosen there.
void CCameraBackProtocol::TakeIsoOfDisplay(std::uint32_t iso) {
    const std::optional<std::uint32_t> former = GetKnownIsoOfDisplay();
    NoteIsoOfDisplay(iso);
    if (former != kIsoMayNotHaveArrived && former != iso) m_camera->SetExposureScale(iso);
}

BackResult CCameraBackProtocol::ReadDisplaySettings() {
    if (Is(BackType::kEdition) && m_camera) m_camera->SetCameraBodyCode(kBodyEdition);
    if (!Is(BackType::kBank) || !HasFirmware(kFirstFirmwareWithDisplaySetup) || !IsIdle())
        return BackResult::kNotInFirmware;
    CModePageDisplaySetup page;
    BackResult result = ReadModePage(page);
    if (result != BackResult::kOK || page.Get(page.kCameraBody) == kBodyDigital) return result;

    TakeDisplaySettings(page);
    result = WriteIdleCapturePage();
    if (result == BackResult::kOK && IsBodyControlOn() && !IsNoBodySerial()) {
        const bool setupChanged = std::exchange(m_events.remoteSetupChanged, false);
        result = SyncCameraBody(true);
        m_events.remoteSetupChanged |= setupChanged;
    }
    return result;
}

void CCameraBackProtocol::TakeDisplaySettings(const CModePageDisplaySetup& page) {
    const bool isSameBody = page.Get(page.kCameraBody) == GetCameraBody();
    (void)ReadCameraBody();
    if (!isSameBody) m_Body.code = FromBankBodyCode(page.Get(page.kCameraBody));
    m_releaseDelay = page.Get(page.kCameraDelay);
    if (std::exchange(m_Body.newForDisplay, false)) {
        if (BodySupportsApertureControl(m_Body.code)) {
            RefreshCameraBody();
        } else {
            m_Body.shutter = page.Get(page.kShutterIndex);
        }
    }
    const std::int32_t shutterIndex = ShutterValueToIndex(m_Body.shutter);
    m_exposureTime = ShutterIndexToTime(shutterIndex);
    if (!m_camera) return;
    TakeIsoOfDisplay(page.Get(page.kISO));
    m_camera->SetCameraBodyCode(m_Body.code);
    if (!IsBodyControlOn()) m_camera->SetShutterIndexCode(shutterIndex);
    m_camera->SetBodyTimingCode(static_cast<std::uint16_t>(m_releaseDelay));
}

BackResult CCameraBackProtocol::RefreshCameraSettings(std::uint32_t releaseDelay) {
    const BackResult result =
        Is(BackType::kOld)
            ? SendOldBytes(kOldReleaseDelay, {ByteOf(releaseDelay, 1), ByteOf(releaseDelay, 0)})
            : BackResult::kNotInFirmware;
    m_releaseDelay = releaseDelay;
    (void)UpdateDisplaySetup();
    return result;
}

BackResult CCameraBackProtocol::SetRemoteMode(bool on) {
    m_remoteMode = on;
    const bool isEdition = Is(BackType::kEdition);
    if (!(isEdition ? HasFirmware(114) : Is(BackType::kBank) && HasFirmware(162)))
        return BackResult::kUnavailable;
    BackResult result = SendVendorCommand({kOpRemoteMode, 0, 0, on});
    if (result != BackResult::kOK || !isEdition || !on) return result;
    CModePageMarloCapture page;
    result = ReadModePage(page);
    page.RequestShot(1, page.Get(page.kExposureTime));
    return result == BackResult::kOK ? WriteModePage(page) : result;
}

bool CCameraBackProtocol::GetRemoteMode() const {
    return m_remoteMode && (Is(BackType::kBank) || Is(BackType::kEdition));
}

std::optional<CModePageStatus> CCameraBackProtocol::ReadFullStatus() {
    CModePageStatus page;
    if (!Is(BackType::kBank) || PollStatusPage(page) != BackResult::kOK) return std::nullopt;
    return page;
}

BackResult CCameraBackProtocol::GetSensorTemperatures(double& first, double& second) {
    if (Is(BackType::kOld)) {
        const bool hasFractions = HasFirmware(6044);
        std::array<std::uint8_t, 4> reply{};
        const BackResult result =
            SendNumberedCommand(hasFractions ? kOldTemperatures : kOldWholeTemperatures, reply);
        const double unit = hasFractions ? 256 : 1;
        first = ReadBigEndian(reply, 2, 2) / unit;
        second = ReadBigEndian(reply, 0, 2) / unit;
        return result;
    }
    if (HasNoImageDirectory()) return BackResult::kUnavailable;
    const bool isEdition = Is(BackType::kEdition);
    CBackPage page = isEdition ? CBackPage(CModePageMarloStatus()) : CBackPage(CModePageStatus());
    const BackResult result = PollStatusPage(page);
    first = second = page.Get(CModePageStatus::kTemperature, isEdition ? 0 : 1) / 256.0;
    return result;
}

BackResult CCameraBackProtocol::GetTemperature(std::int16_t& temperature) {
    BackResult result = BackResult::kOK;
    std::int32_t degrees = 0;
    if (Is(BackType::kOld)) {
        std::array<std::uint8_t, 4> reply{};
        result = SendNumberedCommand(kOldWholeTemperatures, reply);
        const auto other = static_cast<std::int32_t>(ReadBigEndian(reply, 0, 2));
        degrees = static_cast<std::int32_t>(ReadBigEndian(reply, 2, 2));
        if (GetVariantCode() == kSensorOld16M && std::abs(other - degrees) <= 10)
            degrees = (degrees + 2 * other) / 3;
    } else {
        double first = 0;
        double second = 0;
        result = GetSensorTemperatures(first, second);
        degrees = static_cast<std::int32_t>(Is(BackType::kBank) ? first : first + 0.5);
    }
    if (result == BackResult::kOK) m_lastTemperature = static_cast<std::int16_t>(degrees & 0x7FFF);
    temperature = m_lastTemperature;
    return result;
}

double CCameraBackProtocol::GetOrientation() {
    // Asking anew could announce the picture that is being fetched once more.
    if (Is(BackType::kEdition)) return m_editionOrientation;
    const auto page = ReadFullStatus();
    return page ? page->GetOrientation() : 0;
}

std::uint8_t CCameraBackProtocol::GetAdapter() {
    const auto page = ReadFullStatus();
    return page ? page->GetAdapter() : 0;
}

BackResult CCameraBackProtocol::GetBackClock(CDateTime& time) {
    if (!Is(BackType::kBank)) return BackResult::kUnavailable;
    const auto page = ReadFullStatus();
    if (!page) return BackResult::kFailed;
    time = page->Get(page->kDate);
    return BackResult::kOK;
}

BackResult CCameraBackProtocol::SetBackClock(const CDateTime& time) {
    if (!Is(BackType::kBank)) return BackResult::kUnavailable;
    auto page = ReadFullStatus();
    if (!page) return BackResult::kFailed;
    page->Set(page->kDate, time);
    return WriteModePage(*page);
}
