#pragma once

#include <memory>

#include "platform/window/controls/spin_button.h"
#include "platform/window/kits/button_st.h"

// Small functions on windows and controls. All accept null.

// In the window's font. An empty text is as large as "Hello World"; without a window it is 18 x 18.
CSize GetWindowTextExtent(const CString& text, const CWnd* window);

// Asks for the user's attention. Returns whether the window was active.
bool FlashWindowOnce(CWnd* window, bool invert);

// False, and nothing changed, without a control.
bool GetSpinRange32(const CSpinButtonCtrl* spinButton, int& lower, int& upper);

// Gives the button the theme helper that the whole program shares, which the first call makes, and lets it
// take over the parent's control when asked to. False when there is no such control.
bool SetupThemedButton(CWnd* parent, UINT itemId, CXPStyleButtonST* button, int style, bool subclass);
// Only after the buttons that share it are gone.
void FreeSharedThemeHelper();

// The small icon in the caption of every dialog and tool window.
void SetProgramIcon(CWnd& window);

void WindowShow(CWnd* window, bool show);
bool WindowIsVisible(const CWnd* window);
// Returns the window that had the focus.
CWnd* WindowSetFocus(CWnd* window);
bool IsFocusWindow(const CWnd* window);
void RedrawWindowNow(CWnd* window, bool erase);

// Positions count in the parent's client area, or on the screen for a top-level window.
CPoint GetWindowPosInParent(const CWnd* window);
void MoveWindowTo(CWnd* window, CPoint position, bool redraw = true);
void MoveWindowBy(CWnd* window, int dx, int dy);
void ResizeWindow(CWnd* window, CSize size, bool redraw = true);
// Moves the bottom edge.
void GrowWindow(CWnd* window, int dy);
// Moves the window to the rectangle's corner and gives its client area the rectangle's size.
void ResizeClientRect(const CRect& rect, CWnd* window, bool repaint = true);
// To a position from an earlier run; a window that would lie outside every screen comes into the nearest.
void MoveWindowToStoredPosition(CWnd& window, CPoint position);

enum ChildrenState : std::uint32_t {
    kDisableChildren = 1,
    kEnableChildren = 2,
    kShowChildren = 4,
    kHideChildren = 8,
};
// Enabling wins over disabling, showing over hiding.
void SetChildrenState(CWnd* window, std::uint32_t flags);
// A visible child of the rectangle's size that the Tab key stops at. Null on failure.
std::unique_ptr<CWnd> CreateChildWindow(const char* className, const CRect& rect, CWnd* parent, UINT id,
                                        CPoint position);

// The primary button.
bool IsMouseButtonDown();
// Keypad 4, 8, 6 and 2 become arrow keys; other keys stay.
UINT NumpadKeyToArrowKey(UINT key);
