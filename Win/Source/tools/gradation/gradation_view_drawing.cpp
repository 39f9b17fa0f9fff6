/*
 * Paints the gradation view: the frame, then either the threshold line of line art or the grid,
 * the curve, its points and a read-out of the selected one. DrawItem runs these steps in that
 * order, so that each lies on top of the one before. The curve and its points share ToPlot, which
 * turns levels into places in the plot. The painting only reads the view's state and the
 * correction.
 */
#include <algorithm>
#include <vector>

#include "Win/Source/framework/texts/text_functions.h"
#include "Win/Source/tools/adjustment_window.h"
#include "Win/Source/tools/channel_colors.h"
#include "Win/Source/tools/gradation/gradation_view.h"
#include "engine/imagemodel/image_correction.h"
#include "platform/window/drawing/look.h"
#include "platform/window/drawing/smooth_shapes.h"
#include "platform/window/kits/mem_dc.h"

namespace {

// The output at each 8-bit input, from the 14-bit table, which has no visible steps. It is that of a copy,
// since a curve that is switched off gives the identity.
std::array<double, kLevels8> SampleCurve(const CPointCurve& curve) {
    std::array<CCurvePoint, CPointCurve::kMaxPoints> points;
    for (int index = 0; index < curve.GetPointCount(); ++index)
        points[index] = curve.GetPoint(index);
    CPointCurve shown;
    shown.SetPoints(curve.GetPointCount(), points.data());
    shown.UpdateTable14();
    std::array<double, kLevels8> outputs;
    // The input is scaled up in whole numbers, but the output comes down as a double because of
    // the leading 1.0. That keeps the fraction between two 8-bit levels, without which the line
    // would show stairs.
    for (int input = 0; input < kLevels8; ++input)
        outputs[input] = 1.0 * shown.Evaluate14(input * kMaxLevel14 / kMaxLevel8) * kMaxLevel8 / kMaxLevel14;
    return outputs;
}

}  // namespace

FinePoint CGradationView::ToPlot(double input, double output) const {
    const CRect plot = GetPlot();
    // The half pixels aim at pixel centres: input 0 lands in the middle of the plot's first column
    // and 255 in the middle of its last. Outputs count upwards from the bottom edge.
    return {plot.left + 0.5 + (plot.Width() - 1) * input / kMaxLevel8,
            plot.bottom - 0.5 - (plot.Height() - 1) * output / kMaxLevel8};
}

void CGradationView::DrawItem(DRAWITEMSTRUCT* item) {
    CMemDC dc(item->pDC, &item->rcItem);
    if (!dc.IsValid()) return;
    const COLORREF frame = GetFocus() == this ? Look::kAccent : Look::kLine;
    dc.FillSolidRect(item->rcItem, Look::kField);
    dc.Draw3dRect(item->rcItem, frame, frame);
    if (IsLineArt()) {
        const CRect plot = GetPlot();
        const int x = plot.left + plot.Width() * m_owner.GetCorrection().GetThreshold() / kMaxLevel8;
        return dc.FillSolidRect({x, plot.top, x + 1, plot.bottom}, Look::kText);
    }
    DrawGrid(dc);
    DrawCurve(dc);
    DrawPoints(dc);
    if (m_dragging || m_stepCount > 0) DrawReadOut(dc);
}

void CGradationView::DrawGrid(CDC& dc) const {
    constexpr COLORREF kGrid = Look::Grey(62);
    const CRect plot = GetPlot();
    for (int line = 1; line < m_gridDivisions; ++line) {
        const int x = plot.left + line * plot.Width() / m_gridDivisions;
        const int y = plot.top + line * plot.Height() / m_gridDivisions;
        dc.FillSolidRect({x, plot.top, x + 1, plot.bottom}, kGrid);
        dc.FillSolidRect({plot.left, y, plot.right, y + 1}, kGrid);
    }
}

void CGradationView::DrawCurve(CDC& dc) const {
    const CPointCurve& curve = GetCurve();
    const std::array<double, kLevels8> outputs = SampleCurve(curve);
    // The table always begins and ends in a corner; that jump to a raised or lowered end is left out.
    const int first = curve.GetPoint(0).GetY() > 0 ? 3 : 0;
    // A first point at output 40 starts the line at input 3, and a last point at output 200 ends
    // it at 252.
    const int last = curve.GetPoint(curve.GetPointCount() - 1).GetY() < kMaxLevel8 ? 252 : kMaxLevel8;
    std::vector<FinePoint> line;
    for (int input = first; input <= last; ++input)
        line.push_back(ToPlot(input, outputs[input]));
    DrawSmoothLine(dc, line, GetChannelColor(m_channel), 1.4);
    if (m_marker != kNoLevel)
        DrawSmoothCircle(dc, ToPlot(m_marker, outputs[m_marker]), 4, Look::kText, CLR_NONE);
}

void CGradationView::DrawPoints(CDC& dc) const {
    for (int index = 0; index < GetCurve().GetPointCount(); ++index) {
        const CCurvePoint point = GetCurve().GetPoint(index);
        // A selected point stands out only while the view has the focus, just as the frame does.
        const bool isActive = index == GetSelectedPoint() && GetFocus() == this;
        const COLORREF colour = GetChannelColor(m_channel);
        DrawSmoothCircle(dc, ToPlot(point.GetX(), point.GetY()), isActive ? 3.4 : 2.4,
                         isActive ? Look::kTextOnAccent : colour, isActive ? Look::kAccent : colour);
    }
}

void CGradationView::DrawReadOut(CDC& dc) const {
    if (GetSelectedPoint() == kNoPoint) return;
    const CCurvePoint point = GetCurve().GetPoint(GetSelectedPoint());
    const CString text = FormatCString("(%d,%d)", int{point.GetX()}, int{point.GetY()});
    dc.SelectStockObject(DEFAULT_GUI_FONT);
    const CSize size = dc.GetTextExtent(text);
    const CRect handle = PointRect(GetSelectedPoint());
    // With the handle at 20 and a text 45 pixels wide this gives -29, so the text starts at 4
    // instead.
    const int left = handle.left - size.cx - 4;
    dc.SetBkMode(TRANSPARENT);
    dc.SetTextColor(Look::kText);
    // The clamp keeps one pixel free above and below the text when the point lies near the top or
    // bottom edge.
    dc.TextOut(left < 0 ? 4 : left, std::clamp(handle.top - 8, 1, GetClientRect().bottom - size.cy - 1),
               text);
}
