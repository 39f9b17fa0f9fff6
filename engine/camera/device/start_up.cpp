// The start-up of a connected back, in two phases.
#include "common/scope_exit.h"
#include "engine/camera/calibration/old_calibration_files.h"
#include "engine/camera/camera.h"
#include "engine/camera/device/camera_switches.h"
#include "engine/camera/device/camera_texts.h"
#include "engine/camera/diagnostics/back_values_fix.h"
#include "engine/camera/firmware/firmware_files.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/foundation/application/application_services.h"

namespace {

// Of the back's clock.
constexpr std::int32_t kToleratedSeconds = 300;

}  // namespace

// Does one phase per call: the first call returns after RunFirstPhase, and the next one, finding
// kStartValuesApplied, does the second. PollStartingBack keeps asking for initialization until
// both flags are set.
void CCamera::InitializeBack(const CPlanesLease& planes, CProgress* progress) {
    if (HasFlag(kIdentitySetUp) || m_bBusy || !m_pProtocol->IsConnected()) return;
    // For the whole phase. A call that comes in meanwhile is turned away by the test above, and
    // PollBackStatus leaves the back alone.
    const BusyScope busy(*this);
    if (!HasFlag(kStartValuesApplied)) return RunFirstPhase(progress);

    m_nLastImageId = -1;
    if (GetBackType() == BackType::kBank) {
        // Another back may have come to the cable.
        (void)SyncBackClock(kToleratedSeconds);
        StartBankBack(progress);
    } else if (GetBackType() == BackType::kEdition) {
        // This type has no calibration files copied here, so its result is good at once.
        m_nCalibratedSerial = GetBackSerial();
        FollowBackSensor();
        SetFlag(kIdentitySetUp);
        m_calibrationResult = CaptureResult::kOK;
    } else {
        StartOldBack(planes, progress);
    }
    // The next restart tries it again, and not the one that led here.
    if (HasFlag(kFirmwareUpdateFailed)) m_pProtocol->SetRebooted(false);
}

void CCamera::RunFirstPhase(CProgress* progress) {
    // A failed update doesn't end the start as long as the back still answers. The flag makes
    // WelcomeRestartedBack refuse the next restart, which leads to a new start.
    SetFlag(kFirmwareUpdateFailed, !UpdateBackFirmware(progress));
    // One that was unplugged meanwhile begins anew at its return.
    if (HasFlag(kFirmwareUpdateFailed) && !m_pProtocol->InquireAndIdentify(false)) return;
    if (IsOldBack() || GetBackType() == BackType::kOldBoot) return RunFirstPhaseOfOldBack();

    SetFlag(kStartValuesApplied);
    if (GetBackType() == BackType::kEdition) {
        FollowBackSensor();
    } else {
        ApplyBackValuesFix();
        (void)SyncBackClock(kToleratedSeconds);
    }
    // PollStartedBack keeps this flag when it clears the others for another back, so the notice
    // isn't repeated. It is set before the call, which may lead back here.
    if (!HasFlag(kPlatformNotified)) {
        SetFlag(kPlatformNotified);
        OnBackInitialized();
    }
}

void CCamera::RunFirstPhaseOfOldBack() {
    // Each early return leaves kStartValuesApplied unset, so the next call begins with the first
    // phase again.
    if (!m_pProtocol->HasInfo() && m_pProtocol->InitializeBack(0) != BackResult::kOK) return;
    if (IsSensorTooLarge()) return;
    SetFlag(kStartValuesApplied);
    const bool isLarge = m_pProtocol->GetVariantCode() == kSensorOld16M;
    m_adVariantFactors = isLarge ? std::array{2.0, 1.0, 1.0} : std::array{1.4, 1.1, 1.0};
}

bool CCamera::IsSensorTooLarge() const {
    // This kind asks for a limit of at least 4080 * 4080 = 16,646,400 pixels. PollStartedBack
    // makes the same test when another back turns up.
    return m_pProtocol->GetVariantCode() == kSensorOld16M && GetMaxRawPixels() < 4080 * 4080;
}

