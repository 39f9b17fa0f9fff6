// Which device the form works with: the searches, the user's choice, and the switch between scanner and
// camera.

#include <optional>

#include "Win/Cross/Source/camera/camera_pc.h"
#include "Win/Cross/Source/devices/device_manager_pc.h"
#include "Win/Cross/Source/devices/driver_devices.h"
#include "Win/Cross/Source/diagnostics/debug_options.h"
#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/framework/windows/menu_functions.h"
#include "Win/Source/preview/companion_windows.h"
#include "Win/Source/preview/controls/form_controls.h"
#include "Win/Source/preview/devices/device_list_dialog.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/preview/tools/crop_tracker.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/frame/device_notices.h"
#include "Win/Source/shell/frame/main_frame.h"
#include "Win/Source/shell/tool_windows/tool_windows_lock.h"
#include "common/scope_exit.h"
#include "common/scoped_value.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/devices/transport/hw_interface.h"
#include "engine/foundation/application/application_services.h"
#include "engine/imagemodel/setups/setup_handler.h"
#include "platform/window/desktop.h"

namespace {

constexpr std::int32_t kUpgradeCommand = 33058;
// The upgrade item is inserted before this command in the menu.
constexpr std::int32_t kFeederCommand = 33055;

// What tells one device from another, also after a search has replaced its record.
struct DeviceFacts {
    // These are copied values, not pointers, so they can be compared after the manager that held
    // the device is gone. A member left empty takes part in the comparison too.
    DeviceKind kind;
    std::optional<CDeviceID> id;
    std::optional<BackType> backType;
    bool isReal;

    bool operator==(const DeviceFacts&) const = default;
};

std::optional<DeviceFacts> GetFacts(const CDevice* device) {
    if (!device) return std::nullopt;
    DeviceFacts facts{device->GetKind(), {}, {}, !device->IsVirtual()};
    if (device->GetTransport()) facts.id = device->GetTransport()->GetDeviceID();
    // The protocol is asked for its back type only on a real camera. Scanners and virtual cameras
    // leave the type empty.
    if (device->IsCamera() && facts.isReal)
        facts.backType = device->GetCamera()->GetProtocol()->GetBackType();
    return facts;
}

void ReportLostDevice(DeviceKind kind) {
    ShowFormMessage(kind == DeviceKind::Camera
                        ? GetLocalizedString("The camera is no longer responding!", 41689)
                        : GetLocalizedString("The scanner is no longer responding!", 41690));
    DebugLog(kDebugLogDeviceStatus,
             "m_pDeviceManager->CurrentDevice() is NULL terminates evt. all open file handles...");
    // Comes after the message, so the user has been told before the handles are let go.
    CDriverDevices::Get().ReleaseAllDevices();
}

}  // namespace

// --- The current device ---

CDevice* CPreviewWindow::GetCurrentDevice() const {
    // Null until ReplaceDeviceManager has run for the first time, and also while the manager has
    // nothing selected.
    return m_pDeviceManager ? m_pDeviceManager->GetSelectedDevice() : nullptr;
}

CCamera* CPreviewWindow::GetCurrentCamera() const {
    // IsCameraMode has checked the current device, so it can be used here without a test of its
    // own.
    return IsCameraMode() ? GetCurrentDevice()->GetCamera() : nullptr;
}

bool CPreviewWindow::IsCameraMode() const {
    return m_pCamera && GetCurrentDevice() && GetCurrentDevice()->IsCamera();
}

bool CPreviewWindow::IsCurrentDeviceHardware(bool rejectVirtual) const {
    return GetCurrentDevice() && CDeviceManagerPC::IsHardwareDevice(*GetCurrentDevice(), rejectVirtual);
}

// --- Searching ---

void CPreviewWindow::ReplaceDeviceManager() {
    m_deviceWatch.AwaitBack();
    // The old manager gives up its selection before the new one is built over the same scanner and
    // camera.
    if (m_pDeviceManager) m_pDeviceManager->Select(CDeviceManager::kNoDevice);
    auto manager =
        std::make_unique<CDeviceManagerPC>(GetDeviceScanner(), m_pCamera.get(), GetApp()->GetPreferences());
    // The capture flow and an open dialog hold plain pointers to the manager. They must have the
    // new one before the assignment below destroys the old. At start-up neither exists yet.
    if (m_pCaptureFlow) m_pCaptureFlow->SetDeviceManager(manager.get());
    if (m_pDeviceListDialog) m_pDeviceListDialog->SetDeviceManager(*manager);
    m_pDeviceManager = std::move(manager);
}

