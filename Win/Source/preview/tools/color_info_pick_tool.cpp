/*
 * Lets the user place and move numbered points on the preview. The points and the selection live
 * in the Target; the handler itself remembers only whether a drag is on. Points are stored as
 * fractions of the upright image, and GetViewPosition() turns them into zoomed positions for both
 * drawing and hit testing, so the two agree. A press selects or adds a point, and the first move
 * with the button held hands over to DragPoint(), which returns after the release.
 */
#include "Win/Source/preview/tools/color_info_pick_tool.h"

#include <cstdlib>
#include <string>

#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/view/view_resources.h"

namespace {

// Half the side of a point's icon, which is also how near the mouse must come.
constexpr int kPointRadius = 8;
constexpr int kNumberDistance = 10;

}  // namespace

CColorInfoPickToolHandler::CColorInfoPickToolHandler(CPreview* preview, HCURSOR cursor, CModeButton* button,
                                                     Target& window)
    : CToolHandler(preview, cursor, button), m_infoWindow(window) {
    m_infoWindow.SelectPoint(kNoPoint);
}

CPoint CColorInfoPickToolHandler::GetViewPosition(int index) const {
    auto [x, y] = m_infoWindow.GetPoint(index);
    Orientation::Current().ToView(x, y);
    const CRect image = m_pPreview->GetImageRect();
    // On a zoomed image of 800 by 600, a point at 0.25, 0.5 lies at 200, 300.
    return {static_cast<int>(x * image.Width()), static_cast<int>(y * image.Height())};
}

std::optional<int> CColorInfoPickToolHandler::FindPoint(CPoint point) const {
    // Mouse positions are relative to the client area, while points are placed in scroll
    // coordinates.
    point += m_pPreview->GetScrollPosition();
    if (!m_pPreview->GetImageRect().PtInRect(point)) return {};
    const int reach = m_pPreview->ScaleToClient(kPointRadius);
    for (int index = 0; index < m_infoWindow.GetPointCount(); ++index) {
        const CSize distance = GetViewPosition(index) - point;
        // The reach is a square, its edge included. Where points overlap, the one with the lowest
        // index is taken.
        if (std::abs(distance.cx) <= reach && std::abs(distance.cy) <= reach) return index;
    }
    return {};
}

bool CColorInfoPickToolHandler::HitTestPoints(UINT flags, CPoint point) {
    // During a drag the mouse may already have left the point when the move arrives, so the
    // position is not tested.
    if (m_bDragging && (flags & MK_LBUTTON)) return true;
    if (!FindPoint(point)) return false;
    SetCursor(LoadCursor(kCursorOnPoint));
    return true;
}

void CColorInfoPickToolHandler::DrawPoints(CDC& dc) const {
    const int radius = m_pPreview->ScaleToClient(kPointRadius);
    const int saved = dc.SaveDC();
    dc.SetBkMode(TRANSPARENT);
    dc.SetTextColor(RGB(255, 255, 255));
    for (int index = 0; index < m_infoWindow.GetPointCount(); ++index) {
        const CPoint centre = GetViewPosition(index);
        const int icon = index == m_infoWindow.GetSelectedPoint() ? kIconCurrentPoint : kIconPoint;
        dc.DrawIcon(centre - CSize(radius, radius), LoadIcon(icon), {2 * radius, 2 * radius});
        dc.TextOut(centre.x + m_pPreview->ScaleToClient(kNumberDistance), centre.y - radius,
                   std::to_string(index + 1).c_str());
    }
    // Gives the text colour and background mode back to the caller's device context.
    dc.RestoreDC(saved);
}

bool CColorInfoPickToolHandler::HandleLButtonDown(UINT flags, CPoint point) {
    m_pPreview->SetFocus();
    const int count = m_infoWindow.GetPointCount();
    // Looked for before the limit is checked, so an existing point can still be selected when all
    // five are in use.
    if (const std::optional<int> hit = FindPoint(point)) {
        m_infoWindow.SelectPoint(*hit);
        m_bDragging = true;
    } else if (count < kMaxPoints) {
        m_infoWindow.AddPoint(point + m_pPreview->GetScrollPosition(), m_pPreview->GetImageRect().Size());
        // The count was taken before the point was added, so it is the index of the new last
        // point: with two points, the third gets index 2.
        m_infoWindow.SelectPoint(count);
    } else {
        return false;
    }
    m_pPreview->Invalidate(false);
    return true;
}

bool CColorInfoPickToolHandler::HandleMouseMove(UINT flags, CPoint point) {
    // Clears a drag whose release never reached this handler.
    if (!(flags & MK_LBUTTON)) m_bDragging = false;
    if (!HitTestPoints(flags, point)) return false;
    if (flags & MK_LBUTTON) {
        m_infoWindow.DragPoint(m_pPreview->GetImageRect().Size());
        // That drag has taken the button's release.
        HandleLButtonUp(flags, point);
    }
    return true;
}

bool CColorInfoPickToolHandler::HandleLButtonUp(UINT flags, CPoint point) {
    m_bDragging = false;
    m_pPreview->Invalidate(false);
    return false;
}

bool CColorInfoPickToolHandler::HandleKeyDown(UINT key, UINT repeatCount, UINT flags) {
    // The selected point is deleted within the condition, and only for these two keys. With
    // nothing deleted, the key is left to others.
    if ((key != VK_BACK && key != VK_DELETE) || !m_infoWindow.DeleteSelectedPoint()) return false;
    // Selects the last remaining point. When none is left, 0 - 1 gives kNoPoint.
    m_infoWindow.SelectPoint(m_infoWindow.GetPointCount() - 1);
    RedrawView(m_pPreview, false);
    return true;
}

bool CColorInfoPickToolHandler::OnSetCursor(CWnd* window, UINT hitTest, UINT message) {
    CPoint point = GetCursorPos();
    m_pPreview->ScreenToClient(&point);
    // No button flags are passed, so a drag in progress does not count here and the cursor depends
    // on the position alone.
    return HitTestPoints(0, point) || CToolHandler::OnSetCursor(window, hitTest, message);
}
