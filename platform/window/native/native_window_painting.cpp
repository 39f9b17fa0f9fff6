// How windows get their picture: what the program draws is kept here, and Qt's paint events show it.
#include <QPaintEvent>
#include <QPainter>
#include <cmath>
#include <cstring>

#include "platform/window/drawing/drawing_surface.h"
#include "platform/window/messages/event_translator.h"
#include "platform/window/native/native_window.h"
#include "platform/window/native/qt_convert.h"

// Keeps the picture as large as the client area in physical pixels, at least 1 by 1 so that it is
// never a null image: PaintEvent and MovePixels take null for "nothing drawn yet". A changed size
// or scale drops the old picture, so everything becomes invalid.
void NativeWindow::FitPicture() {
    const QSize client = ClientRect().size().expandedTo({1, 1});
    const qreal scale = m_usesScreenPixels ? 1 : m_widget->devicePixelRatioF();
    const QSize pixels = client * scale;
    if (m_picture.size() == pixels && m_picture.devicePixelRatio() == scale) return;
    const bool opaque = m_kind == Kind::Drawn;
    m_picture = QImage(pixels, opaque ? QImage::Format_RGB32 : QImage::Format_ARGB32_Premultiplied);
    m_picture.fill(opaque ? ToQColor(GetSysColor(m_background)) : QColor(Qt::transparent));
    m_picture.setDevicePixelRatio(scale);
    m_invalid = QRect(QPoint(), client);
    m_erase = true;
}

// The surface holds the address of m_picture, not of its pixels. FitPicture can therefore put in a
// new image while callers keep the same surface.
const std::shared_ptr<DrawingSurface>& NativeWindow::Surface() {
    if (!m_surface) {
        m_surface = std::make_shared<DrawingSurface>(&m_picture);
        m_surface->m_onDrawn = [this](const QRect& area) {
            // During WM_PAINT the paint event shows the result itself; another update here would
            // ask for painting again and again.
            if (m_painting) return;
            if (m_kind != Kind::Drawn) m_shown += area;
            m_widget->update(ToWidget(area));
        };
    }
    FitPicture();
    m_surface->m_pixelScale = PixelScale();
    return m_surface;
}

void NativeWindow::Invalidate(const QRegion& area, bool erase) {
    const QRegion inside = area & ClientRect();
    if (inside.isEmpty()) return;
    m_invalid += inside;
    // One flag serves the whole invalid area: a later call without erase does not take back an
    // earlier wish.
    m_erase |= erase;
    if (!m_redraw) return;
    m_widget->update(ToWidget(inside));
    // Parts inside a Qt control, such as the viewport of a scroll area, have paint events of their
    // own.
    if (m_kind != Kind::Control) return;
    for (QObject* child : m_widget->children())
        if (auto* part = qobject_cast<QWidget*>(child); part && !part->isWindow()) part->update();
}

void NativeWindow::Validate(const QRegion& area) {
    m_invalid -= area;
    if (m_invalid.isEmpty()) m_erase = false;
}

QRegion NativeWindow::BeginPaint(bool& erase) {
    // Emptied before the program draws, so what a drawn window invalidates while painting stays
    // for the next time.
    erase = std::exchange(m_erase, false);
    return std::exchange(m_invalid, QRegion());
}

void NativeWindow::PaintNow() {
    if (m_painting || m_invalid.isEmpty() || !m_redraw || !m_widget->isVisible()) return;
    const HWND handle = m_handle;
    // Taken now, because painting empties m_invalid.
    const QRegion area = ToWidget(m_invalid);
    // The picture can be drawn also while the desktop does not show the window yet.
    if (m_kind == Kind::Drawn) {
        FitPicture();
        SendPaint(nullptr);
    }
    if (Find(handle)) m_widget->repaint(area);
}

// False when the distance is no whole number of physical pixels, as at 125 % and 150 %: what was moved would
// not meet what is painted beside it.
bool NativeWindow::MovePixels(const QRect& from, QPoint offset) {
    if (m_picture.isNull()) return true;
    FitPicture();
    const double ratio = m_picture.devicePixelRatio();
    // At 125 %, 20 units are 25 pixels and can be moved; 10 units are 12.5, and the caller has to
    // paint anew.
    const QPointF exact = QPointF(offset) * ratio;
    const QPoint by = exact.toPoint();
    if (exact != QPointF(by)) return false;
    const QRect whole = m_picture.rect();
    const QRect pixels =
        QRect(from.topLeft() * ratio, (from.bottomRight() + QPoint(1, 1)) * ratio - QPoint(1, 1)) & whole &
        whole.translated(-by);
    // Both formats that FitPicture chooses have 32 bits per pixel.
    constexpr int pixelBytes = 4;
    for (int row = 0; row < pixels.height(); ++row) {
        // Moving down starts with the lowest row, or rows would be overwritten before they were
        // copied. Overlap within a row is left to memmove.
        const int y = by.y() > 0 ? pixels.bottom() - row : pixels.top() + row;
        std::memmove(m_picture.scanLine(y + by.y()) + (pixels.left() + by.x()) * pixelBytes,
                     m_picture.scanLine(y) + pixels.left() * pixelBytes,
                     static_cast<std::size_t>(pixels.width()) * pixelBytes);
    }
    return true;
}