// Returns whether the user went to the device list, not whether a device was found. The remembered
// device is tried first; what happens without it depends on `interactive` and on the notice
// setting.
bool CPreviewWindow::FindDevices(bool interactive, bool previousDevicePresent) {
    const CDeviceID remembered = GetApp()->GetPreferences()->GetSelectedDevice();
    m_pDeviceManager->Rescan(false, &remembered);
    bool selected = m_pDeviceManager->Reselect(remembered);
    bool listShown = false;
    // A user who wants notices is asked instead of being given another device. Otherwise an
    // interactive search, or one under a notice lock, takes the first device with a transport. A
    // quiet search, as at start-up, leaves the selection empty.
    if (!selected && interactive && CDeviceListDialog::NotifiesChanges())
        listShown = TellDeviceListChanged(previousDevicePresent);
    else if (!selected && (interactive || g_nDeviceNoticeLock != 0))
        selected = m_pDeviceManager->SelectFirstWithTransport();
    // The messages above may have been open for a while, and the program may have begun to quit in
    // the meantime.
    if (IsAppQuitting()) return listShown;

    if (selected) {
        m_pDeviceManager->MarkTransportInUse();
        UpdateDeviceStatus();
    }
    if (const CString identification = GetApp()->GetDeviceIdentification(true); !identification.IsEmpty()) {
        GetApp()->SetCrashDeviceInfo(identification);
        DebugLog(kDebugLogDeviceStatus, "CPreviewWindow::FindDevices : Current device Info: %s",
                 identification.String().c_str());
    }
    return listShown;
}

// True when the user has asked for the device list.
bool CPreviewWindow::TellDeviceListChanged(bool previousDevicePresent) {
    // The dialog is already open, so it is refilled and no second one is offered. False lets the
    // caller carry on with its own updates.
    if (m_pDeviceListDialog) {
        m_pDeviceListDialog->FillList();
        ShowMessageBox(
            GetLocalizedString("The device list has changed. Please inspect the Device Window.", 41704));
        return false;
    }
    const char* question =
        previousDevicePresent
            ? GetLocalizedString(
                  "For some reason the device is not responding any longer!. Show the Device window?.", 41693)
            : GetLocalizedString("The device list has changed. Show the Device window?.", 41697);
    const bool wanted = ShowMessageBox(question, MB_YESNO) == IDYES;
    if (!m_pPreview->HasImage()) GetApp()->GetMainFrame()->UpdateSetupSheetICMPage();
    // The dialog runs to its end in here, and ShowDeviceList applies the outcome. That is why
    // ReInititializeDeviceManager stops when this function returns true.
    if (wanted) ShowDeviceList();
    return wanted;
}

// With `keepCurrent` the device in use counts as the former one, and the mode is applied anew only
// if the kind changes. Without it the search asks nothing, and whatever device is found is treated
// as new.
void CPreviewWindow::ReInititializeDeviceManager(bool keepCurrent) {
    const bool hadImage = m_pPreview->HasImage();
    // Must be read before ReplaceDeviceManager, which destroys the device's record.
    const std::optional<DeviceFacts> previous = keepCurrent ? GetFacts(GetCurrentDevice()) : std::nullopt;
    PrepareScanner();
    ReplaceDeviceManager();
    {
        std::optional<CDeviceNoticeLock> quiet;
        // A virtual device can't stop responding, so its search runs without notices. The lock
        // ends with this block, before the mode is applied.
        if (previous && !previous->isReal) quiet.emplace();
        if (FindDevices(keepCurrent, previous && previous->isReal) || IsAppQuitting()) return;
    }

    const CDevice* device = GetCurrentDevice();
    m_deviceWatch.AwaitBack();
    ChooseFirstCameraBody();
    // From one camera to another the picture and the mode stay. From a scanner to a camera, or
    // from no device to some device, everything is set up again.
    if (device && (!previous || previous->kind != device->GetKind())) {
        ApplyDeviceMode();
    } else if (!device) {
        // With no device left, the form keeps the mode of the one that was there.
        if (previous) SetCaptureMode(previous->kind == DeviceKind::Camera);
        SwitchSetupList(true, UseCameraSetups());
    }
    RefreshDeviceListDialog();
    if (!IsCameraMode()) GetApp()->CloseImportWindow();
    if (m_pPreview->HasImage() != hadImage) m_pPreview->Invalidate(false);
    if (!hadImage) GetApp()->GetMainFrame()->UpdateSetupSheetICMPage();
    UpdateUpgradeMenuItem(IsCameraMode());
    GetApp()->SetUpDebugWindows();
}

