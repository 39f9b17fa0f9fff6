// The way from the form's creation to a working device, which start-up takes once.

#include <mutex>
#include <thread>

#include "Win/Cross/Source/camera/camera_pc.h"
#include "Win/Cross/Source/colour/device_color_profiles.h"
#include "Win/Cross/Source/colour/icm_color_manager.h"
#include "Win/Cross/Source/colour/monitor_info.h"
#include "Win/Cross/Source/devices/device_manager_pc.h"
#include "Win/Cross/Source/diagnostics/debug_options.h"
#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Cross/Source/files/special_folders.h"
#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/framework/system/fatal_error.h"
#include "Win/Source/framework/windows/window_functions.h"
#include "Win/Source/preview/companion_windows.h"
#include "Win/Source/preview/controls/form_controls.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/frame/main_frame.h"
#include "Win/Source/shell/services.h"
#include "engine/camera/device/planes_lease.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/foundation/application/application_services.h"
#include "engine/imagemodel/setups/setup_handler.h"
#include "platform/colour/display_profile.h"
#include "platform/window/desktop.h"

namespace {

constexpr UINT kPreviewArea = 1032;
// Serves for a side that the debug options leave at 0 or below.
constexpr std::int32_t kUsualBitmapSide = 1536;

// Must be set before GetSelectedDeviceName is handed out. Until then no running thread matches it,
// and even the main thread would be treated as a worker.
std::thread::id mainThread;

// Colour management asks on any thread. Workers get the name that the main thread has found last.
CString GetSelectedDeviceName() {
    static std::mutex lock;
    static CString name;
    // A worker never asks the application. Until the main thread has asked once, it gets an empty
    // name.
    if (std::this_thread::get_id() != mainThread) {
        const std::scoped_lock held(lock);
        return name;
    }
    // Asked before the lock is taken, so that workers don't wait for the application's answer.
    const CString current = GetApp()->GetCurrentDeviceSystemName();
    const std::scoped_lock held(lock);
    return name = current;
}

// The last run's rows serve until a scanner has told its own, if they suit the model that is assumed.
void RestoreOpticsRows(CScannerSCSI& scanner, const CPreferences& preferences) {
    OpticsRows rows;
    for (std::int32_t key = 0; key < kFormatKeyCount; ++key)
        rows[key] = {preferences.GetCCDPos(key), preferences.GetOpticPos(key), preferences.GetDrumPos(key)};
    // The rows go into a copy, and the scanner's own table is replaced only if the result is
    // plausible. Rows that are all zero mean that nothing was stored, and are skipped.
    COpticsTable optics = scanner.GetOpticsTable();
    optics.CopyMotorPositions(rows);
    if (rows != OpticsRows{} && optics.CheckOpticsPlausible()) scanner.SetOpticsTable(optics);
}

// Passes the camera's requests on to the application, so that the engine needs no knowledge of the
// windows.
class CCameraHostApp : public CCameraHost {
public:
    std::string GetSoftwareVersionText() override { return GetApp()->GetSoftwareVersionText().String(); }
    std::string GetCurrentDeviceSystemName() override { return GetSelectedDeviceName().String(); }
    void ShowImportWindow(bool showCurrentDevice) override {
        if (showCurrentDevice)
            GetApp()->ShowImageBankSoon();
        else
            GetApp()->ShowImportWindow();
    }
    void CloseImportWindow() override {
        // Tests for the application because this object, being static, can outlive it.
        if (GetApp()) GetApp()->CloseImportWindow();
    }
};

CCameraHostApp cameraHost;

bool IsInBootMode(const CCamera& camera) {
    const BackType type = camera.GetProtocol()->GetBackType();
    return type == BackType::kOldBoot || type == BackType::kBankBoot;
}

}  // namespace

