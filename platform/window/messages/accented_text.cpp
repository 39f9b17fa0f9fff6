/*
 * Holds the accent of a dead key until a press with printable text arrives, then joins both into
 * one composed letter.
 */
#include "platform/window/messages/accented_text.h"

#include <QKeyEvent>
#include <iterator>
#include <utility>

QChar FindAccent(int deadKey) {
    // In the order of the keys.
    constexpr char16_t accents[] =
        u"\u0300\u0301\u0302\u0303\u0304\u0306\u0307\u0308\u030A\u030B\u030C\u0327\u0328";
    const int place = deadKey - Qt::Key_Dead_Grave;
    // The array also counts the literal's closing null: 14 elements, so places 0 to 12 are
    // accents.
    return place >= 0 && place < static_cast<int>(std::size(accents)) - 1 ? accents[place] : QChar();
}

QString AccentedText::Add(const QKeyEvent& press) {
    const QChar accent = FindAccent(press.key());
    if (!accent.isNull()) m_accent = accent;
    if (press.text().isEmpty() || !press.text()[0].isPrint() || m_accent.isNull()) return press.text();
    return (press.text() + std::exchange(m_accent, {})).normalized(QString::NormalizationForm_C);
}