void CPreviewWindow::UpdateUpgradeMenuItem(bool cameraMode) {
    // All three conditions are needed. Whenever one fails the item is removed, so calling this
    // after each search keeps the menu right.
    if (cameraMode && IsServiceMode() && IsCameraSystemUpgradeAvailable())
        InsertMenuCommandBefore(kFeederCommand, kUpgradeCommand,
                                GetLocalizedString("&Z7 Firmware Upgrade...", 46077));
    else
        RemoveMenuCommand(kUpgradeCommand);
}

// --- The user's choice ---

void CPreviewWindow::ShowDeviceList() {
    // The dialog pointer also guards against a second call while the first is still in its modal
    // loop.
    if (!m_pDeviceManager || m_pDeviceListDialog || IsAppQuitting()) return;
    constexpr std::int32_t busyText = 41922;
    if (m_pCaptureFlow && m_pCaptureFlow->IsStartingBack()) return SetMainStatusText(busyText);
    const std::optional<DeviceFacts> before = GetFacts(GetCurrentDevice());
    // Remembered here because the dialog's own search may drop the device; SelectAgain below uses
    // it to keep the user's choice.
    const auto chosen = m_pDeviceManager->GetChosenDevice();
    try {
        RunDeviceListDialog();
        if (IsAppQuitting()) return;
        // Also after Cancel: a new search may have taken another device, or none.
        const std::optional<DeviceFacts> after = GetFacts(GetCurrentDevice());
        // The dialog's search loses a device that is away. It stays the chosen one until the user takes
        // another.
        const bool isLost = before && !after && !(chosen && m_pDeviceManager->SelectAgain(*chosen));
        m_pDeviceManager->MarkTransportInUse();
        RememberCurrentDevice();
        // Equality covers the kind, the address, the back type and whether it is real. The same
        // scanner at a new address therefore counts as a change.
        if (after && after != before) ApplyDeviceMode();
        // Reported after the mode and the preferences are settled, and not when SelectAgain has
        // brought the chosen device back.
        if (isLost) ReportLostDevice(before->kind);
        if (!IsCameraMode()) GetApp()->CloseImportWindow();
    } catch (...) {
        ReportCommandFailure(__FILE__, __LINE__);
    }
    // The updates below also run after a reported failure, but not while quitting.
    if (IsAppQuitting()) return;
    m_pPreview->ShowStatusMessage(0);
    UpdateDeviceStatus();
}

void CPreviewWindow::RunDeviceListDialog() {
    // The three callbacks follow the constructor's order: letting go of the device, whether it may
    // be replaced, and whether the buses may be reset. The constructor already calls the first.
    CDeviceListDialog dialog(
        *m_pDeviceManager, [this] { m_deviceWatch.AwaitBack(); },
        [this] {
            // Shots still in the back are fetched before the user is asked to leave the image, as
            // they can't be reached once another device is selected.
            FetchLastShots();
            return ConfirmLeavingImage();
        },
        [this] {
            FetchLastShots();
            // If no fetch has failed, the reset goes ahead without a question. Otherwise No is the
            // default button, so a hasty Enter loses nothing.
            return !m_pCaptureFlow->HasFailedFetch() ||
                   ShowMessageBox(
                       GetLocalizedString("What was last taken at the camera still waits in the camera back, "
                                          "and may be lost. Do you want to reset the bus?",
                                          62293),
                       MB_YESNO | MB_DEFBUTTON2) == IDYES;
        },
        this);
    // Declared after the dialog, so the pointer is restored before the dialog is destroyed.
    // Meanwhile a search can hand its new manager to the dialog.
    const ScopedValue open(m_pDeviceListDialog, &dialog);
    if (m_pCaptureFlow) m_pCaptureFlow->HoldStartOfBack(true);
    // Releases the hold on an exception too; otherwise the back could not start afterwards.
    const ScopeExit start([this] {
        if (m_pCaptureFlow) m_pCaptureFlow->HoldStartOfBack(false);
    });
    // The program is not busy meanwhile, so that it notices new devices.
    const CToolWindowsLock toolWindows;
    DoModalWithAppDisabled(&dialog);
}

void CPreviewWindow::RefreshDeviceListDialog() {
    // The pointer is set before the window is created, so the handle has to be tested as well.
    if (m_pDeviceListDialog && m_pDeviceListDialog->m_hWnd) m_pDeviceListDialog->FillList();
}

