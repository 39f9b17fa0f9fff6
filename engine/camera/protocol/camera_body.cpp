// The camera body that carries the back: which it is, and its shutter and aperture.
#include <algorithm>

#include "engine/camera/camera.h"
#include "engine/camera/pages/bank_pages.h"
#include "engine/camera/pages/edition_pages.h"
#include "engine/camera/protocol/body_tables.h"
#include "engine/camera/protocol/byte_order.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/foundation/devices/exposure_codes.h"
#include "engine/imagemodel/preferences/preferences.h"

namespace {

// Old backs number the shutter times from the longest one.
std::uint8_t ToOldShutterIndex(std::int32_t index) {
    return index >= 0 && index <= kLastShutterIndex ? static_cast<std::uint8_t>(kLastShutterIndex - index)
                                                    : 0;
}

}  // namespace

bool CCameraBackProtocol::BodyHasControls(std::int32_t body) const {
    if (body == kBodyDigital) return Is(BackType::kBank) || (Is(BackType::kOld) && HasFirmware(7091));
    return IsControlledByAllBacks(body) || IsControlledByBankBacks(body);
}

bool CCameraBackProtocol::BodySupportsShutterControl(std::int32_t body) const {
    if (!Is(BackType::kBank)) return Is(BackType::kOld) && IsControlledByAllBacks(body);
    return body != kBodyDigital &&
           (BodyHasControls(body) || (m_Body.limits && m_Body.limits->shutterControl));
}

bool CCameraBackProtocol::BodySupportsApertureControl(std::int32_t body) const {
    if (!Is(BackType::kBank)) return Is(BackType::kOld) && IsControlledByAllBacks(body);
    return body != kBodyDigital &&
           (BodyHasControls(body) || (m_Body.limits && m_Body.limits->apertureControl));
}

bool CCameraBackProtocol::IsBodyControlOn() const {
    const CPreferences* preferences = m_camera ? m_camera->GetPreferences() : nullptr;
    return !preferences || preferences->GetControlCamera();
}

std::int32_t CCameraBackProtocol::GetCameraBody() const {
    if (Is(BackType::kBank)) return ToBankBodyCode(m_Body.code);
    return HasNoImageDirectory() ? kBodyNone : m_Body.code;
}

BackResult CCameraBackProtocol::ReadCameraBody() {
    if (Is(BackType::kOld)) return ReadOldBody();
    return Is(BackType::kBank) && !IsNoBodySerial() ? ReadBankBody() : BackResult::kUnavailable;
}

BackResult CCameraBackProtocol::ReadOldBody() {
    constexpr std::uint16_t noValue = 255;
    BodySettings& body = m_Body.oldSettings;
    BackResult result = BackResult::kFailed;
    for (int attempt = 0; attempt < 3; ++attempt) {
        std::array<std::uint8_t, 48> reply{};
        result = SendNumberedCommand(kOldReadBody, reply);
        if (result != BackResult::kOK) continue;
        body = {.code = reply[1],
                .aperture = reply[3],
                .shutter = reply[5],
                .timing = reply[7],
                .highestAperture = reply[16],
                .lowestAperture = reply[18],
                .fastestShutter = reply[20],
                .battery = reply[22]};
        m_Body.code = body.code;
        // A body that has just woken up doesn't know its limits yet.
        if (!BodyHasControls(body.code) ||
            (reply[16] != noValue && reply[18] != noValue && reply[20] != noValue))
            break;
    }
    if (!BodyHasControls(body.code)) return result;
    const BodySettings defaults = Body{}.oldSettings;
    if (body.fastestShutter == noValue) body.fastestShutter = defaults.fastestShutter;
    if (body.highestAperture == noValue && body.lowestAperture == noValue) {
        body.highestAperture = defaults.highestAperture;
        body.lowestAperture = defaults.lowestAperture;
    }
    return result;
}

