/*
 * Puts a static control on a plain Qt widget and draws it by the type bits of its style: text, a
 * picture, a rectangle, a frame or a line. The widget hands its events to the native half, which
 * paints or tells the parent of a click. CStatic holds no picture itself; its methods find the
 * native half, change its fields and ask for a repaint. With SS_OWNERDRAW, WM_PAINT leads to the
 * program instead, and CStatic can take the drawing on as WM_DRAWITEM.
 */
#include "platform/window/controls/static.h"

#include <QMouseEvent>
#include <QStyle>

#include "platform/window/controls/native_control.h"
#include "platform/window/controls/notifications.h"
#include "platform/window/drawing/window_dc.h"
#include "platform/window/native/qt_convert.h"

namespace {

class NativeStatic;

class StaticWidget : public QWidget {
public:
    explicit StaticWidget(QWidget* parent) : QWidget(parent) {}
    NativeStatic* m_native = nullptr;

protected:
    void paintEvent(QPaintEvent*) override;
    void mousePressEvent(QMouseEvent*) override;
    void mouseDoubleClickEvent(QMouseEvent*) override;
};

class NativeStatic : public NativeWindow {
public:
    // The kind is read from create.style because m_style is set only in the body. It must be set
    // before StyleChanged, which reads it, and m_native before the first event, since the widget's
    // handlers use it unchecked.
    NativeStatic(const CREATESTRUCT& create, QWidget* parent)
        : NativeWindow(new StaticWidget(parent),
                       (create.style & SS_TYPEMASK) == SS_OWNERDRAW ? Kind::Drawn : Kind::Control) {
        static_cast<StaticWidget&>(*m_widget).m_native = this;
        m_widget->setFocusPolicy(Qt::NoFocus);
        m_style = create.style;
        NativeStatic::StyleChanged();
    }

    std::unique_ptr<CWnd> MakeObject() const override { return std::make_unique<CStatic>(); }

    void SetText(const CString& text) override {
        if (text == m_text) return;
        NativeWindow::SetText(text);
        m_widget->setAccessibleName(PlainText(ToQString(text.String())));
        m_widget->update();
    }

    void StyleChanged() override {
        // Without a wish for clicks they go to what lies below.
        m_widget->setAttribute(Qt::WA_TransparentForMouseEvents, !(m_style & SS_NOTIFY));
        m_widget->update();
    }

    // WM_PAINT is answered here only for SS_OWNERDRAW; the other types are drawn by Paint, out of
    // the widget's paint event.
    LRESULT Procedure(UINT message, WPARAM wParam, LPARAM lParam) override {
        if (message == WM_GETDLGCODE) return DLGC_STATIC;
        if (message == WM_PAINT && Type() == SS_OWNERDRAW) {
            DrawByProgram();
            return 0;
        }
        return NativeWindow::Procedure(message, wParam, lParam);
    }

    UINT Type() const { return m_style & SS_TYPEMASK; }

    void Paint(QPainter& painter) {
        const QRect area = m_widget->rect();
        switch (Type()) {
            // Both go the same way because SetIcon and SetBitmap fill the same m_picture and
            // m_pictureSize.
            case SS_ICON:
            case SS_BITMAP:
                PaintPicture(painter, area);
                break;
            case SS_BLACKRECT:
                painter.fillRect(area, Qt::black);
                break;
            case SS_GRAYRECT:
                painter.fillRect(area, m_widget->palette().color(QPalette::Dark));
                break;
            case SS_WHITERECT:
                painter.fillRect(area, Qt::white);
                break;
            case SS_BLACKFRAME:
                PaintFrame(painter, area, Qt::black);
                break;
            case SS_GRAYFRAME:
                PaintFrame(painter, area, m_widget->palette().color(QPalette::Dark));
                break;
            case SS_WHITEFRAME:
                PaintFrame(painter, area, Qt::white);
                break;
            case SS_ETCHEDHORZ:
                painter.fillRect(QRect(0, 0, area.width(), 1), LineColour());
                break;
            case SS_ETCHEDVERT:
                painter.fillRect(QRect(0, 0, 1, area.height()), LineColour());
                break;
            case SS_ETCHEDFRAME:
                PaintFrame(painter, area, LineColour());
                break;
            default:
                PaintText(painter, area);
                break;
        }
    }

    HICON m_icon = nullptr;
    QIcon m_picture;
    QSize m_pictureSize;

private:
    QColor LineColour() const { return m_widget->palette().color(QPalette::Mid); }

    // Takes the area less one unit on each side out of the whole, which leaves a ring: 10 by 6
    // without its inner 8 by 4. An area at most two units wide or high has no inside and is filled
    // whole.
    static void PaintFrame(QPainter& painter, const QRect& area, const QColor& colour) {
        // A pen would leave sides out on screens with one and a half pixels for each unit.
        for (const QRect& side : QRegion(area) - area.adjusted(1, 1, -1, -1))
            painter.fillRect(side, colour);
    }

    void PaintPicture(QPainter& painter, const QRect& area) {
        if (m_picture.isNull()) return;
        // Shrinks a picture that is too large but never enlarges one. 64 by 32 in an area of 32 by
        // 32 becomes 32 by 16; 16 by 16 stays as it is.
        const QSize size = m_pictureSize.scaled(m_pictureSize.boundedTo(area.size()), Qt::KeepAspectRatio);
        const Qt::Alignment alignment =
            m_style & SS_CENTERIMAGE ? Qt::AlignCenter : Qt::AlignLeft | Qt::AlignTop;
        m_picture.paint(&painter, QStyle::alignedRect(Qt::LeftToRight, alignment, size, area),
                        Qt::AlignCenter, m_widget->isEnabled() ? QIcon::Normal : QIcon::Disabled);
    }

