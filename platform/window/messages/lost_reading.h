// A barcode reader types a text and ends it with Return, wherever the keyboard is. This notices one that no
// field has got. The translator asks it with each key as it comes from the desktop.
#pragma once

#include <QString>
#include <optional>

class QKeyEvent;

class LostReading {
public:
    // The whole text with its end, else nothing.
    std::optional<QString> Follow(const QKeyEvent& press);
    // A field has the last letter, though it has no keyboard.
    void FindField() { m_isLost = false; }

private:
    QString m_text;
    bool m_isLost = false;
    quint64 m_time = 0;
};
