#include "Win/Cross/Source/windows/device_wait.h"

#include "engine/foundation/application/application_services.h"
#include "platform/window/application.h"
#include "platform/window/messages/message.h"

namespace {

constexpr std::int32_t kWaitingText = 47014;
constexpr std::uint64_t kUnnoticedMilliseconds = 3000;
// A command that a healthy device is still working on must end: the next ones count on it.
constexpr std::uint64_t kPatienceMilliseconds = 5000;

// Nobody else looks at the main window's messages during the wait.
bool TakeCloseOfMainWindow() {
    MSG message;
    return AfxGetMainWnd() && PeekMessage(message, AfxGetMainWnd(), WM_SYSCOMMAND, WM_SYSCOMMAND) &&
           message.wParam == SC_CLOSE;
}

}  // namespace

// The live picture only moves in the active window. After Stop it rests, or the next wait would begin at
// once.
CDeviceWait::~CDeviceWait() {
    if (!m_window) return;
    s_endOfLastSeen = GetTickCount64();
    const bool isActive = CWnd::GetActiveWindow() == &*m_window;
    m_window->End();
    CWnd* former = CWnd::FromHandlePermanent(m_formerWindow);
    if (former && isActive && !m_isGivenUp) former->SetForegroundWindow();
}

bool CDeviceWait::Continue() {
    if (!KeepWindowsAlive() || m_givingUp == GivingUp::Never) return true;
    const std::uint64_t elapsed = GetTickCount64() - m_start;
    m_isGivenUp = IsStopRequested(elapsed) && elapsed >= kPatienceMilliseconds;
    return !m_isGivenUp;
}

bool CDeviceWait::IsStopRequested(std::uint64_t elapsed) {
    if (IsAppQuitting()) return true;
    CProgressPC* progress = CProgressPC::GetCurrent();
    if (!progress && !m_window && elapsed >= kUnnoticedMilliseconds && AfxGetMainWnd() &&
        AfxGetMainWnd()->IsWindowVisible()) {
        if (const CWnd* active = CWnd::GetActiveWindow()) m_formerWindow = active->m_hWnd;
        progress = &m_window.emplace();
        progress->Start(m_timeLimit, GetLocalizedString("Waiting for the device...", kWaitingText));
    }
    if (m_window) m_window->SetPosition(static_cast<std::uint32_t>(elapsed));
    if (!progress) return false;
    // Whoever closes the program doesn't want to wait for the device first.
    if (elapsed >= kPatienceMilliseconds && TakeCloseOfMainWindow()) {
        progress->PostMessage(WM_COMMAND, IDCANCEL);
        AfxGetMainWnd()->PostMessage(WM_COMMAND, ID_APP_EXIT);
    }
    return progress->CheckStopButton();
}
