#include "Win/Source/shell/frame/main_frame.h"

#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/framework/diagnostics/dlg_scsi_dbg.h"
#include "Win/Source/framework/diagnostics/ui_message_poster.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/remote/remote_event_queue.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/busy.h"
#include "Win/Source/shell/commands/command_ids.h"
#include "Win/Source/shell/debug/debug_console.h"
#include "Win/Source/shell/start/single_instance.h"
#include "engine/foundation/application/application_services.h"
#include "platform/window/desktop.h"
#include "platform/window/system_notices.h"
#include "platform/window/user_beside_work.h"

namespace {

constexpr std::int32_t kMainMenu = 111;
constexpr std::int32_t kToolbar = 110;
constexpr UINT kMessageMediaChanged = 1112;
constexpr CSize kLeastSize(200, 200);
// In a lower window the form's controls may have to scroll.
constexpr int kHeightForPanel = 680;
constexpr std::uintptr_t kStatusTimer = 396;
constexpr std::uintptr_t kIdleTimer = 397;
constexpr UINT kStatusTimerMilliseconds = 55;
// Between the message pane's end and the preview's picture.
constexpr int kGapBeforePreview = 9;

}  // namespace

CMainFrame::CMainFrame() : m_RemoteEventQueue(std::make_unique<CRemoteEventQueue>()) {}

CMainFrame::~CMainFrame() {
    DestroyWindow();
    if (CApp* app = GetApp(); app && app->GetMainFrame() == this) app->SetMainFrame(nullptr);
}

const MessageMap& CMainFrame::GetMessageMap() const {
    static const MessageMap map(CMDIFrameWnd::GetMessageMap(),
                                {
                                    On::RegisteredMessage(kComeToFrontMessage, &CMainFrame::OnComeToFront),
                                    On::RegisteredMessage(kHandOverMessage, &CMainFrame::OnHandOverMessage),
                                    On::Message(kMessageUITextWaiting, &CMainFrame::OnDebugLinesWaiting),
                                    On::Message(WM_DEVICECHANGE, &CMainFrame::OnDeviceChange),
                                    On::Message(kMessageMediaChanged, &CMainFrame::OnMediaChanged),
                                    On::Command(kCommandPreferences, &CMainFrame::OnPreferences),
                                    On::Update(kCommandPreferences, &CMainFrame::OnUpdateSheetCommand),
                                    On::Command(kCommandSetup, &CMainFrame::OnSetup),
                                    On::Update(kCommandSetup, &CMainFrame::OnUpdateSheetCommand),
                                    On::Message(kMessageRemoteEventsWaiting, &CMainFrame::RunRemoteEvent),
                                    On::Command(kCommandServerSetup, &CMainFrame::OnServerSetup),
                                    On::Update(kCommandServerSetup, &CMainFrame::OnUpdateServerSetup),
                                    On::Command(kCommandScsiDebug, &CMainFrame::OnTestScsiDbg),
                                    On::Command(kCommandDevices, &CMainFrame::OnDevices),
                                    On::Update(kCommandDevices, &CMainFrame::OnUpdateSheetCommand),
                                    On::Command(kCommandDelete, &CMainFrame::OnDelete),
                                    On::Update(kCommandDelete, &CMainFrame::OnUpdateDelete),
                                    On::Command(kCommandCloseWindow, &CMainFrame::OnCloseWindow),
                                    On::Update(kCommandCloseWindow, &CMainFrame::OnUpdateCloseWindow),
                                });
    return map;
}

bool CMainFrame::PreCreateWindow(CREATESTRUCT& create) {
    // The preview window writes the title.
    create.style = WS_OVERLAPPEDWINDOW;
    // For the first start; later the window comes back to where it was.
    create.rect = MonitorFromPoint(CPoint()).workArea;
    const int spareHeight = std::max(create.rect.Height() - kHeightForPanel, 0);
    create.rect.DeflateRect(create.rect.Width() / 10, std::min(create.rect.Height() / 10, spareHeight / 2));
    return CMDIFrameWnd::PreCreateWindow(create);
}

int CMainFrame::OnCreate(CREATESTRUCT* create) {
    if (CMDIFrameWnd::OnCreate(create) == -1) return -1;
    if (!m_wndStatusBar.Create(this)) return -1;
    RecalcLayout();
    GetDebugLineQueue().SetTargetWindow(m_hWnd);
    ListenForInstances();
    ReceiveSystemNotices(m_hWnd, kMessageMediaChanged);
    return 0;
}

void CMainFrame::OnDestroy() {
    ReceiveSystemNotices(nullptr, 0);
    CMDIFrameWnd::OnDestroy();
}

