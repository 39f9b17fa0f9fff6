/*
 * Draws a gradient bar up to the control's position, the background beyond it and the window's
 * text across both, in white over the dark part and in another colour over the rest. OnPaint calls
 * Draw inside a frame of one pixel; other windows can call it with their own device context.
 */
#include "platform/window/kits/progress_ctrl_x.h"

#include "platform/window/drawing/window_dc.h"

namespace {

// From 0 to 200, part 25 of 100 gives 50. A `whole` of 0 counts as 1 to avoid a division by zero.
COLORREF Blend(COLORREF start, COLORREF end, int part, int whole) {
    const auto mix = [&](int from, int to) { return from + (to - from) * part / std::max(whole, 1); };
    return RGB(mix(GetRValue(start), GetRValue(end)), mix(GetGValue(start), GetGValue(end)),
               mix(GetBValue(start), GetBValue(end)));
}

bool IsDark(COLORREF colour) {
    // Weighs red, green and blue 3:6:1 against a brightness of 120: full green gives 1530 and is
    // light, full red gives 765 and is dark.
    return 3 * GetRValue(colour) + 6 * GetGValue(colour) + GetBValue(colour) < 10 * 120;
}

}  // namespace

CProgressCtrlX::CProgressCtrlX()
    : m_end(GetSysColor(COLOR_HIGHLIGHT)), m_background(GetSysColor(COLOR_BTNFACE)) {}

void CProgressCtrlX::SetGradientColors(COLORREF start, COLORREF end) {
    m_start = start;
    m_end = end;
    Invalidate();
}

void CProgressCtrlX::Draw(CDC* dc, const CRect& rect) {
    int lower = 0;
    int upper = 0;
    GetRange(lower, upper);
    // Width 200 at position 20 of 0 to 50 fills 80 pixels. The product is 64 bits wide because it
    // could overflow an int; an empty range fills nothing.
    const int filled =
        upper > lower
            ? static_cast<int>(static_cast<std::int64_t>(rect.Width()) * (GetPos() - lower) / (upper - lower))
            : 0;
    const CRect bar(rect.left, rect.top, rect.left + filled, rect.bottom);
    // The part of the bar that is too dark for black letters.
    CRect dark(bar.TopLeft(), CSize(0, bar.Height()));
    for (int x = bar.left; x < bar.right; ++x) {
        // Blends over the full width, not the filled part, so a column keeps its colour as the bar
        // grows.
        const COLORREF colour = Blend(m_start, m_end, x - rect.left, rect.Width());
        dc->FillSolidRect(CRect(x, rect.top, x + 1, rect.bottom), colour);
        if (IsDark(colour)) dark.right = x + 1;
    }
    dc->FillSolidRect(CRect(bar.right, rect.top, rect.right, rect.bottom), m_background);
    if (!m_showText) return;

    const CString text = GetWindowText();
    const int formerMode = dc->SetBkMode(TRANSPARENT);
    CFont* formerFont = GetFont() ? dc->SelectObject(GetFont()) : nullptr;
    // Each call lays out the same text in the whole rectangle and clips it to one part, so a
    // letter on the border changes colour without shifting.
    const auto drawIn = [&](const CRect& part, COLORREF colour) {
        const int saved = dc->SaveDC();
        dc->IntersectClipRect(part);
        dc->SetTextColor(colour);
        CRect place = rect;
        dc->DrawText(text, &place, DT_CENTER | DT_VCENTER | DT_SINGLELINE | DT_NOPREFIX | DT_END_ELLIPSIS);
        dc->RestoreDC(saved);
    };
    const CRect light(dark.right, rect.top, rect.right, rect.bottom);
    if (!dark.IsRectEmpty()) drawIn(dark, RGB(255, 255, 255));
    if (!light.IsRectEmpty())
        drawIn(light, GetGValue(m_background) < 128 ? GetSysColor(COLOR_BTNTEXT) : RGB(0, 0, 0));
    if (formerFont) dc->SelectObject(formerFont);
    dc->SetBkMode(formerMode);
}

void CProgressCtrlX::OnPaint() {
    CPaintDC dc(this);
    const CRect client = GetClientRect();
    CRect inside = client;
    inside.DeflateRect(1, 1);
    Draw(&dc, inside);
    dc.Draw3dRect(client, GetSysColor(COLOR_BTNSHADOW), GetSysColor(COLOR_BTNHIGHLIGHT));
}
