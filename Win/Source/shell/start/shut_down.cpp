// How the program ends: the Exit command or the closed main window ends what still works and sets the
// quitting flag, then the message loop ends, and ExitInstance frees what start-up made.
#include <optional>

#include "Win/Cross/Source/colour/icm_color_manager.h"
#include "Win/Cross/Source/devices/driver_devices.h"
#include "Win/Cross/Source/devices/scsi_access.h"
#include "Win/Cross/Source/devices/still_image_manager.h"
#include "Win/Cross/Source/diagnostics/debug_log.h"
#include "Win/Cross/Source/files/file_fetcher.h"
#include "Win/Cross/Source/files/stream_factory_pc.h"
#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Cross/Source/settings/ini_file.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Cross/Source/system/file_version_info.h"
#include "Win/Cross/Source/texts/message_factory_pc.h"
#include "Win/Cross/Source/threads/thread_manager.h"
#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Source/batch/dlg_tool_batch_scan.h"
#include "Win/Source/browser/properties/qvx_info_window.h"
#include "Win/Source/browser/window/icon_window.h"
#include "Win/Source/framework/application_state.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/framework/diagnostics/module_check.h"
#include "Win/Source/framework/dialogs/location_manager.h"
#include "Win/Source/framework/system/tone_generator.h"
#include "Win/Source/framework/texts/text_functions.h"
#include "Win/Source/preview/capture/next_capture.h"
#include "Win/Source/preview/controls/form_controls.h"
#include "Win/Source/preview/diagnostics/off_screen_param_window.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/remote/server_dialog.h"
#include "Win/Source/setups/tasks/task_window.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/busy.h"
#include "Win/Source/shell/debug/debug_console.h"
#include "Win/Source/shell/frame/main_frame.h"
#include "Win/Source/shell/splash/about_dlg.h"
#include "Win/Source/shell/start/single_instance.h"
#include "Win/Source/shell/start/unsaved_files.h"
#include "Win/Source/shell/tool_windows/find_tool_window.h"
#include "Win/Source/shell/tool_windows/tool_windows.h"
#include "Win/Source/tools/live_video/live_video_window.h"
#include "common/clock.h"
#include "common/scoped_value.h"
#include "engine/camera/camera.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/texts/catalogue.h"
#include "engine/imagemodel/preferences/camera_preferences.h"
#include "engine/imagemodel/setups/setup_handler.h"
#include "engine/rawfiles/tasks/task_manager.h"
#include "platform/window/desktop.h"
#include "platform/window/dialogs/message_box.h"
#include "platform/window/session.h"
#include "platform/window/user_beside_work.h"

namespace {

constexpr std::int32_t kStopTasksQuestion = 16;

void LogPreparation(int step) {
    DebugLog(kDebugLogApplication, "%d.CApp::DoAppExitStuff", step);
}

void LogExit(int step) {
    DebugLog(kDebugLogApplication, "%d.ExitInstance", step);
}

bool IsCalibrating(const CPreviewWindow* form) {
    return form && form->IsServiceCommandRunning();
}

// What the program reads for itself, thumbnails and calibrations, is not worth a question.
bool HasOpenUserTasks(const CTaskManager& tasks) {
    return tasks.HasOpenTasks(TaskKind::kSave) || tasks.HasOpenTasks(TaskKind::kPreprocess);
}

// Before the quitting flag is set, at which workers drop what they do: a capture that is on its way into its
// file gets there, and one that is being developed stays in its file as it was taken.
void FinishWork(CPreviewWindow& form) {
    form.StopTimer();
    CCaptureFlow* flow = form.GetCaptureFlow();
    if (!flow) return;
    form.GetPreview()->StopRendering();
    flow->StopBackgroundWork();
    const CNextCapture capture(form);
    flow->LeaveCurrentImage();
    flow->GetTaskManager().CancelAllTasks();
    // The next start goes on as the next capture would have.
    if (!form.IsCameraMode() || form.HasForeignSettings()) return;
    capture.TakeOver();
    flow->FitCropToNextCapture();
}

}  // namespace

// --- The Exit command ---

// What runs further down the stack would find its windows gone.
bool CApp::MustDeferExit() const {
    return m_nIdleDepth != 0 || CBusyLock::IsBusy() || IsModalDialogOpen();
}

// At a shutdown nobody may be there to close what only tells something.
static void CloseUnreadNotice() {
    if (!IsAskedToEnd()) return;
    if (const std::optional<CString> text = CloseWaitingNotice())
        DebugLog(kDebugLogAlways, "Closed by the end of the session: %s", text->String().c_str());
}

