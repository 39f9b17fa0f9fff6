/*
 * Tests points against rectangles and centres, turns, moves and scales rectangles, keeping nothing
 * between calls. Functions that take a non-const reference change the rectangle in place; the
 * others return a new one. ScaleRectToFit builds on the rest: it picks a size, centres it with
 * CenterRectOnRect and corrects its shape with FitRectToAspect.
 */
#include "Win/Source/framework/windows/rect_functions.h"

#include <cmath>
#include <limits>

#include "Win/Source/framework/texts/text_functions.h"
#include "engine/foundation/geometry/xrect.h"

namespace {

// Unlike PtInRect, this counts a point with x == right or y == bottom as a hit.
bool ContainsWithEdges(const CRect& rect, CPoint point) {
    return point.x >= rect.left && point.x <= rect.right && point.y >= rect.top && point.y <= rect.bottom;
}

// Floor instead of a bare cast, which cuts towards zero and would round negative coordinates
// differently: -2.7 becomes -3, and -2.5 becomes -2.
int RoundHalfUp(double value) {
    return static_cast<int>(std::floor(value + 0.5));
}

bool IsLarger(const CRect& rect, const CRect& bounds) {
    return rect.Width() > bounds.Width() || rect.Height() > bounds.Height();
}

}  // namespace

RectHit HitTestRectBorder(CRect rect, CPoint point, int margin, bool withCorners) {
    rect.NormalizeRect();
    if (!ContainsWithEdges(rect, point)) return RectHit::Outside;
    CRect inner = rect;
    // With edges at 0 and 100 and a margin of 5, the inner edges are 5 and 95: 0 to 4 is the left
    // band, 96 to 100 the right one.
    inner.DeflateRect(margin, margin);
    const bool left = point.x < inner.left;
    const bool right = point.x > inner.right;
    const bool above = point.y < inner.top;
    const bool below = point.y > inner.bottom;
    // Corners come before the sides, or the test for left or right below would swallow them.
    if (withCorners && (above || below)) {
        if (left) return above ? RectHit::TopLeft : RectHit::BottomLeft;
        if (right) return above ? RectHit::TopRight : RectHit::BottomRight;
    }
    if (left) return RectHit::Left;
    if (right) return RectHit::Right;
    if (above) return RectHit::Top;
    return below ? RectHit::Bottom : RectHit::Inside;
}

CRect CenterRectOnRect(const CRect& bounds, const CRect& rect) {
    return rect + (bounds.CenterPoint() - rect.CenterPoint());
}

// A 40 x 20 rectangle at (0, 0) has its centre at (20, 10) and becomes 20 x 40 at (10, -10).
CRect RotateRect90(const CRect& rect) {
    const CSize turned(rect.Height(), rect.Width());
    return {rect.CenterPoint() - CSize(turned.cx / 2, turned.cy / 2), turned};
}

void MoveRectInside(const CRect& bounds, CRect& rect) {
    // The order decides what happens to a rectangle that is too wide: for bounds 0 to 100, one
    // from -20 to 130 goes to 0 to 150 here, and the next line pulls it to -50 to 100.
    rect.OffsetRect(std::max(bounds.left - rect.left, 0), std::max(bounds.top - rect.top, 0));
    rect.OffsetRect(std::min(bounds.right - rect.right, 0), std::min(bounds.bottom - rect.bottom, 0));
}

void FitRectToAspect(bool widthMode, CRect& rect, double aspect) {
    // An empty rectangle has no ratio, and a zero side would be a divisor below.
    if (rect.IsRectEmpty()) return;
    const double width = rect.Width();
    const double height = rect.Height();
    const double ratio = widthMode ? width / height : height / width;
    if (std::abs(ratio - aspect) <= std::numeric_limits<float>::epsilon()) return;
    if (widthMode)
        rect.right = RoundHalfUp(rect.left + height * aspect);
    else
        rect.bottom = RoundHalfUp(rect.top + width * aspect);
}

void ScaleRectToFit(CRect& rect, const CRect& bounds, bool centre) {
    if (rect.IsRectEmpty() || bounds.IsRectEmpty()) return;
    const double width = rect.Width();
    const double height = rect.Height();
    // A rectangle wholly inside the bounds grows and one with a side too long shrinks. One that
    // merely sticks out keeps its size and place.
    if ((rect & bounds) == rect || IsLarger(rect, bounds)) {
        const double factor = std::min(bounds.Width() / width, bounds.Height() / height);
        rect =
            CRect(rect.TopLeft(), CSize(static_cast<int>(width * factor), static_cast<int>(height * factor)));
        if (centre) rect = CenterRectOnRect(bounds, rect);
    }
    // Cutting to whole pixels bends the shape, so the width is taken anew from the height: 300 x
    // 200 in 100 x 100 gets the height 66, and then the width 99.
    FitRectToAspect(true, rect, width / height);
    if (!IsLarger(rect, bounds)) return;
    rect.DeflateRect(2 * std::max(rect.Width() - bounds.Width(), 0),
                     2 * std::max(rect.Height() - bounds.Height(), 0));
    FitRectToAspect(true, rect, width / height);
}

CRect MakeNormalizedRect(CPoint a, CPoint b) {
    CRect rect(a, b);
    rect.NormalizeRect();
    return rect;
}

static CString DescribeEdges(const CRect& rect) {
    return FormatCString("l=%d, t=%d, r=%d, b=%d w:%d h:%d", rect.left, rect.top, rect.right, rect.bottom,
                         rect.Width(), rect.Height());
}

CString RectToString(const CRect& rect) {
    return "{" + DescribeEdges(rect) + "}";
}

CString XRectToString(const CXRect& rect) {
    return DescribeEdges(CRect(rect.m_left, rect.m_top, rect.m_right, rect.m_bottom));
}
