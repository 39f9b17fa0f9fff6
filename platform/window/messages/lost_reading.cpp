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

// Only a field gets a letter with its accent. Keys and accents are in the same order.
QChar FindAccent(int deadKey) {
    constexpr char16_t accents[] =
        u"\u0300\u0301\u0302\u0303\u0304\u0306\u0307\u0308\u030A\u030B\u030C\u0327\u0328";
    const int place = deadKey - Qt::Key_Dead_Grave;
    return place >= 0 && place < static_cast<int>(std::size(accents)) - 1 ? accents[place] : QChar();
}

}  // namespace

std::optional<QString> LostReading::Follow(const QKeyEvent& press) {
    const quint64 time = press.timestamp();
    const bool goesOn = time != 0 && time - std::exchange(m_time, time) <= kLongestPause;
    if (!goesOn || press.modifiers() & (Qt::ControlModifier | Qt::AltModifier)) {
        m_text.clear();
        m_accent = {};
    }
    if (press.key() != Qt::Key_Return && press.key() != Qt::Key_Enter) {
        Add(press);
        return std::nullopt;
    }
    const QString text = std::exchange(m_text, {});
    return m_isLost && text.size() >= kShortestText ? std::optional(text) : std::nullopt;
}

void LostReading::Add(const QKeyEvent& press) {
    const QChar accent = FindAccent(press.key());
    if (!accent.isNull()) m_accent = accent;
    if (press.text().isEmpty() || !press.text()[0].isPrint()) return;
    // Later the keyboard may come back to a field, which then gets the rest only.
    if (m_text.isEmpty()) m_isLost = !HasFieldKeyboard();
    m_text += press.text();
    if (!m_accent.isNull()) m_text += std::exchange(m_accent, {});
    m_text = m_text.normalized(QString::NormalizationForm_C);
}
