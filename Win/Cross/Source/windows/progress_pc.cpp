#include "Win/Cross/Source/windows/progress_pc.h"

#include <algorithm>
#include <string_view>

#include "Win/Cross/Source/diagnostics/debug_options.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "engine/foundation/application/application_services.h"

namespace {

CProgressPC* currentProgress = nullptr;

CString MessageOfRun(const char* title) {
    const std::string_view kind = title ? title : "R";
    if (kind == "R") return GetLocalizedString("Creating preview", 41561);
    if (kind == "P") return GetLocalizedString("Preparing scanner...", 41562);
    if (kind == "W") return GetLocalizedString("White sheet calibration", 41563);
    if (kind == "C") return GetLocalizedString("CCD calibration", 41564);
    return title;
}

// Windows that stay usable beside the work, such as the batch list, have keys of their own.
bool IsForAnotherWindow(const MSG& message, const CWnd& progress) {
    const CWnd* target = CWnd::FromHandlePermanent(message.hwnd);
    const CWnd* window = target ? target->GetTopLevelParent() : nullptr;
    return window && window != &progress && window->IsWindowEnabled();
}

}  // namespace

CProgressPC::CProgressPC(int templateId, PositionCallback callback, CWnd* parent, bool createNow)
    : CDlgInfo(parent, templateId), m_callback(std::move(callback)) {
    if (createNow) Create();
}

CProgressPC::~CProgressPC() {
    if (currentProgress == this) currentProgress = nullptr;
}

void CProgressPC::SetPosition(std::uint32_t position) {
    m_progressBar.SetPos(static_cast<int>(position));
    if (m_callback) m_callback(position, m_rangeStart, m_rangeEnd);
    if (position == m_shownPosition) return;
    m_shownPosition = position;
    const CString percentage = GetPercentageText(position);
    if (m_percentage.GetWindowText() != percentage) m_percentage.SetWindowText(percentage);
}

// The next whole per cent above half of one, so that the last steps show 100.
CString CProgressPC::GetPercentageText(std::uint32_t position) const {
    if (position == 0 || m_rangeEnd == 0) return {};
    const std::uint64_t doubleRange = 2 * std::uint64_t{m_rangeEnd};
    const std::uint64_t percentage =
        (200 * std::uint64_t{position} + m_rangeEnd + doubleRange - 1) / doubleRange;
    CString text;
    text.Format("%u%%", std::min<std::uint64_t>(percentage, 100));
    return text;
}

void CProgressPC::Start(std::uint32_t total, const char* title) {
    // A run of several parts is stopped as a whole, also between two of them.
    const bool isStopped = IsActive() && m_stopRequested;
    CProgress::Start(total, title);
    CString message = MessageOfRun(title);
    if (GetDebugOptions()->loopFlags & (kLoopPreview | kLoopFinalScan)) {
        message += GetLocalizedString(" (Looping mode)", 41602);
    }
    SetText(message);
    SetTitle("");
    m_progressBar.SetRange32(0, static_cast<int>(total));
    SetPosition(0);
    currentProgress = this;
    Show(true, true);
    m_stopRequested = isStopped;
}

void CProgressPC::End() {
    CProgress::End();
    if (currentProgress == this) currentProgress = nullptr;
    // Work that shows no progress asks here too, and must not take the user's wish for its own.
    m_wasStopped |= std::exchange(m_stopRequested, false);
    Hide();
}

void CProgressPC::OnCancel() {
    CDlgInfo::OnCancel();
    // Whoever clicks as the window goes means the run that it was for.
    m_wasStopped |= !IsActive();
}

bool CProgressPC::CheckCancel() {
    HandleMessages(nullptr);
    return IsStopRequested();
}

bool CProgressPC::CheckStopButton() {
    if (IsWindowVisible()) HandleMessages(this);
    return IsStopRequested();
}

// A few at a time: the Stop button works, and the operation goes on.
void CProgressPC::HandleMessages(const CWnd* window) {
    MSG message;
    for (int attempt = 0; attempt < 5; ++attempt) {
        if (!PeekMessage(message, window)) continue;
        const bool isOwnKey =
            message.message == WM_KEYDOWN && IsWindowVisible() && !IsForAnotherWindow(message, *this);
        if (isOwnKey && message.wParam == VK_ESCAPE) OnCancel();
        // A tabulator that is typed for another window would lead to the Stop button, and the next blank
        // press it.
        else if (!isOwnKey || message.wParam != VK_TAB)
            DispatchMessage(message);
    }
}

void CProgressPC::ReportStatus(bool transmission, std::int32_t resolution, std::int32_t sweep) {
    const char* source =
        transmission ? GetLocalizedString("transmission", 41448) : GetLocalizedString("reflective", 41449);
    CString text;
    text.Format(GetLocalizedString("Calibrating %s - resolution %i dpi - sweep %i", 41447), source,
                resolution, static_cast<std::uint16_t>(sweep));
    SetText(text);
}

void CProgressPC::ShowNotice(std::int32_t index) {
    constexpr UINT notices[] = {41451, 41472};
    if (index >= 0 && index < std::ssize(notices)) ShowMessageBoxID(notices[index], MB_OK);
}

bool CProgressPC::AskContinue(std::int32_t index) {
    constexpr UINT questions[] = {41450, 41469, 41470, 41471};
    if (index < 0 || index >= std::ssize(questions)) return false;
    // New settings that were found without the focus sheet would blur each later scan.
    const UINT standard = index == 0 ? MB_DEFBUTTON2 : MB_DEFBUTTON1;
    return ShowMessageBoxID(questions[index], MB_OKCANCEL | standard) == static_cast<int>(IDOK);
}

void CProgressPC::SetCancelable(bool cancelable) {
    CProgress::SetCancelable(cancelable);
    ShowStopButton(cancelable);
    m_progressBar.ShowWindow(cancelable ? SW_SHOW : SW_HIDE);
    if (!cancelable) SetWindowText(GetLocalizedString("LumiVista Message", 41785));
}

CProgressPC* CProgressPC::GetCurrent() {
    return currentProgress;
}

bool CProgressPC::ShowCurrent(bool show) {
    return currentProgress && currentProgress->ShowWindow(show ? SW_SHOW : SW_HIDE);
}
