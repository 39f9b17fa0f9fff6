// How the program starts. Each step needs what the steps before it made.
#include <cstdio>

#include "Win/Cross/Source/colour/icm_color_manager.h"
#include "Win/Cross/Source/devices/scsi_access.h"
#include "Win/Cross/Source/diagnostics/debug_log.h"
#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Cross/Source/files/special_folders.h"
#include "Win/Cross/Source/files/stream_factory_pc.h"
#include "Win/Cross/Source/files/unfinished_files.h"
#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Cross/Source/settings/key_coder_pc.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Cross/Source/settings/preferences_version_check.h"
#include "Win/Cross/Source/system/file_version_info.h"
#include "Win/Cross/Source/texts/message_factory_pc.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Source/framework/application_state.h"
#include "Win/Source/framework/diagnostics/system_reports.h"
#include "Win/Source/framework/dialogs/location_manager.h"
#include "Win/Source/framework/system/platform_ptr.h"
#include "Win/Source/framework/texts/text_functions.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/crash/post_mortem_debug_dialog.h"
#include "Win/Source/shell/crash/stack_handler.h"
#include "Win/Source/shell/debug/debug_console.h"
#include "Win/Source/shell/doc.h"
#include "Win/Source/shell/frame/child_frame.h"
#include "Win/Source/shell/frame/device_notices.h"
#include "Win/Source/shell/frame/main_frame.h"
#include "Win/Source/shell/install/file_types.h"
#include "Win/Source/shell/install/plugin_installer_pc.h"
#include "Win/Source/shell/install/preloaded_libraries.h"
#include "Win/Source/shell/service/service_mode.h"
#include "Win/Source/shell/services.h"
#include "Win/Source/shell/splash/about_dlg.h"
#include "Win/Source/shell/start/installed_settings.h"
#include "Win/Source/shell/start/single_instance.h"
#include "Win/Source/shell/start/start_up_checks.h"
#include "Win/Source/shell/start/unsaved_files.h"
#include "Win/Source/shell/tool_windows/arrangement.h"
#include "Win/Source/shell/tool_windows/tool_windows.h"
#include "Win/Source/tools/tool_handler.h"
#include "Win/Source/tools/tool_window.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/application/constants.h"
#include "engine/imagemodel/frames/frame_manager.h"
#include "engine/imagemodel/preferences/camera_preferences.h"
#include "engine/imagemodel/setups/setup_handler.h"
#include "platform/base/path.h"
#include "platform/window/desktop.h"
#include "platform/window/session.h"
#include "platform/window/user_beside_work.h"

namespace {

constexpr UINT kMainFrameId = 111;
constexpr std::int32_t kSmallIcon = 110;
constexpr std::uint16_t kUsualResolution = 300;

void ShowStep(std::int32_t textId, const char* defaultText) {
    ShowStartupStatus(GetLocalizedString(defaultText, textId));
}

void CheckSettingsFolder() {
    if (AreSettingsKept()) return;
    ShowMessageBox(
        "Your home folder cannot be written to. LumiVista will work, but changes to your preferences "
        "and setups will be lost when it ends.",
        MB_ICONWARNING);
}

// For a user whose program ends before its main window appears.
void TraceCrashLogSearch() {
    const auto trace = [](const CString& line) { AppendToNamedLog("UIDebug.txt", line); };
    const CStackHandler& handler = CStackHandler::GetInstance();
    trace("1.passed CStackHandler::GetInstance()");
    if (!handler.FileExist()) {
        const CString& log = handler.GetLogPath();
        trace("1b.passed pStackHandler->FileExist(" + log + ") - FAILED! HMM! Now try with PathExist");
        trace("1c.PathExist(" + log + ")");
        const bool exists = PathExists(log);
        trace(FormatCString("1d.passed PathExist returned:%d", exists));
        if (!exists) return trace("fileExist FAILED");
    }
    trace("2.passed FileExist!");
    ShowStartupStatus("2.passed FileExist!");
    trace("3.passed pStackHandler->ValidLibrary()");
}

}  // namespace

