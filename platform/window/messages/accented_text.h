// The letters of dead keys, which only a field gets whole.
#pragma once

#include <QChar>
#include <QString>

class QKeyEvent;

// As a combining character. Null for any other key.
QChar FindAccent(int deadKey);

class AccentedText {
public:
    // Of this key, with the accent.
    QString Add(const QKeyEvent& press);
    void Clear() { m_accent = {}; }

private:
    QChar m_accent;
};
