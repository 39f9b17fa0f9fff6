/*
 * Measures, places, shows and sets up windows with short wrappers around CWnd. Moves and resizes
 * end in MoveWindowTo and ResizeWindow, which share their SetWindowPos flags, and the functions
 * that move or grow by a difference start from the window's present place or size. The shared
 * theme helper is the one thing kept between calls.
 */
#include "Win/Source/framework/windows/window_functions.h"

#include <memory>

#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/framework/windows/rect_functions.h"
#include "platform/window/desktop.h"
#include "platform/window/drawing/window_dc.h"

// Buttons get a bare pointer to it, so it must outlive them. After FreeSharedThemeHelper the next
// SetupThemedButton makes a new one.
static std::unique_ptr<CThemeHelperST> sharedThemeHelper;

CSize GetWindowTextExtent(const CString& text, const CWnd* window) {
    if (!window) return {18, 18};
    CClientDC dc(window);
    CFont* former = dc.SelectObject(window->GetFont());
    const CSize size = dc.GetTextExtent(text.IsEmpty() ? "Hello World" : text);
    // The font belongs to the window, so the device context gets its former one back before it
    // goes.
    dc.SelectObject(former);
    return size;
}

bool FlashWindowOnce(CWnd* window, bool invert) {
    return window && window->FlashWindow(invert);
}

bool GetSpinRange32(const CSpinButtonCtrl* spinButton, int& lower, int& upper) {
    if (!spinButton) return false;
    spinButton->GetRange32(lower, upper);
    return true;
}

bool SetupThemedButton(CWnd* parent, UINT itemId, CXPStyleButtonST* button, int style, bool subclass) {
    if (!parent || !button || !parent->GetDlgItem(itemId)) return false;
    if (!sharedThemeHelper) sharedThemeHelper = std::make_unique<CThemeHelperST>();
    button->SetThemeHelper(sharedThemeHelper.get(), style);
    // Without subclassing, true means just that the control exists and the button has its helper.
    return !subclass || button->SubclassDlgItem(itemId, parent);
}

void FreeSharedThemeHelper() {
    sharedThemeHelper.reset();
}

void SetProgramIcon(CWnd& window) {
    constexpr int kProgramIcon = 110;
    window.SetIcon(LoadIcon(kProgramIcon), false);
}

void WindowShow(CWnd* window, bool show) {
    if (window) window->ShowWindow(show ? SW_SHOW : SW_HIDE);
}

bool WindowIsVisible(const CWnd* window) {
    return window && window->IsWindowVisible();
}

CWnd* WindowSetFocus(CWnd* window) {
    return window ? window->SetFocus() : nullptr;
}

bool IsFocusWindow(const CWnd* window) {
    return window && window == CWnd::GetFocus();
}

void RedrawWindowNow(CWnd* window, bool erase) {
    RedrawView(window, erase);
}

CPoint GetWindowPosInParent(const CWnd* window) {
    if (!window) return {};
    CPoint position = window->GetWindowRect().TopLeft();
    // The style is checked too, because GetParent also returns the owner of a popup window, whose
    // position counts on the screen.
    if (window->GetStyle() & WS_CHILD && window->GetParent()) window->GetParent()->ScreenToClient(&position);
    return position;
}

static UINT GetPlacingFlags(bool redraw) {
    // Without a change of Z order the null window passed to SetWindowPos is ignored, and without
    // activation the user's focus stays where it is.
    return SWP_NOZORDER | SWP_NOACTIVATE | (redraw ? 0 : SWP_NOREDRAW);
}

void MoveWindowTo(CWnd* window, CPoint position, bool redraw) {
    if (window)
        window->SetWindowPos(nullptr, position.x, position.y, 0, 0, SWP_NOSIZE | GetPlacingFlags(redraw));
}

void MoveWindowBy(CWnd* window, int dx, int dy) {
    MoveWindowTo(window, GetWindowPosInParent(window) + CSize(dx, dy));
}

void ResizeWindow(CWnd* window, CSize size, bool redraw) {
    if (window) window->SetWindowPos(nullptr, 0, 0, size.cx, size.cy, SWP_NOMOVE | GetPlacingFlags(redraw));
}

void GrowWindow(CWnd* window, int dy) {
    ResizeWindow(window, GetWindowSize(window) + CSize(0, dy));
    // Shrinking can't push the bottom edge off the screen, and a child's position doesn't count on
    // the screen.
    if (dy <= 0 || !WindowIsVisible(window) || window->GetStyle() & WS_CHILD) return;
    // Its last buttons must stay on the screen, which not every window manager sees to.
    const CRect place = window->GetWindowRect();
    const CRect screen = MonitorFromWindow(window).workArea;
    // On a work area from 0 to 1000, a window 700 high at 400 moves up to 300. One 1200 high would
    // get -200, so the screen's top wins and its caption stays in reach.
    const int top = std::max(screen.bottom - place.Height(), screen.top);
    if (top < place.top) MoveWindowTo(window, {place.left, top});
}

void ResizeClientRect(const CRect& rect, CWnd* window, bool repaint) {
    if (!window || rect == window->GetClientRect()) return;
    // Scroll bars may come or go with the new size, and a window at its limit never gets there.
    constexpr int kRounds = 4;
    MoveWindowTo(window, rect.TopLeft(), repaint);
    // Outer minus client size is what the frame takes: at 216 x 239 outside and 200 x 200 inside,
    // a wanted 300 x 250 needs 316 x 289. Each round measures again, as the frame's share may have
    // changed.
    for (int round = 0; round < kRounds && window->GetClientRect().Size() != rect.Size(); ++round)
        ResizeWindow(window, GetWindowSize(window) + rect.Size() - window->GetClientRect().Size(), repaint);
    window->Invalidate();
}

void MoveWindowToStoredPosition(CWnd& window, CPoint position) {
    CRect place(position, GetWindowSize(&window));
    const CRect screen = MonitorFromRect(place).workArea;
    // The upper left corner alone decides: a window that hangs over the right or bottom edge stays
    // as the user left it.
    if (!screen.PtInRect(place.TopLeft())) MoveRectInside(screen, place);
    MoveWindowTo(&window, place.TopLeft());
}

void SetChildrenState(CWnd* window, std::uint32_t flags) {
    if (!window) return;
    for (CWnd* child : window->GetChildren()) {
        // Without either bit of a pair that state isn't touched. Flags of 3 enable, since the
        // enable bit alone is passed on; 6 enables and shows.
        if (flags & (kEnableChildren | kDisableChildren)) child->EnableWindow(flags & kEnableChildren);
        if (flags & (kShowChildren | kHideChildren)) WindowShow(child, flags & kShowChildren);
    }
}

std::unique_ptr<CWnd> CreateChildWindow(const char* className, const CRect& rect, CWnd* parent, UINT id,
                                        CPoint position) {
    auto child = std::make_unique<CWnd>();
    // Of the rectangle only the size is used; the place comes from `position`.
    const CRect place(position, rect.Size());
    if (!parent || !child->Create(className, "", WS_CHILD | WS_VISIBLE | WS_TABSTOP, place, parent, id))
        return nullptr;
    return child;
}

bool IsMouseButtonDown() {
    return IsPrimaryButtonDown();
}

UINT NumpadKeyToArrowKey(UINT key) {
    // The key is unsigned, so codes below VK_NUMPAD0 wrap to huge values and reach the default
    // case.
    switch (key - VK_NUMPAD0) {
        case 4:
            return VK_LEFT;
        case 8:
            return VK_UP;
        case 6:
            return VK_RIGHT;
        case 2:
            return VK_DOWN;
        default:
            return key;
    }
}
