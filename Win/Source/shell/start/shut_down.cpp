// How the program ends: the Exit command or the closed main window ends what still works and sets the
// quitting flag, then the message loop ends, and ExitInstance frees what start-up made.
#include "Win/Cross/Source/colour/icm_color_manager.h"
#include "Win/Cross/Source/devices/driver_devices.h"
#include "Win/Cross/Source/devices/scsi_access.h"
#include "Win/Cross/Source/devices/still_image_manager.h"
#include "Win/Cross/Source/diagnostics/debug_log.h"
#include "Win/Cross/Source/files/stream_factory_pc.h"
#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Cross/Source/settings/ini_file.h"
#include "Win/Cross/Source/texts/message_factory_pc.h"
#include "Win/Cross/Source/threads/thread_manager.h"
#include "Win/Source/framework/application_state.h"
#include "Win/Source/framework/diagnostics/module_check.h"
#include "Win/Source/framework/dialogs/location_manager.h"
#include "Win/Source/framework/texts/text_functions.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/debug/debug_console.h"
#include "Win/Source/shell/frame/main_frame.h"
#include "Win/Source/shell/start/single_instance.h"
#include "Win/Source/tools/tool_handler.h"
#include "engine/imagemodel/preferences/camera_preferences.h"
#include "engine/imagemodel/setups/setup_handler.h"
#include "platform/window/desktop.h"

void CApp::OnExit() {
    // An idle handler that runs further down would find its windows gone.
    if (m_nIdleDepth != 0) {
        m_bExitPending = true;
        return;
    }
    const CWaitCursor wait;
    if (CPreviewWindow* previewWindow = GetPreviewWindow()) previewWindow->StopTimer();
    DoAppExitStuff();
    if (m_pMainFrame) {
        m_pMainFrame->m_bCloseRequested = true;
        m_pMainFrame->SendMessage(WM_CLOSE);
    }
    PostQuitMessage(0);
}

void CApp::DoAppExitStuff() {
    if (IsAppQuitting()) return;
    if (CPreviewWindow* previewWindow = GetPreviewWindow()) previewWindow->StopTimer();
    DebugLog(kDebugLogApplication, "1.CApp::DoAppExitStuff");
    CheckDllFragmentation(false);
    SetAppQuitting();
    CThreadManager::Get().StopAllThreads();
    DebugLog(kDebugLogApplication, "6.CApp::DoAppExitStuff");
}

void CApp::SaveToolWindowStates() {
    CProgressPC* window = GetProgressWindow();
    if (!window) return;
    window->Hide();
    m_pPreferences->StoreWindowState(*window, kProgressWindowState, false);
}

void CApp::WriteApplicationVersion() {
    if (GetVersionText().IsEmpty() || !m_pPreferences) return;
    LTCIniFile file(CPreferencesPC::GetUserLinksIniPath().String());
    if (file.Load()) file.SetString("kApplicationVersionSection", "kApplicationVersionKey", GetVersionText());
}

int CApp::ExitInstance() {
    // Who comes here unprepared leaves the objects alone.
    const bool wasPrepared = IsAppQuitting() && m_pPreferences;
    if (CPreviewWindow* previewWindow = GetPreviewWindow()) previewWindow->StopTimer();
    WriteApplicationVersion();
    if (std::exchange(m_exitDone, true)) return 0;
    DebugLog(kDebugLogApplication, "ENTER ExitInstance");
    DebugLog(kDebugLogApplication, "1.ExitInstance");
    DebugLog(kDebugLogApplication, "2.ExitInstance");
    SetAppQuitting();
    const bool allStopped = CThreadManager::Get().StopAllThreads();
    if (wasPrepared) {
        DebugLog(kDebugLogApplication, "4.ExitInstance");
        m_pPreferences->SavePreferences();
        CLocationManager::Get().Save();
    }
    DestroyDebugConsole();
    const int exitCode = CWinApp::ExitInstance();
    // A worker that doesn't end may still use any of the objects.
    if (!allStopped) ExitProcess(exitCode);
    if (wasPrepared) FreeObjects();
    return exitCode;
}

void CApp::FreeObjects() {
    DebugLog(kDebugLogApplication, "5.ExitInstance");
    m_pVersionInfo.reset();
    m_pToolManager.reset();
    std::unique_ptr<CImageCorrection> correction = m_pPreferences->TakeImageCorrection();
    // The sources of the image data work with it until they are gone.
    const std::unique_ptr<CImageDescription> description = m_pPreferences->TakeImageDescription();
    m_pPreferences.reset();
    DebugLog(kDebugLogApplication, "6.ExitInstance");
    m_pColorManager.reset();
    DebugLog(kDebugLogApplication, "7.ExitInstance");
    correction.reset();
    DebugLog(kDebugLogApplication, "8.ExitInstance");
    m_pImageData.reset();
    CDriverDevices::Get().ReleaseAllDevices();
    CStillImageManager::DestroyInstance();
    FreeASPI();
    DeleteCameraPreferences();
    DebugLog(kDebugLogApplication, "25.ExitInstance");
    DestroyMessageFactory();
    DebugLog(kDebugLogApplication, "27.ExitInstance");
    ReleaseStreamFactory();
    DebugLog(kDebugLogApplication, "28.ExitInstance");
    ReleaseSingleInstance();
    DebugLog(kDebugLogApplication, "*Date:%s********", static_cast<const char*>(GetDateTimeText()));
    DebugLog(kDebugLogApplication, "*LUMIVISTA SHUTDOWN EXIT ExitInstance*");
    DebugLog(kDebugLogApplication, "**************************************\n");
    FreeDebugOptions();
    m_pSetups.reset();
}
