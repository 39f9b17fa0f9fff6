// Device contexts that draw into windows. What is drawn stays until its place is invalidated. Texts
// begin with the colours of the look.
#pragma once

#include "platform/window/drawing/dc.h"
#include "platform/window/messages/message.h"

// The client area of a window, at any time. Without a window nothing is drawn, but texts can be measured.
class CClientDC : public CDC {
public:
    explicit CClientDC(const CWnd* window);
};

// Here the border and the bars belong to the desktop, so this draws into the client area too.
class CWindowDC : public CClientDC {
public:
    using CClientDC::CClientDC;
};

// For OnPaint: clipped to what is invalid, with the background in place. The area is valid from then on.
class CPaintDC : public CDC {
public:
    explicit CPaintDC(CWnd* window);

    struct {
        CRect rcPaint;
        bool fErase = false;  // OnEraseBkgnd left the background to the painter
    } m_ps;
};
