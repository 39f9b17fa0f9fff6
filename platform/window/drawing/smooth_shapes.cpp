/*
 * Draws antialiased lines, polygons and circles into the bitmap selected in a device context. Each
 * shape hands its drawing to one helper, which opens a painter of its own on the bitmap's picture,
 * so pen, brush and smoothing last for a single call.
 */
#include "platform/window/drawing/smooth_shapes.h"

#include <QImage>
#include <QPainter>

#include "platform/window/drawing/dc.h"
#include "platform/window/native/qt_convert.h"

namespace {

template <class Draw>
void Paint(CDC& dc, Draw draw) {
    // Without a selected bitmap, or with one that has no picture, the shape is silently skipped.
    QImage* picture = dc.GetCurrentBitmap() ? dc.GetCurrentBitmap()->GetPicture() : nullptr;
    if (!picture) return;
    QPainter painter(picture);
    painter.setRenderHint(QPainter::Antialiasing);
    // With a viewport origin of (10, 5), the point (0.5, 0.5) lands at (10.5, 5.5).
    painter.translate(ToQPoint(dc.GetViewportOrg()));
    draw(painter);
}

QPolygonF ToPolygon(std::span<const FinePoint> points) {
    QPolygonF polygon;
    for (const FinePoint& point : points)
        polygon.append({point.x, point.y});
    return polygon;
}

}  // namespace

void DrawSmoothLine(CDC& dc, std::span<const FinePoint> points, COLORREF colour, double width) {
    Paint(dc, [&](QPainter& painter) {
        painter.setPen(QPen(ToQColor(colour), width, Qt::SolidLine, Qt::FlatCap, Qt::BevelJoin));
        painter.drawPolyline(ToPolygon(points));
    });
}

void FillSmoothPolygon(CDC& dc, std::span<const FinePoint> corners, COLORREF colour) {
    Paint(dc, [&](QPainter& painter) {
        painter.setPen(Qt::NoPen);
        painter.setBrush(ToQColor(colour));
        painter.drawPolygon(ToPolygon(corners));
    });
}

void DrawSmoothCircle(CDC& dc, FinePoint centre, double radius, COLORREF outline, COLORREF fill) {
    Paint(dc, [&](QPainter& painter) {
        painter.setPen(QPen(ToQColor(outline), 1.2));
        // A new painter has no brush, so skipping this leaves the inside untouched.
        if (fill != CLR_NONE) painter.setBrush(ToQColor(fill));
        painter.drawEllipse(QPointF(centre.x, centre.y), radius, radius);
    });
}