// --- Scanner or camera ---

void CPreviewWindow::SetCaptureMode(bool camera) {
    if (m_pCaptureFlow)
        m_pCaptureFlow->SetDisplayState(camera ? DisplayState::kCapture : DisplayState::kScan);
}

bool CPreviewWindow::HasScannerOfPreview() {
    // True means that the preview belongs to the scanner now connected. Otherwise the form is
    // first set up for the new scanner, then the user is told to preview again.
    if (!m_pCaptureFlow->HasOtherScannerThanPreview()) return true;
    ApplyDeviceMode();
    EndShownProgress();
    ShowErrorMessage(GetLocalizedString("Another scanner is connected by now. Press Preview first.", 62291));
    return false;
}

// Takes the form from one device to another: it puts away the former picture, switches source and
// mode, drops what belonged to the former device, and loads the new one's setups and profile.
void CPreviewWindow::ApplyDeviceMode() {
    // Asked before anything is cleared, while there is still a picture to save. The user may quit
    // from here, hence the test that follows.
    OfferToSaveTiff();
    if (IsAppQuitting()) return;
    const CWaitCursor wait;
    // Its controls are those of the former back.
    Companions::CloseLiveVideo();
    const bool camera = IsCameraMode();
    m_pCaptureFlow->LeaveCurrentImage();
    // After Deselect the settings tell the whole picture's edges, which would count as another back's crop.
    if (m_pPreview->HasImage() && !m_pPreview->HasCrop()) GetImageDescription()->SetCrop(0, 0, 0, 0);
    // Nor has this one the film that the former one has shown.
    m_pCaptureFlow->ForgetFilmOfPreview();
    SetState(kStateRefillSetups);
    m_pCaptureFlow->StopFullImageReader();
    // A camera's pictures are read from files, a scanner's from the device itself.
    GetImageData()->SelectImageSource(camera ? kSourceFile : kSourceScanner);
    SetCaptureMode(camera);
    m_deviceWatch.AwaitBack();
    ChooseFirstCameraBody();
    if (!camera || m_pCamera->IsVirtualBack()) GetDebugOptions()->ShowNetworkActivityWindow = false;

    m_pPreview->ClearPictures(true);
    // Undo would give this device a white balance of the former one.
    m_pPreview->ClearHistory();
    // The next film may lie elsewhere, but a camera that is used again looks at the same place.
    if (GetApp()->GetPreferences()->GetSettingsOwner() == SettingsOwner::kCamera)
        m_pPreview->GetCropTracker()->Clear();
    else
        ResetCrop();
    // The tool button is released only if the window was open.
    if (Companions::CloseColorInfoWindow()) CheckToolButton(ToolKind::ColorInfo, false);
    SwitchSetupList(true, camera);
    // Has to follow SwitchSetupList, since the settings that come back there bring profiles of
    // their own.
    UseInputProfileOfDevice();
    SetCaptureMode(camera);
    UpdateFromImageSetting(true);
    LeaveDetailPicker();
    GetApp()->CreateCameraTools();
    GetApp()->UpdateToolWindows();
    SetImageTitle("");
    m_pThumbnailHandler->SetViewCurrentFile({});
    Companions::FollowScanner();
    UpdateDeviceStatus(true);
}

// A capture takes over the settings of a stored one that is shown, a film preview none.
bool CPreviewWindow::HasForeignSettings() const {
    // Film setups with a camera, or camera setups with a scanner, are foreign in any case.
    if (UseCameraSetups() != IsCameraMode()) return true;
    // Only a stored capture hands its settings on to the next one.
    return m_pControls->modeSettings.IsStoredInUse() &&
           (!IsCameraMode() || m_pCaptureFlow->GetDisplayState() == DisplayState::kNothing);
}

void CPreviewWindow::ReturnToDevice() {
    if (HasForeignSettings()) SwitchSetupList(true, IsCameraMode());
}

void CPreviewWindow::SwitchSetupList(bool force, bool cameraSetups) {
    // Without `force` the argument is ignored and the list stays with the kind in use. With it,
    // the caller's kind is read.
    if (ReadSetupsOf(force ? cameraSetups : UseCameraSetups())) {
        const std::int32_t id = GetApp()->GetSetups()->GetDefaultSetupId();
        // -1 means that the list has no default setup, and the current one is left alone.
        if (id != -1) SetCurrentSetupId(id);
    }
    SetupControlsForDevice(true);
    // The other mode's settings may have come back, with their own profiles.
    GetImageData()->UpdateColorWorld();
}
