// Turns Qt's events into window messages. One filter of the whole application sees every event before its
// widget: the program gets the message first, and the widget gets the event when the program asks for the
// default handling.
#pragma once

#include <QObject>

#include "platform/window/messages/message_queue.h"

class NativeWindow;
class QContextMenuEvent;
class QDropEvent;
class QKeyEvent;
class QMouseEvent;
class QWheelEvent;
class QWidget;

class EventTranslator : public QObject {
public:
    static void Install();

    // PreTranslateMessage, then Dispatch.
    static void Deliver(const InputEvent& input);
    // To the window's procedure or the thread's message map. A key that is a character sends that too.
    static LRESULT Dispatch(const InputEvent& input);

    // For the default handling of a message: hands the event behind it to its widget. False when the message
    // did not come from an event, or the widget had it already.
    static bool PassOn(NativeWindow& window, UINT message, WPARAM wParam);
    // For the default handling of a key or mouse message that the program made up: makes the event for it.
    static void PassOnMadeUp(NativeWindow& window, UINT message, WPARAM wParam, LPARAM lParam);
    // Sends the widget an event without translating it back into a message.
    static bool SendToWidget(NativeWindow& window, QObject* receiver, QEvent* event);

    // Meanwhile keys and buttons are what the events say, not what the user holds by now.
    static bool IsHandlingInput();

    bool eventFilter(QObject* receiver, QEvent* event) override;

private:
    bool MouseEvent(QWidget* receiver, QMouseEvent* event);
    bool WheelEvent(QWidget* receiver, QWheelEvent* event);
    bool KeyEvent(QWidget* receiver, QKeyEvent* event);
    bool ContextMenuEvent(QWidget* receiver, QContextMenuEvent* event);
    bool DropEvent(NativeWindow& window, QDropEvent* event);
    void HandOver(const MSG& message, QObject* receiver, QEvent* event);

    // A key that PreTranslateMessage saw before Qt looked for its shortcuts.
    struct EarlyKey {
        bool pending = false;
        bool consumed = false;
        int key = 0;
        MSG message;
    } m_earlyKey;
};

// The capture window and the state of keys and buttons; see desktop.h.
HWND GetCaptureHandle();
void SetCaptureHandle(HWND window);
void NoteKey(UINT virtualKey, bool down);
void NoteMousePosition(CPoint screen);