// With a client area of 100 by 100 and a step of -20 downwards, target is rows 0 to 79, filled
// from rows 20 to 99, and rows 80 to 99 become invalid. A step beyond the area leaves target
// empty, and all of it is invalidated.
void NativeWindow::Scroll(CSize by, const CRect* rect, const CRect* clip) {
    const QPoint offset(by.cx, by.cy);
    const QRect limit = clip ? ToQRect(*clip) & ClientRect() : ClientRect();
    const QRect area = rect ? ToQRect(*rect) & limit : limit;
    const QRect target = area.translated(offset) & limit;
    const bool moved = target.isEmpty() || MovePixels(target.translated(-offset), offset);
    if (!rect)
        for (const HWND child : Children())
            if (NativeWindow* window = Find(child))
                window->m_widget->move(window->m_widget->pos() + offset / PixelScale());
    // What still waited for painting moves along with its pixels: rows 50 to 59 become 30 to 39 in
    // that example.
    m_invalid = (m_invalid - target) + (m_invalid.translated(offset) & target);
    Invalidate(moved ? QRegion(area) - target : QRegion(area) + target, true);
    // The moved pixels must be shown too, not only the invalid ones.
    m_widget->update();
}

// Pixel on pixel, also where the widget's corner lies between two of them.
void NativeWindow::ShowPicture(QPainter& painter) const {
    const QTransform toDevice = painter.deviceTransform();
    const QPoint corner = toDevice.map(QPointF(ClientArea().topLeft())).toPoint();
    // From here one unit of the painter is one physical pixel, counted from the rounded corner of
    // the client area.
    painter.setWorldTransform(QTransform::fromTranslate(corner.x(), corner.y()) * toDevice.inverted());
    // Borrows the pixels without copying them and leaves out the device pixel ratio, by which
    // drawImage would shrink the picture.
    const QImage unscaled(m_picture.constBits(), m_picture.width(), m_picture.height(),
                          m_picture.bytesPerLine(), m_picture.format());
    painter.drawImage(0, 0, unscaled);
    if (m_kind != Kind::Drawn) return;
    // Rounding can leave the widget one pixel larger than its picture: repeat the edge.
    const QRectF client = toDevice.mapRect(QRectF(ClientArea())).translated(-corner);
    const int width = unscaled.width();
    const int height = unscaled.height();
    // A client area 101 wide at 125 % is 126.25 pixels, its picture 126: the last column is drawn
    // once more.
    if (client.right() > width) painter.drawImage(width, 0, unscaled, width - 1, 0, 1, height);
    if (client.bottom() > height) painter.drawImage(0, height, unscaled, 0, height - 1, width, 1);
}

void NativeWindow::SendPaint(QEvent* event) {
    const HWND handle = m_handle;
    m_painting = true;
    // The event belongs to Qt, or is null when PaintNow calls, so the pointer must not delete it.
    const InputEvent input{
        {handle, WM_PAINT, 0, 0, 0, {}}, std::shared_ptr<QEvent>(event, [](QEvent*) {}), m_widget};
    CallGuarded([&] { EventTranslator::Dispatch(input); });
    // The program may have destroyed the window while painting; then no member may be touched.
    if (Find(handle)) m_painting = false;
}

bool NativeWindow::PaintEvent(QEvent* event) {
    const bool drawn = m_kind == Kind::Drawn;
    if (!drawn && !m_object && m_picture.isNull()) {
        m_invalid = QRegion();
        return false;
    }
    const HWND handle = m_handle;
    const QRegion exposed = static_cast<QPaintEvent*>(event)->region();
    const QPoint origin = ClientArea().topLeft();
    if (drawn) {
        FitPicture();
        // An area that merely came into view is shown from the picture, without asking the
        // program.
        if (!m_invalid.isEmpty() && m_redraw) SendPaint(event);
    } else {
        // In client coordinates. What the program drew over the control since the last event is
        // left out, or it would be wiped before anybody saw it.
        const QRegion stale = exposed.translated(-origin) - std::exchange(m_shown, QRegion());
        if (m_object && !stale.isEmpty()) {
            if (!m_picture.isNull()) {
                QPainter eraser(&m_picture);
                eraser.setClipRegion(stale);
                // Makes the old drawing transparent again, so that the control shows through.
                eraser.setCompositionMode(QPainter::CompositionMode_Clear);
                eraser.fillRect(stale.boundingRect(), Qt::transparent);
            }
            m_invalid += stale;
            m_passedOn = false;
            SendPaint(event);
            // Also when the handler never called BeginPaint.
            if (Find(handle)) m_invalid = QRegion();
        } else if (m_passedOn) {
            EventTranslator::SendToWidget(*this, m_widget, event);
        }
    }
    if (!Find(handle)) return true;
    // Opened only now, since Qt allows one active painter on a widget and the control may just
    // have used its own.
    QPainter painter(m_widget);
    painter.setClipRegion(exposed);
    if (drawn) {
        // Around the client area: the border, and the corner between the scroll bars.
        const QRect whole = m_widget->rect();
        for (const QRect& part : QRegion(whole) - ClientArea())
            painter.fillRect(part, m_widget->palette().color(QPalette::Window));
        // The line is one unit wide; of a border of 2 the inner unit keeps the window colour.
        if (m_border > 0)
            for (const QRect& side : QRegion(whole) - whole.adjusted(1, 1, -1, -1))
                painter.fillRect(side, m_widget->palette().color(QPalette::Mid));
    }
    if (!m_picture.isNull()) ShowPicture(painter);
    return true;
}
