/*
 * Runs scroll bars and sliders on one shared class, since Qt derives both widgets from
 * QAbstractSlider. What the user does arrives as a Qt action in Moved(), is translated to an SB_
 * code and sent to the parent as WM_HSCROLL or WM_VSCROLL; Procedure() adds the messages for the
 * end of a move. What the program sets comes in through SetPosition() with Qt's signals blocked,
 * so it is not reported back. A slider keeps the place the user gave it, while a scroll bar
 * returns to the last position set by the program.
 */
#include "platform/window/controls/scroll_bar.h"

#include <QApplication>
#include <QCursor>
#include <QMouseEvent>
#include <QScrollBar>
#include <QSlider>

#include "platform/window/controls/native_control.h"
#include "platform/window/controls/notifications.h"
#include "platform/window/controls/wheel_guard.h"

namespace {

using SliderWidget = WheelGuard<QSlider>;

class NativeScroller : public NativeWindow {
public:
    NativeScroller(QAbstractSlider* widget, Qt::Orientation orientation, bool followsUser)
        : NativeWindow(widget, Kind::Control), m_followsUser(followsUser) {
        widget->setOrientation(orientation);
        // Qt emits actionTriggered when the slider position has changed but the value has not yet
        // followed. Moved() can therefore still put the position back before it takes effect.
        QObject::connect(widget, &QAbstractSlider::actionTriggered, widget,
                         [this](int action) { Moved(action); });
    }

    LRESULT Procedure(UINT message, WPARAM wParam, LPARAM lParam) override {
        if (message == WM_GETDLGCODE) return DLGC_WANTARROWS;
        // Read before the base class handles the message, because the release of the button ends
        // the pull and isSliderDown() would then be false.
        const bool held = Widget().isSliderDown();
        // The parent may destroy this control while it handles a report. The copied handle can
        // still be looked up then, without touching a member.
        const HWND handle = m_handle;
        const LRESULT result = NativeWindow::Procedure(message, wParam, lParam);
        if (message == WM_LBUTTONUP && Find(handle)) {
            if (held) Report(SB_THUMBPOSITION, Widget().sliderPosition());
            if (!Find(handle)) return result;
            // Comes after SB_THUMBPOSITION, so that the parent can accept the pull by setting the
            // position. If it does not, the thumb of a scroll bar jumps back here.
            Settle();
            Report(SB_ENDSCROLL, 0);
            NMHDR released;
            if (Find(handle)) NotifyParent(released, NM_RELEASEDCAPTURE);
        } else if (message == WM_KEYUP && std::exchange(m_movedByKey, false) && Find(handle)) {
            Report(SB_ENDSCROLL, 0);
        }
        return result;
    }

    QAbstractSlider& Widget() const { return static_cast<QAbstractSlider&>(*m_widget); }

    // A slider answers with where the user has it right now, a scroll bar with what the program
    // set last, even during a pull.
    int GetPosition() const { return m_followsUser ? Widget().sliderPosition() : m_position; }
    void SetPosition(int position) {
        const QSignalBlocker silence(m_widget);
        Widget().setValue(position);
        Widget().setSliderPosition(Widget().value());
        // Reads the value back, as Qt has limited it to the range.
        m_position = Widget().value();
        m_widget->update();
    }

    SCROLLINFO m_info;

private:
    // The last position that the program knows of.
    void Settle() {
        if (m_followsUser) return;
        // Without the blocker, setting the position could come back through actionTriggered as a
        // move by the user.
        const QSignalBlocker silence(m_widget);
        Widget().setSliderPosition(m_position);
    }

    void Moved(int action) {
        static constexpr std::pair<int, UINT> codes[] = {
            {QAbstractSlider::SliderSingleStepAdd, SB_LINEDOWN},
            {QAbstractSlider::SliderSingleStepSub, SB_LINEUP},
            {QAbstractSlider::SliderPageStepAdd, SB_PAGEDOWN},
            {QAbstractSlider::SliderPageStepSub, SB_PAGEUP},
            {QAbstractSlider::SliderToMinimum, SB_TOP},
            {QAbstractSlider::SliderToMaximum, SB_BOTTOM},
        };
        // Actions that are not in the table, such as the pull of the thumb, count as tracking.
        UINT code = SB_THUMBTRACK;
        for (const auto& [known, itsCode] : codes)
            if (known == action) code = itsCode;
        // A key has no button release to end the move, so Procedure() sends SB_ENDSCROLL at the
        // next WM_KEYUP instead.
        m_movedByKey = QGuiApplication::mouseButtons() == Qt::NoButton && code != SB_THUMBTRACK;
        // Must be read before Settle(), which overwrites it. With a scroll bar at 10 and a page of
        // 5, page down gives 15 here; Settle() returns the bar to 10, and the parent gets
        // SB_PAGEDOWN with 0. It finds the 15 in nTrackPos.
        const int position = Widget().sliderPosition();
        if (code != SB_THUMBTRACK) Settle();
        m_info.nTrackPos = position;
        Report(code, code == SB_THUMBTRACK ? position : 0);
    }