// In another program somebody may copy the shown picture's file, or move it to another folder, and wants it
// as it is shown.
void CMainFrame::OnActivateApp(bool active) {
    CMDIFrameWnd::OnActivateApp(active);
    if (active || IsAppQuitting() || CBusyLock::IsBusy() || IsModalDialogOpen() || !m_PreviewWindow) return;
    CCaptureFlow* flow = m_PreviewWindow->GetCaptureFlow();
    if (flow && flow->IsIdle()) flow->StoreChangedSettingsIfPossible();
}

CMenu* CMainFrame::BuildMainMenu() {
    if (!m_MainMenu && m_MainMenu.LoadMenu(kMainMenu)) m_MainMenu.LoadToolbar(kToolbar);
    return &m_MainMenu;
}

bool CMainFrame::PreTranslateMessage(MSG* message) {
    // Return goes on to the next field instead of pressing a button. From the picture it leads nowhere: the
    // next arrow key would change what has the keyboard then.
    if (message->message == WM_KEYDOWN && message->wParam == VK_RETURN) {
        const CWnd* const receiver = FromHandle(message->hwnd);
        if (receiver == this || receiver == GetPreview()) return true;
        message->wParam = VK_TAB;
    }
    return CMDIFrameWnd::PreTranslateMessage(message);
}

void CMainFrame::OnClose() {
    if (!m_bCloseRequested) {
        PostMessage(WM_COMMAND, ID_APP_EXIT);
        return;
    }
    if (CApp* app = GetApp()) {
        app->SaveToolWindowStates();
        app->DoAppExitStuff();
    }
    CMDIFrameWnd::OnClose();
}

void CMainFrame::CloseForExit() {
    m_bCloseRequested = true;
    SendMessage(WM_CLOSE);
}

void CMainFrame::RequestIdleIn(UINT milliseconds) {
    SetTimer(kIdleTimer, milliseconds);
}

void CMainFrame::OnTimer(std::uintptr_t id) {
    if (id == kStatusTimer && m_statusTimerRuns) {
        m_wndStatusBar.StepPreviewAnimation();
    } else if (id == kDeviceRescanTimer) {
        UpdateDeviceList();
    } else if (id == kIdleTimer) {
        KillTimer(kIdleTimer);
        GetApp()->OnIdle(1);
    } else {
        CMDIFrameWnd::OnTimer(id);
    }
}

void CMainFrame::OnDropFiles(const DroppedFiles& files) {
    if (CPreview* view = GetPreview()) view->OnDropFiles(files);
}

void CMainFrame::OnGetMinMaxInfo(MINMAXINFO* info) {
    info->ptMinTrackSize = CPoint(kLeastSize.cx, kLeastSize.cy);
    CMDIFrameWnd::OnGetMinMaxInfo(info);
}

void CMainFrame::OnDebugLinesWaiting() {
    FlushDebugConsole();
}

// ---- A second instance of the program

LRESULT CMainFrame::OnComeToFront() {
    if (WouldInterruptUser()) return 0;
    const CCallToFront byUser;
    if (IsIconic()) ShowWindow(SW_RESTORE);
    BringWindowToTop();
    SetForegroundWindow();
    return 0;
}

LRESULT CMainFrame::OnHandOverMessage(WPARAM sender) {
    if (sender == reinterpret_cast<WPARAM>(m_hWnd)) return 0;
    if (IsAppQuitting()) return 0;
    ReceiveHandedOverFiles();
    // Files that come before it is there wait for its timer.
    if (m_PreviewWindow)
        m_PreviewWindow->PostMessage(kMessageOpenPendingFile, reinterpret_cast<WPARAM>(m_hWnd));
    return 1;
}

// ---- The status bar

void CMainFrame::LayoutStatusPanes() {
    if (!m_PreviewWindow) return;
    CRect picture = m_PreviewWindow->GetPictureRect();
    m_wndStatusBar.ScreenToClient(&picture);
    m_wndStatusBar.SetPaneLayout(picture.left - kGapBeforePreview, true);
}

void CMainFrame::SetStatusText(int pane, const char* text, bool update) {
    if (!IsAppQuitting()) m_wndStatusBar.SetPaneText(pane, text, update);
}

void CMainFrame::StartStatusTimer(const char* text) {
    if (IsAppQuitting()) return;
    if (!m_statusTimerRuns) m_statusTimerRuns = SetTimer(kStatusTimer, kStatusTimerMilliseconds) != 0;
    if (m_statusTimerRuns) m_wndStatusBar.StartPreviewAnimation(text);
}

void CMainFrame::StopStatusTimer() {
    if (IsAppQuitting() || !m_statusTimerRuns) return;
    KillTimer(kStatusTimer);
    m_statusTimerRuns = false;
    m_wndStatusBar.StopPreviewAnimation();
}

void CMainFrame::SetDeviceState(int state, bool force, const char* text) {
    if (!IsAppQuitting()) m_wndStatusBar.SetDeviceText(text, state, force);
}

int CMainFrame::GetDeviceState() const {
    return IsAppQuitting() ? 0 : m_wndStatusBar.GetDeviceState();
}
