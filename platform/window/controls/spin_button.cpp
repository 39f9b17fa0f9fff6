/*
 * Draws two arrows and steps a number with them, by mouse or from the buddy's arrow keys.
 * SpinWidget handles painting, the mouse and the repeat timer; NativeSpinButton holds range,
 * position and buddy and talks to the parent. Each step goes through Step(), which reads the
 * current number, asks the parent with UDN_DELTAPOS, stores the result and then reports it as a
 * scroll message. With UDS_SETBUDDYINT the buddy's text is the number's real home: it is read
 * before each step and written after it.
 */
#include "platform/window/controls/spin_button.h"

#include <QElapsedTimer>
#include <QKeyEvent>
#include <QPainterPath>
#include <QTimer>
#include <charconv>

#include "platform/window/controls/native_control.h"
#include "platform/window/controls/notifications.h"
#include "platform/window/drawing/look.h"
#include "platform/window/native/look_style.h"
#include "platform/window/native/qt_convert.h"

namespace {

constexpr int firstRepeatMilliseconds = 400;
constexpr int repeatMilliseconds = 60;

class NativeSpinButton;

// Keeps a bare pointer to its NativeSpinButton, which sets it in its constructor and has it
// cleared by Release() in its destructor.
class SpinWidget : public QWidget {
public:
    explicit SpinWidget(QWidget* parent) : QWidget(parent) {
        // Makes Qt repaint when the mouse enters or leaves, which the hot colour in PaintArrow()
        // depends on.
        setAttribute(Qt::WA_Hover);
        QObject::connect(&m_repeat, &QTimer::timeout, this, [this] { Repeat(); });
    }
    NativeSpinButton* m_native = nullptr;

    void Release() {
        // With the direction at 0 a later button release does nothing, and with the timer stopped
        // Repeat() does not run, so neither reaches for the cleared pointer.
        m_direction = 0;
        m_repeat.stop();
        m_native = nullptr;
    }

protected:
    void paintEvent(QPaintEvent*) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    // Steps the number from its buddy.
    bool eventFilter(QObject* buddy, QEvent* event) override;

private:
    QRect ArrowPlace(int direction) const;
    void PaintArrow(QPainter& painter, int direction);
    void Repeat();

    int m_direction = 0;  // 1 up or right, -1 down or left, 0 while nothing is held
    QTimer m_repeat;
    QElapsedTimer m_held;
};

class NativeSpinButton : public NativeWindow {
public:
    NativeSpinButton(const CREATESTRUCT& create, QWidget* parent)
        : NativeWindow(new SpinWidget(parent), Kind::Control) {
        m_style = create.style;
        // The keyboard stays with the buddy; a press on an arrow hands it the focus.
        m_widget->setFocusPolicy(Qt::NoFocus);
        static_cast<SpinWidget&>(*m_widget).m_native = this;
    }

    // The arrow may still be held.
    ~NativeSpinButton() override { static_cast<SpinWidget&>(*m_widget).Release(); }

    std::unique_ptr<CWnd> MakeObject() const override { return std::make_unique<CSpinButtonCtrl>(); }

    LRESULT Procedure(UINT message, WPARAM wParam, LPARAM lParam) override {
        // Done at WM_CREATE and not in the constructor, as the search compares the parent's
        // children with m_handle.
        if (message == WM_CREATE && m_style & UDS_AUTOBUDDY) TakeFormerControlAsBuddy();
        return NativeWindow::Procedure(message, wParam, lParam);
    }

    // Keeps the buddy's handle and not a pointer, so a buddy destroyed in the meantime is simply
    // not found. The filter leaves the former buddy first, or its arrow keys would go on stepping
    // this number.
    void SetBuddy(NativeWindow* buddy) {
        if (NativeWindow* former = Find(m_buddy)) former->m_widget->removeEventFilter(m_widget);
        m_buddy = buddy ? buddy->m_handle : nullptr;
        if (!buddy) return;
        if (m_style & UDS_ARROWKEYS) buddy->m_widget->installEventFilter(m_widget);
        if (m_style & (UDS_ALIGNRIGHT | UDS_ALIGNLEFT)) StandBesideBuddy(*buddy);
    }

    int GetPosition() {
        const NativeWindow* buddy = Find(m_buddy);
        if (!buddy || !(m_style & UDS_SETBUDDYINT)) return m_position;
        const std::string text = buddy->GetText().String();
        int number = 0;
        const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
        // Text that begins with no number, or with one too large for an int, leaves the last
        // position standing. "12 kg" counts as 12, and "250" in a range of 0 to 100 as 100.
        if (error == std::errc() && end != text.data()) m_position = Limit(number);
        return m_position;
    }

