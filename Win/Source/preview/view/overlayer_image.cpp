/*
 * Lays a loaded picture over an area, draws it and lets the mouse move or resize it. A place
 * chosen with the mouse is stored together with the area it was chosen in, so that Place can scale
 * it to a new area; without one the picture is fitted in. An empty m_rcPlace means that the place
 * is still to be worked out, which Draw then does. The cursor and the press both rely on FindGrip
 * and so agree on what is under the mouse.
 */
#include "Win/Source/preview/view/overlayer_image.h"

#include <cmath>

#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Source/framework/windows/rect_functions.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/tools/crop_tracker.h"
#include "Win/Source/preview/view/view_resources.h"
#include "engine/foundation/application/application_services.h"
#include "platform/window/desktop.h"

namespace {

// So near an edge the mouse resizes.
constexpr int kEdgeMargin = 10;
// So much of the picture always stays in the area.
constexpr int kVisibleStrip = 10;
// A smaller one could hardly be seen, or taken hold of.
constexpr int kSmallestSide = 40;

double GetAspect(CSize size) {
    return 1.0 * size.cx / size.cy;
}

// For a picture 300 wide in an area from 0 to 1000 the bounds run from -290 to 1290, so 10 pixels
// remain inside at either end. A picture narrower than the strip does not shrink the area.
CRect GetBoundsOf(const CRect& place, CRect area) {
    area.InflateRect(std::max(place.Width() - kVisibleStrip, 0), std::max(place.Height() - kVisibleStrip, 0));
    return area;
}

}  // namespace

// Resizes about the centre, without a limit from the scanner.
class COverlayerImage::COverlayerTracker : public CCropTracker {
public:
    explicit COverlayerTracker(COverlayerImage& image) : CCropTracker(&image.m_owner), m_image(image) {}

protected:
    // During a drag m_rcPlace is still the place from before, since HandleLButtonDown sets it only
    // at the end.
    CRect GetBounds() const override { return GetBoundsOf(m_image.m_rcPlace, m_image.GetArea()); }
    void AdjustForAspect(TrackerHandle handle) override {
        CCropTracker::AdjustForAspect(handle);
        m_rect = CenterRectOnRect(m_rcStart, m_rect);
    }

private:
    const COverlayerImage& m_image;
};

struct COverlayerImage::Grip {
    TrackerHandle handle;
    int cursor;
};

bool COverlayerImage::LoadOrTell(const CString& path) {
    CString reason;
    try {
        // Ends with the try block, so the message box below opens without the wait cursor.
        const CWaitCursor wait;
        if (Load(path)) return true;
        reason = "\n" + GetLastError();
    } catch (const std::exception&) {
        // Told below, like any other file that cannot be decoded.
    }
    ShowMessageBox(GetLocalizedString("The overlay could not be loaded.", 41801) + reason);
    return false;
}

CRect COverlayerImage::GetArea() const {
    return m_owner.GetClientRect();
}

void COverlayerImage::FitToArea() {
    if (!IsValid() || GetArea().IsRectEmpty()) return;
    m_rcPlace = CRect(0, 0, GetWidth(), GetHeight());
    ScaleRectToFit(m_rcPlace, GetArea(), true);
}

// Hiding also forgets the place the user chose, so the next showing starts with a fitted picture.
void COverlayerImage::Place(bool show) {
    m_rcPlace.SetRectEmpty();
    if (!show) return m_rcChosenPlace.SetRectEmpty();
    if (m_rcChosenPlace.IsRectEmpty() || m_rcArea.IsRectEmpty()) return FitToArea();

    const CRect area = GetArea();
    // If the area grows from 1000 to 2000 in width, edges at 100 and 300 move to 200 and 600. The
    // emptiness test above keeps these divisions from meeting a zero.
    const double x = 1.0 * area.Width() / m_rcArea.Width();
    const double y = 1.0 * area.Height() / m_rcArea.Height();
    const auto scale = [](int edge, double factor) { return static_cast<int>(std::lround(edge * factor)); };
    const CRect scaled(scale(m_rcChosenPlace.left, x), scale(m_rcChosenPlace.top, y),
                       scale(m_rcChosenPlace.right, x), scale(m_rcChosenPlace.bottom, y));
    m_rcPlace = scaled;
    // The two factors can differ and distort the picture. So its own aspect is restored, it is
    // centred where the scaled place was, and then moved until a strip is visible.
    FitRectToAspect(true, m_rcPlace, GetAspect({GetWidth(), GetHeight()}));
    m_rcPlace = CenterRectOnRect(scaled, m_rcPlace);
    MoveRectInside(GetBoundsOf(m_rcPlace, area), m_rcPlace);
}

