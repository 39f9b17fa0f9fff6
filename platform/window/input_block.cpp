/*
 * Blocks a window's input on construction and releases it on destruction, finding the native
 * window anew each time.
 */
#include "platform/window/input_block.h"

#include "platform/window/native/native_window.h"

CInputBlock::CInputBlock(const CWnd* window) : m_window(window ? window->m_hWnd : nullptr) {
    if (NativeWindow* native = NativeWindow::Find(m_window)) native->BlockInput(true);
}

CInputBlock::~CInputBlock() {
    if (NativeWindow* native = NativeWindow::Find(m_window)) native->BlockInput(false);
}
