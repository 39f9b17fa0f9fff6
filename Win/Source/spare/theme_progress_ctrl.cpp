/*
 * Works out how much of the attached progress control is filled and paints that part straight into
 * its client area.
 */
#include "Win/Source/spare/theme_progress_ctrl.h"

#include <cmath>

#include "platform/window/controls/progress_bar.h"
#include "platform/window/drawing/window_dc.h"

CRect CThemeProgressCtrl::GetFilledRect() const {
    if (!m_progress) return {};
    int lower = 0;
    int upper = 0;
    m_progress->GetRange(lower, upper);
    // An empty range would make the division below divide by zero.
    if (lower >= upper) return {};
    // Range 0 to 200 at position 50 gives 0.25, so 30 of 120 pixels.
    const double fraction =
        (static_cast<double>(m_progress->GetPos()) - lower) / (static_cast<double>(upper) - lower);
    CRect filled = m_progress->GetClientRect();
    filled.right = static_cast<int>(std::lround(fraction * filled.Width()));
    return filled;
}

void CThemeProgressCtrl::OnPaint() {
    // Validates this control's own area; without it Windows would keep sending WM_PAINT.
    const CPaintDC validate(this);
    const CRect filled = GetFilledRect();
    if (!filled.IsRectEmpty()) CClientDC(m_progress).FillSolidRect(filled, GetSysColor(COLOR_HIGHLIGHTTEXT));
}