bool CApp::StartUp() {
    if (!m_bInitialised) return true;
    const CCallToFront start;
    if (const char* reason = WhyNoWindows()) {
        std::fprintf(stderr, "LumiVista cannot start: %s.\n", reason);
        return false;
    }
    StartWindowSystem();
    FollowSession(std::bind_front(&CApp::StoreWork, this), std::bind_front(&CApp::IsEndUnwelcome, this),
                  std::bind_front(&CApp::ConfirmEndOfSession, this));
    m_hasStartTrace = IsKeyDown(VK_CONTROL);
    PrepareFoldersAndTexts();
    PrepareLog();
    if (!CheckScannerDriver(GetDriversFolder())) return false;
    if (!CheckColorDepth()) {
        DebugLog(kDebugLogApplication, "Wrong monitor depth");
        return false;
    }
    {
        const CDeviceNoticeLock noDeviceNotices;
        if (!MakeProgram()) return false;
    }
    CLocationManager::Get().Load();
    SetOrderSystemFolder(*m_pPreferences);
    CheckRequiredFolders();
    CWnd* front = m_pMainFrame;
    if (m_pToolWindows->IsVisible(ToolWindowId::Browser)) front = m_pToolWindows->Get(ToolWindowId::Browser);
    front->BringWindowToTop();
    front->SetForegroundWindow();
    // When the program is there.
    const CNoticesForLater notices(ShowNoticesSoon);
    TellOfUnsavedFiles();
    return true;
}

void CApp::PrepareFoldersAndTexts() {
    m_strAppName = GetProductName();
    SetRegistryKey("Korvelunde");
    CFileSpec::SetPathSeparator('\\');
    // Some of what follows asks for the debug options.
    SetDebugIniPath((GetSettingsFolder() + kDebugIniFileName).String());
    CreateStreamFactory();
    SetLanguageFolder();
    CreateMessageFactory();
    CStackHandler::GetInstance().SetLogPath(GetLogFolder(true) + kCrashLogName);
    CStackHandler::GetInstance().Install();
    CreateCameraPreferences();
}

void CApp::PrepareLog() {
    const DebugOptions& options = *GetDebugOptions();
    DebugLog(kDebugLogApplication, "*Date:%s**********", static_cast<const char*>(GetDateTimeText()));
    DebugLog(kDebugLogApplication, "*LUMIVISTA STARTUP - ENTRY InitInstance*");
    DebugLog(kDebugLogApplication, "****************************************\n");
    if (!options.LogEvent) return;
    GetHardwareReport(true);
    GetMemoryReport(true);
    SetDebugLevelMask(options.DebugMessageLevels);
    if (options.ShowLogMessageDialog)
        ShowDebugConsole(true, static_cast<std::int32_t>(options.DebugMessageLevels));
}

// Until the device search has ended.
bool CApp::MakeProgram() {
    if (!CheckSingleInstance()) {
        DebugLog(kDebugLogApplication, "More that one instant of QZ running!");
        return false;
    }
    CheckSettingsFolder();
    RemoveUnfinishedFiles();
    InitPlatformMemoryMode();
    ReadVersionInfo();
    CheckMemory(GetVersionText());
    CStackHandler::GetInstance().SetApplicationVersion(GetVersionText());
    if (GetDebugOptions()->ShowSplashDialog && !IsKeyDown(VK_CAPITAL) && !IsKeyToggled(VK_CAPITAL))
        CAboutDlg::Open(CAboutDlg::Mode::Splash);
    ReadServiceMarkers();

    ShowStep(41575, "Initialize preferences...");
    SetCurrentFolder(GetApplicationFolder());
    InitPreferences();
    LoadMainWindowPlacement();
    CollectLanguagePresets(GetInstallerIniPath());
    SelectScsiAccessKind();
    ShowStep(41876, "Registration of LumiVista components...");
    RegisterFileTypes();

    ShowStep(44172, "Setting up LumiVista user interface... ");
    if (!InitApplication() || !MakeMainWindow()) return false;
    CreateSetupList();
    BuildNeutralisationMenu();
    if (!StartPreviewWindow()) return false;
    ShowStartupStatus("");
    SetUpDebugWindows();
    if (IsServiceMode()) AddServiceMenu();
    CreateICMPollThread();
    return true;
}

// False after a fatal error, which the user has been told of.
bool CApp::StartPreviewWindow() {
    ShowStep(41576, "Initialize tools...");
    auto tools = std::make_unique<CToolManager>();
    m_pToolWindows->Create(ToolCreation::AtStart, tools.get());
    PreloadSystemLibraries(GetApplicationFolder());

    ShowStep(41578, "Initialize LumiVista window...");
    CPreviewWindow& form = *GetPreviewWindow();
    form.SetupDevices();
    if (IsAppQuitting()) return false;
    form.SetToolManager(std::move(tools));
    GetToolManager()->SelectTool(Tool::Crop);
    form.GetPreview()->FitToPage();
    form.UpdateWindow();
    CreateCameraTools();
    return true;
}

