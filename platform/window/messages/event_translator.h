// Turns Qt's events into window messages. One filter of the whole application sees every event before its
// widget: the program gets the message first, and the widget gets the event when the program asks for the
// default handling.
#pragma once

#include <QObject>

#include "platform/window/messages/lost_reading.h"
#include "platform/window/messages/message_queue.h"
#include "platform/window/messages/text_beside_dialog.h"

class NativeWindow;
class QContextMenuEvent;
class QDropEvent;
class QInputMethodEvent;
class QKeyEvent;
class QMouseEvent;
class QWheelEvent;
class QWindow;
class QWidget;

class EventTranslator : public QObject {
public:
    static void Install();
    // Somebody clicks at that place of the screen while Qt keeps input from all but one of its own dialogs.
    static void ClickBesideDialog(QPoint place, std::uint64_t time = 0);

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

    // Whether the program handles input, or what came of it. Keys and buttons are then as they were at that
    // event, not as the user holds them by now.
    static bool IsHandlingInput();
    class HandlingInput {
    public:
        explicit HandlingInput(bool isInput);
        ~HandlingInput();
        HandlingInput(const HandlingInput&) = delete;
        HandlingInput& operator=(const HandlingInput&) = delete;

    private:
        const bool m_handledInput;
    };
    // While the program handles a key: the field for which it was pressed, unless the focus has changed by
    // that.
    static HWND GetTypedField();
    // For a message that the program is given: makes the keys, the buttons and the mouse's place those of its
    // event.
    static void TakeOverState(const InputEvent& input);

    bool eventFilter(QObject* receiver, QEvent* event) override;

private:
    bool MouseEvent(QWidget* receiver, QMouseEvent* event);
    bool WheelEvent(QWidget* receiver, QWheelEvent* event);
    bool KeyEvent(QWidget* receiver, QKeyEvent* event);
    bool WasPressedElsewhere(const QKeyEvent& press, NativeWindow& window);
    void GiveTextTo(const NativeWindow& field, QKeyEvent& press);
    void LeaveFieldOfReading(const NativeWindow* clicked);
    friend bool ExpectTextFor(const CWnd& field, char command);
    bool TextEvent(QWidget* receiver, QInputMethodEvent* event);
    void AddComposedToReading(std::uint64_t latest);
    // Whether that is the end of one which no field has got.
    bool EndReading(const QObject& receiver, const QEvent& event);
    void TakeBackReading();
    bool KeepForQt(QWindow* window, QEvent* event);
    void GiveToQtAfterWork();
    bool KeepForEndOfReading(QWindow* window, QEvent* event);
    void GiveAfterReading();
    void HandOverComposed(std::uint64_t latest);
    void HandOverComposedAtRest();
    bool ContextMenuEvent(QWidget* receiver, QContextMenuEvent* event);
    bool DropEvent(NativeWindow& window, QDropEvent* event);
    void HandOver(const MSG& message, QObject* receiver, QEvent* event);
    static void HandOver(const InputEvent& input);

    // The last key that was pressed, and the top-level window that had it then.
    struct Press {
        int key = 0;
        HWND window = nullptr;
    } m_press;
    // Of a key whose next press is only its repetition; else 0.
    std::uint32_t m_repeatingScanCode = 0;

    // Text on its way to a field, with the time of the key that has completed it.
    struct Composed {
        std::unique_ptr<QEvent> event;
        QPointer<QObject> receiver;
        std::uint64_t time;
        bool isInReading = false;
    };
    std::deque<Composed> m_composed;
    // To a field of one of Qt's own dialogs.
    bool m_isGivingToQt = false;
    // For those, since work on the main thread has begun.
    struct Kept {
        std::unique_ptr<QEvent> event;
        QPointer<QWindow> window;
    };
    std::deque<Kept> m_keptForQt;
    const QEvent* m_givenToQt = nullptr;
    std::deque<Kept> m_keptForReading;
    std::uint64_t m_keptSince = 0;
    const QEvent* m_givenAfterReading = nullptr;
    LostReading m_reading;
    // With the newest key.
    bool m_endsReading = false;
    FieldBesideDialog m_fieldBesideDialog;
    LetterForQuestion m_letterForQuestion;
    // For a field that hasn't the keyboard.
    AccentedText m_accented;
    // Of fields that may get them only when the program has done its work.
    std::deque<CString> m_formerTexts;
    // The mouse is no longer held for what the program still looks at.
    bool m_isAfterCapture = false;

    // A key that PreTranslateMessage saw before Qt looked for its shortcuts.
    struct EarlyKey {
        bool pending = false;
        bool consumed = false;
        int key = 0;
        MSG message;
        std::uint64_t time = 0;
    } m_earlyKey;
};

// The capture window, and what the program was last told of keys, buttons and mouse; see desktop.h.
HWND GetCaptureHandle();
void SetCaptureHandle(HWND window);
HeldKeys GetHeldKeys();
void SetHeldKeys(const HeldKeys& keys);
void NoteMousePosition(CPoint screen);
// The user has gone to another program: what was typed counts as ended.
void EndTyping();
