// A barcode reader types a text and ends it with Return, wherever the keyboard is. This notices one that no
// field has got from its beginning. The translator asks it with each key as it comes from the desktop.
#pragma once

#include <QString>
#include <optional>

class QKeyEvent;

class LostReading {
public:
    // The whole text with its end, else nothing.
    std::optional<QString> Follow(const QKeyEvent& press);
    // A field gets the last letter, though it has no keyboard.
    void FindField() { m_isLost &= m_text.size() > 1; }

private:
    void Add(const QKeyEvent& press);

    QString m_text;
    bool m_isLost = false;
    // Of a dead key, for the next letter.
    QChar m_accent;
    quint64 m_time = 0;
};
