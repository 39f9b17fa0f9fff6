// While work takes its names from the field for new pictures, nobody can type the next one there: each file
// would get what stands there at that moment, and the rest of a text would be lost.
#pragma once

#include "Win/Source/browser/window/icon_window.h"
#include "Win/Source/shell/app.h"

class CNameHold {
public:
    // A run that has names of its own leaves those that are read to the photographer.
    explicit CNameHold(bool isLetBeRead = false)
        : m_window(GetApp()->GetBrowserWindow()), m_isLetBeRead(isLetBeRead) {
        if (!m_window) return;
        m_window->HoldName();
        if (m_isLetBeRead) m_window->LetNameBeRead(true);
    }
    ~CNameHold() {
        if (!m_window) return;
        if (m_isLetBeRead) m_window->LetNameBeRead(false);
        m_window->ReleaseName();
    }
    CNameHold(const CNameHold&) = delete;
    CNameHold& operator=(const CNameHold&) = delete;

private:
    CIconWindow* const m_window;
    const bool m_isLetBeRead;
};
