// Where windows stood: how CPreferencesPC keeps their places and puts them back.
#include <algorithm>

#include "Win/Cross/Source/settings/preferences_pc.h"
#include "platform/window/desktop.h"
#include "platform/window/window.h"

namespace {

// In place of the right and bottom edges of a window that was maximised.
constexpr std::int32_t kMaximized = -7913;
// A height that says that the window was folded to its caption.
constexpr std::int32_t kCollapsedHeight = 1;
constexpr std::int32_t kLeastSize = 25;

bool IsMaximized(const CWindowState& state) {
    return state.m_right == kMaximized && state.m_bottom == kMaximized;
}

bool IsTooSmall(const CWindowState& state) {
    return state.Width() < kLeastSize || state.Height() < kLeastSize;
}

bool TouchesVirtualScreen(const CRect& place) {
    const CRect screen = GetVirtualScreenRect();
    const CPoint corners[] = {place.TopLeft(), place.BottomRight(), CPoint(place.right, place.top),
                              CPoint(place.left, place.bottom)};
    return std::any_of(std::begin(corners), std::end(corners),
                       [&](CPoint corner) { return screen.PtInRect(corner); });
}

// The largest width and height that any of the screens reach.
CSize GetScreenExtent() {
    const CSize primary = GetPrimaryScreenRect().Size();
    const CSize all = GetVirtualScreenRect().Size();
    return {std::max(primary.cx, all.cx), std::max(primary.cy, all.cy)};
}

void ShowAsStored(CWnd& window, const CWindowState& state) {
    const bool maximized = IsMaximized(state);
    if (state.m_open) {
        if (!window.IsWindowVisible()) window.ShowWindow(maximized ? SW_SHOWMAXIMIZED : SW_SHOWNORMAL);
    } else if (window.IsWindowVisible()) {
        window.ShowWindow(SW_HIDE);
        if (maximized) window.ShowWindow(SW_SHOWMAXIMIZED);
    }
    window.EnableWindow(state.m_open);
}

}  // namespace

void CPreferencesPC::StoreWindowState(const CWnd& window, std::int32_t index, bool collapsed) {
    CWindowState& state = m_values.windowStates.at(index);
    CRect place = window.GetWindowRect();
    if (collapsed) place.bottom = place.top + kCollapsedHeight;
    if (window.IsZoomed()) place.right = place.bottom = kMaximized;
    state.Set(place.left, place.top, place.right, place.bottom);
    // Window managers minimize a window along with its owner, and some all small ones of a program that isn't
    // in front.
    const CWnd* const owner = window.GetParent();
    const bool byUser =
        window.IsIconic() && window.GetStyle() & WS_MINIMIZEBOX && !(owner && owner->IsIconic());
    state.m_open = window.IsWindowVisible() && !byUser;
}

bool CPreferencesPC::ClearWindowState(std::int32_t index) {
    if (index < 0 || index >= kWindowStateCount) return false;
    m_values.windowStates[index] = CWindowState();
    return true;
}

bool CPreferencesPC::RestoreWindowState(std::int32_t index, CWnd& window, bool useStoredSize) {
    const CWindowState& state = GetWindowState(index);
    const bool severalMonitors = GetMonitors().size() > 1;
    const bool isOnScreen = state.m_left >= 0 && state.m_top >= 0 && state.m_right > 0;
    const bool isPlaced = isOnScreen || IsMaximized(state) || severalMonitors;
    if (isPlaced) PlaceWindow(state, window, useStoredSize);
    ShowAsStored(window, state);
    return isPlaced && state.Height() == kCollapsedHeight;
}

void CPreferencesPC::PlaceWindow(const CWindowState& state, CWnd& window, bool useStoredSize) const {
    const CSize extent = GetScreenExtent();
    CSize size = window.GetWindowRect().Size();
    if (useStoredSize && !IsMaximized(state))
        size = CSize(std::min(state.Width(), extent.cx), std::min(state.Height(), extent.cy));
    CPoint position(state.m_left, state.m_top);
    if (position.x > extent.cx - 10) position.x = GetPrimaryScreenRect().Width() / 2;
    if (position.y > extent.cy - 10) position.y = GetPrimaryScreenRect().Height() / 2;

    const CRect place(position, size);
    // At the very first start the default places are not meant for this screen.
    const bool isLost = GetMonitors().size() > 1 && !TouchesVirtualScreen(place);
    if (WasKeyedFileMissing() || IsTooSmall(state) || isLost) {
        window.CenterWindow();
    } else {
        window.MoveWindow(place);
    }
}
