#include "platform/window/messages/lost_reading.h"

#include <QApplication>
#include <QKeyEvent>
#include <QWidget>
#include <utility>

namespace {

// Nobody types two letters and Return as fast.
constexpr quint64 kLongestPause = 50;
constexpr qsizetype kShortestText = 2;

bool HasFieldKeyboard() {
    const QWidget* focus = QApplication::focusWidget();
    return !QApplication::activePopupWidget() && focus && focus->testAttribute(Qt::WA_InputMethodEnabled);
}

}  // namespace

std::optional<QString> LostReading::Follow(const QKeyEvent& press) {
    const quint64 time = press.timestamp();
    const bool goesOn = time != 0 && time - std::exchange(m_time, time) <= kLongestPause;
    if (!goesOn || press.modifiers() & (Qt::ControlModifier | Qt::AltModifier)) m_text.clear();
    if (m_text.isEmpty()) m_isLost = true;
    if (press.key() == Qt::Key_Return || press.key() == Qt::Key_Enter) {
        const QString text = std::exchange(m_text, {});
        if (m_isLost && text.size() >= kShortestText) return text;
    } else if (!press.text().isEmpty() && press.text()[0].isPrint()) {
        m_text += press.text();
        m_isLost &= !HasFieldKeyboard();
    }
    return std::nullopt;
}
