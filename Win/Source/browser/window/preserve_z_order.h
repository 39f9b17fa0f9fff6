#pragma once

#include <deque>
#include <optional>

#include "Win/Cross/Source/windows/main_windows.h"

// For a long command of a browser window: keeps the user out of the main window and both browser windows, and
// afterwards brings that window to the front again, with the focus where it was.
class CPreverveZOrder {
public:
    explicit CPreverveZOrder(const CWnd& window);
    ~CPreverveZOrder();
    CPreverveZOrder(const CPreverveZOrder&) = delete;
    CPreverveZOrder& operator=(const CPreverveZOrder&) = delete;

private:
    const HWND m_window;
    const HWND m_focus;
    std::optional<CEnableWindows> m_disabled;
    std::deque<CInputBlock> m_propertyWindows;
};
