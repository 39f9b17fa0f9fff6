/*
 * Draws the focus scale inside a button: a horizontal centre line, and for a reading also an axis
 * and a marker that is green for small offsets and red from 70 per cent on. SetValue only stores
 * the number and asks for a repaint, so DrawItem decides by itself what each value looks like.
 */
#include "Win/Source/preview/controls/auto_focus_indicator.h"

#include <algorithm>
#include <cstdlib>

#include "platform/window/drawing/dc.h"
#include "platform/window/drawing/look.h"

namespace {

constexpr COLORREF kScale = RGB(109, 109, 109);
constexpr COLORREF kGood = RGB(0, 156, 0);
constexpr COLORREF kBad = RGB(234, 0, 0);
constexpr int kFirstBadOffset = 70;

}  // namespace

void CAutoFocusIndicator::SetValue(int value) {
    m_value = value;
    if (m_hWnd) Invalidate();
}

void CAutoFocusIndicator::DrawItem(DRAWITEMSTRUCT* item) {
    CDC& dc = *item->pDC;
    dc.FillSolidRect(item->rcItem, Look::kPanel);
    if (m_value == kBlank) return;
    const int width = item->rcItem.Width();
    const int height = item->rcItem.Height();
    const CPoint centre(width / 2, height / 2);
    dc.FillSolidRect(CRect(0, centre.y, width, centre.y + 1), kScale);
    if (m_value == kNoReading) {
        dc.FillSolidRect(CRect(centre.x - 1, centre.y - 4, centre.x + 1, centre.y - 1), kScale);
        dc.FillSolidRect(CRect(centre.x - 1, centre.y + 2, centre.x + 1, centre.y + 5), kScale);
        return;
    }
    dc.FillSolidRect(CRect(centre.x, 0, centre.x + 1, height), kScale);
    // A positive value lies below the centre. With height 21 the centre is 10: a value of 50 gives
    // 15, and 150 gives 25, which is held at 20. The inner max keeps the upper bound from falling
    // below 0, which std::clamp does not allow.
    const int y = std::clamp(centre.y + centre.y * m_value / 100, 0, std::max(height - 1, 0));
    dc.FillSolidRect(CRect(3, y, width - 2, y + 1), std::abs(m_value) < kFirstBadOffset ? kGood : kBad);
}
