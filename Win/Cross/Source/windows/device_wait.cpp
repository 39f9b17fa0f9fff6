#include "Win/Cross/Source/windows/device_wait.h"

#include "engine/foundation/application_services.h"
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

CDeviceWait::~CDeviceWait() {
    if (m_window) m_window->End();
}

bool CDeviceWait::Continue() {
    if (!KeepWindowsAlive() || m_givingUp == GivingUp::Never) return true;
    const std::uint64_t elapsed = GetTickCount64() - m_start;
    return !IsStopRequested(elapsed) || elapsed < kPatienceMilliseconds;
}

bool CDeviceWait::IsStopRequested(std::uint64_t elapsed) {
    if (IsAppQuitting()) return true;
    CProgressPC* progress = CProgressPC::GetCurrent();
    if (!progress && !m_window && elapsed >= kUnnoticedMilliseconds && AfxGetMainWnd() &&
        AfxGetMainWnd()->IsWindowVisible()) {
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