    void PaintText(QPainter& painter, const QRect& area) {
        const LabelLook look = AskLabelLook(*this);
        if (look.background.isValid()) painter.fillRect(area, look.background);
        // The font goes in first, as the line height and the shortening below are measured with
        // the painter's metrics.
        painter.setFont(look.font);
        const int lineHeight = painter.fontMetrics().height();
        int alignment = Type() == SS_CENTER  ? Qt::AlignHCenter
                        : Type() == SS_RIGHT ? Qt::AlignRight
                                             : Qt::AlignLeft;
        alignment |= m_style & SS_CENTERIMAGE ? Qt::AlignVCenter : Qt::AlignTop;
        // Text breaks only where nearly two lines fit: with a line height of 16 the area must be
        // at least 30 high.
        const bool wraps =
            Type() <= SS_RIGHT && !(m_style & SS_CENTERIMAGE) && area.height() >= 2 * lineHeight - 2;
        if (wraps) alignment |= Qt::TextWordWrap;

        QString text = ToQString(m_text.String());
        // SS_WORDELLIPSIS holds the bits of both other ellipsis styles, so this mask finds any of
        // the three.
        if (const UINT ellipsis = m_style & SS_WORDELLIPSIS) {
            const Qt::TextElideMode mode = ellipsis == SS_PATHELLIPSIS ? Qt::ElideMiddle : Qt::ElideRight;
            text = painter.fontMetrics().elidedText(text, mode, area.width(), Qt::TextShowMnemonic);
        }
        // A doubled ampersand is drawn as itself: "R&D" becomes "R&&D" and shows as R&D, where a
        // single one would underline the D.
        if (m_style & SS_NOPREFIX) text.replace(u'&', QStringLiteral("&&"));
        // Letters that reach below their line stay whole in a place that is just one line high.
        const QRect place =
            area.height() < lineHeight ? area.adjusted(0, (area.height() - lineHeight) / 2, 0, 2) : area;
        QPalette palette = m_widget->palette();
        // A colour that differs from the palette's goes through a copy, so the widget's palette
        // stays unchanged. A disabled control ignores such a colour.
        if (palette.color(QPalette::WindowText) != look.text && m_widget->isEnabled()) {
            palette.setColor(QPalette::WindowText, look.text);
            m_widget->style()->drawItemText(&painter, place, alignment | Qt::TextShowMnemonic, palette, true,
                                            text, QPalette::WindowText);
        } else {
            PaintLabel(painter, *m_widget, place, alignment, text, QPalette::WindowText);
        }
    }

    // The font is selected before the program draws, so that its text comes out in the control's
    // font.
    void DrawByProgram() {
        CPaintDC dc(Object());
        dc.SelectObject(m_font ? m_font : GetStockFont(DEFAULT_GUI_FONT));
        const UINT state = m_enabled ? 0 : ODS_DISABLED;
        DrawItemByProgram(*this, dc, ODT_STATIC, 0, 0, state, Object()->GetClientRect());
    }
};

void StaticWidget::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    m_native->Paint(painter);
}

// Arrives only with SS_NOTIFY, as the widget otherwise lets the mouse through.
void StaticWidget::mousePressEvent(QMouseEvent* event) {
    if (event->button() == Qt::LeftButton) m_native->NotifyParent(STN_CLICKED);
}

// Qt sends a press before this, so a double click gives STN_CLICKED and then STN_DBLCLK. QWidget's
// own handler would call mousePressEvent and report a second click.
void StaticWidget::mouseDoubleClickEvent(QMouseEvent* event) {
    if (event->button() == Qt::LeftButton) m_native->NotifyParent(STN_DBLCLK);
}

}  // namespace

std::unique_ptr<NativeWindow> MakeStatic(const CREATESTRUCT& create, QWidget* parent) {
    return std::make_unique<NativeStatic>(create, parent);
}

bool CStatic::Create(const char* text, std::uint32_t style, const CRect& rect, CWnd* parent, UINT id) {
    return Create("Static", text, style, rect, parent, id);
}

// Without a native control nothing is stored and the result is null.
HICON CStatic::SetIcon(HICON icon) {
    auto* native = FindControl<NativeStatic>(this);
    if (!native) return nullptr;
    native->m_picture = ToQIcon(icon);
    native->m_pictureSize = ToQSize(GetIconSize(icon));
    native->m_widget->update();
    return std::exchange(native->m_icon, icon);
}

HICON CStatic::GetIcon() const {
    const auto* native = FindControl<NativeStatic>(this);
    return native ? native->m_icon : nullptr;
}

void CStatic::SetBitmap(const CBitmap& bitmap) {
    auto* native = FindControl<NativeStatic>(this);
    if (!native) return;
    // An empty bitmap gives a null icon, for which PaintPicture draws nothing.
    native->m_picture = bitmap ? QIcon(QPixmap::fromImage(*bitmap.GetPicture())) : QIcon();
    native->m_pictureSize = ToQSize(bitmap.GetSize());
    native->m_widget->update();
}

bool CStatic::OnChildNotify(UINT message, WPARAM wParam, LPARAM lParam, LRESULT* result) {
    if (message == WM_DRAWITEM) {
        // Finds out whether DrawItem is overridden: the default one takes the flag down, an
        // override leaves it up and the message ends here. The flag must be raised for each
        // message, as one default call leaves it false.
        m_drawsItself = true;
        DrawItem(FromParameter<DRAWITEMSTRUCT>(lParam));
        if (m_drawsItself) return true;
    }
    return CWnd::OnChildNotify(message, wParam, lParam, result);
}
