// Devices and volumes that come and go while the program runs.
#include "Win/Source/shell/frame/device_notices.h"

#include "Win/Cross/Source/camera/camera_pc.h"
#include "Win/Cross/Source/devices/device_manager_pc.h"
#include "Win/Cross/Source/devices/driver_devices.h"
#include "Win/Cross/Source/devices/still_image_manager.h"
#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/framework/texts/text_functions.h"
#include "Win/Source/preview/companion_windows.h"
#include "Win/Source/preview/device_command.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/frame/main_frame.h"
#include "common/scoped_value.h"
#include "engine/devices/transport/hw_interface.h"
#include "engine/foundation/application/application_services.h"
#include "platform/base/volume.h"
#include "platform/window/system_notices.h"

namespace {

// Plugging one device in brings a burst of notices.
constexpr int kQuietSeconds = 3;

void Log(const char* text) {
    DebugLog(kDebugLogDeviceStatus, "%s", text);
}

bool AreDevicesInUse(const CPreviewWindow* form) {
    // Neither the form nor its capture flow need exist yet. What is missing counts as not in use.
    const CCaptureFlow* const flow = form ? form->GetCaptureFlow() : nullptr;
    return g_nDeviceNoticeLock != 0 || CBusyLock::IsBusy() || (form && form->IsServiceCommandRunning()) ||
           (flow && flow->IsStartingBack()) || CDriverDevices::Get().IsFirmwareDownload();
}

// Null while the system keeps no list of its scanners and cameras.
CStillImageManager* GetSystemDeviceList() {
    CStillImageManager* list = CStillImageManager::GetInstance();
    return list && list->IsEnabled() ? list : nullptr;
}

// A back can be taken off its controller, which stays on the bus. False when that has happened.
bool IsBackStillThere(CPreviewWindow& form) {
    CCameraPC& camera = *form.GetCamera();
    // The readiness is taken before and after a possible reconnection, so that the two can be
    // compared.
    const BackReadiness before = camera.CheckBackReady(false);
    // A back that is merely busy, or holds a picture, must keep its connection.
    const BackStatus status = form.GetCameraStatus();
    if (status == BackStatus::kNoBack || status == BackStatus::kNotReady) {
        Log("Rescanning the device chain now...");
        camera.ReconnectDriverBack();
    }
    const BackReadiness after = camera.CheckBackReady(true);
    DebugLog(kDebugLogDeviceStatus, "Investigating camera status: BEFORE: %s AFTER: %s",
             GetCameraStateName(static_cast<std::int32_t>(before)),
             GetCameraStateName(static_cast<std::int32_t>(after)));
    if (after == BackReadiness::kReady && before != after) Log("The camera is plugged on!");
    // An unchanged state counts as still there even if it isn't ready, so a back that was off all
    // along starts no new search. A change from ready to something else gives false.
    return after == BackReadiness::kReady || after == before;
}

bool IsCurrentDevicePresent(CPreviewWindow& form, const CStillImageManager* list) {
    const CDevice* device = form.GetCurrentDevice();
    // A virtual device never counts as present, which lets a real one that is plugged in take its
    // place. Without a system list nothing can be confirmed, so the answer is false too and leads
    // to a search.
    if (!device || device->IsVirtual() || !list) return false;
    const CString name = CDeviceManagerPC::GetDeviceSystemName(*device);
    if (name.IsEmpty() || !list->ContainsInternalName(name)) return false;
    // A camera's entry in the list proves only that its controller is there. The status is asked
    // first, since IsBackStillThere may reconnect the back.
    return !device->IsCamera() || form.GetCameraStatus() == BackStatus::kReady || IsBackStillThere(form);
}

// So that nothing more is sent to it while it is given up.
void MarkCurrentDeviceGone(CPreviewWindow& form) {
    const CDevice* device = form.GetCurrentDevice();
    if (!device || device->IsVirtual()) return;
    form.GetDeviceManager()->DeviceRemovedOnAllTransports(device->GetTransport()->GetDeviceID());
}

void FollowDeviceChange(CPreviewWindow& form) {
    CStillImageManager* list = GetSystemDeviceList();
    if (list) list->SetRefreshNeeded();
    // Without a system list devices are assumed to exist, so that the search is made rather than
    // skipped.
    const bool hasDevices = !list || !list->GetPortNames(true, CStillImageManager::MakeVendorList()).empty();
    if (IsCurrentDevicePresent(form, list)) {
        // Another scanner of the model may have taken its place, and has files of its own.
        form.GetDeviceManager()->RefreshSelectedScanner();
        return Log("Device change - but not my current target :-)...");
    }

    Log("changed_devlist is TRUE but current_device_found is NULL -> calls "
        "m_PreviewWindow->ReInititializeDeviceManager");
    // This and the kind are read now, because the device manager is set up anew below and may end
    // without a current device.
    const bool wasVirtual = form.GetCurrentDevice() && form.GetCurrentDevice()->IsVirtual();
    // With nothing plugged in a search could find nothing better than the virtual device, so it
    // stays.
    if (wasVirtual && !hasDevices) return;
    const DeviceKind kind = form.IsCameraMode() ? DeviceKind::Camera : DeviceKind::Scanner;
    // Must come before the new search, while the current device and its transport can still be
    // asked for the id.
    MarkCurrentDeviceGone(form);
    form.ReInititializeDeviceManager(true);
    if (form.GetCurrentDevice() || IsAppQuitting()) return;

    Log("m_PreviewWindow->GetCurrentDevice() is NULL terminates evt. all open file handles...");
    CDriverDevices::Get().ReleaseAllDevices();
    // Someone who worked with a virtual device gets a device of the same kind again. After the
    // loss of a real one none is selected here.
    if (wasVirtual) form.GetDeviceManager()->SelectDeviceOfKind(kind, true, false);
}

}  // namespace

