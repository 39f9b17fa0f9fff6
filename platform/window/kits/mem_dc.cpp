/*
 * Redirects drawing into a bitmap the size of the rectangle, which the destructor copies to the
 * target, if the bitmap was made.
 */
#include "platform/window/kits/mem_dc.h"

CMemDC::CMemDC(CDC* target, const CRect* rect) : m_target(target) {
    if (!target || target->IsPrinting()) return;
    if (rect)
        m_rect = *rect;
    else
        target->GetClipBox(&m_rect);
    if (!m_bitmap.CreateCompatibleBitmap(target, m_rect.Width(), m_rect.Height())) return;
    CreateCompatibleDC(target);
    SelectObject(&m_bitmap);
    // With m_rect.left at 40, drawing at x 45 lands in bitmap column 5.
    SetViewportOrg(-m_rect.TopLeft());
    SelectObject(target->GetCurrentFont());
    SetTextColor(target->GetTextColor());
    SetBkColor(target->GetBkColor());
    FillSolidRect(m_rect, target->GetBkColor());
}

CMemDC::~CMemDC() {
    if (!IsValid()) return;
    // The copy reads from the bitmap's own corner again.
    SetViewportOrg(0, 0);
    m_target->BitBlt(m_rect.left, m_rect.top, m_rect.Width(), m_rect.Height(), this, 0, 0, SRCCOPY);
}
