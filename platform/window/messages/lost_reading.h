// A barcode reader types a text and ends it with Return, wherever the keyboard is. This notices one that no
// field for words has got from its beginning. The translator tells it of each key that comes from the
// desktop.
#pragma once

#include <QString>

#include "platform/window/window.h"

class QKeyEvent;

class LostReading {
public:
    void Add(const QKeyEvent& press);
    // A field gets the last letter, though it has no keyboard.
    void FindField() { m_isLost &= m_text.size() > 1; }
    // Whether this key ends one.
    bool IsEndedBy(const QKeyEvent& press) const;

    const QString& GetText() const { return m_text; }
    // For numbers; it has got the letters. Null without one.
    HWND GetNumberField() const { return m_numberField; }
    const CString& GetFormerNumber() const { return m_formerNumber; }

private:
    void Begin();

    QString m_text;
    bool m_isLost = false;
    quint64 m_time = 0;
    // Of a dead key, for the next letter.
    QChar m_accent;
    HWND m_numberField = nullptr;
    CString m_formerNumber;
};