    void SetPosition(int position) {
        m_position = Limit(position);
        NativeWindow* buddy = Find(m_buddy);
        const std::string text = std::to_string(m_position);
        // An edit reports EN_CHANGE also when the program sets its text, so an equal text is not
        // sent again.
        if (buddy && m_style & UDS_SETBUDDYINT && buddy->GetText() != text.c_str())
            buddy->Send(WM_SETTEXT, 0, ToParameter(text.c_str()));
    }

    void Step(int direction, int size) {
        const HWND handle = m_handle;
        NMUPDOWN change;
        change.iPos = GetPosition();
        // The arrow up leads towards m_upper. With m_lower 100 and m_upper 0, a step up from 50
        // has a delta of -1 and gives 49.
        change.iDelta = (m_upper >= m_lower ? direction : -direction) * size;
        const int wanted = change.iPos + change.iDelta;
        // Past one end the delta is replaced by the way to the other end: in 0 to 10, a step up
        // from 10 wants 11, so the delta becomes 0 - 10 = -10. Without UDS_WRAP, SetPosition()
        // stops the number at the end.
        if (m_style & UDS_WRAP && wanted != Limit(wanted))
            change.iDelta = (wanted > std::max(m_lower, m_upper) ? std::min(m_lower, m_upper)
                                                                 : std::max(m_lower, m_upper)) -
                            change.iPos;
        // The parent may refuse the step or destroy this control while it answers. Setting the
        // buddy's text can have the same effect, hence the second look at the handle before the
        // report.
        if (NotifyParent(change.hdr, UDN_DELTAPOS) != 0 || !Find(handle)) return;
        SetPosition(change.iPos + change.iDelta);
        if (Find(handle)) Report(SB_THUMBPOSITION);
    }

    void Report(UINT code) {
        NativeWindow* parent = Parent();
        if (!parent) return;
        CallGuarded([&] {
            parent->Send(IsHorizontal() ? WM_HSCROLL : WM_VSCROLL,
                         MAKEWPARAM(code, static_cast<unsigned>(m_position)),
                         reinterpret_cast<LPARAM>(m_handle));
        });
    }

    int StepSize(int seconds) const {
        int size = 1;
        // The last entry whose time has come wins, so the list must be sorted by seconds. With the
        // default list an arrow held for 3 seconds steps by 5.
        for (const auto& acceleration : m_accelerations)
            if (acceleration.seconds <= seconds) size = acceleration.step;
        return size;
    }
    bool IsHorizontal() const { return m_style & UDS_HORZ; }

    // As long as the program sets no range, the arrow up counts down from 100 to 0.
    int m_lower = 100;
    int m_upper = 0;
    HWND m_buddy = nullptr;
    std::vector<CSpinButtonCtrl::Acceleration> m_accelerations = {{0, 1}, {2, 5}, {5, 20}};

private:
    // The range may run either way, but std::clamp needs the smaller bound first.
    int Limit(int position) const {
        return std::clamp(position, std::min(m_lower, m_upper), std::max(m_lower, m_upper));
    }

    void TakeFormerControlAsBuddy() {
        NativeWindow* buddy = nullptr;
        for (const HWND sibling : Parent()->Children()) {
            // Stops at this control, which leaves the sibling just before it in the list. The
            // first child finds none and gets no buddy.
            if (sibling == m_handle) break;
            buddy = Find(sibling);
        }
        SetBuddy(buddy);
    }

    // Takes its width from the buddy's.
    void StandBesideBuddy(NativeWindow& buddy) {
        constexpr int width = 16;
        QRect place = buddy.m_widget->geometry();
        QRect own = place;
        if (m_style & UDS_ALIGNRIGHT) {
            // QRect's right edge belongs to the rectangle. A buddy from 10 to 109 shrinks to 10 to
            // 93, and the arrows take 94 to 109, which is 16 pixels. The buddy gets narrower with
            // every call.
            place.setRight(place.right() - width);
            own.setLeft(place.right() + 1);
        } else {
            place.setLeft(place.left() + width);
            own.setRight(place.left() - 1);
        }
        buddy.m_widget->setGeometry(place);
        m_widget->setGeometry(own);
    }

