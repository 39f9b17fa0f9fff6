/*
 * Follows a mouse drag in a message loop of its own and lets other code break it off. Holding the
 * capture keeps the loop alive, so CancelMouseDrag, called from a dispatched message, ends it by
 * releasing the capture and leaves a flag for the result.
 */
#include "Win/Source/preview/tools/mouse_drag.h"

#include "common/scope_exit.h"
#include "common/scoped_value.h"
#include "platform/window/controls/scroll_bar.h"
#include "platform/window/desktop.h"
#include "platform/window/window.h"

namespace {

bool s_isDragging = false;
bool s_isCancelled = false;
HWND s_pulling = nullptr;

}  // namespace

void CaptureForPull(CWnd& window) {
    window.SetCapture();
    s_pulling = window.m_hWnd;
}

bool CancelMouseDrag() {
    const CWnd* const captured = CWnd::GetCapture();
    // s_pulling keeps its value after the pull, so it counts only while that window has the
    // capture.
    const bool isPulling = captured && captured->m_hWnd == s_pulling;
    if (!s_isDragging && !isPulling) return ReleasePulledSlider();
    s_isCancelled = s_isDragging;
    ReleaseCapture();
    return true;
}

bool FollowMouseDrag(CWnd& window, const std::function<void(CPoint)>& moved) {
    if (CWnd::GetCapture() && CWnd::GetCapture() != &window) return false;
    // The handle, since a message may destroy the window.
    const HWND handle = window.m_hWnd;
    const auto hasMouse = [handle] { return CWnd::GetCapture() && CWnd::GetCapture()->m_hWnd == handle; };
    window.SetCapture();
    const ScopedValue dragging(s_isDragging, true);
    s_isCancelled = false;
    const ScopeExit release([&] {
        if (hasMouse()) ReleaseCapture();
    });

    MSG message;
    while (hasMouse() && GetMessage(message)) {
        switch (message.message) {
            case WM_MOUSEMOVE:
            case WM_LBUTTONUP:
                moved(PointFromParameter(message.lParam));
                // The point is reported before the test, so the place of release counts. A move
                // without the button means that its release was missed.
                if (message.message == WM_LBUTTONUP || !(message.wParam & MK_LBUTTON)) return true;
                break;
            case WM_RBUTTONDOWN:
                return false;
            case WM_KEYDOWN:
                if (message.wParam == VK_ESCAPE) return false;
                break;
            default:
                DispatchMessage(message);
        }
    }
    // Losing the capture in another way counts as a finished drag.
    return !s_isCancelled;
}
