/*
 * Holds a sharpness value with its last twelve readings in a ring and paints them as a green bar
 * with a red mark at the highest.
 */
#include "Win/Source/tools/live_video/focus_meter.h"

#include <algorithm>

#include "Win/Cross/Source/windows/window_helpers.h"
#include "platform/window/drawing/look.h"

void CFocusMeter::SetValue(double value) {
    const std::pair former(m_value, GetPeak());
    m_value = value > 0 ? std::min(value, 1.0) : 0;
    m_lastValues[m_next] = m_value;
    m_next = (m_next + 1) % m_lastValues.size();
    // The peak can drop while the value stays the same, when an old maximum leaves the ring, so
    // both are compared.
    if (m_hWnd && std::pair(m_value, GetPeak()) != former) RedrawView(this, false);
}

double CFocusMeter::GetPeak() const {
    return std::ranges::max(m_lastValues);
}

void CFocusMeter::DrawItem(DRAWITEMSTRUCT* item) {
    constexpr int peakWidth = 4;
    CDC& dc = *item->pDC;
    CRect scale = item->rcItem;
    dc.FillSolidRect(scale, Look::kField);
    scale.DeflateRect(2, 2);
    const auto column = [&](double value) {
        return scale.left + static_cast<int>(value * (scale.Width() - 1));
    };
    // Centred on the peak but kept whole inside the bar: at 0 it starts at the left edge, at 1 it
    // ends at the right one.
    const int peak =
        std::max(std::min(column(GetPeak()) - peakWidth / 2, scale.right - peakWidth), scale.left);
    dc.FillSolidRect(scale, RGB(70, 70, 70));
    dc.FillSolidRect(CRect(scale.left, scale.top, column(m_value), scale.bottom), RGB(0, 195, 0));
    dc.FillSolidRect(CRect(peak, scale.top, peak + peakWidth, scale.bottom), RGB(195, 0, 0));
}
