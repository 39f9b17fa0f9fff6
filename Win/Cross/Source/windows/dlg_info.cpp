#include "Win/Cross/Source/windows/dlg_info.h"

#include <optional>
#include <utility>

#include "Win/Cross/Source/diagnostics/debug_options.h"
#include "Win/Cross/Source/windows/main_windows.h"
#include "engine/foundation/application/application_services.h"
#include "platform/window/application.h"
#include "platform/window/controls/notifications.h"
#include "platform/window/dialogs/data_exchange.h"
#include "platform/window/drawing/icons.h"
#include "platform/window/user_beside_work.h"

namespace {

constexpr UINT kHeading = 1068;
constexpr UINT kDetail = 1069;
constexpr UINT kPercentage = 1070;
constexpr UINT kProgressBar = 1127;
constexpr int kProgramIcon = 110;

void SetTextIfChanged(CWnd& control, const char* text) {
    if (control.GetWindowText() != text) control.SetWindowText(text);
}

}  // namespace

CDlgInfo::CDlgInfo(CWnd* parent, int templateId)
    : CDialog(templateId == -1 ? kTemplate : static_cast<UINT>(templateId), parent) {}

CDlgInfo::~CDlgInfo() {
    if (m_hWnd) DestroyWindow();
}

bool CDlgInfo::Create() {
    return Create(m_templateId, m_pParentWnd);
}

void CDlgInfo::Show(bool showStopButton, bool showProgress) {
    const CWnd* mainWindow = AfxGetMainWnd();
    // The user may be writing in another program meanwhile.
    const bool isElsewhere = !GetActiveWindow() && mainWindow && mainWindow->IsWindowVisible();
    if (!IsWindowVisible()) {
        const CWnd* focus = GetFocus();
        m_formerFocus = focus ? focus->m_hWnd : nullptr;
        KeepTextFrom(*this, m_formerFocus);
    }
    // One that was made before the main window could otherwise be clicked behind it.
    if (m_hWnd && !GetOwner()) SetOwner(AfxGetMainWnd());
    EnableApplicationWindows(false);
    m_holdsMainWindows = true;
    const std::optional<UserPress> press = GetLastPress();
    // Properties, for example, go on beside the work.
    const CWnd* const active = GetActiveWindow();
    const bool isTyping = press && press->isTyping && active && active != this && active->IsWindowEnabled();
    m_stopRequested = false;
    EnableWindow(true);
    SetProgressVisible(showProgress);
    ShowStopButton(showStopButton);
    ShowWindow(isElsewhere || isTyping ? SW_SHOWNA : SW_SHOWNORMAL);
    // Not on Stop: somebody who is typing would press it with the next blank.
    if (!isElsewhere && !isTyping) SetFocus();
    Invalidate();
    UpdateWindow();
}

void CDlgInfo::Hide() {
    Release();
    ReturnFocus();
    ShowWindow(SW_HIDE);
}

void CDlgInfo::SetProgressVisible(bool visible) {
    m_progressBar.ShowWindow(visible ? SW_SHOW : SW_HIDE);
    if (!visible) Release();
}

void CDlgInfo::ShowStopButton(bool show) {
    m_stopButton.ShowWindow(show ? SW_SHOW : SW_HIDE);
}

void CDlgInfo::SetHeadingText(const char* text) {
    SetTextIfChanged(m_heading, text);
}

void CDlgInfo::SetDetailText(const char* text) {
    SetTextIfChanged(m_detail, text);
}

bool CDlgInfo::IsStopRequested() {
    if (IsAppQuitting()) m_stopRequested = true;
    return m_stopRequested;
}

void CDlgInfo::DoDataExchange(CDataExchange* exchange) {
    CDialog::DoDataExchange(exchange);
    DDX_Control(exchange, kDetail, m_detail);
    DDX_Control(exchange, kHeading, m_heading);
    DDX_Control(exchange, kPercentage, m_percentage);
    DDX_Control(exchange, kProgressBar, m_progressBar);
}

bool CDlgInfo::OnInitDialog() {
    m_stopButton.SubclassDlgItem(IDCANCEL, this);
    m_stopButton.SetThemeHelper(&m_themeHelper);
    // Nor may the Tab of somebody who is typing lead there. Escape stops.
    m_stopButton.ModifyStyle(WS_TABSTOP, 0);
    CDialog::OnInitDialog();
    m_progressBar.ShowWindow(SW_SHOW);
    m_percentage.SetWindowText("");
    SetIcon(LoadIcon(kProgramIcon), false);
    return true;
}

void CDlgInfo::OnCancel() {
    // Escape and the close box must not free the main windows while firmware is written, for example.
    if (IsWindowVisible() && !m_stopButton.IsWindowVisible()) return;
    // A test run that repeats itself ends with the pass at hand.
    GetDebugOptions()->loopFlags &= ~(kLoopPreview | kLoopFinalScan);
    m_stopRequested = true;
    Release();
    // A live picture moves in the active window only, and after Stop it rests.
    CWnd* former = FromHandlePermanent(m_formerFocus);
    if (former && (former->SendMessage(WM_GETDLGCODE) & DLGC_HASSETSEL)) ReturnFocus();
    CDialog::OnCancel();
}

void CDlgInfo::OnDestroy() {
    Release();
    ShowWindow(SW_HIDE);
    CDialog::OnDestroy();
}

// The user goes on typing where they were: in the main window, letters are commands.
void CDlgInfo::ReturnFocus() {
    const HWND focus = std::exchange(m_formerFocus, nullptr);
    const HWND field = GetKeptField(*this);
    CWnd* former = FromHandlePermanent(field ? field : focus);
    if (former && former->IsWindowVisible() && GetActiveWindow() == this) former->SetFocus();
}

void CDlgInfo::Release() {
    if (IsAppQuitting()) return;
    // Another operation may have disabled them too.
    if (std::exchange(m_holdsMainWindows, false)) EnableApplicationWindows(true);
    EnableWindow(false);
}
