// The periodic look at the back.
#include <utility>

#include "common/scope_exit.h"
#include "engine/camera/camera.h"
#include "engine/camera/device/camera_switches.h"
#include "engine/camera/pages/bank_pages.h"
#include "engine/camera/pages/edition_pages.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/devices/transport/hw_interface.h"
#include "engine/imagemodel/preferences/preferences.h"

namespace {

// The poll runs at idle time: the user is working on something else.
auto LimitPatience(CHWInterface& transport) {
    constexpr std::uint32_t unnoticedMilliseconds = 1000;
    transport.SetPatience(unnoticedMilliseconds);
    return ScopeExit([&transport] { transport.SetPatience(0); });
}

}  // namespace

BackStatus CCamera::PollBackStatus() {
    BackStatus status = BackStatus::kReady;
    if (!IsLiveVideoOn() && !m_bBusy) {
        const BackStatus former = std::exchange(m_nBackStatus, BackStatus::kNoBack);
        if (!IsBackSimulated()) {
            status = ReadBackStatus(former);
            const bool isReady =
                status == BackStatus::kReadyWithFeature || status == BackStatus::kSettingsTakenOver;
            m_nBackStatus = isReady ? BackStatus::kReady : status;
        }
    }
    const bool isIdle = status == BackStatus::kReady || status == BackStatus::kReadyWithFeature;
    return isIdle && IsCaptureTestOn() ? BackStatus::kImageWaiting : status;
}

BackStatus CCamera::ReadBackStatus(BackStatus former) {
    if (!GetTransport()) return BackStatus::kNoBack;
    const ScopeExit restore = LimitPatience(*GetTransport());
    const BackStatus status = FollowBackStatus();
    // A back that was there may be merely busy.
    if (!HasLostPatience()) return status;
    return former == BackStatus::kNoBack ? BackStatus::kNoBack : BackStatus::kNotIdle;
}

bool CCamera::HasLostPatience() const {
    return GetTransport() && GetTransport()->HasLostPatience();
}

BackStatus CCamera::FollowBackStatus() {
    if (m_pProtocol->MissedIdentification()) LookForMissingBack();
    if (GetTransport()->TakeRestart()) SetFlag(kMayBeOtherBack);
    if (HasFlag(kMayBeOtherBack) && IsOtherBack()) AttachInterface(GetTransport(), true);
    if (!m_pProtocol->IsConnected() || GetBackType() == BackType::kOldBoot) return BackStatus::kNoBack;
    // Until its own settings are in use, they are those of the back before.
    const std::uint32_t back = m_pProtocol->GetSerialNumber();
    if (IsOldBack() && m_pPreferences && m_pPreferences->GetCameraType() == kBodyNone &&
        m_pPreferences->GetCameraTypeOf(back) == kBodyNone) {
        // It isn't asked for its status, which would tell.
        SetFlag(kMayBeOtherBack);
        return BackStatus::kNoBack;
    }
    if (GetBackType() == BackType::kBankBoot) return BackStatus::kNeedsInitialization;

    BackStatusReport report;
    const BackResult result = m_pProtocol->GetStatus(CCameraBackProtocol::kStatusInterval, report);
    // Whoever answers next may be another one, and says only once that it has a picture.
    if (result != BackResult::kOK) SetFlag(kMayBeOtherBack);
    // What follows from these two writes to the back, and waits until it is ready again.
    if (report.Has(kBackRebooted) || report.Has(kBackSetupChanged)) {
        BackResult answer = BackResult::kOK;
        if (m_pProtocol->PollBusyStatus(true, answer)) return BackStatus::kNotIdle;
    }
    if (!HasFlag(kStartValuesApplied) || !HasFlag(kIdentitySetUp)) return PollStartingBack(result, report);
    if (result == BackResult::kUnavailable) return BackStatus::kNeedsInitialization;
    if (result != BackResult::kOK) return BackStatus::kNoBack;
    return report.Has(kBackIdle) ? PollStartedBack(report) : GetWorkingStatus(report);
}

// Only the status of a bank back tells of another one, and only of one that speaks the same language.
bool CCamera::IsOtherBack() {
    const BackType former = GetBackType();
    if (!m_pProtocol->InquireAndIdentify(false)) return false;
    SetFlag(kMayBeOtherBack, false);
    if (GetBackType() != former) return true;
    if (former != BackType::kEdition && former != BackType::kOld) return false;
    const std::optional<bool> isSame = m_pProtocol->IsSameBack();
    SetFlag(kMayBeOtherBack, !isSame);
    return isSame == false;
}

bool CCamera::IsOccupied() {
    if (IsBackSimulated() || !GetTransport()) return false;
    const ScopeExit restore = LimitPatience(*GetTransport());
    BackStatusReport report;
    return m_pProtocol->GetStatus(0, report) != BackResult::kOK &&
           (HasLostPatience() || GetTransport()->WasBusy());
}

std::int32_t CCamera::CountWaitingPictures() {
    if (!GetTransport()) return 0;
    const ScopeExit restore = LimitPatience(*GetTransport());
    return m_pProtocol->CountStoredImages();
}

std::optional<std::int32_t> CCamera::CountPicturesMeanwhile(bool isFetching) {
    if (IsOldBack() && GetTransport() && !m_pProtocol->IsReading()) {
        if (!isFetching) m_pProtocol->ForgetFetchedImage();
        const ScopeExit restore = LimitPatience(*GetTransport());
        return m_pProtocol->CountReleasedImages();
    }
    if (GetBackType() != BackType::kBank) return std::nullopt;
    if (!isFetching) {
        if (!GetTransport() || m_pProtocol->IsReading()) return std::nullopt;
        const ScopeExit restore = LimitPatience(*GetTransport());
        return m_pProtocol->CountReleasedImages();
    }
    if (!m_pProtocol->IsReading()) static_cast<void>(CountWaitingPictures());
    return m_pProtocol->TakeImageCount();
}

