#pragma once

#include <cstddef>
#include <cstring>

#include "engine/foundation/pixels/rgb_pixel.h"
#include "platform/window/desktop.h"
#include "platform/window/drawing/dc.h"
#include "platform/window/window.h"

// Whether the key is held down now.
inline bool IsAltKeyDown() {
    return IsKeyDown(VK_MENU);
}
inline bool IsControlKeyDown() {
    return IsKeyDown(VK_CONTROL);
}
inline bool IsShiftKeyDown() {
    return IsKeyDown(VK_SHIFT);
}
inline bool IsTabKeyDown() {
    return IsKeyDown(VK_TAB);
}
inline bool IsBackspaceKeyDown() {
    return IsKeyDown(VK_BACK);
}
inline bool IsClearKeyDown() {
    return IsKeyDown(VK_CLEAR);
}
inline bool IsReturnKeyDown() {
    return IsKeyDown(VK_RETURN);
}

// All accept null and then do nothing or return nothing.

// Paints the whole window at once.
inline void RedrawView(CWnd* view, bool erase) {
    if (!view) return;
    view->Invalidate(erase);
    view->UpdateWindow();
}
inline CWnd* GetParentWindow(const CWnd* window) {
    return window ? window->GetParent() : nullptr;
}
inline CWnd* GetOwnerWindow(const CWnd* window) {
    return window ? window->GetOwner() : nullptr;
}
// Returns when the window has painted itself.
inline void SendPaint(const CWnd* window) {
    if (window) window->SendMessage(WM_PAINT);
}
inline CSize GetWindowSize(const CWnd* window) {
    return window ? window->GetWindowRect().Size() : CSize();
}
inline CRect GetClipBox(CDC* dc) {
    CRect box;
    if (dc) dc->GetClipBox(&box);
    return box;
}

using CRGBPixelPC = CRGBPixel;
inline const CRGBPixelPC kWhitePixel{65535, 65535, 65535};
inline const CRGBPixelPC kBlackPixel{0, 0, 0};
