/*
 * Turns picture statistics into a level on a scale of 100 and draws it as a needle over coloured
 * zones. ComputeLevel joins two measures in one number: the highlight fills the part up to 90, and
 * clipping the part above. SetLevel keeps the result and asks for a repaint. DrawItem then paints
 * the zones, the camera's stop ticks and the needle in that order, each over the one before.
 */
#include "Win/Source/tools/exposure/exposure_view.h"

#include <algorithm>
#include <cmath>

#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview_window.h"
#include "engine/camera/camera.h"
#include "platform/window/drawing/dc.h"
#include "platform/window/drawing/look.h"

namespace {

constexpr COLORREF kGrey = RGB(100, 100, 100);
constexpr COLORREF kPaleGreen = RGB(156, 250, 156);
constexpr COLORREF kGreen = RGB(0, 195, 0);
constexpr COLORREF kRed = RGB(195, 0, 0);
constexpr COLORREF kYellow = RGB(250, 225, 5);
constexpr COLORREF kWhite = RGB(255, 255, 255);
constexpr COLORREF kBlack = RGB(0, 0, 0);

// Each begins where the one before ends.
struct Zone {
    int endPercent;
    COLORREF first;
    COLORREF last;
};
constexpr Zone kZones[] = {{10, kGrey, kGrey},
                           {60, kGrey, kPaleGreen},
                           {80, kPaleGreen, kGreen},
                           {90, kGreen, kGreen},
                           {100, kRed, kRed}};

int GetColumn(const CRect& scale, int percent) {
    return scale.left + scale.Width() * percent / 100;
}

void DrawGradient(CDC& dc, const CRect& rect, COLORREF first, COLORREF last) {
    for (int i = 0; i < rect.Width(); ++i) {
        const auto mix = [&](int start, int end) { return start + (end - start) * i / rect.Width(); };
        dc.FillSolidRect(CRect(rect.left + i, rect.top, rect.left + i + 1, rect.bottom),
                         RGB(mix(GetRValue(first), GetRValue(last)), mix(GetGValue(first), GetGValue(last)),
                             mix(GetBValue(first), GetBValue(last))));
    }
}

}  // namespace

int CExposureView::ComputeLevel(int highlight, double clipped) {
    // Clipping counts only once its reading passes 90: with 1 % of the samples it is 90 and
    // ignored, with 2 % it is 91, and with all of them 100. Otherwise the highlight decides: 255
    // gives 90, and 200 gives 78 % of the range and so 70.
    const int byClipping = clipped > 0 ? static_cast<int>(std::pow(clipped, 1.0 / 7) * 20 + 80) : 0;
    return byClipping > kHighestGoodLevel ? byClipping : highlight * 100 / 255 * kHighestGoodLevel / 100;
}

void CExposureView::SetLevel(int level) {
    // A level set before the window exists is kept and shown at the first painting.
    if (std::exchange(m_level, level) != level && m_hWnd) Invalidate(false);
}

void CExposureView::DrawItem(DRAWITEMSTRUCT* item) {
    CDC& dc = *item->pDC;
    CRect scale = GetClientRect();
    dc.FillSolidRect(scale, Look::kField);
    scale.DeflateRect(2, 2);
    CRect band(scale.left, scale.top, scale.left, scale.bottom);
    for (const Zone& zone : kZones) {
        // The old right edge becomes the new left one, so the bands leave no gap: on 200 pixels
        // they end at 20, 120, 160, 180 and 200.
        band.left = std::exchange(band.right, GetColumn(scale, zone.endPercent));
        DrawGradient(dc, band, zone.first, zone.last);
    }
    DrawStopTicks(dc);
    if (m_level != 0) DrawNeedle(dc, scale);
}

// Where each stop below the full scale falls after the camera's tone curve.
void CExposureView::DrawStopTicks(CDC& dc) const {
    const CCamera* camera = GetMainPreviewWindow() ? GetMainPreviewWindow()->GetCurrentCamera() : nullptr;
    if (!camera) return;
    CRect frame = GetClientRect();
    frame.DeflateRect(1, 1);
    for (int stops = -7; stops <= 0; ++stops) {
        const int x =
            GetColumn(frame, static_cast<int>(camera->ExposureFromLog2(stops) * kHighestGoodLevel)) - 1;
        for (const int y : {frame.top + 1, frame.bottom - 3})
            dc.FillSolidRect(CRect(x, y, x + 1, y + 2), kBlack);
    }
}

void CExposureView::DrawNeedle(CDC& dc, const CRect& scale) const {
    // Holds the two light pixels inside the scale: at level 100 the column is scale.right, and the
    // needle starts two pixels before it.
    const int x = std::min(std::max(GetColumn(scale, m_level), scale.left + 1), scale.right - 2);
    const bool isGood = m_level >= kLowestGoodLevel && m_level <= kHighestGoodLevel;
    dc.FillSolidRect(CRect(x - 1, scale.top + 1, x + 3, scale.bottom - 1), kBlack);
    dc.FillSolidRect(CRect(x, scale.top, x + 2, scale.bottom), isGood ? kWhite : kYellow);
}
