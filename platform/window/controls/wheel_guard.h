#pragma once

// A control that the wheel changes only once the user has gone to it. The first control of a window has the
// focus from the beginning, and scrolling over it shall change nothing by accident.

#include <QFocusEvent>
#include <QMouseEvent>
#include <QWheelEvent>
#include <optional>

template <class Widget>
class WheelGuard : public Widget {
public:
    using Widget::Widget;

protected:
    void focusInEvent(QFocusEvent* event) override {
        const Qt::FocusReason reason = event->reason();
        const bool isBack = reason == Qt::ActiveWindowFocusReason || reason == Qt::PopupFocusReason;
        if (!isBack) m_isChosen = reason != Qt::OtherFocusReason;
        Widget::focusInEvent(event);
    }
    void enterEvent(QEnterEvent* event) override {
        m_entry = event->globalPosition();
        Widget::enterEvent(event);
    }
    void mousePressEvent(QMouseEvent* event) override {
        m_isChosen = true;
        m_entry.reset();
        Widget::mousePressEvent(event);
    }
    void wheelEvent(QWheelEvent* event) override {
        // It may have come under the mouse by the wheel itself, with a panel that scrolls.
        if (this->hasFocus() && m_isChosen && event->globalPosition() != m_entry)
            Widget::wheelEvent(event);
        else
            event->ignore();
    }

private:
    bool m_isChosen = false;
    // Where the mouse was when it came over the control.
    std::optional<QPointF> m_entry;
};
