#pragma once

#include "platform/base/string.h"
#include "platform/window/geometry.h"

class CXRect;

// Arithmetic on the rectangles of windows.

// Where a point lies in a rectangle that has a band along its edges.
enum class RectHit { Outside, Inside, Left, Top, Right, Bottom, TopLeft, TopRight, BottomLeft, BottomRight };
// The right and bottom edges belong to the rectangle. Without `withCorners` a corner counts as its left or
// right band.
RectHit HitTestRectBorder(CRect rect, CPoint point, int margin, bool withCorners);

// `rect` with the centre of `bounds`.
CRect CenterRectOnRect(const CRect& bounds, const CRect& rect);
// About its centre.
CRect RotateRect90(const CRect& rect);
// A rectangle that is too large ends at the right and bottom edges.
void MoveRectInside(const CRect& bounds, CRect& rect);
// In width mode `aspect` is width / height and the right edge moves; otherwise it is height / width and the
// bottom edge moves.
void FitRectToAspect(bool widthMode, CRect& rect, double aspect);
// Makes a rectangle at the origin as large as fits into the bounds, keeping its shape.
void ScaleRectToFit(CRect& rect, const CRect& bounds, bool centre);
CRect MakeNormalizedRect(CPoint a, CPoint b);

// For the log.
CString RectToString(const CRect& rect);
CString XRectToString(const CXRect& rect);