BackResult CCameraBackProtocol::ReadBankBody() {
    CModePageCameraBody page;
    BackResult result = ReadModePage(page);
    page.Set(page.kAction, page.kReadAll);
    if (result == BackResult::kOK) result = WriteModePage(page);
    if (result == BackResult::kOK) result = ReadModePage(page);
    if (result != BackResult::kOK) return result;
    m_Body.code = FromBankBodyCode(page.Get(page.kCameraBody));
    if (m_Body.code != kBodyDigital) TakeBodyLimits(page, false);
    m_Body.change = BodyChange::kRead;
    if (m_Body.sync == BodySync::kReread) m_Body.sync = BodySync::kUpToDate;
    return result;
}

void CCameraBackProtocol::TakeBodyLimits(const CModePageCameraBody& page, bool noteChange) {
    const auto [lowerAperture, upperAperture] = std::minmax(
        {page.FNumberToIndex(page.Get(page.kMinAperture)), page.FNumberToIndex(page.Get(page.kMaxAperture))});
    const auto [lowerShutter, upperShutter] =
        std::minmax({page.MicroSecsToIndex(page.Get(page.kMinShutterMicroSecs)),
                     page.MicroSecsToIndex(page.Get(page.kMaxShutterMicroSecs))});
    const BodyLimits limits{lowerAperture, upperAperture, page.Get(page.kApertureType),
                            lowerShutter,  upperShutter,  page.Get(page.kShutterType)};
    if (noteChange && m_Body.limits != limits) m_Body.change = BodyChange::kLimitsChanged;
    m_Body.limits = limits;
    m_Body.battery = page.Get(page.kBatteryStatus);
}

BackResult CCameraBackProtocol::SyncCameraBody(bool keep) {
    if (!Is(BackType::kBank)) return BackResult::kUnavailable;
    // What the photographer has set at the back comes first.
    BackStatusReport status;
    if (GetStatus(kStatusInterval, status) != BackResult::kOK ||
        (status.Has(kBackIdle) && m_events.remoteSetupChanged)) {
        return ReadCameraBody();
    }
    CModePageCameraBody page;
    BackResult result = ReadModePage(page);
    if (result != BackResult::kOK) return result;
    page.Set(page.kAction, 0);

    const bool isDigital = m_Body.code == kBodyDigital;
    if (page.Get(page.kCameraBody) != GetCameraBody()) {
        if (keep || AdapterAllowsBody()) result = ChangeBodyOnPage(page);
    } else if (!isDigital && (!m_Body.limits || m_Body.sync == BodySync::kReread)) {
        result = AskBodyForLimits(page);
    }
    return result == BackResult::kOK ? SendBodySettings(page) : result;
}

bool CCameraBackProtocol::AdapterAllowsBody() {
    const std::uint8_t adapter = GetAdapter();
    if (adapter == kAdapterZ7S) m_Body.code = kBodyZ7S;
    return FitsAdapter(m_Body.code, adapter);
}

BackResult CCameraBackProtocol::ChangeBodyOnPage(CModePageCameraBody& page) {
    page.SetCameraBody(static_cast<std::uint8_t>(GetCameraBody()));
    const BackResult result = WriteModePage(page);
    return result == BackResult::kOK ? AskBodyForLimits(page) : result;
}

BackResult CCameraBackProtocol::AskBodyForLimits(CModePageCameraBody& page) {
    page.Set(page.kAction, page.kReadLimits);
    BackResult result = WriteModePage(page);
    if (result == BackResult::kOK) result = ReadModePage(page);
    page.Set(page.kAction, 0);
    if (result == BackResult::kOK && m_Body.code != kBodyDigital)
        TakeBodyLimits(page, m_Body.change != BodyChange::kRead);
    return result;
}

void CCameraBackProtocol::SetApertureOnPage(CModePageCameraBody& page) const {
    const BodyLimits& limits = *m_Body.limits;
    page.SetAperture(
        page.IndexToFNumber(std::clamp(m_Body.aperture, limits.lowerAperture, limits.upperAperture)));
}

