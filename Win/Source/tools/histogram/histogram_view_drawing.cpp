/*
 * Paints one channel's histogram into a memory DC from back to front: panel, plot, bars, the line
 * for the pixel under the cursor, frame, stops and marks, so that a mark covers what it overlaps.
 * The bars come from the counts stored in the view, while the owning window decides whether stops
 * are drawn and which icons the marks get. Nothing here changes the view's state.
 */
#include <algorithm>
#include <vector>

#include "Win/Source/framework/windows/drawing_functions.h"
#include "Win/Source/tools/channel_colors.h"
#include "Win/Source/tools/histogram/histogram_window.h"
#include "engine/camera/camera.h"
#include "platform/window/drawing/look.h"
#include "platform/window/drawing/smooth_shapes.h"
#include "platform/window/kits/mem_dc.h"

using enum LevelMark;

namespace {

// By mark. Under the output histogram the input marks are only outlined: they don't refer to it.
constexpr int kMarkIcons[] = {140, 139, 141, 210, 209};
constexpr int kMarkIconsForOutput[] = {238, 344, 239, 210, 209};
// Keeps the divisor in DrawBins above zero for an empty picture, and keeps sparse counts low: a
// highest bar of 4 fills 40 percent of the height.
constexpr int kLowestFullScale = 10;
constexpr int kLowestStop = -7;

}  // namespace

void CHistogramView::DrawItem(DRAWITEMSTRUCT* item) {
    CMemDC dc(item->pDC, &item->rcItem);
    if (!dc.IsValid()) return;
    const CRect plot = GetPlot();
    dc.FillSolidRect(item->rcItem, Look::kPanel);
    dc.FillSolidRect(plot, Look::kField);
    DrawBins(dc);
    // The frame takes the plot's first column, so level 0 lies one pixel further in, as it does in
    // DrawBins.
    const int x = plot.left + 1 + m_valueLevel;
    dc.FillSolidRect({x, plot.top, x + 1, plot.bottom}, Look::kTextDisabled);
    dc.Draw3dRect(plot, Look::kLine, Look::kLine);
    if (m_owner.IsCameraMode()) DrawExposureScale(dc);
    for (const LevelMark mark : {Shadow, Neutral, Highlight, OutputShadow, OutputHighlight}) {
        if (HasMark(mark)) DrawMark(dc, mark);
    }
}

// One outline around all bars: drawn one by one they would be uneven where a level is not a whole pixel.
void CHistogramView::DrawBins(CDC& dc) const {
    CRect inside = GetPlot();
    inside.DeflateRect(1, 1);
    // Clipped levels may rise beyond it, or a white background would press all others down.
    const double fullScale =
        std::max<int>(*std::max_element(m_bins.begin() + 1, m_bins.end() - 1), kLowestFullScale);
    // The outline runs from the lower left over two points per level, which give a flat step one
    // pixel wide, to the lower right.
    std::vector<FinePoint> bars{{1.0 * inside.left, 1.0 * inside.bottom}};
    std::vector<FinePoint> tops;
    for (int level = 0; level < kLevels8; ++level) {
        const double x = inside.left + level;
        // At a full scale of 200, a count of 50 fills a quarter of the height, and an end level
        // with 250 is cut to the full height.
        const double top = inside.bottom - inside.Height() * std::min(m_bins[level] / fullScale, 1.0);
        bars.insert(bars.end(), {{x, top}, {x + 1, top}});
        tops.push_back({x + 0.5, top});
    }
    bars.push_back({1.0 * inside.right, 1.0 * inside.bottom});
    const COLORREF colour = GetChannelColor(m_channel);
    FillSmoothPolygon(dc, bars, DarkenColor(0.2, colour));
    if (m_channel != 0) DrawSmoothLine(dc, tops, colour, 1);
}

void CHistogramView::DrawExposureScale(CDC& dc) const {
    const CCamera* camera = GetCameraForStops();
    if (!camera) return;
    const CRect plot = GetPlot();
    dc.SelectStockObject(DEFAULT_GUI_FONT);
    dc.SetBkMode(TRANSPARENT);
    dc.SetTextColor(Look::kTextDisabled);
    int nextTick = plot.right;
    for (int stop = -1; stop >= kLowestStop; --stop) {
        const int x = plot.left + static_cast<int>(kLevels8 * camera->ExposureFromLog2(stop));
        dc.FillSolidRect({x, plot.bottom, x + 1, plot.bottom + 5}, Look::kTextDisabled);
        const std::string text = std::to_string(stop);
        // The dark stops crowd together.
        if (x + 2 + dc.GetTextExtent(text.c_str()).cx <= nextTick)
            dc.TextOut(x + 2, plot.bottom - 1, text.c_str());
        // Moves on even when the text was left out, since the tick itself is drawn. A text 12 wide
        // at x = 40 needs this tick at 54 or beyond.
        nextTick = x;
    }
}

// The mark is an index into the icons, so None (-1) must not be passed.
void CHistogramView::DrawMark(CDC& dc, LevelMark mark) const {
    const CRect rect = GetMarkRect(mark);
    const auto& icons = m_owner.ShowsOutputHistogram() ? kMarkIconsForOutput : kMarkIcons;
    dc.DrawIcon(rect.TopLeft(), LoadIcon(icons[static_cast<int>(mark)]), rect.Size());
    if (mark != m_selectedMark || GetActiveWindow() != &m_owner) return;
    const FinePoint centre = IsOutputMark(mark) ? FinePoint{rect.left + 6.5, rect.top + 7.5}
                                                : FinePoint{rect.left + 8.5, rect.top + 6.5};
    DrawSmoothCircle(dc, centre, 1.4, Look::kAccent, Look::kAccentLight);
}