bool CApp::RetryPendingExit() {
    if (!IsExitPending() || !m_pMainFrame) return false;
    if (MustDeferExit()) {
        CloseUnreadNotice();
        return false;
    }
    SetExitPending(false);
    return m_pMainFrame->PostMessage(WM_COMMAND, ID_APP_EXIT);
}

void CApp::OnExit() {
    // A back that is asked for its last shots may have to start first, and the user be impatient.
    if (m_isExiting) return;
    const ScopedValue exiting(m_isExiting, true);
    // Whoever logs out is asked in front of all programs.
    const CCallToFront byUser;
    CPreviewWindow* form = GetPreviewWindow();
    if (form && form->IsFullScreen()) form->ExitSlideShow();
    SetExitPending(!IsCalibrating(form) && MustDeferExit());
    if (IsExitPending()) return;
    const bool isAgreed = IsCalibrating(form) || ConfirmExit();
    // The user stays, or knows.
    if (!isAgreed || !IsAskedToEnd()) ForgetUnsavedFiles();
    if (!isAgreed) return RefuseToEnd();
    DoAppExitStuff();
    if (!IsAppQuitting()) return RefuseToEnd();
    if (m_pMainFrame) m_pMainFrame->CloseForExit();
    PostQuitMessage(0);
}

// The back forgets them when it is switched off.
static bool ConfirmLeavingShots(const CPreviewWindow& form) {
    return !form.HasWaitingShots() ||
           ShowMessageBox(
               GetLocalizedString("What was last taken at the camera still waits in the camera back, "
                                  "since it could not be stored. Do you want to exit?",
                                  62250),
               MB_YESNO | MB_DEFBUTTON2) == IDYES;
}

bool CApp::ConfirmExit() {
    CPreviewWindow* form = GetPreviewWindow();
    if (!form || !form->GetCaptureFlow()) return true;
    if (form->GetPreview()->IsScanRunning()) {
        ShowMessageBox(GetLocalizedString("LumiVista is busy! Please wait...", 41922));
        return false;
    }
    form->GetControls().outputSize.CommitPendingEdit();
    const auto isAgreed = [&] {
        // A setup that was chosen for the next film is not for the picture that is shown.
        std::optional<MessageBoxAnswers> nobodyAnswers;
        if (IsAskedToEnd()) nobodyAnswers.emplace([](const MessageBoxRequest&) { return int{IDNO}; });
        form->GetControls().modeSettings.BeginNextFilm(*form, false);
        nobodyAnswers.reset();
        auto* properties = dynamic_cast<CQvxInfoWindow*>(CWnd::GetActiveWindow());
        const auto* batch = FindToolWindow<CDlgToolBatchScan>(ToolWindowId::BatchScan);
        return (!properties || properties->FinishFields()) &&
               (!batch || (IsAskedToEnd() && batch->StoreWaitingFrames()) ||
                batch->ConfirmDropping(m_pMainFrame)) &&
               ConfirmStoppingTasks(*form->GetCaptureFlow()) && form->ConfirmLeavingImage() &&
               form->ConfirmForgettingChanges();
    };
    const auto leavesNoShot = [&] {
        form->FetchLastShots();
        const CBusyLock busy;
        return ConfirmLeavingShots(*form);
    };
    if (isAgreed() && leavesNoShot()) return true;
    SetExitPending(false);
    return false;
}

// They go on meanwhile, and when they have ended there is nothing left to ask. But the user has to learn
// which of them have failed, from the task window.
bool CApp::ConfirmStoppingTasks(CCaptureFlow& flow) {
    const auto countFailures = [&flow] {
        return std::ranges::count(flow.GetTaskManager().GetListedTasks(), kTaskFailed, &CTask::GetState);
    };
    const auto* window = FindToolWindow<CTaskWindow>(ToolWindowId::Tasks);
    const auto failuresBefore = countFailures() - (window ? window->CountFailuresOutOfView() : 0);
    std::vector<std::string> unsaved;
    const auto noteUnsaved = [&] {
        std::vector<std::string> now;
        for (const CTask* task : flow.GetTaskManager().GetListedTasks())
            if (task->GetState() != kTaskSucceeded && task->GetStatusText() != kTaskCancelledText)
                now.push_back(task->GetName() + "  " + task->GetStatusText());
        if (IsAskedToEnd() && now != unsaved) KeepUnsavedFiles(unsaved = std::move(now));
    };
    const auto findAnswer = [&] {
        flow.PollTasks();
        noteUnsaved();
        if (HasOpenUserTasks(flow.GetTaskManager())) return 0;
        return countFailures() == failuresBefore || IsAskedToEnd() ? int{IDYES} : int{IDNO};
    };
    return findAnswer() != 0 ||
           ShowMessageBoxUntil(GetCatalogueText(kMessComfirm, kStopTasksQuestion).c_str(), MB_YESNO,
                               findAnswer) == IDYES;
}

