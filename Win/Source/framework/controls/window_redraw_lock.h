#pragma once

#include "platform/window/window.h"

// Keeps a window from being redrawn for a scope, and redraws it once at the end. Locks nest.
class CWindowRedrawLock {
public:
    explicit CWindowRedrawLock(CWnd* window) : m_window(window ? window->m_hWnd : nullptr) { Lock(); }
    ~CWindowRedrawLock() { Unlock(); }
    CWindowRedrawLock(const CWindowRedrawLock&) = delete;
    CWindowRedrawLock& operator=(const CWindowRedrawLock&) = delete;

    void Lock() {
        CWnd* window = CWnd::FromHandle(m_window);
        if (window && m_count++ == 0) window->SetRedraw(false);
    }

    void Unlock() {
        CWnd* window = CWnd::FromHandle(m_window);
        if (m_count == 0 || --m_count > 0 || !window) return;
        window->SetRedraw(true);
        window->RedrawWindow(nullptr, nullptr, RDW_INVALIDATE | RDW_UPDATENOW);
    }

private:
    const HWND m_window;
    int m_count = 0;
};
