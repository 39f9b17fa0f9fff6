// A dialog keeps the keyboard, whatever else the user clicks. What is typed then may be no answer to it.
#pragma once

#include <QPointer>
#include <QWidget>
#include <cstdint>
#include <utility>

#include "platform/window/messages/message.h"

class NativeWindow;
class QKeyEvent;

// A field that always takes text, and that somebody has clicked into beside a dialog. It has the keyboard for
// that person, until the next click or command.
class FieldBesideDialog {
public:
    void Begin(QWidget& dialog, const NativeWindow& field);
    // It has got a reading while that window had the keyboard. The next text may be typed.
    // That letter alone is a command there; 0 for none.
    void BeginAfterReading(QWidget& window, const NativeWindow& field, char command);
    // Returns the field of a reading, else null.
    HWND End();
    bool AwaitsText() const { return m_dialog && m_awaitsText; }
    // True for the first letter after a reading. The field is to get the keyboard by then.
    bool BeginText() { return std::exchange(m_awaitsText, false); }
    // For what a widget of the dialog gets; else null.
    NativeWindow* Find(const QWidget& receiver) const;
    // Null also for a key that means nothing to a field.
    NativeWindow* Find(const QWidget& receiver, const QKeyEvent& press) const;
    // Such as Ctrl+A, which is no command in a field.
    static bool IsEditing(const QKeyEvent& press);

private:
    QPointer<QWidget> m_dialog;
    HWND m_field = nullptr;
    bool m_isAfterReading = false;
    // Until then Return and others mean what the window does with them.
    bool m_awaitsText = false;
    char m_command = 0;
};

// Qt's own questions are answered by a letter. A text that begins with one is no answer: it counts when no
// other letter follows.
class LetterForQuestion {
public:
    // Whether the key waits, or is lost.
    bool Takes(QWidget& receiver, const QKeyEvent& press);

private:
    std::uint64_t m_time = 0;
    int m_letters = 0;
    bool m_isGiving = false;
};
