// How windows get their picture: what the program draws is kept here, and Qt's paint events show it.
#include <QPaintEvent>
#include <QPainter>

#include "platform/window/drawing/drawing_surface.h"
#include "platform/window/messages/event_translator.h"
#include "platform/window/native/native_window.h"
#include "platform/window/native/qt_convert.h"

void NativeWindow::FitPicture() {
    const QSize client = ClientArea().size().expandedTo({1, 1});
    const qreal scale = m_widget->devicePixelRatioF();
    const QSize pixels = (QSizeF(client) * scale).toSize();
    if (m_picture.size() == pixels && m_picture.devicePixelRatio() == scale) return;
    const bool opaque = m_kind == Kind::Drawn;
    m_picture = QImage(pixels, opaque ? QImage::Format_RGB32 : QImage::Format_ARGB32_Premultiplied);
    m_picture.fill(opaque ? ToQColor(GetSysColor(m_background)) : QColor(Qt::transparent));
    m_picture.setDevicePixelRatio(scale);
    m_invalid = QRect(QPoint(), client);
    m_erase = true;
}

const std::shared_ptr<DrawingSurface>& NativeWindow::Surface() {
    if (!m_surface) {
        m_surface = std::make_shared<DrawingSurface>(&m_picture);
        m_surface->m_onDrawn = [this](const QRect& area) {
            if (m_painting) return;
            if (m_kind != Kind::Drawn) m_shown += area;
            m_widget->update(area.translated(ClientArea().topLeft()));
        };
    }
    FitPicture();
    return m_surface;
}

void NativeWindow::Invalidate(const QRegion& area, bool erase) {
    const QRect client = ClientArea();
    const QRegion inside = area & QRect(QPoint(), client.size());
    if (inside.isEmpty()) return;
    m_invalid += inside;
    m_erase |= erase;
    if (!m_redraw) return;
    m_widget->update(inside.translated(client.topLeft()));
    if (m_kind != Kind::Control) return;
    for (QObject* child : m_widget->children())
        if (auto* part = qobject_cast<QWidget*>(child); part && !part->isWindow()) part->update();
}

void NativeWindow::Validate(const QRegion& area) {
    m_invalid -= area;
    if (m_invalid.isEmpty()) m_erase = false;
}

QRegion NativeWindow::BeginPaint(bool& erase) {
    erase = std::exchange(m_erase, false);
    return std::exchange(m_invalid, QRegion());
}

void NativeWindow::PaintNow() {
    if (m_painting || m_invalid.isEmpty() || !m_redraw || !m_widget->isVisible()) return;
    const HWND handle = m_handle;
    const QRegion area = m_invalid.translated(ClientArea().topLeft());
    // The picture can be drawn also while the desktop does not show the window yet.
    if (m_kind == Kind::Drawn) {
        FitPicture();
        SendPaint(nullptr);
    }
    if (Find(handle)) m_widget->repaint(area);
}

void NativeWindow::Scroll(CSize by) {
    const QPoint offset(by.cx, by.cy);
    const QRect client(QPoint(), ClientArea().size());
    if (!m_picture.isNull()) {
        FitPicture();
        const QImage former = m_picture.copy();
        QPainter(&m_picture).drawImage(offset, former);
    }
    for (const HWND child : Children())
        if (NativeWindow* window = Find(child)) window->m_widget->move(window->m_widget->pos() + offset);
    m_invalid.translate(offset);
    Invalidate(QRegion(client) - client.translated(offset), true);
    m_widget->update();
}

void NativeWindow::SendPaint(QEvent* event) {
    const HWND handle = m_handle;
    m_painting = true;
    const InputEvent input{
        {handle, WM_PAINT, 0, 0, 0, {}}, std::shared_ptr<QEvent>(event, [](QEvent*) {}), m_widget};
    CallGuarded([&] { EventTranslator::Dispatch(input); });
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
        if (!m_invalid.isEmpty() && m_redraw) SendPaint(event);
    } else {
        const QRegion stale = exposed.translated(-origin) - std::exchange(m_shown, QRegion());
        if (m_object && !stale.isEmpty()) {
            if (!m_picture.isNull()) {
                QPainter eraser(&m_picture);
                eraser.setClipRegion(stale);
                eraser.setCompositionMode(QPainter::CompositionMode_Clear);
                eraser.fillRect(stale.boundingRect(), Qt::transparent);
            }
            m_invalid += stale;
            m_passedOn = false;
            SendPaint(event);
            if (Find(handle)) m_invalid = QRegion();
        } else if (m_passedOn) {
            EventTranslator::SendToWidget(*this, m_widget, event);
        }
    }
    if (!Find(handle)) return true;
    QPainter painter(m_widget);
    painter.setClipRegion(exposed);
    if (drawn) {
        // Around the client area: the border, and the corner between the scroll bars.
        const QRect whole = m_widget->rect();
        for (const QRect& part : QRegion(whole) - ClientArea())
            painter.fillRect(part, m_widget->palette().color(QPalette::Window));
        if (m_border > 0)
            for (const QRect& side : QRegion(whole) - whole.adjusted(1, 1, -1, -1))
                painter.fillRect(side, m_widget->palette().color(QPalette::Mid));
    }
    if (!m_picture.isNull()) painter.drawImage(origin, m_picture);
    return true;
}