// Each step needs the ones before it: the manager takes the camera, the back is initialised once
// the devices are known, and the capture flow takes the manager and the view. Code called before
// the flow exists, such as ReplaceDeviceManager, tests for it.
void CPreviewWindow::SetupDevices() {
    SetProgramIcon(*this);
    SetMainWindowTitle("");
    SetState(kStateKeepCrop, false);
    PrepareScanner();
    if (CScannerSCSI* scanner = GetDeviceScanner()) RestoreOpticsRows(*scanner, *GetApp()->GetPreferences());
    mainThread = std::this_thread::get_id();
    SetCurrentDeviceNameSource(GetSelectedDeviceName);

    ShowStartupStatus(GetLocalizedString("Initialize hardware interface...", 41588));
    // The user has been told by then and the program is quitting; all that follows uses the
    // camera.
    if (!CreateCamera()) return;
    ShowStartupStatus(GetLocalizedString("Searching for devices...", 41589));
    ReplaceDeviceManager();
    ShowStartupStatus("before FindDevices...");
    // Not interactive, so start-up isn't held up by a question about a changed device list.
    FindDevices(false, false);
    ShowStartupStatus("after FindDevices...");

    const CWaitCursor wait;
    // Kept until the end, because the view that shows message 41653 isn't ready yet.
    const bool inBootMode = IsCameraMode() && IsInBootMode(*m_pCamera);
    if (inBootMode) ShowStartupStatus(GetLocalizedString("The camera is in boot mode! ", 41652));
    ShowStartupStatus("Initializing " + GetProductName() + "...");
    ShowStartupStatus("InitCamera");
    // The lease is a temporary, so the planes are held during this call and are free again for
    // InitializeCamera.
    m_pCamera->InitializeBack(CPlanesLease(*m_pCamera), GetImageData()->GetProgress());
    InitializeCamera();
    RememberCurrentDevice();
    GetImageData()->SelectImageSource(IsCameraMode() ? kSourceFile : kSourceScanner);
    CreatePreviewView();
    CreateCaptureFlow();
    SelectFirstSetup();
    UseInputProfileOfDevice();

    ApplyDefaultProfiles();
    SizePreviewBitmaps();
    SetupControlsForDevice(true);
    GetImageData()->UpdateColorWorld();
    UpdateFromImageSetting(true);
    StartTimer();
    if (inBootMode) m_pPreview->ShowStatusMessage(41653);
    // Can't come earlier: SetCaptureMode does nothing until the capture flow has been created.
    SetCaptureMode(IsCameraMode());
    UpdateDeviceStatus();
    FinishControlsSetup();
    SelectMonitorProfile();
}

void CPreviewWindow::PrepareScanner() {
    CScannerSCSI* scanner = GetDeviceScanner();
    if (!scanner) return;
    const CPreferences& preferences = *GetApp()->GetPreferences();
    // Only while no scanner is connected, so that a model the scanner has told is not overwritten
    // by last time's.
    if (!scanner->IsConnected()) scanner->AssumeModel(preferences.GetLastScannerValue());
    scanner->SetUseStoredWhite(preferences.GetUseExternalWhiteCalibration());
    scanner->SetFixFaultyPixels(preferences.GetUseCCDCalibration());
}

bool CPreviewWindow::CreateCamera() {
    try {
        m_pCamera = std::make_unique<CCameraPC>(GetImageData(), nullptr, CCameraPC::kLargestSensorPixels,
                                                &cameraHost);
    } catch (const std::exception& failure) {
        ShowErrorMessage(failure.what());
        // The failure is shown first, as this call ends the program. False still makes
        // SetupDevices stop at once.
        FatalErrorQuit(__LINE__, "Win/Source/CPreviewWindow", "m_pCamera is NULL");
        return false;
    }
    m_pCamera->SetColorManager(GetApp()->GetColorManager());
    m_pCamera->SetPreferences(GetApp()->GetPreferences());
    return true;
}

void CPreviewWindow::CreatePreviewView() {
    // The window is made once. A later call merely prepares the rendering and the layout again.
    if (!m_pPreview->m_hWnd) {
        CRect area;
        if (CWnd* placeholder = GetDlgItem(kPreviewArea)) {
            area = placeholder->GetWindowRect();
            ScreenToClient(&area);
            // The placeholder marks where the view belongs in the form. It goes before the view is
            // created, because the view takes over its control ID.
            placeholder->DestroyWindow();
        }
        m_pPreview->Create(nullptr, "", WS_CHILD | WS_VISIBLE | WS_CLIPSIBLINGS | WS_HSCROLL | WS_VSCROLL,
                           area, this, kPreviewArea);
    }
    ShowStartupStatus("IPreview");
    m_pPreview->InitOffScreenRendering();
    LayoutPreviewView();
    GetApp()->GetMainFrame()->LayoutStatusPanes();
}

void CPreviewWindow::CreateCaptureFlow() {
    CPreferences& preferences = *GetApp()->GetPreferences();
    // The handler and the capture flow need each other. The handler is made first without a flow
    // and gets it below, once the flow exists.
    m_pThumbnailHandler = std::make_unique<CThumbnailHandlerPC>(nullptr);
    m_pCaptureFlow = std::make_unique<CCaptureFlowPC>(
        CaptureFlowParts{.imageData = *GetImageData(),
                         .preferences = preferences,
                         .deviceManager = m_pDeviceManager.get(),
                         .camera = m_pCamera.get(),
                         .thumbnailHandler = m_pThumbnailHandler.get(),
                         .lineCallback = std::bind_front(&CPreviewWindow::OnCaptureLines, this),
                         .notify = std::bind_front(&CPreviewWindow::OnCaptureEvent, this)},
        MakeCaptureWindows());
    m_filmSince = m_pCaptureFlow->GetCurrentDateTime();
    m_pCaptureFlow->SetSetupHandler(GetApp()->GetSetups());
    // The link runs both ways: the flow knows the setups, and the setups take capture settings
    // from the flow.
    GetApp()->GetSetups()->SetCaptureSettings(m_pCaptureFlow.get());

    m_pThumbnailHandler->SetCaptureFlow(m_pCaptureFlow.get());
    Companions::ConnectBrowser(true);
}