BackResult CCameraBackProtocol::SendBodySettings(CModePageCameraBody& page) {
    if (!IsBodyControlOn()) {
        page.SetAperture(0);
        page.SetShutterMicroSecs(0);
    } else if (m_Body.code != kBodyDigital && m_Body.limits) {
        SetApertureOnPage(page);
        const std::uint16_t shutter =
            std::clamp(m_Body.shutter, m_Body.limits->lowerShutter, m_Body.limits->upperShutter);
        page.SetShutterMicroSecs(
            static_cast<std::uint32_t>(ShutterValueToMicroseconds(static_cast<std::int16_t>(shutter))));
    }
    m_Body.sync = BodySync::kUpToDate;
    return page.Get(page.kAction) != 0 ? WriteModePage(page) : BackResult::kOK;
}

BackResult CCameraBackProtocol::SetCameraBody(std::int32_t body, bool keep) {
    if (!HasIdentification()) return BackResult::kUnavailable;
    if (Is(BackType::kBank)) return SetBankBody(ForceBodyForAdapter(body), keep);
    if (Is(BackType::kEdition)) return SetEditionBody(body);
    return Is(BackType::kOld) && m_Info.valid ? SetOldBody(body) : BackResult::kUnavailable;
}

// Two adapters fit so few bodies that they overrule the user's choice.
std::int32_t CCameraBackProtocol::ForceBodyForAdapter(std::int32_t body) {
    const auto choose = [this](std::int32_t chosen) {
        if (!m_camera) return;
        m_camera->SetCameraBodyCode(chosen);
        if (CPreferences* preferences = m_camera->GetPreferences()) preferences->SetCameraType(chosen);
    };
    const std::uint8_t adapter = GetAdapter();
    if (adapter == kAdapterZ7S && body != kBodyZ7S) {
        choose(kBodyZ7);
        return kBodyZ7S;
    }
    if (adapter == kAdapterFlashSync && (body == kBodyUnsupported || !IsOfferedForAdapter(body, adapter))) {
        choose(kBodyFlashSync);
        return kBodyFlashSync;
    }
    return body;
}

BackResult CCameraBackProtocol::SetBankBody(std::int32_t body, bool keep) {
    if (body != m_Body.code) {
        m_Body.sync = BodySync::kReread;
        m_Body.change = BodyChange::kRead;
        m_Body.code = body;
        m_Body.newForDisplay = true;
    }
    if (body == kBodyDigital) GreetDigitalBody();
    const BackResult result = SyncCameraBody(keep);
    if (!keep && result == BackResult::kOK && GetCameraBody() == kBodyUnsupported)
        m_Body.code = kBodyUnsupported;
    if (m_Body.change == BodyChange::kLimitsChanged) m_Body.change = BodyChange::kNone;
    (void)UpdateDisplaySetup();
    return result;
}

BackResult CCameraBackProtocol::SetEditionBody(std::int32_t body) {
    const bool isKnown = body == kBodyEdition || body == kBodyEdition5 || body == kBodyDigital;
    if (!isKnown || body == m_Body.code) return BackResult::kOK;
    CModePageMarloBody page;
    if (const BackResult result = ReadModePage(page); result != BackResult::kOK) return result;
    page.Set(page.kCameraBody, body);
    m_Body.code = body;
    if (body == kBodyDigital) m_digitalBody = {};
    return WriteModePage(page);
}

BackResult CCameraBackProtocol::SetOldBody(std::int32_t body) {
    if (!IsKnownOldBackBody(body)) return BackResult::kOutOfRange;
    const auto [first, second] = GetBodyTimingDefaults(body);
    BackResult result = BackResult::kOK;
    if (HasFirmware(5013, 5026)) {
        result = SendOldBytes(
            kOldSetBodyWithTimings,
            {ByteOf(body, 0), 0, ByteOf(second, 1), ByteOf(second, 0), ByteOf(first, 1), ByteOf(first, 0)});
    } else {
        // The back doesn't know this body, but drives it like another one with a longer delay.
        constexpr std::int32_t sarbeck = 122;
        constexpr std::uint8_t likeSarbeck = 119;
        result = SendOldBytes(kOldSetBody, {body == sarbeck ? likeSarbeck : ByteOf(body, 0), 0});
        if (result == BackResult::kOK && body == sarbeck) result = RefreshCameraSettings(second);
    }
    if (result != BackResult::kOK) return result;
    if (body != kBodyDigital) return ReadCameraBody();
    m_Body.code = m_Body.oldSettings.code = body;
    return result;
}