    void Report(UINT code, int position) {
        NativeWindow* parent = Parent();
        if (!parent) return;
        const UINT message = Widget().orientation() == Qt::Horizontal ? WM_HSCROLL : WM_VSCROLL;
        CallGuarded([&] {
            parent->Send(message, MAKEWPARAM(code, static_cast<unsigned>(position)),
                         reinterpret_cast<LPARAM>(m_handle));
        });
    }

    const bool m_followsUser;
    bool m_movedByKey = false;
    int m_position = 0;
};

class NativeScrollBar : public NativeScroller {
public:
    NativeScrollBar(const CREATESTRUCT& create, QWidget* parent)
        : NativeScroller(new QScrollBar(parent), create.style & SBS_VERT ? Qt::Vertical : Qt::Horizontal,
                         false) {}
    std::unique_ptr<CWnd> MakeObject() const override { return std::make_unique<CScrollBar>(); }
};

class NativeSlider : public NativeScroller {
public:
    NativeSlider(const CREATESTRUCT& create, QWidget* parent)
        : NativeScroller(new SliderWidget(parent), create.style & TBS_VERT ? Qt::Vertical : Qt::Horizontal,
                         true) {
        auto& widget = static_cast<QSlider&>(*m_widget);
        widget.setFocusPolicy(Qt::StrongFocus);
        widget.setRange(0, 100);
        widget.setPageStep(20);
        // The smallest position is above the others.
        widget.setInvertedAppearance(create.style & TBS_VERT);
        // Turns keys along with the scale: arrow up then lowers the position, which moves the
        // handle up.
        widget.setInvertedControls(create.style & TBS_VERT);
        if (!(create.style & TBS_NOTICKS))
            widget.setTickPosition(create.style & TBS_BOTH  ? QSlider::TicksBothSides
                                   : create.style & TBS_TOP ? QSlider::TicksAbove
                                                            : QSlider::TicksBelow);
    }
    std::unique_ptr<CWnd> MakeObject() const override { return std::make_unique<CSliderCtrl>(); }
};

// Looks for the shared base class, so the functions of CScrollBar work for a CSliderCtrl too.
NativeScroller* Find(const CScrollBar* scrollBar) {
    return FindControl<NativeScroller>(scrollBar);
}

}  // namespace

std::unique_ptr<NativeWindow> MakeScrollBar(const CREATESTRUCT& create, QWidget* parent) {
    return std::make_unique<NativeScrollBar>(create, parent);
}

std::unique_ptr<NativeWindow> MakeSlider(const CREATESTRUCT& create, QWidget* parent) {
    return std::make_unique<NativeSlider>(create, parent);
}

bool CScrollBar::Create(std::uint32_t style, const CRect& rect, CWnd* parent, UINT id) {
    return Create("ScrollBar", "", style, rect, parent, id);
}

int CScrollBar::GetScrollPos() const {
    const NativeScroller* native = Find(this);
    return native ? native->GetPosition() : 0;
}

int CScrollBar::SetScrollPos(int position, bool) {
    const int former = GetScrollPos();
    if (NativeScroller* native = Find(this)) native->SetPosition(position);
    return former;
}

void CScrollBar::SetScrollRange(int minimum, int maximum, bool) {
    NativeScroller* native = Find(this);
    if (!native) return;
    const int position = native->GetPosition();
    {
        const QSignalBlocker silence(native->m_widget);
        // A maximum below the minimum leaves a range of the minimum alone. The position is set
        // again afterwards so that m_position is limited as well.
        native->Widget().setRange(minimum, std::max(minimum, maximum));
    }
    native->SetPosition(position);
}

SCROLLINFO CScrollBar::GetScrollInfo() const {
    const NativeScroller* native = Find(this);
    if (!native) return {};
    SCROLLINFO info = native->m_info;
    info.nPos = native->GetPosition();
    return info;
}

void CScrollBar::SetScrollInfo(const SCROLLINFO& info, bool redraw) {
    NativeScroller* native = Find(this);
    if (!native) return;
    native->m_info = info;
    native->Widget().setPageStep(std::max(info.nPage, 1));
    // The page covers the end of the range, so the last position lies before nMax: 0 to 99 with a
    // page of 10 ends at 99 - 9 = 90. The range has to be in place before nPos is set, or the old
    // one would limit it.
    SetScrollRange(info.nMin, info.nMax - std::max(info.nPage - 1, 0), redraw);
    native->SetPosition(info.nPos);
}

bool CSliderCtrl::Create(std::uint32_t style, const CRect& rect, CWnd* parent, UINT id) {
    return CWnd::Create("msctls_trackbar32", "", style, rect, parent, id);
}

bool ReleasePulledSlider() {
    for (QWidget* widget : QApplication::allWidgets()) {
        const auto* slider = dynamic_cast<const SliderWidget*>(widget);
        if (!slider || !slider->isSliderDown()) continue;
        const QPointF place = QCursor::pos();
        // Posted rather than sent, so the caller returns before the slider handles it. Qt's event
        // queue owns the event and deletes it.
        QCoreApplication::postEvent(
            widget, new QMouseEvent(QEvent::MouseButtonRelease, widget->mapFromGlobal(place), place,
                                    Qt::LeftButton, Qt::NoButton, Qt::NoModifier));
        return true;
    }
    return false;
}
