/*
 * Paints one read-out row: an optional number, an optional exposure value and the colour values,
 * each between brackets. The setters store their state and invalidate the row. OnDraw paints into
 * a memory DC, takes the columns of the number and of the soft-proof letter off the area, and has
 * LayOutBoxes divide the rest. The output mode stored with the values decides how many boxes there
 * are and in which colours they are drawn.
 */
#include "Win/Source/tools/color_info/color_info_view.h"

#include <cmath>
#include <numeric>

#include "Win/Source/framework/texts/text_functions.h"
#include "Win/Source/tools/channel_colors.h"
#include "platform/window/drawing/look.h"
#include "platform/window/kits/mem_dc.h"

namespace {

constexpr int kArmLength = 3;
constexpr std::uint32_t kCentred = DT_CENTER | DT_VCENTER | DT_SINGLELINE | DT_NOCLIP;

void DrawBox(CDC& dc, CRect box, COLORREF colour, const CString& text) {
    for (const int x : {box.left, box.right - 1})
        dc.FillSolidRect({x, box.top, x + 1, box.bottom}, colour);
    for (const int x : {box.left, box.right - kArmLength}) {
        for (const int y : {box.top, box.bottom - 1})
            dc.FillSolidRect({x, y, x + kArmLength, y + 1}, colour);
    }
    dc.DrawText(text, &box, kCentred);
}

}  // namespace

bool CColorInfoView::SetValues(OutputMode mode, const Values& values) {
    // The exposure is shown with one decimal, so a difference below 0.01 stops doesn't count as a
    // change: 1.200 to 1.204 gives 0.4 here.
    const bool changed = mode != m_mode || values.colors != m_values.colors ||
                         std::abs(values.exposure - m_values.exposure) * 100 >= 1;
    m_mode = mode;
    m_values = values;
    if (changed) Invalidate(false);
    return changed;
}

void CColorInfoView::SetGaps(const Gaps& gaps) {
    m_gaps = gaps;
    Invalidate(false);
}

void CColorInfoView::SetExposureShown(bool shown) {
    m_showsExposure = shown;
    Invalidate(false);
}

void CColorInfoView::SetSoftProof(bool on) {
    m_softProof = on;
    Invalidate(false);
}

// The boxes share the area. Grey keeps the place of CMYK's black.
std::array<CRect, 5> CColorInfoView::LayOutBoxes(const CDC& dc, const CRect& area) const {
    const int colorCount = IsRGB() ? 3 : 4;
    // The first gap lies between the exposure and the first colour, so it drops out when the
    // exposure is hidden. For RGB with gaps of 3 the sum is 9 with the exposure and 6 without.
    const int gaps = std::accumulate(m_gaps.begin() + !m_showsExposure, m_gaps.begin() + colorCount, 0);
    const int share = (area.Width() - gaps) / (colorCount + m_showsExposure);
    // An equal share, but at least the width of a long value and its bracket arms. With 209
    // pixels, gaps of 9 and RGB the share is 50; if the text needs 56, each colour gets 48.
    const int exposureWidth =
        m_showsExposure ? std::max(share, dc.GetTextExtent("-16.9").cx + 2 * kArmLength) : 0;
    const int width = (area.Width() - gaps - exposureWidth) / colorCount;

    std::array<CRect, 5> boxes;
    // Without the exposure this box is empty and ends at the area's left edge, where the first
    // colour then starts.
    boxes[0] = {area.left, area.top, area.left + exposureWidth, area.bottom};
    for (int color = 0; color < colorCount; ++color) {
        const int left = boxes[color].right + (color > 0 || m_showsExposure ? m_gaps[color] : 0);
        boxes[color + 1] = {left, area.top, left + width, area.bottom};
    }
    return boxes;
}

void CColorInfoView::OnDraw(CDC* target) {
    CRect area = GetClientRect();
    CMemDC dc(target, &area);
    if (!dc.IsValid()) return;
    dc.FillSolidRect(area, Look::kPanel);
    dc.SelectStockObject(DEFAULT_GUI_FONT);
    dc.SetBkMode(TRANSPARENT);
    dc.SetTextColor(Look::kText);
    area.DeflateRect(0, 1);

    const int letterColumn = dc.GetTextExtent("5").cx + 4;
    if (m_rowNumber != 0) {
        dc.DrawText(FormatCString("%d", m_rowNumber - 1), &area, DT_VCENTER | DT_SINGLELINE);
        area.left += letterColumn;
    }
    if (m_softProof) {
        dc.DrawText("S", &area, DT_RIGHT | DT_VCENTER | DT_SINGLELINE);
        area.right -= letterColumn;
    }

    const std::array<CRect, 5> boxes = LayOutBoxes(dc, area);
    if (m_showsExposure)
        DrawBox(dc, boxes[0], Look::kTextDisabled, FormatCString("%.1f", double{m_values.exposure}));
    const auto drawColor = [&](int color, COLORREF brackets) {
        const int value = m_values.colors[color];
        DrawBox(dc, boxes[color + 1], brackets, value < 0 ? CString() : FormatCString("%d", value));
    };
    // In grey mode the first three boxes are laid out but stay undrawn, and only the fourth one
    // appears.
    for (int color = 0; color < 3 && (IsRGB() || m_mode == kModeCMYK); ++color)
        drawColor(color, GetChannelColor(color + (IsRGB() ? 1 : 4)));
    if (!IsRGB()) drawColor(3, Look::kTextDisabled);
}
