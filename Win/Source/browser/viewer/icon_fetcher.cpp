/*
 * Turns a drag of the left button into a selection of thumbnails. The handler starts the tracker
 * and waits in Track, during which the tracker invalidates the band's places and has the viewer
 * select what the band meets. The band is kept in content coordinates, so the mouse position is
 * shifted by the scroll position first.
 */
#include "Win/Source/browser/viewer/icon_fetcher.h"

#include <utility>

#include "Win/Source/browser/viewer/icon_viewer.h"
#include "platform/window/desktop.h"

CIconFetcherTracker::CIconFetcherTracker(CIconViewer& viewer) : CCropTracker(&viewer), m_Viewer(viewer) {}

CRect CIconFetcherTracker::GetBand() const {
    CRect band = m_rect;
    band.NormalizeRect();
    return band;
}

// The viewer paints the band together with the cells under it.
void CIconFetcherTracker::DrawTrackerRect(const CRect& rect) {
    // The exchange yields the place drawn last, so the old band is wiped and the new one painted.
    for (const CRect& band : {std::exchange(m_Drawn, rect), rect}) {
        const CRect place = band - GetScrollOffset();
        m_Viewer.InvalidateRect(&place);
    }
}

void CIconFetcherTracker::OnChangedRect() {
    m_Viewer.SelectIconsInRect(GetBand(), true);
}

CIconFetcherToolHandler::CIconFetcherToolHandler(CIconViewer& viewer)
    : CToolHandler(nullptr, LoadCursor(IDC_CROSS), nullptr), m_Viewer(viewer), m_Tracker(viewer) {}

bool CIconFetcherToolHandler::HandleLButtonDown(UINT, CPoint point) {
    const CPoint start = point + m_Viewer.GetScrollPosition();
    // The drag pulls the bottom right corner of a tiny rectangle that ends at the pressed point.
    m_Tracker.SetRect({start.x - 2, start.y - 2, start.x, start.y});
    SetCursor(m_cursor);
    m_Tracker.Track(point, true, TrackerHandle::BottomRight);
    // Read before Clear, which drops the tracker's rectangle.
    const CRect band = m_Tracker.GetBand();
    m_Tracker.Clear();
    m_Viewer.Invalidate();
    if (band.IsRectEmpty()) return false;
    m_Viewer.SelectIconsInRect(band, false);
    return true;
}
