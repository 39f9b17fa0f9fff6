/*
 * Keeps a rectangle that follows the mouse and, when its owner is the preview, translates it to
 * and from the image description's crop. During a drag, Track applies the whole movement to the
 * starting rectangle, AdjustRect limits the result, and UpdateToCrop writes it to the description
 * at every step. UpdateFromCrop goes the other way and does nothing while a drag runs.
 * SetConstraints has to come before Track, because the limits of a locked resize and
 * KeepOutputSize depend on the width, zoom and crop size it records. With a null m_pView the same
 * dragging code works on a plain rectangle without touching an image.
 */
#include "Win/Source/preview/tools/crop_tracker.h"

#include <algorithm>
#include <array>
#include <cfloat>
#include <cmath>

#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/framework/windows/rect_functions.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/preview/tools/mouse_drag.h"
#include "Win/Source/preview/view/view_resources.h"
#include "common/saturate.h"
#include "common/scoped_value.h"
#include "platform/window/drawing/window_dc.h"

namespace {

constexpr int kHandleSize = 4;
constexpr int kDashLength = 4;
constexpr int kMaxScaleWithoutScanner = 200;
// In centimetres.
constexpr float kWholeImageTolerance = 0.01f;

// Which edge a handle moves on each axis: -1 the left or top one, 1 the other, 0 neither.
struct HandleInfo {
    int x;
    int y;
    int cursor;
};
// Indexed by the value of TrackerHandle, so the order here must match the enum. Corners stand
// before edges, which HitTestHandles relies on as well.
constexpr std::array<HandleInfo, 9> kHandles{{
    {-1, -1, kCursorFalling},
    {1, -1, kCursorRising},
    {1, 1, kCursorFalling},
    {-1, 1, kCursorRising},
    {0, -1, kCursorVertical},
    {1, 0, kCursorHorizontal},
    {0, 1, kCursorVertical},
    {-1, 0, kCursorHorizontal},
    {0, 0, kCursorMove},
}};

const HandleInfo& Describe(TrackerHandle handle) {
    // Nothing is -1, which `at` rejects with an exception, so callers sort it out first.
    return kHandles.at(static_cast<std::size_t>(handle));
}

CRect Normalized(CRect rect) {
    rect.NormalizeRect();
    return rect;
}

// Moves the edge that `side` names, so that the two lie `length` apart.
void SetLength(int& low, int& high, int side, int length) {
    if (side < 0)
        low = high - length;
    else
        high = low + length;
}

// Black on white, to be seen on any photograph. `dash` is its length along the line and 0 across it.
void DrawDashes(CDC& dc, const CRect& line, CSize dash) {
    const CRect visible = line & GetClipBox(&dc);
    if (visible.IsRectEmpty()) return;
    dc.FillSolidRect(visible, RGB(255, 255, 255));
    // The pattern begins at the image's edge, so that partial repaints fit together.
    CRect piece = visible;
    // With a dash of 4 and a visible part that begins at 10, 10 % 8 = 2 takes the piece back to 8.
    // It covers 8 to 12, the intersection below trims it to 10 to 12, and the next one begins at
    // 16.
    if (dash.cx > 0) SetLength(piece.left -= piece.left % (2 * dash.cx), piece.right, 1, dash.cx);
    if (dash.cy > 0) SetLength(piece.top -= piece.top % (2 * dash.cy), piece.bottom, 1, dash.cy);
    for (; piece.left < visible.right && piece.top < visible.bottom; piece += dash + dash)
        dc.FillSolidRect(piece & visible, RGB(0, 0, 0));
}

// An edge that was once a whole pixel must not come back as the one before it.
int ToPixel(double position) {
    // Float arithmetic may bring pixel 100 back as 99.98; the addition makes that 100.03 before it
    // becomes a whole number.
    return SaturateToInt(position + 0.05);
}

}  // namespace

CCropTracker::CCropTracker(CPreview& view) : m_pOwner(&view), m_pView(&view) {}

CPoint CCropTracker::GetScrollOffset() const {
    const auto* view = dynamic_cast<const CScrollView*>(m_pOwner);
    return view ? view->GetScrollPosition() : CPoint();
}

CRect CCropTracker::GetBounds() const {
    // A plain rectangle is limited to the part of the window that is scrolled into view, not to
    // the whole scrolled content.
    return m_pView ? m_pView->GetImageRect() : m_pOwner->GetClientRect() + GetScrollOffset();
}

// ---- Handles

