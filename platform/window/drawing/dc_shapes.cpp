// Lines, outlines and fills of a device context.
#include <QPainterPath>
#include <array>
#include <cstdlib>

#include "platform/window/drawing/dc_state.h"
#include "platform/window/drawing/look.h"

namespace {

// Dash patterns: lengths of strokes and gaps in pixels.
QPen ToQPen(const CPen& pen) {
    // Flat caps end a stroke exactly at its length, so the gaps of a pattern keep their full size.
    QPen result(ToQColor(pen.GetColour()), pen.GetWidth(), Qt::SolidLine, Qt::FlatCap, Qt::MiterJoin);
    switch (pen.GetStyle()) {
        case PS_NULL:
            return Qt::NoPen;
        // Qt counts a pattern in pen widths: at width 1 the stroke takes 18 pixels and the gap 6,
        // at width 2 they take 36 and 12.
        case PS_DASH:
            result.setDashPattern({18, 6});
            break;
        case PS_DOT:
            result.setDashPattern({3, 3});
            break;
        case PS_DASHDOT:
            result.setDashPattern({9, 6, 3, 6});
            break;
        default:
            break;
    }
    return result;
}

// Polyline fills or smooths solid pens, while the other styles need a pattern and perhaps a
// coloured ground beneath it.
bool IsSolid(const CPen& pen) {
    return pen.GetStyle() == PS_SOLID || pen.GetStyle() == PS_INSIDEFRAME;
}

// The pixels of a line that runs straight across or down, without its last one.
QRect GetStraightLine(CPoint from, CPoint to, int width) {
    // An even width puts its extra pixel below or to the right: width 3 at y = 10 covers rows 9 to
    // 11, width 4 covers 9 to 12.
    const int before = (width - 1) / 2;
    if (from.y == to.y) {
        // The start belongs to the line and the end does not, whatever the direction. From 10 to
        // 15 it covers 10 to 14, from 15 to 10 it covers 11 to 15. Equal points give a width of 0,
        // which Polyline skips.
        const int left = to.x > from.x ? from.x : to.x + 1;
        return {left, from.y - before, std::abs(to.x - from.x), width};
    }
    const int top = to.y > from.y ? from.y : to.y + 1;
    return {from.x - before, top, width, std::abs(to.y - from.y)};
}

// Top and bottom strips take the corners and the side strips fit between them, so that
// InvertDottedFrame does not invert a corner twice. A 10 by 6 rectangle with a border of 1 gets
// two rows of 10 pixels and two columns of 4.
std::array<QRect, 4> GetFrame(const QRect& rect, int width, int height) {
    // A border thicker than the rectangle is cut to its size, which keeps each strip inside it.
    const int w = std::min(width, rect.width());
    const int h = std::min(height, rect.height());
    return {QRect(rect.left(), rect.top(), rect.width(), h),
            QRect(rect.left(), rect.bottom() - h + 1, rect.width(), h),
            QRect(rect.left(), rect.top() + h, w, rect.height() - 2 * h),
            QRect(rect.right() - w + 1, rect.top() + h, w, rect.height() - 2 * h)};
}

// In a rectangle lower than two borders the side strips have a negative height, for example 1 - 2
// = -1, and are left out as empty.
void FillFrame(QPainter& painter, const QRect& rect, int width, int height, const QColor& colour) {
    for (const QRect& side : GetFrame(rect, width, height))
        if (!side.isEmpty()) painter.fillRect(side, colour);
}

// Reads the first point unasked, so the span must not be empty; Polyline has already turned away
// fewer than two points.
QRect GetBounds(std::span<const CPoint> points, int penWidth) {
    CRect bounds(points[0], points[0]);
    for (const CPoint point : points) {
        bounds.left = std::min(bounds.left, point.x);
        bounds.top = std::min(bounds.top, point.y);
        bounds.right = std::max(bounds.right, point.x);
        bounds.bottom = std::max(bounds.bottom, point.y);
    }
    // The margin makes room for the thickness of the pen and for smoothed edges. Paint reports
    // these bounds to the surface, and pixels outside them would be missing from the area that a
    // window updates.
    bounds.InflateRect(penWidth + 1, penWidth + 1);
    return ToQRect(bounds);
}

QPolygon ToQPolygon(std::span<const CPoint> points) {
    QPolygon polygon;
    polygon.reserve(static_cast<qsizetype>(points.size()));
    for (const CPoint point : points)
        polygon.append(ToQPoint(point));
    return polygon;
}

}  // namespace

