// How the device is doing: the poll at idle time, and the device pane of the status bar.

#include "Win/Cross/Source/camera/camera_pc.h"
#include "Win/Cross/Source/devices/device_manager_pc.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/framework/texts/text_functions.h"
#include "Win/Source/preview/capture/shot_names.h"
#include "Win/Source/preview/companion_windows.h"
#include "Win/Source/preview/controls/form_controls.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/preview/tools/mouse_drag.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/frame/main_frame.h"
#include "Win/Source/tools/tool_window.h"
#include "Win/Source/tools/typed_number_hold.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/devices/transport/hw_interface.h"
#include "engine/foundation/application/application_services.h"
#include "platform/window/user_beside_work.h"

namespace {

// The states of the device pane in which it stays blank.
enum BlankDeviceState { kNoDevice = 0, kCameraOffline = 4, kVirtualCamera = 6, kUnnamedScanner = 7 };

struct DevicePane {
    int state = kNoDevice;
    const char* text = "";
};

int GetCameraState(BackStatus status, CameraBackState back, int shownState) {
    switch (status) {
        case BackStatus::kReady:
            if (!back.controllerIdentified) return kNoDevice;
            return back.bodyConnected ? CSbEx::kCameraOnline : CSbEx::kControllerOnline;
        case BackStatus::kNotReady:
            return CSbEx::kControllerOnline;
        case BackStatus::kNoBack:
            // An old back isn't asked for its status before the user has chosen a body.
            if (back.controllerIdentified && GetApp()->GetPreferences()->GetCameraType() == kBodyNone)
                return CSbEx::kCameraOnline;
            return kCameraOffline;
        case BackStatus::kSensorTooLarge:
            return kNoDevice;
        default:
            return shownState;
    }
}

DevicePane DescribeCamera(const CDevice& device, BackStatus status, CameraBackState back, int shownState) {
    if (device.IsVirtual() || !CDeviceManagerPC::IsHardwareDevice(device, true)) return {kVirtualCamera};
    const int state = GetCameraState(status, back, shownState);
    const std::int32_t model = device.GetCamera()->GetProtocol()->GetBackModel();
    return {state, state == CSbEx::kCameraOnline && model != 0 ? CCamera::GetBackModelName(model) : ""};
}

DevicePane DescribeScanner(const CDevice& device, BackStatus status) {
    if (!CDeviceManagerPC::IsHardwareDevice(device, true) || CDeviceManagerPC::IsOnSCSIBus(device))
        return {kUnnamedScanner};
    if (status == BackStatus::kNoBack) return {kNoDevice};
    const bool named = status == BackStatus::kReady && device.GetScanner();
    return {CSbEx::kScannerOnline, named ? CScanner::GetModelName(device.GetScanner()->GetModel()) : ""};
}

bool IsChangeAtCamera(BackStatus status) {
    return status == BackStatus::kSettingsTakenOver || status == BackStatus::kBodyChanged;
}

const char* GetName(BackStatus status) {
    return GetCaptureStatusName(static_cast<std::int32_t>(status));
}

}  // namespace

CameraBackState CPreviewWindow::ReadBackState() const {
    const CCamera* camera = GetCurrentCamera();
    if (!camera) return {};
    return {camera->GetProtocol()->HasIdentification(), camera->GetProtocol()->HasInfo()};
}

void CPreviewWindow::UpdateDeviceStatus(bool repaint) {
    CMainFrame* frame = GetApp() ? GetApp()->GetMainFrame() : nullptr;
    if (!m_pDeviceManager || !frame || IsAppQuitting()) return;
    DevicePane pane;
    if (const CDevice* device = GetCurrentDevice()) {
        pane = IsCameraMode() ? DescribeCamera(*device, m_deviceWatch.GetStatus(), ReadBackState(),
                                               frame->GetDeviceState())
                              : DescribeScanner(*device, m_deviceWatch.GetStatus());
    }
    frame->SetDeviceState(pane.state, repaint, pane.text);
}

void CPreviewWindow::ReportNoDevice() {
    ShowFormMessage(GetLocalizedString("No device found! Please check the device list.", 41691));
    UpdateDeviceStatus();
}

bool CPreviewWindow::IsCameraInUse() const {
    return m_pCaptureFlow && m_pCaptureFlow->IsCameraReady() && !m_deviceWatch.IsBackAwaited();
}

BackStatus CPreviewWindow::PollDeviceStatus() {
    if (!m_pCaptureFlow || IsAppQuitting()) return BackStatus::kReady;
    const CActiveCapture* capture = m_pCaptureFlow->GetActiveCapture();
    if (capture && m_pCaptureFlow->IsCurrentImage(capture->GetFileSpec()))
        ShowProgress("", capture->GetProgress());
    if (IsCameraMode()) return PollCamera();

    m_pCaptureFlow->PollBackgroundCaptures();
    const bool isReal = GetCurrentDevice() && !GetCurrentDevice()->IsVirtual();
    return isReal && !GetDeviceScanner()->IsConnected() ? BackStatus::kNoBack : BackStatus::kReady;
}

