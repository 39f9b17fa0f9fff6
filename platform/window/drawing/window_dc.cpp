/*
 * Connects device contexts to the drawing surface of a window and gives them the window's colours.
 * The paint variant also begins the paint cycle and keeps drawing within the invalid region.
 */
#include "platform/window/drawing/window_dc.h"

#include <QImage>

#include "platform/window/drawing/drawing_surface.h"
#include "platform/window/native/native_window.h"
#include "platform/window/native/qt_convert.h"

static void TakeColoursOfWindow(CDC& dc, const NativeWindow& window) {
    dc.SetTextColor(GetSysColor(COLOR_WINDOWTEXT));
    dc.SetBkColor(GetSysColor(window.m_background));
}

CClientDC::CClientDC(const CWnd* window) {
    if (NativeWindow* native = NativeWindow::Find(window)) {
        SetSurface(native->Surface());
        TakeColoursOfWindow(*this, *native);
        return;
    }
    if (window) return;
    // Made once and never deleted, so the surface's pointer to the picture stays valid.
    static QImage& nowhere = *new QImage(1, 1, QImage::Format_RGB32);
    static auto& surface = *new std::shared_ptr<DrawingSurface>(new DrawingSurface(&nowhere));
    SetSurface(surface);
}

CPaintDC::CPaintDC(CWnd* window) {
    NativeWindow* native = NativeWindow::Find(window);
    if (!native) return;
    SetSurface(native->Surface());
    TakeColoursOfWindow(*this, *native);
    bool erase = false;
    const QRegion invalid = native->BeginPaint(erase);
    SetLimit(invalid);
    m_ps.rcPaint = invalid.isEmpty() ? CRect() : FromQRect(invalid.boundingRect());
    // Sent last, because the handler draws through this context and needs its surface and limit in
    // place.
    if (erase) m_ps.fErase = !native->Send(WM_ERASEBKGND, reinterpret_cast<WPARAM>(static_cast<CDC*>(this)));
}
