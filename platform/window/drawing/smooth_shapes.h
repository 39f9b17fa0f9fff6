#pragma once

// Antialiased shapes whose corners lie between pixels, for diagrams that must be smooth at every screen
// scale. They draw on a device context in memory (CMemDC), without regard to its pen, brush and clipping.

#include <span>

#include "platform/window/drawing/colours.h"

class CDC;

// In logical units; the pixel (0, 0) has its centre at (0.5, 0.5).
struct FinePoint {
    double x = 0;
    double y = 0;
};

void DrawSmoothLine(CDC& dc, std::span<const FinePoint> points, COLORREF colour, double width);
void FillSmoothPolygon(CDC& dc, std::span<const FinePoint> corners, COLORREF colour);
// CLR_NONE as `fill` leaves a ring.
void DrawSmoothCircle(CDC& dc, FinePoint centre, double radius, COLORREF outline, COLORREF fill);