void CApp::ReadVersionInfo() {
    m_pVersionInfo = std::make_unique<CFileVersionInfo>();
    const CString program = GetApplicationFolder() + GetProductName() + ".exe";
    m_pVersionInfo->Read(PathExists(program) ? program : GetProgramModulePath(), 1033, 1200);
}

// The preferences save them when the program ends.
void CApp::LoadFrames() {
    CFrameManager& frames = GetFrameManager();
    const std::unique_ptr<CStream> stream = m_pPreferences->OpenFramesPrefStream();
    if (!stream) return;
    try {
        frames.Read(*stream);
    } catch (const std::exception&) {
        m_pPreferences->KeepDamagedFrames();
        ShowMessageBox(GetLocalizedString(
                           "The preference file seems to be damaged - preferences have been reset!", 41733),
                       MB_ICONERROR);
    }
    const CString message = GetLocalizedString(
        "Custom frame Preference file (FramesPref.prf) version mismatch!. New file created.", 41847);
    CPreferencesVersionCheck(frames, message, [this] {
        m_pPreferences->KeepDamagedFrames();
        m_pPreferences->SaveFrames();
    }).Check();
}

void CApp::InitPreferences() {
    CKeyCoderPC::SetXmlLog(m_hasStartTrace);
    m_pPreferences = std::make_unique<CPreferencesPC>();
    LoadFrames();
    InitScratchFolder(*m_pPreferences, GetInstallerIniPath());
    m_pColorManager = std::make_unique<CICMColorManager>(GetApplicationFolder());
    CreateImageData();
    CPluginInstallerPC(GetApplicationFolder() + "Plugins").Install();
    m_pImageData->UpdateColorWorld();
    if (m_hasStartTrace) TraceCrashLogSearch();
    ShowPostMortemDialog();
}

void CApp::CreateImageData() {
    CImageDescription* description = m_pPreferences->GetImageDescription();
    if (description->GetResolution() == 0) description->SetResolution(kUsualResolution);
    m_pImageData = std::make_unique<CImageDataPC>(ForwardBatchScanPosition);
    if (CProgressPC* window = GetProgressWindow()) {
        m_pPreferences->RestoreWindowState(kProgressWindowState, *window, false);
        window->Hide();
    }
    m_pImageData->SetCorrection(m_pPreferences->GetImageCorrection());
    m_pImageData->SetDescription(description);
    m_pImageData->CreatePreviewBuffer();
    m_pImageData->SetColorManager(m_pColorManager.get());
    if (auto* scanner = dynamic_cast<CScannerSCSI*>(m_pImageData->GetScanner(kSourceScanner))) {
        scanner->SetColorManager(m_pColorManager.get());
    }
}

bool CApp::MakeMainWindow() {
    auto* documentTemplate = new CMultiDocTemplate(
        kMainFrameId, RuntimeClass<CDoc>(), RuntimeClass<CChildFrame>(), RuntimeClass<CPreviewWindow>());
    AddDocTemplate(documentTemplate);
    // Deletes itself with its window.
    auto* mainFrame = new CMainFrame;
    if (!mainFrame->LoadFrame(kMainFrameId)) return false;
    SetMainFrame(mainFrame);
    mainFrame->SetIcon(LoadIcon(kSmallIcon), false);
    documentTemplate->m_pMenuShared = mainFrame->BuildMainMenu();
    mainFrame->m_hMenuDefault = documentTemplate->m_pMenuShared;
    mainFrame->MDISetMenu(mainFrame->m_hMenuDefault);
    mainFrame->DragAcceptFiles();
    OnFileNew();
    if (!GetPreviewWindow()) return false;
    ApplyMainWindowPlacement();
    return true;
}

void CApp::CreateSetupList() {
    m_pSetups = std::make_unique<CSetupHandler>();
    m_pSetups->ReadSetupList();
    m_pImageData->SetSetups(m_pSetups.get());
}

void CApp::CheckRequiredFolders() {
    CString missing;
    for (const char* name : {"Colormaps", "DLLS", "ShellHandlers", "Misc", "Firmware", "Plugins", "Settings",
                             "Profiles", "Language"}) {
        const CString folder = GetApplicationFolder() + name;
        if (!PathExists(folder, true)) missing += folder + "\n";
    }
    if (missing.IsEmpty()) return;
    const CString warning = GetLocalizedString(
        "WARNING!\n\nThe following subfolder(s) of the application folder are missing or renamed.\n"
        "This could prevent the application from working properly:",
        46063);
    ShowMessageBox(warning + "\n\n" + missing, MB_ICONWARNING);
}