    int m_position = 0;
};

QRect SpinWidget::ArrowPlace(int direction) const {
    if (m_native->IsHorizontal()) {
        const int middle = width() / 2;
        return direction < 0 ? QRect(0, 0, middle, height()) : QRect(middle, 0, width() - middle, height());
    }
    // An odd pixel goes to the second arrow, so the two leave no gap: a height of 21 is split into
    // 10 and 11.
    const int middle = height() / 2;
    return direction > 0 ? QRect(0, 0, width(), middle) : QRect(0, middle, width(), height() - middle);
}

void SpinWidget::PaintArrow(QPainter& painter, int direction) {
    const QRectF place = QRectF(ArrowPlace(direction)).adjusted(0.5, 0.5, -0.5, -0.5);
    const bool isUnderMouse = isEnabled() && place.contains(mapFromGlobal(QCursor::pos())) && underMouse();
    painter.setPen(Qt::NoPen);
    painter.setBrush(m_direction == direction ? ToQColor(Look::kField)
                     : isUnderMouse           ? ToQColor(Look::kButtonHot)
                                              : palette().color(QPalette::Button));
    painter.drawRoundedRect(place, 1.5, 1.5);
    // Turns one shape to all four sides: 0 degrees for down, 180 for up, 90 for left and 270 for
    // right. The size follows the shorter side but stops growing at 9 pixels.
    DrawChevron(painter, place.center(), (m_native->IsHorizontal() ? 90 : 0) + (direction > 0 ? 180 : 0),
                palette().color(QPalette::ButtonText), std::min({place.width(), place.height(), 9.0}) / 3.2);
}

void SpinWidget::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    PaintArrow(painter, 1);
    PaintArrow(painter, -1);
}

void SpinWidget::mousePressEvent(QMouseEvent* event) {
    if (event->button() != Qt::LeftButton) return;
    // Direction and timer are set before Step(), because the parent may destroy the control during
    // it. Release() can then undo both; a timer started afterwards would go on without its
    // control.
    m_direction = ArrowPlace(1).contains(event->position().toPoint()) ? 1 : -1;
    m_held.start();
    m_repeat.start(firstRepeatMilliseconds);
    update();
    if (NativeWindow* buddy = NativeWindow::Find(m_native->m_buddy))
        buddy->m_widget->setFocus(Qt::MouseFocusReason);
    m_native->Step(m_direction, 1);
}

void SpinWidget::mouseReleaseEvent(QMouseEvent* event) {
    if (event->button() != Qt::LeftButton || m_direction == 0) return;
    m_direction = 0;
    m_repeat.stop();
    update();
    m_native->Report(SB_ENDSCROLL);
}

void SpinWidget::Repeat() {
    // The first timeout comes after the longer delay, the following ones at the short interval.
    m_repeat.setInterval(repeatMilliseconds);
    // While the mouse is off the held arrow the number rests, but m_held runs on, so the steps may
    // be larger when it returns.
    if (ArrowPlace(m_direction).contains(mapFromGlobal(QCursor::pos())))
        m_native->Step(m_direction, m_native->StepSize(static_cast<int>(m_held.elapsed() / 1000)));
}

bool SpinWidget::eventFilter(QObject*, QEvent* event) {
    if (event->type() != QEvent::KeyPress || !m_native || !isEnabled()) return false;
    const int key = static_cast<QKeyEvent*>(event)->key();
    if (key != Qt::Key_Up && key != Qt::Key_Down) return false;
    // Up and down step the number in a horizontal control too. The result true keeps the key from
    // the buddy, which would otherwise handle it as well.
    m_native->Step(key == Qt::Key_Up ? 1 : -1, 1);
    return true;
}

NativeSpinButton* Find(const CSpinButtonCtrl* spinButton) {
    return FindControl<NativeSpinButton>(spinButton);
}

}  // namespace

std::unique_ptr<NativeWindow> MakeSpinButton(const CREATESTRUCT& create, QWidget* parent) {
    return std::make_unique<NativeSpinButton>(create, parent);
}

bool CSpinButtonCtrl::Create(std::uint32_t style, const CRect& rect, CWnd* parent, UINT id) {
    return Create("msctls_updown32", "", style, rect, parent, id);
}

int CSpinButtonCtrl::GetPos() const {
    NativeSpinButton* native = Find(this);
    return native ? native->GetPosition() : 0;
}

int CSpinButtonCtrl::SetPos(int position) {
    const int former = GetPos();
    if (NativeSpinButton* native = Find(this)) native->SetPosition(position);
    return former;
}

void CSpinButtonCtrl::SetRange32(int lower, int upper) {
    NativeSpinButton* native = Find(this);
    if (!native) return;
    // Leaves the position and the buddy's text alone; the new limits apply when a position is next
    // set or read from the buddy.
    native->m_lower = lower;
    native->m_upper = upper;
}

void CSpinButtonCtrl::GetRange(int& lower, int& upper) const {
    const NativeSpinButton* native = Find(this);
    lower = native ? native->m_lower : 0;
    upper = native ? native->m_upper : 0;
}

CWnd* CSpinButtonCtrl::SetBuddy(CWnd* buddy) {
    // Asked for first, since the call below replaces the stored handle.
    CWnd* former = GetBuddy();
    if (NativeSpinButton* native = Find(this)) native->SetBuddy(NativeWindow::Find(buddy));
    return former;
}

CWnd* CSpinButtonCtrl::GetBuddy() const {
    const NativeSpinButton* native = Find(this);
    return native ? FromHandle(native->m_buddy) : nullptr;
}
