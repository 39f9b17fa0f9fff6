// A dialog keeps the keyboard, whatever else the user clicks. What is typed then may be no answer to it.
#pragma once

#include <QPointer>
#include <QWidget>
#include <cstdint>

#include "platform/window/messages/message.h"

class NativeWindow;
class QKeyEvent;

// A field that always takes text, and that somebody has clicked into beside a dialog. It has the keyboard for
// that person, until the next click or command.
class FieldBesideDialog {
public:
    void Begin(QWidget& dialog, const NativeWindow& field);
    void End() { m_dialog = nullptr; }
    // For what a widget of the dialog gets; else null.
    NativeWindow* Find(const QWidget& receiver) const;
    // Null also for a key that means nothing to a field.
    NativeWindow* Find(const QWidget& receiver, const QKeyEvent& press) const;
    // Such as Ctrl+A, which is no command in a field.
    static bool IsEditing(const QKeyEvent& press);

private:
    QPointer<QWidget> m_dialog;
    HWND m_field = nullptr;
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