// The callbacks hold the form's plain `this` pointer, so they may be called only while the form
// exists.
CaptureWindows CPreviewWindow::MakeCaptureWindows() {
    CaptureWindows windows;
    windows.getPreviewView = std::bind_front(&CPreviewWindow::GetPreviewBits, this);
    windows.previewLinesRendered = std::bind_front(&CPreviewWindow::OnPreviewLinesReady, this);
    windows.stopPreviewRendering = [this] { m_pPreview->StopRendering(); };
    windows.showProgress = std::bind_front(&CPreviewWindow::ShowProgress, this);
    windows.refreshSetupList = [this] { OnFileSettingAdded(); };
    windows.displayImageFile = [this](const CFileSpec& file) { DisplayImageFile(file); };
    windows.neutralizationPresetsChanged = [] {
        BuildNeutralisationMenu();
        // The program may come to a sudden end.
        GetApp()->GetPreferences()->SavePreferences();
    };
    windows.openInExternalEditor = [](const CString& path, bool force) {
        GetApp()->OpenInExternalEditor(path, force);
    };
    windows.softwareVersion = GetApp()->GetSoftwareVersionText().String();
    Companions::ConnectCaptureFlow(windows);
    return windows;
}

void CPreviewWindow::SelectFirstSetup() {
    ReloadSetupList(true);
    // Follows the loading of the list, and enters the mode of the device that the search has
    // found.
    m_pControls->modeSettings.Enter(*this, IsCameraMode());
    // These belonged to the last session's picture. Its levels did too, but they stay with other corrections
    // that the user has made, since the form then marks the setup as changed.
    GetImageDescription()->SetRotation(0);
    GetImageDescription()->SetMirror(false);
    CModeSettings::StraightenThoseSetAside();
    GetImageData()->CheckProfiles();
    // If nothing differs from the snapshot, the user has no corrections of their own, and the
    // levels are taken from the setup.
    if (!GetImageData()->CompareWithSnapshot()) GetImageData()->TakeLevelsOfSetup();
}

void CPreviewWindow::SelectMonitorProfile() {
    CICMColorManager* colors = GetApp()->GetColorManager();
    if (IsAppQuitting() || !colors) return;
    // Rebuilt from nothing, so monitors that are gone don't stay in the list.
    gMonitorList.clear();
    for (const Monitor& monitor : GetMonitors())
        gMonitorList.emplace_back(monitor.bounds, GetDisplayProfile(monitor.name, monitor.primary));
    const CPoint centre = GetWindowRect().CenterPoint();
    // The window counts as being on the monitor under its centre. A centre of 800, 600 gives the
    // one-pixel rectangle from 799, 599 to 800, 600.
    colors->GetMonitorProfileAt(CXRect(centre.x - 1, centre.y - 1, centre.x, centre.y));
}

void CPreviewWindow::ApplyDefaultProfiles() {
    CICMColorManager* colors = GetApp()->GetColorManager();
    const CPreferences* preferences = GetApp()->GetPreferences();
    if (!colors || !preferences) return;
    for (const ProfileKind kind : {kProfileRGB, kProfileCMYK, kProfileGray}) {
        CFileSpec profile = preferences->GetDefaultOutProfile(kind);
        std::string name;
        // A placeholder is no usable profile, so the colour manager keeps its present default for
        // that kind. Otherwise it gets the name that the check has filled in.
        if (colors->ValidateProfile(kind, profile, &name) != ProfileCheck::kPlaceholder)
            colors->SetDefaultProfile(kind, name);
    }
}

void CPreviewWindow::SizePreviewBitmaps() {
    if (IsAppQuitting() || !m_pPreview) return;
    if (IsCameraMode()) {
        // For a camera the bitmaps have the size of its image, and the debug options have no say.
        const ImageSize size = m_pCamera->GetImageSize();
        m_pPreview->CreateOffScreenImages(size.width, size.height);
        return;
    }
    // The two sides are decided separately: a BitmapX of 2000 with a BitmapY of 0 gives 2000 by
    // 1536.
    const auto side = [](std::int32_t chosen) { return chosen > 0 ? chosen : kUsualBitmapSide; };
    m_pPreview->CreateOffScreenImages(side(GetDebugOptions()->BitmapX), side(GetDebugOptions()->BitmapY));
}
