// While work takes its names from the field for new pictures, nobody can type the next one there: each file
// would get what stands there at that moment, and the rest of a text would be lost.
#pragma once

#include "Win/Source/browser/window/icon_window.h"
#include "Win/Source/shell/app.h"

class CNameHold {
public:
    CNameHold() : m_window(GetApp()->GetBrowserWindow()) {
        if (m_window) m_window->HoldName();
    }
    ~CNameHold() {
        if (m_window) m_window->ReleaseName();
    }
    CNameHold(const CNameHold&) = delete;
    CNameHold& operator=(const CNameHold&) = delete;

private:
    CIconWindow* const m_window;
};
