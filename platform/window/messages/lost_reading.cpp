#include "platform/window/messages/lost_reading.h"

#include <QApplication>
#include <QKeyEvent>
#include <utility>

#include "platform/window/native/native_window.h"

namespace {

// Nobody types two letters and Return as fast.
constexpr quint64 kLongestPause = 50;
constexpr qsizetype kShortestText = 2;

// Only a field gets a letter with its accent. Keys and accents are in the same order.
QChar FindAccent(int deadKey) {
    constexpr char16_t accents[] =
        u"\u0300\u0301\u0302\u0303\u0304\u0306\u0307\u0308\u030A\u030B\u030C\u0327\u0328";
    const int place = deadKey - Qt::Key_Dead_Grave;
    return place >= 0 && place < static_cast<int>(std::size(accents)) - 1 ? accents[place] : QChar();
}

}  // namespace

void LostReading::Add(const QKeyEvent& press) {
    const quint64 time = press.timestamp();
    const bool goesOn = time != 0 && time - std::exchange(m_time, time) <= kLongestPause;
    const bool isEnd = press.key() == Qt::Key_Return || press.key() == Qt::Key_Enter;
    if (!goesOn || isEnd || press.modifiers() & (Qt::ControlModifier | Qt::AltModifier)) {
        m_text.clear();
        m_accent = {};
    }
    const QChar accent = FindAccent(press.key());
    if (!accent.isNull()) m_accent = accent;
    if (press.text().isEmpty() || !press.text()[0].isPrint()) return;
    if (m_text.isEmpty()) Begin();
    m_text += press.text();
    if (!m_accent.isNull()) m_text += std::exchange(m_accent, {});
    m_text = m_text.normalized(QString::NormalizationForm_C);
}

// Later the keyboard may come back to a field, which then gets the rest only.
void LostReading::Begin() {
    const QWidget* const focus = QApplication::focusWidget();
    const bool isInField =
        !QApplication::activePopupWidget() && focus && focus->testAttribute(Qt::WA_InputMethodEnabled);
    const NativeWindow* const window = isInField ? NativeWindow::FromWidget(focus) : nullptr;
    const CWnd* const field = window ? CWnd::FromHandle(window->m_handle) : nullptr;
    m_numberField = field && field->IsNumberField() ? field->m_hWnd : nullptr;
    m_formerNumber = m_numberField ? field->GetWindowText() : CString();
    m_isLost = !isInField || m_numberField;
}

bool LostReading::IsEndedBy(const QKeyEvent& press) const {
    const bool isEnd = press.key() == Qt::Key_Return || press.key() == Qt::Key_Enter;
    return isEnd && m_isLost && m_text.size() >= kShortestText && press.timestamp() - m_time <= kLongestPause;
}