void COverlayerImage::Draw(CDC& dc) {
    if (m_rcPlace.IsRectEmpty()) Place(true);
    if (!m_rcPlace.IsRectEmpty()) CxImage::Draw(&dc, m_rcPlace);
}

void COverlayerImage::Invalidate() {
    if (!m_rcPlace.IsRectEmpty()) m_owner.Invalidate(false);
}

std::optional<COverlayerImage::Grip> COverlayerImage::FindGrip(CPoint point) const {
    if (m_rcPlace.IsRectEmpty()) return {};
    switch (
        HitTestRectBorder(m_rcPlace, point + GetScrollOffset(), m_owner.ScaleToClient(kEdgeMargin), false)) {
        case RectHit::Inside:
            return Grip{TrackerHandle::Middle, kCursorPan};
        case RectHit::Left:
            return Grip{TrackerHandle::Left, kCursorHorizontal};
        case RectHit::Right:
            return Grip{TrackerHandle::Right, kCursorHorizontal};
        case RectHit::Top:
            return Grip{TrackerHandle::Top, kCursorVertical};
        case RectHit::Bottom:
            return Grip{TrackerHandle::Bottom, kCursorVertical};
        default:
            return {};
    }
}

bool COverlayerImage::SetCursor(CPoint point) const {
    const std::optional<Grip> grip = FindGrip(point);
    if (grip) ::SetCursor(LoadCursor(grip->cursor));
    return grip.has_value();
}

// True means that the press was taken, even if the drag was given up or its result dropped.
bool COverlayerImage::HandleLButtonDown(CPoint point) {
    const std::optional<Grip> grip = FindGrip(point);
    if (!grip) return false;
    ::SetCursor(LoadCursor(grip->cursor));
    const bool moves = grip->handle == TrackerHandle::Middle;
    COverlayerTracker tracker(*this);
    tracker.SetRect(m_rcPlace);
    // The tracker takes height by width, the reverse of GetAspect: a picture of 1500 by 1000 gives
    // about 0.667. A move passes 0, as the size does not change.
    tracker.SetConstraints(grip->handle,
                           moves ? 0 : static_cast<float>(1 / GetAspect({GetWidth(), GetHeight()})), 100);
    if (!tracker.Track(point, false, grip->handle)) return true;

    const CRect place = tracker.GetRect();
    // A resize that ends too small is dropped and the former place drawn again. Moves are exempt,
    // so a picture that is already small can still be moved.
    if (!moves && std::min(place.Width(), place.Height()) < m_owner.ScaleToClient(kSmallestSide)) {
        m_owner.Invalidate(false);
        return true;
    }
    // The place and its area must be stored together, because Place scales by the ratio of the
    // present area to this one.
    m_rcPlace = m_rcChosenPlace = place;
    m_rcArea = GetArea();
    m_owner.Invalidate(false);
    return true;
}

CPreviewOverlayerImage::CPreviewOverlayerImage(CPreview& view) : COverlayerImage(view), m_view(view) {}

CRect CPreviewOverlayerImage::GetArea() const {
    return m_view.GetImageRect();
}

CPoint CPreviewOverlayerImage::GetScrollOffset() const {
    return m_view.GetScrollPosition();
}
