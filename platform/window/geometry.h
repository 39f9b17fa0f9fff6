// Points, sizes and rectangles in whole pixels (or dialog units, where a function says so).
// A rectangle holds its left and top edge, and ends before its right and bottom edge.
#pragma once

#include <algorithm>
#include <cstdint>

// Does whole-number geometry with plain values that can be used in constant expressions. Positions
// and distances are separate types: a point minus a point is a CSize, and a point plus a CSize is
// a point again. The binary operators work on a copy of their left side through the compound ones,
// so the operands stay unchanged. Rectangles are stored as four edges, and most changes come down
// to moving those edges. Nothing here checks for overflow.
class CSize {
public:
    constexpr CSize() = default;
    constexpr CSize(int width, int height) : cx(width), cy(height) {}

    constexpr void SetSize(int width, int height) { *this = CSize(width, height); }

    constexpr bool operator==(const CSize&) const = default;
    constexpr CSize& operator+=(CSize other) { return *this = CSize(cx + other.cx, cy + other.cy); }
    constexpr CSize& operator-=(CSize other) { return *this = CSize(cx - other.cx, cy - other.cy); }
    constexpr CSize operator-() const { return {-cx, -cy}; }

    int cx = 0;
    int cy = 0;
};

constexpr CSize operator+(CSize a, CSize b) {
    return a += b;
}
constexpr CSize operator-(CSize a, CSize b) {
    return a -= b;
}

// A position; the overloads that take a CPoint as the amount treat it as a distance from (0, 0).
class CPoint {
public:
    constexpr CPoint() = default;
    constexpr CPoint(int horizontal, int vertical) : x(horizontal), y(vertical) {}
    // Explicit, so a size does not turn into a position unnoticed.
    constexpr explicit CPoint(CSize size) : x(size.cx), y(size.cy) {}

    constexpr void SetPoint(int horizontal, int vertical) { *this = CPoint(horizontal, vertical); }
    constexpr void Offset(int dx, int dy) { *this = CPoint(x + dx, y + dy); }
    constexpr void Offset(CPoint by) { Offset(by.x, by.y); }
    constexpr void Offset(CSize by) { Offset(by.cx, by.cy); }

    constexpr bool operator==(const CPoint&) const = default;
    constexpr CPoint& operator+=(CSize by) { return *this = CPoint(x + by.cx, y + by.cy); }
    constexpr CPoint& operator-=(CSize by) { return *this = CPoint(x - by.cx, y - by.cy); }
    constexpr CPoint& operator+=(CPoint by) { return *this = CPoint(x + by.x, y + by.y); }
    constexpr CPoint& operator-=(CPoint by) { return *this = CPoint(x - by.x, y - by.y); }
    constexpr CPoint operator-() const { return {-x, -y}; }

    int x = 0;
    int y = 0;
};

constexpr CPoint operator+(CPoint point, CSize by) {
    return point += by;
}
constexpr CPoint operator-(CPoint point, CSize by) {
    return point -= by;
}
constexpr CPoint operator+(CPoint a, CPoint b) {
    return a += b;
}
// (5, 7) - (2, 3) is the size (3, 4), while -= with a point leaves a point.
constexpr CSize operator-(CPoint a, CPoint b) {
    return {a.x - b.x, a.y - b.y};
}

// The edges are kept as given: right may lie before left, and Width is then negative until
// NormalizeRect swaps them.
class CRect {
public:
    constexpr CRect() = default;
    constexpr CRect(int l, int t, int r, int b) : left(l), top(t), right(r), bottom(b) {}
    // A size of 5 at x = 10 gives right = 15, and the last column inside is 14.
    constexpr CRect(CPoint topLeft, CSize size)
        : CRect(topLeft.x, topLeft.y, topLeft.x + size.cx, topLeft.y + size.cy) {}
    constexpr CRect(CPoint topLeft, CPoint bottomRight)
        : CRect(topLeft.x, topLeft.y, bottomRight.x, bottomRight.y) {}

    constexpr int Width() const { return right - left; }
    constexpr int Height() const { return bottom - top; }
    constexpr CSize Size() const { return {Width(), Height()}; }
    constexpr CPoint TopLeft() const { return {left, top}; }
    constexpr CPoint BottomRight() const { return {right, bottom}; }
    // Division drops the fraction towards zero: edges 0 and 5 give 2, edges -5 and 0 give -2.
    constexpr CPoint CenterPoint() const { return {(left + right) / 2, (top + bottom) / 2}; }

    // Also true for edges in the wrong order.
    constexpr bool IsRectEmpty() const { return right <= left || bottom <= top; }
    // Stricter than empty: (5, 5, 5, 5) is empty but not null.
    constexpr bool IsRectNull() const { return *this == CRect(); }
    // Because the far edges are left out, rectangles that touch do not share a point, and an empty
    // one contains none.
    constexpr bool PtInRect(CPoint point) const {
        return point.x >= left && point.x < right && point.y >= top && point.y < bottom;
    }
    constexpr bool operator==(const CRect&) const = default;

