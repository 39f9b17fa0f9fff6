#include "Win/Source/shell/tool_windows/arrangement.h"

#include <algorithm>
#include <cstdlib>

#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Cross/Source/windows/progress_pc.h"
#include "Win/Source/framework/windows/rect_functions.h"
#include "Win/Source/framework/windows/window_functions.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/busy.h"
#include "Win/Source/shell/frame/main_frame.h"
#include "Win/Source/shell/tool_windows/tool_windows.h"
#include "common/clock.h"
#include "platform/window/desktop.h"

namespace {

constexpr CSize kCascadeStep(10, 19);
// A window that was never shown doesn't know its caption.
constexpr CSize kGap(8, 32);
// A maximized window's border may lie this far outside its monitor.
constexpr int kBorder = 4;
// The windows that are not open now, and so find a new place when they are.
constexpr std::int32_t kStatesToForget[] = {19, 12, 15, 14, kProgressWindowState, 13};

// Clear of the desktop's bars, and of the main window's caption at its first place.
CRect GetRoomForFirstPlaces() {
    CRect room = GetPrimaryScreenRect();
    room.DeflateRect(24, room.Height() / 7, 24, 64);
    return room;
}

bool IsMisplaced(const CRect& frame, const CRect& monitor) {
    const bool isOffCorner =
        std::abs(frame.left - monitor.left) > kBorder || std::abs(frame.top - monitor.top) > kBorder;
    return isOffCorner && !(monitor.PtInRect(frame.TopLeft()) && monitor.PtInRect(frame.BottomRight()));
}

// The window manager answers later, or never; until then the frame reports its former place.
void Maximize(CMainFrame& frame) {
    constexpr std::uint32_t timeOut = 1000;
    // An Exit among the messages would delete the frame.
    const CBusyLock busy;
    frame.ShowWindow(SW_SHOWMAXIMIZED);
    const CRect screen = MonitorFromWindow(&frame).workArea;
    const auto fillsScreen = [&] {
        const CRect place = frame.GetWindowRect();
        return place.left <= screen.left + kBorder && place.right >= screen.right - kBorder;
    };
    for (const std::uint32_t start = GetTickCount(); !fillsScreen() && GetTickCount() - start < timeOut;) {
        if (MSG message; PeekMessage(message))
            DispatchMessage(message);
        else
            Sleep(5);
    }
}

// A frame that the user has placed since the last time stays, as long as it is on the first monitor.
void RearrangeMainFrame(CMainFrame& frame) {
    static CRect lastPlace;
    const CRect place = frame.GetWindowRect();
    const CRect monitor = GetPrimaryScreenRect();
    const bool misplaced = IsMisplaced(place, monitor);
    if (misplaced) {
        frame.ShowWindow(SW_SHOWNORMAL);
        frame.MoveWindow(monitor);
    }
    if (misplaced || lastPlace.IsRectEmpty() || place == lastPlace) Maximize(frame);
    lastPlace = frame.GetWindowRect();
}

}  // namespace

void RearrangeAllWindows(CApp& app) {
    if (!app.GetPreviewWindow()) return;
    const CKeepForegroundWindow foreground;
    RearrangeMainFrame(*app.GetMainFrame());

    std::vector<CWnd*> windows = app.GetToolWindows().GetWindowsOfMode();
    if (CProgressPC* progress = app.GetProgressWindow(); progress && progress->m_hWnd)
        windows.push_back(progress);
    const CRect screen = MonitorFromWindow(app.GetMainFrame()).workArea;
    CPoint corner = app.GetPreviewWindow()->GetPictureRect().TopLeft();
    for (CWnd* window : windows) {
        CRect place(corner, window->GetWindowRect().Size());
        if (place.Height() <= screen.Height() && place.Width() <= screen.Width())
            MoveRectInside(screen, place);
        MoveWindowTo(window, place.TopLeft());
        if (window->IsWindowVisible()) window->BringWindowToTop();
        corner += kCascadeStep;
    }
    for (const std::int32_t state : kStatesToForget)
        app.GetPreferences()->ClearWindowState(state);
}

void PlaceSideBySide(std::vector<CWnd*> windows) {
    const CRect room = GetRoomForFirstPlaces();
    for (int right = room.right, width = 1; width > 0; right -= width + kGap.cx) {
        width = 0;
        int top = room.top;
        // First fit: each column takes, in their order, all that still find room in it.
        for (CWnd*& window : windows) {
            const CSize size = window ? window->GetWindowRect().Size() : CSize();
            if (!window || right - size.cx < room.left || top + size.cy > room.bottom) continue;
            MoveWindowTo(std::exchange(window, nullptr), {right - size.cx, top});
            top += size.cy + kGap.cy;
            width = std::max(width, size.cx);
        }
    }
}

void KeepBeside(CWnd* window, const CWnd* other) {
    if (!window || !other) return;
    const CRect place = window->GetWindowRect();
    const CRect taken = other->GetWindowRect();
    const int left = taken.left - kGap.cx - place.Width();
    const bool hasRoom = left > GetPrimaryScreenRect().Width() / 3;
    if (hasRoom && !(place & taken).IsRectEmpty()) MoveWindowTo(window, {left, place.top});
}

void KeepOnScreen(CWnd& window) {
    const CRect place = window.GetWindowRect();
    int hiddenPixels = place.Width() * place.Height();
    for (const Monitor& monitor : GetMonitors()) {
        const CRect visible = place & monitor.bounds;
        hiddenPixels -= visible.Width() * visible.Height();
    }
    if (hiddenPixels <= 0 || window.IsZoomed()) return;
    const CRect room = MonitorFromRect(place).workArea;
    CRect inside = place;
    MoveRectInside(room, inside);
    // The caption of a window that is too large stays within reach.
    MoveWindowTo(&window, {std::max(inside.left, room.left), std::max(inside.top, room.top)});
}

void PlaceInCorner(CWnd& window, ScreenCorner corner) {
    const CRect room = GetRoomForFirstPlaces();
    const CSize size = window.GetWindowRect().Size();
    CRect place({corner == ScreenCorner::BottomLeft ? room.left : room.right - size.cx,
                 corner == ScreenCorner::TopRight ? room.top : room.bottom - size.cy},
                size);
    MoveRectInside(GetPrimaryScreenRect(), place);
    MoveWindowTo(&window, place.TopLeft());
}
