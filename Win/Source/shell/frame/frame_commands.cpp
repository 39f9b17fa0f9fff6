// The commands of the main menu that the main frame carries out itself.
#include <algorithm>

#include "Win/Cross/Source/diagnostics/debug_log.h"
#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/browser/properties/qvx_info_window.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/framework/diagnostics/dlg_scsi_dbg.h"
#include "Win/Source/preview/controls/form_controls.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/service/service_commands.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/busy.h"
#include "Win/Source/shell/debug/debug_value_dialog.h"
#include "Win/Source/shell/frame/main_frame.h"
#include "Win/Source/shell/tool_windows/tool_windows.h"
#include "engine/foundation/application/application_services.h"

namespace {

bool AreServiceKeysDown() {
    return IsShiftKeyDown() && IsControlKeyDown();
}

// A properties window stores its texts then, which has to wait for a device at work.
bool CanClose(const CWnd& window) {
    return window.IsWindowVisible() && !(CBusyLock::IsBusy() && dynamic_cast<const CQvxInfoWindow*>(&window));
}

// The one in front, or with the main window in front the topmost tool window. Null when there is none.
CWnd* FindWindowToClose(const CWnd* mainFrame) {
    CWnd* front = CWnd::GetForegroundWindow();
    if (front != mainFrame) return front && CanClose(*front) ? front : nullptr;
    const std::vector<CWnd*> tools = GetApp()->GetToolWindows().GetWindowsOfMode();
    for (CWnd* window : CWnd::GetTopLevelWindows()) {
        const bool isTool = std::ranges::count(tools, window) > 0 || dynamic_cast<CQvxInfoWindow*>(window);
        if (isTool && CanClose(*window)) return window;
    }
    return nullptr;
}

}  // namespace

// A size that is still being typed is the picture's before the command looks at it. Undo sees to that itself.
bool CMainFrame::OnCommand(WPARAM wParam, LPARAM lParam) {
    const bool isMenuCommand = lParam == 0 && LOWORD(wParam) != ID_EDIT_UNDO;
    if (isMenuCommand && m_PreviewWindow && !IsAppQuitting())
        m_PreviewWindow->GetControls().outputSize.CommitPendingEdit();
    return CMDIFrameWnd::OnCommand(wParam, lParam);
}

void CMainFrame::OnUpdateSheetCommand(CCmdUI* item) {
    item->Enable(!CBusyLock::IsBusy());
}

void CMainFrame::OnSetup() {
    CPreviewWindow* form = GetMainPreviewWindow();
    if (!form || CBusyLock::IsBusy()) return;
    AreServiceKeysDown() ? RunSetupServiceCommand() : RunSetupSheet(*form);
}

void CMainFrame::OnPreferences() {
    CPreviewWindow* form = GetMainPreviewWindow();
    if (!form || CBusyLock::IsBusy()) return;
    if (!AreServiceKeysDown()) return RunPreferencesSheet(*form);

    CDebugValueDialog dialog;
    DoModalWithAppDisabled(&dialog);
    if (!IsAppQuitting()) form->SetupControlsForDevice(false);
}

void CMainFrame::OnTestScsiDbg() {
    if (!m_pScsiDebugDialog) m_pScsiDebugDialog = std::make_unique<CDlgScsiDbg>();
    m_pScsiDebugDialog->Toggle(this);
}

// With Ctrl held the search is written to the log.
void CMainFrame::OnDevices() {
    CPreviewWindow* form = GetMainPreviewWindow();
    if (!form || CBusyLock::IsBusy()) return;
    const bool wasLogging = IsDebugLogEnabled();
    const bool logs = wasLogging || IsControlKeyDown();
    DebugOptions::LogEvent = logs;
    form->ShowDeviceList();
    DebugOptions::LogEvent = wasLogging;
    if (!logs || IsAppQuitting()) return;
    CString text;
    text.Format(GetLocalizedString("The device log file \"%s\" is created/updated.", 41774),
                GetLogFilePath());
    ShowMessageBox(text);
}

void CMainFrame::OnUpdateDelete(CCmdUI* item) {
    const CCaptureFlow* flow = m_PreviewWindow ? m_PreviewWindow->GetCaptureFlow() : nullptr;
    item->Enable(flow && flow->IsCurrentImageReal() && !CBusyLock::IsBusy());
}

void CMainFrame::OnDelete() {
    if (m_PreviewWindow) m_PreviewWindow->DeleteSelectedImages();
}

void CMainFrame::OnUpdateCloseWindow(CCmdUI* item) {
    item->Enable(FindWindowToClose(this) != nullptr);
}

void CMainFrame::OnCloseWindow() {
    if (const CWnd* window = FindWindowToClose(this)) window->SendMessage(WM_CLOSE);
}