// Returns the former position, which LineTo uses as its start.
CPoint CDC::MoveTo(CPoint point) {
    return std::exchange(m_state->settings.position, point);
}

bool CDC::LineTo(CPoint point) {
    // A braced list is evaluated from left to right: MoveTo hands out the old position and stores
    // the new one. The position therefore moves on even if nothing can be drawn.
    const CPoint points[] = {MoveTo(point), point};
    return Polyline(points);
}

bool CDC::Polyline(std::span<const CPoint> points) {
    if (points.size() < 2) return false;
    const State::Settings& settings = m_state->settings;
    const CPen& pen = settings.pen;
    const bool isStraight = points.size() == 2 && (points[0].x == points[1].x || points[0].y == points[1].y);
    return m_state->Paint(GetBounds(points, pen.GetWidth()), [&](QPainter& painter) {
        // Paint still reports the bounds and returns its own result, so a pen that draws nothing
        // counts as success.
        if (pen.GetStyle() == PS_NULL) return;
        // Filling a rectangle gives sharp edges and whole pixels, which smoothing would not
        // guarantee for each width.
        if (isStraight && IsSolid(pen)) {
            const QRect line = GetStraightLine(points[0], points[1], pen.GetWidth());
            if (!line.isEmpty()) painter.fillRect(line, ToQColor(pen.GetColour()));
            return;
        }
        // Hint and shift last for this drawing only, since Paint restores a page's painter and
        // discards the one of a picture.
        if (IsSolid(pen)) {
            painter.setRenderHint(QPainter::Antialiasing);
            // So that pixel centres lie on whole numbers.
            painter.translate(0.5, 0.5);
        }
        const QPolygon line = ToQPolygon(points);
        // The gaps of a dotted line have the background's colour.
        if (!IsSolid(pen) && settings.backgroundMode == OPAQUE) {
            // The solid line has to come first, because the pattern is drawn over it. In the
            // transparent mode the gaps show what was there before.
            painter.setPen(
                QPen(ToQColor(settings.backgroundColour), pen.GetWidth(), Qt::SolidLine, Qt::FlatCap));
            painter.drawPolyline(line);
        }
        painter.setPen(ToQPen(pen));
        painter.drawPolyline(line);
    });
}

// Without a brush, or with a hollow one, the picture stays as it is.
void CDC::FillRect(const CRect& rect, const CBrush* brush) {
    if (brush && !brush->IsHollow()) FillSolidRect(rect, brush->GetColour());
}

void CDC::FillSolidRect(const CRect& rect, COLORREF colour) {
    if (rect.IsRectEmpty()) return;
    m_state->Paint(ToQRect(rect),
                   [&](QPainter& painter) { painter.fillRect(ToQRect(rect), ToQColor(colour)); });
}

void CDC::FrameRect(const CRect& rect, const CBrush* brush) {
    if (!brush || brush->IsHollow() || rect.IsRectEmpty()) return;
    m_state->Paint(ToQRect(rect), [&](QPainter& painter) {
        FillFrame(painter, ToQRect(rect), 1, 1, ToQColor(brush->GetColour()));
    });
}

// The light lines stop one pixel early, so the top right and bottom left corners get the second
// colour. For a rectangle from 0 to 10 the top line covers x = 0 to 8, and the right one x = 9
// over all rows.
void CDC::Draw3dRect(const CRect& rect, COLORREF topLeft, COLORREF bottomRight) {
    if (rect.IsRectEmpty()) return;
    FillSolidRect(CRect(rect.left, rect.top, rect.right - 1, rect.top + 1), topLeft);
    FillSolidRect(CRect(rect.left, rect.top, rect.left + 1, rect.bottom - 1), topLeft);
    FillSolidRect(CRect(rect.right - 1, rect.top, rect.right, rect.bottom), bottomRight);
    FillSolidRect(CRect(rect.left, rect.bottom - 1, rect.right, rect.bottom), bottomRight);
}