void CApp::DoAppExitStuff() {
    if (IsAppQuitting()) return;
    LogPreparation(1);
    CPreviewWindow* form = GetPreviewWindow();
    if (IsCalibrating(form)) {
        ShowMessageBox(GetLocalizedString("Please wait for the calibration to finish.", 41713));
        return;
    }
    {
        const CWaitCursor wait;
        CAboutDlg::DestroyCurrent();
        // A text that is still being typed there goes to its file.
        if (auto* info = dynamic_cast<CQvxInfoWindow*>(CWnd::GetActiveWindow())) info->SendMessage(WM_CLOSE);
        if (form) FinishWork(*form);
        if (const auto* batch = FindToolWindow<CDlgToolBatchScan>(ToolWindowId::BatchScan))
            IsAskedToEnd() ? static_cast<void>(batch->StoreWaitingFrames()) : batch->ForgetStoredFrames();
        CheckDllFragmentation();
        SetAppQuitting();
        LogPreparation(2);
        DestroyOffScreenParamWindow();
        DestroyServerWindow();
        LogPreparation(3);
        CloseImportWindow();
        LogPreparation(4);
        LogPreparation(5);
        CThreadManager::Get().StopAllThreads();
        LogPreparation(6);
    }
    if (m_zapSettings) {
        m_zapSettings = ShowMessageBox(GetLocalizedString("Zap LumiVista Preferences Folder now?", 41923),
                                       MB_ICONERROR | MB_YESNO | MB_DEFBUTTON2) == IDYES;
    }
}

void CApp::WarnPreferencesFolderZap() {
    m_zapSettings = true;
    const char* warning = GetLocalizedString(
        "The LumiVista Preferences Folder will be deleted when the application quits.", 41926);
    ShowMessageBox(CString(GetLocalizedString("WARNING!", 41930)) + " " + warning, MB_ICONEXCLAMATION);
}

void CApp::StoreWork() try {
    CPreviewWindow* form = GetPreviewWindow();
    if (!IsRunning() || IsAppQuitting() || !form || !form->GetCaptureFlow()) return;
    // What is still being typed there.
    if (auto* info = dynamic_cast<CQvxInfoWindow*>(CWnd::GetActiveWindow())) info->CommitFields();
    form->GetControls().outputSize.CommitPendingEdit();
    form->GetCaptureFlow()->StoreChangedSettingsIfPossible();
    form->GetCaptureFlow()->StoreLeftSettings();
    SaveBrowserState();
    m_pToolWindows->SaveStates();
    SaveSettings();
} catch (const std::exception& failure) {
    DebugLog(kDebugLogAlways, "Not everything was stored: %s", failure.what());
}

// After a crash or a power cut the next pictures go on where these are.
void CApp::KeepChoices(const CPreviewWindow& form) {
    constexpr std::uint64_t pauseInText = 1500;
    const CLiveVideoWindow* live = CLiveVideoWindow::Get();
    // Live video and clients have settings of their own.
    const bool areUsers = !IsRemoteRequestRunning() && !(live && live->IsWindowVisible());
    if (!areUsers || form.IsOperationRunning() || IsModalDialogOpen() || IsUserInAMove(pauseInText)) return;
    for (const CIconWindow* window : GetThumbnailWindows())
        window->NoteState();
    const std::array choices{m_pPreferences->GetIconFolder().GetFullPath(), m_pPreferences->GetIconFileName(),
                             m_pPreferences->GetCurrentSetup(),
                             form.GetCaptureFlow()->GetCurrentImageSpec().GetFullPath()};
    if (std::exchange(m_keptChoices, choices) != choices) m_pPreferences->KeepPreferences();

    // Nor is the work on the shown picture lost, once the user has paused.
    constexpr std::uint64_t pauseInWork = 3000;
    const std::optional<UserPress> press = GetLastPress();
    const bool hasPaused = press && GetTickCount64() - press->time > pauseInWork;
    if (!hasPaused || !form.GetCaptureFlow()->IsIdle()) return;
    if (std::exchange(m_keptPress, press->time) == press->time)
        return form.GetCaptureFlow()->StoreWhereDiskIsBack();
    form.GetCaptureFlow()->StoreChangedSettingsIfPossible();
    form.GetCaptureFlow()->StoreLeftSettings();
}

