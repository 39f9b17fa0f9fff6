/*
 * Draws the button's picture through the base class and then writes three texts over its lower
 * edge.
 */
#include "Win/Source/spare/splash_button.h"

#include "Win/Cross/Source/windows/window_helpers.h"

// Only stores the lines; unlike the status text they wait for the next painting.
void CSplashButton::SetLines(const CString& first, const CString& second) {
    m_firstLine = first;
    m_secondLine = second;
}

void CSplashButton::SetStatusText(const CString& text) {
    m_statusLine = text;
    RedrawView(this, true);
}

void CSplashButton::DrawItem(DRAWITEMSTRUCT* item) {
    CBitmapButton::DrawItem(item);
    CDC& dc = *item->pDC;
    const int saved = dc.SaveDC();
    dc.SetTextColor(GetSysColor(COLOR_WINDOWTEXT));
    dc.SetBkColor(GetSysColor(COLOR_WINDOW));

    const CRect& place = item->rcItem;
    // In an item 300 wide and 200 high the first line spans 160 to 176 and ends at 272; the
    // second, moved by 18, spans 178 to 194.
    CRect line(place.left, place.bottom - 40, place.right - 28, place.bottom - 24);
    dc.DrawText(m_firstLine, &line, DT_RIGHT);
    line.OffsetRect(0, 18);
    dc.DrawText(m_secondLine, &line, DT_RIGHT);

    CRect status(0, place.bottom - 22, 160, GetClientRect().bottom);
    dc.FillSolidRect(status, GetSysColor(COLOR_WINDOW));
    // The parent's font is for the status line alone; the two lines above use the font the context
    // came with.
    if (const CWnd* parent = GetParent()) dc.SelectObject(parent->GetFont());
    dc.DrawText(m_statusLine, &status, DT_CENTER);
    dc.RestoreDC(saved);
}