// Every kind of edge is one flat line.
bool CDC::DrawEdge(const CRect& rect, std::uint32_t edge, std::uint32_t sides) {
    // The middle covers the whole rectangle, borders included, and so must be filled before the
    // lines. It is also filled when no edge is wanted.
    if (sides & BF_MIDDLE) FillSolidRect(rect, Look::kPanel);
    if (edge == 0) return true;
    if (sides & BF_LEFT) FillSolidRect(CRect(rect.left, rect.top, rect.left + 1, rect.bottom), Look::kLine);
    if (sides & BF_TOP) FillSolidRect(CRect(rect.left, rect.top, rect.right, rect.top + 1), Look::kLine);
    if (sides & BF_RIGHT)
        FillSolidRect(CRect(rect.right - 1, rect.top, rect.right, rect.bottom), Look::kLine);
    if (sides & BF_BOTTOM)
        FillSolidRect(CRect(rect.left, rect.bottom - 1, rect.right, rect.bottom), Look::kLine);
    return true;
}

// A second call with the same rectangle inverts the same pixels and thereby removes the frame.
void CDC::DrawFocusRect(const CRect& rect) {
    InvertDottedFrame(rect, CSize(1, 1));
}

void CDC::DrawDragRect(const CRect& rect, CSize border, const CRect* former, CSize formerBorder) {
    // Inverting the former frame again erases it, which works only if rectangle and border are
    // those it was drawn with. Dots that both frames share are inverted twice and end as they
    // began.
    if (former) InvertDottedFrame(*former, formerBorder);
    InvertDottedFrame(rect, border);
}

void CDC::InvertDottedFrame(const CRect& rect, CSize border) {
    if (rect.IsRectEmpty()) return;
    // Whether a pixel is a dot depends on its coordinates and not on the corner of the rectangle.
    // So the dots of overlapping frames fall on the same pixels.
    QList<QRect> dots;
    for (const QRect& side : GetFrame(ToQRect(rect), border.cx, border.cy))
        for (int y = side.top(); y <= side.bottom(); ++y)
            for (int x = side.left(); x <= side.right(); ++x)
                if ((x + y) % 2 == 0) dots.append(QRect(x, y, 1, 1));
    m_state->Paint(ToQRect(rect), [&](QPainter& painter) {
        // This mode inverts what is already there; the white of the fill has no influence on the
        // result.
        painter.setCompositionMode(QPainter::RasterOp_NotDestination);
        for (const QRect& dot : dots)
            painter.fillRect(dot, Qt::white);
    });
}

// Each rectangle of the region is a drawing of its own with its own report. True says that the
// arguments were usable, not that pixels changed.
bool CDC::FillRgn(const CRgn* region, const CBrush* brush) {
    if (!region || !*region || !brush) return false;
    for (const QRect& rect : region->ToQRegion())
        FillRect(FromQRect(rect), brush);
    return true;
}

// The region without itself moved inwards from each side.
bool CDC::FrameRgn(const CRgn* region, const CBrush* brush, int width, int height) {
    if (!region || !*region) return false;
    const QRegion& whole = region->ToQRegion();
    // A pixel is inside if the region also holds those that lie `width` to its left and right and
    // `height` above and below. With columns 0 to 9 and a width of 2, columns 2 to 7 are inside
    // and 0, 1, 8 and 9 form the frame.
    const QRegion inside = whole & whole.translated(width, 0) & whole.translated(-width, 0) &
                           whole.translated(0, height) & whole.translated(0, -height);
    CRgn frame;
    frame.SetQRegion(whole - inside);
    return FillRgn(&frame, brush);
}

COLORREF CDC::GetPixel(CPoint point) const {
    const QImage* picture = m_state->Picture();
    const CPoint onDevice = point + GetViewportOrg();
    // A printer's page has no picture to read from, so it gives CLR_NONE just as a clipped point
    // does.
    if (!picture || !PtVisible(point)) return CLR_NONE;
    const double ratio = picture->devicePixelRatio();
    // The picture is addressed in physical pixels: at a ratio of 1.5, x = 5 becomes 7.5 and reads
    // column 7.
    return FromQColor(
        picture->pixelColor(static_cast<int>(onDevice.x * ratio), static_cast<int>(onDevice.y * ratio)));
}