void CPreviewWindow::ReadSettingsOfBack() {
    CCameraBackProtocol& back = *m_pCamera->GetProtocol();
    // It may have been exchanged since the last look.
    if (BackStatusReport report; IsCameraMode()) (void)back.GetStatus(0, report);
    constexpr int mostPolls = 4;
    for (int poll = 0; poll < mostPolls && IsCameraMode() && back.HasUnreadSettings(); ++poll) {
        const BackStatus status = PollDeviceStatus();
        if (status == BackStatus::kImageWaiting) back.KeepWaitingImage();
    }
}

// What is chosen while there is no back.
void CPreviewWindow::KeepExposureForBack() {
    const CImageDescription& description = *GetImageDescription();
    m_pCamera->SetShutterIndexCode(description.GetExposure());
    m_pCamera->SetApertureCode(description.GetAperture());
    if (m_pCamera->GetChosenExposureScale() != description.GetISO())
        m_pCamera->SetExposureScale(description.GetISO());
}

BackStatus CPreviewWindow::PollCamera() {
    if (!IsCameraInUse()) KeepExposureForBack();
    // A back gives no picture away while it sends video.
    if (m_pCamera->HasPictureBesideLiveVideo()) Companions::CloseLiveVideo();
    const BackStatus status = m_pCaptureFlow->PollCameraStatus();
    if (IsAppQuitting()) return BackStatus::kReady;
    const BackStart start = m_deviceWatch.FollowStart(status, m_pCaptureFlow->IsCameraReady());
    if (start == BackStart::kNothingNew) return status;
    // First, so that no list takes the former back's settings for this one's.
    SyncCameraBody();
    ReloadSetupList(false);
    RefillTypeCombo();
    UpdateUpgradeMenuItem(true);
    // A back with another sensor has got a new raw processor, which knows none of the settings.
    if (start == BackStart::kStarted) InitializeCamera();
    return status;
}

// What follows the last key of a text within this is one move.
static constexpr std::uint64_t kBetweenKeys = 1500;

std::int32_t CPreviewWindow::LookForShots() {
    const std::int32_t waiting = std::max(m_pCamera->CountWaitingPictures(), 1);
    m_shotNames->Look(Companions::GetDestination(), waiting);
    return waiting;
}

void CPreviewWindow::HandleDeviceStatus(BackStatus status) {
    if (!m_pCaptureFlow || IsAppQuitting()) return;
    const BackStatus previous = m_deviceWatch.SetStatus(status);
    if (IsCameraMode())
        m_shotNames->SelectBack(GetCurrentDevice()->GetModelName() + GetCurrentDevice()->GetName());
    if (m_pCaptureFlow->TakeReplacedShot()) m_shotNames->DropFirst();
    m_shotNames->Follow(Companions::GetDestination());
    if (!IsUserInAMove(kWithinText)) CToolWindow::NoteWholeText();
    if (status == BackStatus::kReady && IsChangeAtCamera(previous)) RefillTypeCombo();
    if (status == BackStatus::kImageWaiting) {
        const std::int32_t waiting = LookForShots();
        // The back keeps it until the next poll, as long as it has room for more. A text can last, but what
        // is being drawn would be lost.
        const std::int32_t slots = m_pCamera->GetProtocol()->GetIdentification().slotCount;
        const std::int32_t mostWaiting = CWnd::GetCapture() ? std::max(slots - 1, 2) : 2;
        const bool canWait =
            !IsCurrentBackOfType(BackType::kEdition) && IsUserInAMove(kBetweenKeys) && waiting <= mostWaiting;
        // What is being drawn belongs to the picture that is shown. The drag ends before the next poll.
        if (!canWait && CancelMouseDrag())
            m_pCamera->GetProtocol()->KeepWaitingImage();
        else if (!canWait) {
            // A menu's commands would be for the new picture.
            ClosePopups();
            std::optional<COutputSizeFields::TypedTextHold> size;
            const CTypedNumberHold number(CTypedNumberHold::Values::OfAnotherPicture);
            if (IsUserInAMove(kWithinText)) size.emplace(m_pControls->outputSize);
            FetchReleasedShot();
        }
    } else if (IsCameraMode()) {
        // A back that doesn't answer may still have them.
        const bool isIdle = status == BackStatus::kReady || status == BackStatus::kReadyWithFeature;
        if (isIdle && !m_pCaptureFlow->HasFailedFetch()) {
            m_shotNames->Clear();
            m_shotNames->Look(Companions::GetDestination(), 0);
        } else if (isIdle) {
            // The photographer may go on while there is no room for the first one.
            LookForShots();
        }
    }
    if (status == BackStatus::kReadyWithFeature && m_deviceWatch.IsFirstBatteryWarning()) {
        ShowFormMessage(GetLocalizedString(
            "Controller battery is running low - less than 10 minutes use remaining!", 41612));
    }
    if (IsAppQuitting()) return;

    const bool hasUseChanged = m_deviceWatch.ChangeCameraInUse(IsCameraInUse());
    if (hasUseChanged) {
        UpdateSaveAndCaptureButtons();
        ReloadSetupList(false);
    }
    // Settings can be changed at the back twice in a row.
    const bool hasNewSettings = status == BackStatus::kSettingsTakenOver;
    if (hasUseChanged || hasNewSettings || (IsChangeAtCamera(status) && status != previous))
        GetApp()->UpdateToolWindows();
    if (status == previous) return;
    DebugLog(kDebugLogDeviceStatus, "Device changed from:%s->to:%s", GetName(previous), GetName(status));
    UpdateDeviceStatus();
}