int CCropTracker::GetHandleSize() const {
    const CRect rect = Normalized(m_rect);
    // Half the side is the limit, so that opposite handles don't cover each other in a tiny
    // rectangle: one 6 pixels wide gets handles of at most 3.
    return std::min({m_pOwner->ScaleToClient(kHandleSize), rect.Width() / 2, rect.Height() / 2});
}

// A short edge has no room for a handle between its corners.
bool CCropTracker::HasHandle(TrackerHandle handle) const {
    const HandleInfo& info = Describe(handle);
    // The top and bottom handles need width, the left and right ones height. The length is
    // absolute because a drag may have inverted m_rect.
    const int length = std::abs(info.x == 0 ? m_rect.Width() : m_rect.Height());
    return (info.x != 0 && info.y != 0) || length >= m_pOwner->ScaleToClient(3 * kHandleSize + 5);
}

CRect CCropTracker::GetHandleRect(TrackerHandle handle) const {
    CRect rect = Normalized(m_rect);
    rect.InflateRect(1, 1);
    const auto narrow = [size = GetHandleSize()](int& low, int& high, int side) {
        // The side is negated to hold the outer edge and pull in the inner one. For a rectangle
        // from 100 to 200 and a size of 4, the left handle spans 99 to 103 and the right one 197
        // to 201. Side 0 keeps the full length.
        if (side != 0) SetLength(low, high, -side, size);
    };
    narrow(rect.left, rect.right, Describe(handle).x);
    narrow(rect.top, rect.bottom, Describe(handle).y);
    return rect;
}

// The corners come first, so an edge's handle is what they leave of it.
TrackerHandle CCropTracker::HitTestHandles(CPoint point) const {
    CRect outline = Normalized(m_rect);
    // Tested before inflating, which would turn an empty rectangle into one of 2 by 2 pixels that
    // could be hit.
    if (outline.IsRectEmpty()) return TrackerHandle::Nothing;
    outline.InflateRect(1, 1);
    if (!outline.PtInRect(point)) return TrackerHandle::Nothing;
    for (int index = 0; index < static_cast<int>(TrackerHandle::Middle); ++index) {
        const auto handle = static_cast<TrackerHandle>(index);
        if (HasHandle(handle) && GetHandleRect(handle).PtInRect(point)) return handle;
    }
    // Whatever lies inside the outline and belongs to no handle moves the rectangle.
    return TrackerHandle::Middle;
}

bool CCropTracker::SetCursor(UINT hitTest) const {
    CPoint point = GetCursorPos();
    m_pOwner->ScreenToClient(&point);
    const TrackerHandle handle = HitTest(point);
    // False lets the caller show another cursor, as CCropToolHandler does with that of its base
    // class.
    if (hitTest != HTCLIENT || handle == TrackerHandle::Nothing) return false;
    ::SetCursor(LoadCursor(Describe(handle).cursor));
    return true;
}

// ---- Drawing

void CCropTracker::Draw(CDC& dc) const {
    const CRect rect = Normalized(m_rect);
    if (rect.IsRectEmpty()) return;
    if (m_pView && (rect.Width() > GetBounds().Width() || rect.Height() > GetBounds().Height())) return;
    const int width = m_pOwner->ScaleToClient(1);
    const int dash = m_pOwner->ScaleToClient(kDashLength);
    // The second line starts one line width before the edge, so both lie inside the rectangle.
    for (const int y : {rect.top, rect.bottom - width})
        DrawDashes(dc, {rect.left, y, rect.right, y + width}, {dash, 0});
    for (const int x : {rect.left, rect.right - width})
        DrawDashes(dc, {x, rect.top, x + width, rect.bottom}, {0, dash});
}

// The preview repaints fast enough to show the mask moving.
void CCropTracker::DrawTrackerRect(const CRect& rect) {
    if (m_pView) return m_pView->Invalidate(false);
    const CRect place = rect.IsRectEmpty() ? CRect() : rect - GetScrollOffset();
    const int border = m_pOwner->ScaleToClient(1);
    // DrawDragRect takes the former frame away by drawing it again, so m_rcLastDrag must be
    // exactly what is on the screen, in client coordinates.
    CClientDC(m_pOwner).DrawDragRect(place, {border, border}, &m_rcLastDrag, {border, border});
    m_rcLastDrag = place;
}

// ---- Dragging

