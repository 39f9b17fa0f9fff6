/*
 * Paints two owner-drawn buttons as a flat area of their colour; the picker adds an icon and,
 * while GetMode() is true, a black frame.
 */
#include "Win/Source/framework/controls/color_swatches.h"

#include "platform/window/drawing/dc.h"

constexpr int kPickerIcon = 162;

void CColorPickButton::SetColor(COLORREF colour) {
    m_colour = colour;
    // DrawItem fills the whole rectangle, so erasing the background first would only add flicker.
    Invalidate(false);
}

void CColorPickButton::DrawItem(DRAWITEMSTRUCT* item) {
    CDC& dc = *item->pDC;
    dc.FillSolidRect(item->rcItem, m_colour);
    dc.DrawIcon(item->rcItem.CenterPoint() - CSize(7, 7), LoadIcon(kPickerIcon), CSize(16, 16));
    if (!GetMode()) return;
    CRect frame = item->rcItem;
    frame.DeflateRect(1, 1);
    dc.FrameRect(frame, GetStockBrush(BLACK_BRUSH));
}

void CColorView::SetColor(COLORREF colour) {
    m_colour = colour;
    Invalidate();
}

void CColorView::DrawItem(DRAWITEMSTRUCT* item) {
    item->pDC->FillSolidRect(item->rcItem, m_colour);
}