// --- Devices ---

LRESULT CMainFrame::OnDeviceChange(WPARAM event) {
    // This event doesn't tell which device came or went, so the list is only marked as changed and
    // checked later. The other events are answered with 1 and nothing else, which grants the
    // system's queries.
    if (event != DBT_DEVNODES_CHANGED) return 1;
    Log("DBT_DEVNODES_CHANGED received dwData:0");
    if (CStillImageManager* list = GetSystemDeviceList()) list->SetRefreshNeeded();
    m_bDeviceListChanged = true;
    StartDeviceTimer();
    return 1;
}

void CMainFrame::StartDeviceTimer() {
    DebugLog(kDebugLogDeviceStatus, "  Restarting the check-the-device-list-timer again timeout is %d secs.",
             kQuietSeconds);
    // Setting a timer that is already running starts it afresh. Notices at 0, 1 and 2 seconds
    // therefore lead to a single check at 5.
    SetTimer(kDeviceRescanTimer, kQuietSeconds * 1000);
}

void CMainFrame::UpdateDeviceList() {
    // The timer would go on ticking every three seconds. Where the check has to wait, it is
    // started again.
    KillTimer(kDeviceRescanTimer);
    CPreviewWindow* form = GetMainPreviewWindow();
    if (!m_bDeviceListChanged || !form || !form->GetCaptureFlow()) return;
    // The device may have gone in the middle of a scan, whose message loop brings the tick.
    if (m_updatingDeviceList || AreDevicesInUse(form)) return StartDeviceTimer();
    // Cleared before the search, not after it, so that a notice which comes during the search sets
    // it again and gets a check of its own.
    m_bDeviceListChanged = false;
    {
        // Keeps a tick that arrives through a message loop inside the search from starting a
        // second one. The flag falls back at the end of the block.
        const ScopedValue updating(m_updatingDeviceList, true);
        const CProfilePollPause pause;
        SetStatusText(CSbEx::kPreviewPane, GetLocalizedString("Checking for devices...", 41692));
        Log("Calling UpdateDeviceList -> Checking for devices...");
        FollowDeviceChange(*form);
        Log("UpdateDeviceList exit");
    }
    // The user may have quit during the search, and the windows are left alone then.
    if (IsAppQuitting()) return;
    form->GetPreview()->ShowStatusMessage(0);
    form->UpdateDeviceStatus(true);
    Companions::FollowScanner();
}

// --- Volumes ---

void CMainFrame::OnMediaChanged(WPARAM volume, LPARAM event) {
    // The sender passes the address of its CString, which has to stay alive until this handler
    // returns.
    const CString& root = *reinterpret_cast<const CString*>(volume);
    if (root.IsEmpty()) return;
    const CString driveType = GetDriveTypeName(root);
    if (event == SHCNE_MEDIAINSERTED) {
        Log("Media inserted into " + root + " driveType:" + driveType);
        CApp& app = *GetApp();
        // The volume is added in either mode because that call comes first. Behind the other
        // conditions it would be left out whenever the camera mode is off.
        if (app.AddMediaVolume(root) && app.IsCameraMode() && GetPathDriveType(root) == DRIVE_REMOVABLE)
            app.ShowMediumSoon(root);
    } else if (event == SHCNE_MEDIAREMOVED) {
        Log("Media removed from " + root + " driveType:" + driveType);
        // The idle handler takes the browser windows off its folders.
        GetApp()->RemoveMediaVolume(root);
    }
}