bool CCropTracker::Track(CPoint point, bool allowInvert, std::optional<TrackerHandle> chosen) {
    m_rcStart = m_rect;
    const TrackerHandle handle = chosen.value_or(HitTest(point));
    if (handle == TrackerHandle::Nothing) return false;
    m_bAllowInvert = allowInvert;
    m_rcLastDrag.SetRectEmpty();
    // Painting that is still due happens now, since it could otherwise wipe out a part of the drag
    // frame and upset its removal.
    m_pOwner->UpdateWindow();

    const ScopedValue tracking(m_tracking, true);
    // Kept in scroll coordinates, so that scrolling during the drag counts as movement of the
    // mouse over the content.
    const CPoint grabbed = point + GetScrollOffset();
    CPoint last = grabbed;
    m_wasCancelled = !FollowMouseDrag(*m_pOwner, [&](CPoint mouse) {
        mouse += GetScrollOffset();
        if (std::exchange(last, mouse) == mouse) return;
        // Each step starts again from m_rcStart. A mouse grabbed at 100 that goes to 130 and then
        // 120 gives offsets of 30 and 20, so what a limit cut off at one step doesn't add up in
        // the next. `former` remains as the fallback for a size that isn't valid.
        const CRect former = std::exchange(m_rect, m_rcStart);
        MoveHandle(handle, mouse - grabbed);
        AdjustRect(handle, former);
        if (m_rect == former) return;
        DrawTrackerRect(Normalized(m_rect));
        OnChangedRect();
    });
    DrawTrackerRect({});
    // This restores the rectangle alone. The steps have already changed the description's crop,
    // which CCropToolHandler puts back from its own copy.
    if (m_wasCancelled) m_rect = m_rcStart;
    return m_rect != m_rcStart;
}

void CCropTracker::MoveHandle(TrackerHandle handle, CSize by) {
    // No limits apply here: an edge may pass the opposite one or leave the bounds until AdjustRect
    // deals with it.
    if (handle == TrackerHandle::Middle) return m_rect.OffsetRect(by);
    const HandleInfo& info = Describe(handle);
    if (info.x != 0) (info.x < 0 ? m_rect.left : m_rect.right) += by.cx;
    if (info.y != 0) (info.y < 0 ? m_rect.top : m_rect.bottom) += by.cy;
}

bool CCropTracker::AdjustRect(TrackerHandle handle, const CRect& former) {
    if (handle == TrackerHandle::Middle) {
        KeepInBoundsOnMove(GetBounds());
    } else {
        // The order matters. Clamping after the minimum lets the bounds win over it, and the
        // aspect comes last because m_rcBounds already leaves room for the side that follows.
        EnforceMinimumSize(handle);
        ClampToBounds(m_fAspect > 0 ? m_rcBounds : GetBounds());
        if (m_fAspect > 0) AdjustForAspect(handle);
    }
    int minimumWidth = 0;
    const bool isValid = IsSizeValid(minimumWidth);
    if (!isValid) {
        // Falls back to the last accepted rectangle and shrinks it to the limit, holding the edges
        // opposite the handle. A minimum width of 100 with an aspect of 1.5 gives a height of 150.
        m_rect = former;
        SetLength(m_rect.left, m_rect.right, Describe(handle).x, minimumWidth);
        SetLength(m_rect.top, m_rect.bottom, Describe(handle).y,
                  SaturateToInt(std::round(minimumWidth * m_fAspect)));
    }
    UpdateToCrop(true);
    return isValid;
}

void CCropTracker::EnforceMinimumSize(TrackerHandle handle) {
    const auto enforce = [this](int& low, int& high, int side) {
        // Without inversion the signed length counts. If the left edge is dragged to 210 past a
        // right edge at 200, the length is -10, and with a minimum of 8 the left edge goes to 192.
        // With inversion allowed, a length of 10 on the other side is accepted.
        const int length = m_bAllowInvert ? std::abs(high - low) : high - low;
        if (side != 0 && length < GetMinimumSize()) SetLength(low, high, side, GetMinimumSize());
    };
    enforce(m_rect.left, m_rect.right, Describe(handle).x);
    enforce(m_rect.top, m_rect.bottom, Describe(handle).y);
}

// Edge by edge, so that an inverted rectangle stays inverted.
void CCropTracker::ClampToBounds(const CRect& bounds) {
    for (int* edge : {&m_rect.left, &m_rect.right})
        *edge = std::max(std::min(*edge, bounds.right), bounds.left);
    for (int* edge : {&m_rect.top, &m_rect.bottom})
        *edge = std::max(std::min(*edge, bounds.bottom), bounds.top);
}

void CCropTracker::KeepInBoundsOnMove(const CRect& bounds) {
    MoveRectInside(bounds, m_rect);
}

