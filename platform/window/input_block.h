#pragma once

#include "platform/window/messages/message.h"

// Takes the user's input away from a window for a scope. What the program asks of EnableWindow() meanwhile
// has its effect at the end.
class CInputBlock {
public:
    // A null window, or one that goes first, does no harm.
    explicit CInputBlock(const CWnd* window);
    ~CInputBlock();
    CInputBlock(const CInputBlock&) = delete;
    CInputBlock& operator=(const CInputBlock&) = delete;

private:
    const HWND m_window;
};