void CCameraBackProtocol::RefreshCameraBody() {
    if (IsNoBodySerial()) return;
    (void)SyncCameraBody(true);
    (void)UpdateDisplaySetup();
}

std::optional<BodySettings> CCameraBackProtocol::GetBodySettings() {
    if (Is(BackType::kOld)) return m_Body.oldSettings;
    if (Is(BackType::kEdition)) return BodySettings{.code = m_Body.code};
    if (!Is(BackType::kBank)) return std::nullopt;
    if (m_Body.change == BodyChange::kLimitsChanged) m_Body.change = BodyChange::kRead;
    BodySettings settings = Body{}.oldSettings;
    settings.code = m_Body.code;
    settings.aperture = ApertureValueToIndex(m_Body.aperture);
    settings.shutter = ShutterValueToIndex(m_Body.shutter);
    settings.battery = m_Body.battery;
    if (m_Body.limits) {
        settings.highestAperture = ApertureValueToIndex(m_Body.limits->upperAperture);
        settings.lowestAperture = ApertureValueToIndex(m_Body.limits->lowerAperture);
        settings.fastestShutter = ToOldShutterIndex(ShutterValueToIndex(m_Body.limits->lowerShutter));
    }
    return settings;
}

BackResult CCameraBackProtocol::SetShutterIndex(std::int32_t index) {
    m_exposureTime = ShutterIndexToTime(index);
    const bool hasControl = BodySupportsShutterControl(m_Body.code);
    BackResult result = BackResult::kOK;
    if (Is(BackType::kOld)) {
        if (hasControl) result = SendOldBytes(kOldShutter, {0, ToOldShutterIndex(index)});
        if (result != BackResult::kOK || !HasFirmware(6000)) return result;
        return SendOldBytes(kOldExposureTime,
                            {ByteOf(m_exposureTime, 0), ByteOf(m_exposureTime, 1), 0, 0, 0});
    }
    if (!Is(BackType::kBank) || m_Body.code == kBodyDigital || IsNoBodySerial()) return result;

    constexpr std::uint16_t eighthOfASecond = 100;
    m_Body.shutter = ShutterIndexToValue(static_cast<std::uint16_t>(index));
    if (!hasControl) m_Body.shutter = std::max(m_Body.shutter, eighthOfASecond);
    if (m_Body.limits && m_Body.limits->shutterControl) {
        m_Body.sync = BodySync::kSendSettings;
        result = SyncCameraBody(true);
    }
    (void)UpdateDisplaySetup();
    return result;
}

BackResult CCameraBackProtocol::SetAperture(std::int32_t index, bool noDisplay) {
    BackStatusReport status;
    BackResult result = GetStatus(kStatusInterval, status);
    const bool isIdle = status.Has(kBackIdle);
    if (Is(BackType::kOld) && isIdle && BodySupportsApertureControl(m_Body.code)) {
        return SendOldBytes(kOldAperture, {0, ByteOf(index, 0)});
    }
    if (!Is(BackType::kBank) || m_Body.code == kBodyDigital || IsNoBodySerial()) return result;

    m_Body.aperture = ApertureIndexToValue(static_cast<std::uint16_t>(index));
    if (isIdle && m_Body.limits && m_Body.limits->apertureControl) {
        if (!noDisplay) m_Body.sync = BodySync::kSendSettings;
        result = noDisplay ? SendApertureAlone() : SyncCameraBody(true);
    }
    if (!noDisplay) (void)UpdateDisplaySetup();
    return result;
}

BackResult CCameraBackProtocol::SendApertureAlone() {
    CModePageCameraBody page;
    if (const BackResult result = ReadModePage(page); result != BackResult::kOK) return result;
    page.Set(page.kAction, 0);
    const std::uint16_t before = page.Get(page.kAperture);
    SetApertureOnPage(page);
    return page.Get(page.kAperture) != before ? WriteModePage(page) : BackResult::kOK;
}