// At a corner the side that is too short grows; at an edge the other side follows.
void CCropTracker::AdjustForAspect(TrackerHandle handle) {
    const HandleInfo& info = Describe(handle);
    // Both come from the same rectangle before either side changes. At a corner with an aspect of
    // 0.75, 200 by 120 asks for a height of 150 and becomes 200 by 150, while 200 by 180 asks for
    // a width of 240 and becomes 240 by 180. At an edge handle the following side moves its right
    // or bottom edge, as `side` is 0.
    const int height = SaturateToInt(std::round(1.0 * m_rect.Width() * m_fAspect));
    const int width = SaturateToInt(std::round(1.0 * m_rect.Height() / m_fAspect));
    if (info.y != 0 && (info.x == 0 || width > m_rect.Width()))
        SetLength(m_rect.left, m_rect.right, info.x, width);
    if (info.x != 0 && (info.y == 0 || height > m_rect.Height()))
        SetLength(m_rect.top, m_rect.bottom, info.y, height);
}

// A smaller crop needs a higher zoom for the same output, and the scanner has a highest one.
bool CCropTracker::IsSizeValid(int& minimumWidth) const {
    minimumWidth = std::abs(m_rect.Width());
    CImageData* image = m_pView ? GetImageData() : nullptr;
    if (m_fAspect <= 0 || !image) return true;
    CScanner* source = image->GetActiveSource();
    // Modify may have given it a higher one already.
    const double maximum = std::max(
        1.0 * std::max(source ? source->GetMaxScale(image->GetDescription()) : kMaxScaleWithoutScanner, 1),
        1.0 * m_fScaleAtLock);
    // Example: a zoom of 100 at a width of 300 gives 30000. With a maximum of 200, a width of 100
    // would need a zoom of 300, so it is refused and the minimum becomes 150. The width at the
    // start is always good enough, since the maximum is at least the zoom at that time.
    const double output = 1.0 * m_fScaleAtLock * m_nWidthAtLock;
    if (minimumWidth > 0 && output / minimumWidth <= maximum) return true;
    minimumWidth = std::min(SaturateToInt(std::ceil(output / maximum)), m_nWidthAtLock);
    return false;
}

void CCropTracker::SetConstraints(TrackerHandle handle, float aspect, float scale) {
    m_fAspect = aspect;
    m_isMove = handle == TrackerHandle::Middle;
    // Taken from the rectangle as it is now, so later changes to it before Track would spoil the
    // proportion between zoom and width.
    m_nWidthAtLock = m_rect.Width();
    m_fScaleAtLock = scale;
    if (const CImageDescription* description = m_pView ? GetImageDescription() : nullptr) {
        m_fCropWidthAtLock = description->GetCropWidth();
        m_fCropHeightAtLock = description->GetCropHeight();
    }
    const CRect bounds = m_rcBounds = GetBounds();
    if (handle == TrackerHandle::Nothing || handle == TrackerHandle::Middle || !(aspect > 0)) return;

    // Each side may grow only as far as the other one has room to follow.
    const HandleInfo& info = Describe(handle);
    // Measured from the edge that stays. For a side that only follows, that is the left or top
    // one, as in AdjustForAspect.
    const int roomX = info.x < 0 ? m_rect.right - bounds.left : bounds.right - m_rect.left;
    const int roomY = info.y < 0 ? m_rect.bottom - bounds.top : bounds.bottom - m_rect.top;
    // With room for 400 by 150 and an aspect of 0.5, the width stops at 300 and the height at 150.
    const int width = std::min(roomX, SaturateToInt(1.0 * roomY / aspect));
    const int height = std::min(roomY, SaturateToInt(1.0 * roomX * aspect));
    if (info.x < 0) m_rcBounds.left = m_rect.right - width;
    if (info.x > 0) m_rcBounds.right = m_rect.left + width;
    if (info.y < 0) m_rcBounds.top = m_rect.bottom - height;
    if (info.y > 0) m_rcBounds.bottom = m_rect.top + height;
}

// ---- The image's crop

static bool IsWhole(const CImageData& image) {
    const CImageDescription& description = *image.GetDescription();
    // Dereferenced without a check, so callers make sure that there is an active source.
    CScanner& source = *image.GetActiveSource();
    return !description.HasCrop() ||
           (std::abs(description.GetCropWidth() - source.GetMaxWidth()) < kWholeImageTolerance &&
            std::abs(description.GetCropHeight() - source.GetMaxHeight()) < kWholeImageTolerance);
}

