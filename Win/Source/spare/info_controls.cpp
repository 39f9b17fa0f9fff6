/*
 * Paints the control by hand: fill first, then a frame in the button shadow colour, then the text
 * if one was set.
 */
#include "Win/Source/spare/info_controls.h"

#include "platform/window/drawing/window_dc.h"

void CInfoWnd::OnPaint() {
    CPaintDC dc(this);
    // Mid grey remains when no fill was set, because the getter then leaves the variable alone.
    COLORREF fill = RGB(128, 128, 128);
    GetFillColor(fill);
    dc.FillSolidRect(GetClientRect(), fill);
    const CBrush frame(GetSysColor(COLOR_BTNSHADOW));
    dc.FrameRect(GetClientRect(), &frame);
    CString text;
    if (!GetInfoText(text)) return;
    dc.SetBkMode(TRANSPARENT);
    dc.TextOut(2, 2, text);
}