bool CApp::IsEndUnwelcome() {
    const CPreviewWindow* form = GetPreviewWindow();
    if (!IsRunning() || IsAppQuitting() || !form || !form->GetCaptureFlow()) return false;
    if (MustDeferExit()) return CBusyLock::IsBusy() && !IsModalDialogOpen();
    bool isAsking = false;
    const MessageBoxAnswers answers([&](const MessageBoxRequest&) { return isAsking = true, IDNO; });
    return !ConfirmExit() && isAsking;
}

bool CApp::ConfirmEndOfSession() {
    const CCallToFront byUser;
    // A scan further down the stack can't be waited for here.
    if (MustDeferExit()) return false;
    if (!ConfirmExit()) return false;
    // The Exit that follows asks nothing more about them.
    CTaskManager& tasks = GetPreviewWindow()->GetCaptureFlow()->GetTaskManager();
    if (HasOpenUserTasks(tasks)) tasks.CancelAllTasks();
    return true;
}

// --- After the message loop ---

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
    LogExit(1);
    LogExit(2);
    SetAppQuitting();
    const bool allStopped = CThreadManager::Get().StopAllThreads();
    if (wasPrepared) SaveSettings();
    DestroyDebugConsole();
    const int exitCode = CWinApp::ExitInstance();
    // A worker that doesn't end may still use any of the objects.
    if (!allStopped) ExitProcess(exitCode);
    if (!wasPrepared) return exitCode;
    FreeObjects();
    // The folder of a run with a read-only home goes by itself.
    if (m_zapSettings && AreSettingsKept()) RemoveFolderTree(GetSettingsFolder().String());
    return exitCode;
}

void CApp::SaveSettings() {
    LogExit(3);
    const CScannerSCSI* scanner = GetDeviceScanner();
    if (scanner && scanner->GetModel() != kScannerUnknown)
        m_pPreferences->SetLastScannerValue(scanner->GetModel());
    // The file doesn't tell whose rows they are, so the next start takes them for the default model's.
    if (scanner && scanner->GetModel() == kScannerBirchII) {
        for (std::int32_t key = 0; key < kFormatKeyCount; ++key) {
            const OpticsRow& row = scanner->GetOpticsTable().GetRow(key);
            m_pPreferences->SetCCDPos(key, row.focus);
            m_pPreferences->SetOpticPos(key, row.zoom);
            m_pPreferences->SetDrumPos(key, row.value);
        }
    }
    LogExit(4);
    m_pPreferences->SavePreferences();
    CLocationManager::Get().Save();
}

void CApp::FreeObjects() {
    LogExit(5);
    m_pVersionInfo.reset();
    // After a fatal error the main window is still there. The windows go before all that they show.
    if (m_pMainFrame) m_pMainFrame->DestroyWindow();
    m_pToolWindows->DestroyAll();
    std::unique_ptr<CImageCorrection> correction = m_pPreferences->TakeImageCorrection();
    // The sources of the image data work with it until they are gone.
    const std::unique_ptr<CImageDescription> description = m_pPreferences->TakeImageDescription();
    m_pPreferences.reset();
    LogExit(6);
    m_pColorManager.reset();
    LogExit(7);
    correction.reset();
    LogExit(8);
    m_pImageData.reset();
    LogExit(24);
    DeleteCameraPreferences();
    LogExit(25);
    DestroyMessageFactory();
    LogExit(27);
    ReleaseStreamFactory();
    LogExit(28);
    ReleaseSingleInstance();
    LogExit(30);
    m_pToneGenerator.reset();
    LogExit(31);
    FreeASPI();
    LogExit(32);
    CDriverDevices::Get().ReleaseAllDevices();
    LogExit(33);
    CStillImageManager::DestroyInstance();
    DebugLog(kDebugLogApplication, "*Date:%s********", static_cast<const char*>(GetDateTimeText()));
    DebugLog(kDebugLogApplication, "*LUMIVISTA SHUTDOWN EXIT ExitInstance*");
    DebugLog(kDebugLogApplication, "**************************************\n");
    FreeDebugOptions();
    m_pSetups.reset();
}