void CCropTracker::UpdateFromCrop() {
    CImageData* image = m_pView ? GetImageData() : nullptr;
    // During a drag the rectangle is the source of the crop, and reading it back would replace the
    // exact edges with rounded ones.
    if (!image || !image->GetActiveSource() || m_tracking) return;
    const CImageDescription& description = *image->GetDescription();
    const float width = image->GetActiveSource()->GetMaxWidth();
    const float height = image->GetActiveSource()->GetMaxHeight();
    if (width < FLT_EPSILON || height < FLT_EPSILON || IsWhole(*image)) return Clear();

    // As fractions of the scanner's area, the edges don't depend on the view's size. Unturned, a
    // crop that starts at 5 of 20 cm gives 0.25, which is pixel 200 in a view 800 wide.
    float left = description.GetCropLeft() / width;
    float top = description.GetCropTop() / height;
    float right = description.GetCropRight() / width;
    float bottom = description.GetCropBottom() / height;
    description.MapRect(false, left, top, right, bottom, 1.0f, 1.0f);
    const double viewWidth = GetBounds().Width();
    const double viewHeight = GetBounds().Height();
    m_rect = {ToPixel(left * viewWidth), ToPixel(top * viewHeight), ToPixel(right * viewWidth),
              ToPixel(bottom * viewHeight)};
}

void CCropTracker::UpdateToCrop(bool notify) {
    CImageData* image = m_pView ? GetImageData() : nullptr;
    if (!image || !image->GetActiveSource()) return;
    CImageDescription& description = *image->GetDescription();
    const CRect bounds = GetBounds();
    // Works on a copy, so m_rect may stay inverted while the drag goes on.
    CRect rect = Normalized(m_rect) & bounds;
    if (rect.IsRectEmpty()) {
        // A description without a crop means the whole image, too, and stays as it is.
        if (description.HasCrop()) image->ResetCropToFullImage();
    } else {
        // Has to come before SetCrop, after which the description no longer stands for the whole
        // image.
        if (IsWhole(*image)) description.NoteZoomOfWhole();
        description.MapRect(true, rect.left, rect.top, rect.right, rect.bottom, bounds.Width(),
                            bounds.Height());
        // MapRect has turned the edges back to the scanner's orientation, so the view's size must
        // be turned, too. A scanner area of 20 by 15 cm shown on its side at 600 by 800 pixels
        // gives 800 by 600 here, and 0.025 cm per pixel on both axes.
        const CSize upright = Orientation::Current().Turn(bounds.Size());
        const double x = 1.0 * image->GetActiveSource()->GetMaxWidth() / upright.cx;
        const double y = 1.0 * image->GetActiveSource()->GetMaxHeight() / upright.cy;
        description.SetCrop(static_cast<float>(rect.left * x), static_cast<float>(rect.top * y),
                            static_cast<float>(rect.right * x), static_cast<float>(rect.bottom * y));
        if (m_fAspect > 0 || m_isMove) KeepOutputSize(*image);
    }
    if (notify) m_pView->GetPreviewWindow()->UpdateOutputSize();
}

void CCropTracker::KeepOutputSize(CImageData& image) {
    // A whole percent would cut off a part of what the frame on the screen holds, a small output's most.
    const auto scale = static_cast<float>(1.0 * m_fScaleAtLock * m_nWidthAtLock / std::abs(m_rect.Width()));
    // A recorded width or zoom of 0 ends here, before the divisions below; the crop from the
    // pixels then stays.
    if (!(scale > 0)) return;
    CImageDescription& description = *image.GetDescription();
    // From 12 cm at a zoom of 100 and 300 pixels, a resize to 200 pixels gives a zoom of 150 and 8
    // cm. A move leaves the zoom as it was, and so the exact size.
    const float cropWidth = m_fCropWidthAtLock * m_fScaleAtLock / scale;
    const float cropHeight = m_fCropHeightAtLock * m_fScaleAtLock / scale;
    // The tracker's whole pixels may place it a little too far out.
    const auto keepInside = [](float start, float length, float full) {
        // A start of 12.03 with a length of 8 in 20 cm goes back to 12; a length above the full
        // one starts at 0.
        return std::max(std::min(start, full - length), 0.0f);
    };
    const float left =
        keepInside(description.GetCropLeft(), cropWidth, image.GetActiveSource()->GetMaxWidth());
    const float top =
        keepInside(description.GetCropTop(), cropHeight, image.GetActiveSource()->GetMaxHeight());
    description.PullZoom(scale);
    description.SetCrop(left, top, left + cropWidth, top + cropHeight);
}