bool CCamera::PassOverWaitingPicture() {
    if (m_nBackStatus != BackStatus::kImageWaiting) return true;
    if (GetBackType() != BackType::kBank) return false;
    m_nBackStatus = BackStatus::kReady;
    return true;
}

void CCamera::LookForMissingBack() {
    constexpr std::uint32_t pause = 5000;
    if (GetMilliseconds() - m_nLastLookForBack < pause) return;
    if (m_pProtocol->InquireAndIdentify(false)) AttachInterface(GetTransport(), true);
    m_nLastLookForBack = GetMilliseconds();
}

BackStatus CCamera::PollStartingBack(BackResult result, const BackStatusReport& report) {
    if (report.Has(kBackRebooted) && !report.Has(kBackIdle)) m_pProtocol->SetRebooted(false);
    if (HasFlag(kStartValuesApplied) && report.Has(kBackRebooted) && report.Has(kBackIdle) &&
        GetBackType() == BackType::kBank) {
        (void)m_pProtocol->EnsureBackInfo();
        if (GetBackSerial() != m_nCalibratedSerial) ShowBackName(false);
        m_pProtocol->RefreshCameraBody();
    }
    const bool canStart = result == BackResult::kOK && report.Has(kBackRebooted | kBackIdle);
    return canStart ? BackStatus::kNeedsInitialization : BackStatus::kNotReady;
}

BackStatus CCamera::GetWorkingStatus(const BackStatusReport& report) const {
    if (report.Has(kBackWorking)) return BackStatus::kWorking;
    if (report.Has(kBackStoring)) return report.ready > 0 ? BackStatus::kImageWaiting : BackStatus::kWorking;
    const bool isOff = m_pProtocol->GetBankState() == CModePageShortStatus::kBankReady &&
                       m_pProtocol->GetBackState() == CModePageShortStatus::kOff;
    return isOff && !report.Has(kBackStarting) ? BackStatus::kNotReady : BackStatus::kNotIdle;
}

BackStatus CCamera::PollStartedBack(const BackStatusReport& report) {
    if (report.Has(kBackRebooted)) {
        const bool isSameBack = WelcomeRestartedBack();
        if (HasLostPatience()) return BackStatus::kNotIdle;
        if (!isSameBack) {
            const std::uint16_t done = HasFlag(kFirmwareUpdateFailed) ? 0 : kStartValuesApplied;
            m_nFlags = (m_nFlags & kPlatformNotified) | done;
            if (IsSensorTooLarge()) return BackStatus::kSensorTooLarge;
            ShowBackName(false);
            // A picture that waits in it is its own, and comes after the start with its own settings.
            return BackStatus::kNeedsInitialization;
        }
    } else if (report.Has(kBackSetupChanged)) {
        const BackResult result = m_pProtocol->ReadDisplaySettings();
        // What could not be read is asked for again, before the host's own settings replace it.
        if (result != BackResult::kFailed) m_pProtocol->ClearRemoteSetupChanged();
        if (result == BackResult::kOK) return BackStatus::kSettingsTakenOver;
    }
    GiveOwedSettings();

    // A stored capture may be in the works in those planes; the next PrepareCapture takes them back.
    const bool ownsPlanes = !HoldsOtherSensor();
    const bool usesBlackReference =
        IsOldBack() || (GetBackType() == BackType::kBank && GetDarkCorrection() == kThreeDarkFrames);
    if (ownsPlanes && usesBlackReference && !HasBlackReference() && !HasFlag(kBlackReferenceFailed))
        return BackStatus::kNeedsBlackReference;
    if (report.ready > 0 || FindWaitingPicture()) {
        m_pProtocol->TakeAnnouncedImage();
        return BackStatus::kImageWaiting;
    }
    if (report.Has(kBackBodyChanged)) return BackStatus::kBodyChanged;
    m_nBackStatus = report.Has(kBackFeatureActive) ? BackStatus::kReadyWithFeature : BackStatus::kReady;
    if (ownsPlanes) PrepareCalibrations(nullptr);
    return m_nBackStatus;
}

// The photographer may have taken one while the host took its own.
bool CCamera::FindWaitingPicture() {
    if (!HasFlag(kMayHoldPictures)) return false;
    const std::optional<bool> found = m_pProtocol->FindWaitingImage();
    SetFlag(kMayHoldPictures, !found);
    return found.value_or(false);
}

// False when it is another back than the one whose calibration was prepared, or when that is missing.
bool CCamera::WelcomeRestartedBack() {
    (void)m_pProtocol->EnsureBackInfo();
    if (m_nCalibratedSerial < 0 || m_nCalibratedSerial != GetBackSerial()) return false;
    if (HasFlag(kCalibrationCopyFailed) || HasFlag(kFirmwareUpdateFailed)) return false;
    SendCameraBody();
    m_pProtocol->SetRebooted(HasLostPatience());
    SetFlag(kBlackReferenceFailed, false);
    if (IsOldBack()) SetFlag(kBlackReferenceValid, false);
    // They may have been chosen while it was away.
    if (IsOldBack() || BodyHasShutterControl()) SetShutterIndex(m_nShutterIndex);
    SetAperture(m_chosenAperture);
    if (!IsOldBack()) m_pProtocol->RefreshCameraBody();
    return true;
}
