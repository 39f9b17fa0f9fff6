#include "Win/Source/preview/capture/free_windows.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "Win/Cross/Source/windows/progress_pc.h"
#include "Win/Source/browser/viewer/icon_viewer.h"
#include "Win/Source/browser/window/icon_window.h"
#include "Win/Source/framework/windows/window_functions.h"
#include "Win/Source/preview/controls/form_controls.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/remote/server_dialog.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/busy.h"
#include "Win/Source/shell/frame/main_frame.h"
#include "Win/Source/shell/tool_windows/tool_windows.h"
#include "Win/Source/tools/tool_window.h"
#include "engine/foundation/application/application_services.h"
#include "platform/window/dialogs/message_box.h"
#include "platform/window/user_beside_work.h"

constexpr std::int32_t kBusyText = 41922;

static int s_refusedInput = 0;

static std::vector<const CWnd*> GetFreeWindows() {
    // The buttons of a message box only end it.
    std::vector<const CWnd*> windows{GetRemoteServerDialog(), GetWaitingMessageBox()};
    for (const ToolWindowEntry& entry : GetToolWindowTable())
        if (entry.Has(kToolWatchesWork)) windows.push_back(GetApp()->GetToolWindows().Get(entry.id));
    return windows;
}

// Those that take no input can still be closed.
static void CloseToolWindows() {
    for (const ToolWindowEntry& entry : GetToolWindowTable()) {
        CWnd* window = entry.Has(kToolHides) ? GetApp()->GetToolWindows().Get(entry.id) : nullptr;
        MSG message;
        while (WindowIsVisible(window) && PeekMessage(message, window, WM_SYSCOMMAND, WM_SYSCOMMAND))
            message.wParam == SC_CLOSE ? window->SendMessage(WM_CLOSE) : DispatchMessage(message);
    }
}

static CWnd* FindNameField() {
    const CIconViewer* thumbnails = CIconViewer::GetThumbnailsViewer();
    return thumbnails ? thumbnails->GetParent()->GetDlgItem(Viewer::kNewImageNameEdit) : nullptr;
}

CFreeWindows::CFreeWindows(bool isSeries) : m_isSeries(isSeries) {
    if (CIconWindow* window = m_isSeries ? GetApp()->GetBrowserWindow() : nullptr) window->HoldName();
    s_refusedInput = CountRefusedInput();
    const CMainFrame* frame = GetApp()->GetMainFrame();
    // Not the frame itself, which has the menus.
    for (const CWnd* part : frame->GetChildren())
        m_blocks.emplace_back(part);
    const std::vector<const CWnd*> free = GetFreeWindows();
    for (const CWnd* window : CWnd::GetTopLevelWindows()) {
        // The shot may have come into a longer run, which its Stop button ends. What is clicked in a dialog
        // waits for the end of the shot, which changes nothing there.
        const bool isFree = std::ranges::count(free, window) > 0 || window->IsInModalLoop() ||
                            dynamic_cast<const CProgressPC*>(window) != nullptr;
        if (window != frame && window->IsWindowVisible() && !isFree) m_blocks.emplace_back(window);
    }
    for (CIconViewer* viewer : {CIconViewer::GetThumbnailsViewer(), CIconViewer::GetImportViewer()})
        if (viewer) viewer->BeginLateClicks();
}

CFreeWindows::~CFreeWindows() {
    if (CIconWindow* window = m_isSeries ? GetApp()->GetBrowserWindow() : nullptr) window->ReleaseName();
    for (CIconViewer* viewer : {CIconViewer::GetThumbnailsViewer(), CIconViewer::GetImportViewer()})
        if (viewer) viewer->EndLateClicks();
}

void CFreeWindows::Serve() {
    if (IsAppQuitting()) return;
    // The server answers its clients through its window, hidden or not.
    for (const CWnd* window : GetFreeWindows())
        if (WindowIsVisible(window) || window == GetRemoteServerDialog()) ServeWindow(window);
    for (CWnd* window : CWnd::GetTopLevelWindows())
        if (auto* run = dynamic_cast<CProgressPC*>(window)) static_cast<void>(run->CheckStopButton());
    ServeWindow(FindNameField());
    CPreviewWindow& form = *GetApp()->GetPreviewWindow();
    ServeWindow(form.GetControls().outputSize.GetHeldField());
    form.NoteShotsBetweenKeys();
    CloseToolWindows();
    // What would disturb the work is grey as long as the program is busy.
    if (CBusyLock::IsBusy()) ServeWindow(GetApp()->GetMainFrame(), WM_KEYFIRST, WM_COMMAND);
    const int refusedInput = CountRefusedInput();
    if (std::exchange(s_refusedInput, refusedInput) != refusedInput) SetMainStatusText(kBusyText);
}