    constexpr void SetRectEmpty() { *this = CRect(); }

    // Puts the smaller edge first.
    constexpr void NormalizeRect() {
        if (left > right) std::swap(left, right);
        if (top > bottom) std::swap(top, bottom);
    }

    constexpr void OffsetRect(int dx, int dy) {
        left += dx;
        right += dx;
        top += dy;
        bottom += dy;
    }
    constexpr void OffsetRect(CPoint by) { OffsetRect(by.x, by.y); }
    constexpr void OffsetRect(CSize by) { OffsetRect(by.cx, by.cy); }
    // Both edges of a direction shift by the same amount, so the size stays.
    constexpr void MoveToXY(int x, int y) { OffsetRect(x - left, y - top); }
    constexpr void MoveToXY(CPoint to) { MoveToXY(to.x, to.y); }

    // Moves every edge outwards; Deflate moves it inwards.
    constexpr void InflateRect(int l, int t, int r, int b) {
        // Negative amounts move inwards, and nothing stops the edges from crossing.
        left -= l;
        top -= t;
        right += r;
        bottom += b;
    }
    // The amount applies to both sides, so the width grows by 2 * dx.
    constexpr void InflateRect(int dx, int dy) { InflateRect(dx, dy, dx, dy); }
    constexpr void InflateRect(CSize by) { InflateRect(by.cx, by.cy); }
    // `by` is not an area here: its four members are the margins for the four sides.
    constexpr void InflateRect(const CRect& by) { InflateRect(by.left, by.top, by.right, by.bottom); }
    constexpr void DeflateRect(int l, int t, int r, int b) { InflateRect(-l, -t, -r, -b); }
    // A width of 4 deflated by 3 becomes -2, so test IsRectEmpty where the source may be small.
    constexpr void DeflateRect(int dx, int dy) { InflateRect(-dx, -dy); }
    constexpr void DeflateRect(CSize by) { InflateRect(-by.cx, -by.cy); }
    constexpr void DeflateRect(const CRect& by) { DeflateRect(by.left, by.top, by.right, by.bottom); }

    // Each returns whether the result has an area; without one it is all zeros.
    constexpr bool IntersectRect(const CRect& a, const CRect& b) {
        *this = CRect(std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right),
                      std::min(a.bottom, b.bottom));
        // Edges 0 to 10 and 20 to 30 give left 20 and right 10; such crossed results become zeros
        // instead of being kept.
        if (IsRectEmpty()) SetRectEmpty();
        return !IsRectEmpty();
    }
    constexpr bool UnionRect(const CRect& a, const CRect& b) {
        // An empty rectangle is left out, since its edges would stretch the result: nothing joined
        // with (10, 10, 20, 20) stays (10, 10, 20, 20).
        if (a.IsRectEmpty()) {
            *this = b;
        } else if (!b.IsRectEmpty()) {
            *this = CRect(std::min(a.left, b.left), std::min(a.top, b.top), std::max(a.right, b.right),
                          std::max(a.bottom, b.bottom));
        } else {
            *this = a;
        }
        // The result is empty here only if both inputs were.
        if (IsRectEmpty()) SetRectEmpty();
        return !IsRectEmpty();
    }

    // OffsetRect returns nothing; the comma makes the rectangle itself the result.
    constexpr CRect& operator+=(CPoint by) { return OffsetRect(by), *this; }
    constexpr CRect& operator+=(CSize by) { return OffsetRect(by), *this; }
    constexpr CRect& operator-=(CPoint by) { return OffsetRect(-by), *this; }
    constexpr CRect& operator-=(CSize by) { return OffsetRect(-by), *this; }
    // Passing *this as an input works because the new rectangle is complete before it is assigned.
    constexpr CRect& operator&=(const CRect& other) { return IntersectRect(*this, other), *this; }
    constexpr CRect& operator|=(const CRect& other) { return UnionRect(*this, other), *this; }

    // The defaults make a new rectangle null.
    int left = 0;
    int top = 0;
    int right = 0;
    int bottom = 0;
};

constexpr CRect operator+(CRect rect, CPoint by) {
    return rect += by;
}
constexpr CRect operator+(CRect rect, CSize by) {
    return rect += by;
}
constexpr CRect operator-(CRect rect, CPoint by) {
    return rect -= by;
}
constexpr CRect operator-(CRect rect, CSize by) {
    return rect -= by;
}
// Without an overlap the result is all zeros.
constexpr CRect operator&(CRect a, const CRect& b) {
    return a &= b;
}
// Gives the smallest rectangle around both, including space that is in neither: (0, 0, 10, 10) and
// (20, 20, 30, 30) give (0, 0, 30, 30).
constexpr CRect operator|(CRect a, const CRect& b) {
    return a |= b;
}