// A missing file is no error, and the user sees a message only if the fix has a text.
void CCamera::ApplyBackValuesFix() {
    const auto file = ReadFirmwareFolderFile("BackValuesFix");
    if (!file) return;
    const std::string text(FixBackValues(*m_pProtocol, *file).text);
    if (!text.empty()) ShowInfoMessage(text.c_str());
}

void CCamera::SendCameraBody() {
    (void)m_pProtocol->SetCameraBody(m_nCameraBody, true);
}

void CCamera::SetUpBankIdentity(CProgress* progress) {
    m_nCalibratedSerial = GetBackSerial();
    // Stands until the copy below gives its own result, and stays if the back has no serial
    // number.
    m_calibrationResult = CaptureResult::kShotError3;
    if (m_nCalibratedSerial == 0) return;
    m_nLastImageId = -1;
    FollowBackSensor();
    InitLiveVideoGeometry();
    // Set before the copy, whose failure doesn't undo the identity. StartBankBack tells by this
    // flag whether to go on.
    SetFlag(kIdentitySetUp);
    SendCameraBody();
    bool textShown = false;
    m_calibrationResult = CopyCalibrationFilesFromBack(m_nCalibratedSerial, progress, textShown);
    if (m_calibrationResult != CaptureResult::kOK) CopyCalibrationAtNextRestart();
}

// As when the cable came off. The restart that led here must not count, or the copy would be tried for ever.
void CCamera::CopyCalibrationAtNextRestart() {
    // WelcomeRestartedBack returns false while this is set, so the next restart runs the start
    // again, and the copy with it.
    SetFlag(kCalibrationCopyFailed);
    m_pProtocol->SetRebooted(false);
}

void CCamera::StartBankBack(CProgress* progress) {
    // Also when the back has gone, or the user has chosen another device meanwhile.
    const ScopeExit end([progress] { EndProgress(progress); });
    // The first half of the bar covers the identity, the copy and the dark frame, the second the
    // preparation of the calibrations.
    SetProgressPart(progress, 0.0, 0.5);
    SetUpBankIdentity(progress);
    if (!HasFlag(kIdentitySetUp)) return;
    if (IsSwitchOn(&CCameraPreferences::m_bBlackShotAtStart) &&
        IsSwitchOn(&CCameraPreferences::m_bUseBlackShot) && !m_pProtocol->IsNoBodySerial()) {
        ReadBackDarkFrame(progress, true, true);
    }
    SetProgressFraction(progress, 1.0);
    // Nothing is left to prepare; the progress is still ended by the scope exit above.
    if (HasFlag(kCalibrationsPrepared)) return;

    m_nBackStatus = BackStatus::kReady;
    SetProgressPart(progress, 0.5, 1.0);
    SetProgressText(progress, CameraText::kPreparingCalibrations);
    PrepareCalibrations(progress);
}

void CCamera::StartOldBack(const CPlanesLease& planes, CProgress* progress) {
    m_nCalibratedSerial = GetBackSerial();
    PrepareCapture(planes, CaptureType::kSingleShot);
    CopyCalibrationOfOldBack(progress);
    // Set whatever became of the copy.
    SetFlag(kIdentitySetUp);
    SendCameraBody();
}

void CCamera::CopyCalibrationOfOldBack(CProgress* progress) {
    const BackResult result = UpdateOldCalibrationFiles(*this, progress);
    // Written either way, so that a later copy that isn't cancelled clears it. A cancelled one is
    // also tried again at the next restart, but brings no notice.
    SetFlag(kCalibrationCopyStopped, result == BackResult::kCancelled);
    if (result == BackResult::kOK) return;
    DebugLog(kDebugLogAlways, "The back's calibration files were not copied (%d).", static_cast<int>(result));
    CopyCalibrationAtNextRestart();
    // Without it an old back takes pictures all the same.
    if (result != BackResult::kCancelled && m_pProtocol->IsConnected())
        ShowCameraNotice(CameraNotice::kNoCalibration);
}
