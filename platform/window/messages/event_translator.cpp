#include "platform/window/messages/event_translator.h"

#include <QAbstractItemView>
#include <QApplication>
#include <QCompleter>
#include <QContextMenuEvent>
#include <QDialog>
#include <QDropEvent>
#include <QInputMethodEvent>
#include <QLineEdit>
#include <QMenuBar>
#include <QMimeData>
#include <QMouseEvent>
#include <QPaintEvent>
#include <QScrollBar>
#include <QTimer>
#include <QUrl>
#include <QWheelEvent>
#include <QWindow>
#include <limits>
#include <vector>

#include "common/clock.h"
#include "common/scope_exit.h"
#include "common/scoped_value.h"
#include "platform/base/path.h"
#include "platform/window/application.h"
#include "platform/window/controls/native_control.h"
#include "platform/window/desktop.h"
#include "platform/window/dialogs/dialog_keys.h"
#include "platform/window/dialogs/dialog_window.h"
#include "platform/window/messages/virtual_keys.h"
#include "platform/window/native/display_server.h"
#include "platform/window/native/native_window.h"
#include "platform/window/native/qt_convert.h"
#include "platform/window/native/second_showing.h"
#include "platform/window/user_beside_work.h"

namespace {

// The message that the program is handling now, with the event behind it.
struct Current {
    const InputEvent& input;
    bool passedOn = false;
    Current* outer;
};
Current* s_current = nullptr;

// The event that a widget is handling by itself.
struct Passing {
    QEvent* event;
    HWND window;
    Passing* outer;
};
Passing* s_passing = nullptr;

// The field that has the focus of its window, for the key that the program is handling now.
struct TypedField {
    HWND field;
    // Another window may have come to the front since the key was pressed.
    const QWidget* focus;
};
std::optional<TypedField> s_typedField;

bool s_handlesInput = false;
// At the newest event, which the program may not have been given yet.
HeldKeys s_newestKeys;
std::optional<UserPress> s_lastPress;
std::optional<std::uint64_t> s_startOfClick;
std::uint64_t s_lastClick = 0;
constexpr std::uint64_t kThinkingMilliseconds = 30'000;
int s_refusedInput = 0;

// What the user has begun while a window was blocked. The rest alone would be another text, or one for
// another field.
struct RefusedMove {
    HWND field;
    HWND window;
    std::uint64_t time;
};
std::optional<RefusedMove> s_refusedMove;

// What has come up over a field that the user may be typing into. The desktop can be slow: the field gets
// keys after that, and the window still gets some when it is hidden again. Escape is for the window.
struct Interruption {
    HWND window;
    HWND field;
    // When it came up.
    std::uint64_t time;
    bool isNotice = false;
    std::uint64_t lastKeyOfText = 0;
    // A refused click has taken the keyboard there, until anything but a text follows.
    bool isByClick = false;
};
std::optional<Interruption> s_interruption;
// The notices under that one, the lowest first.
std::vector<Interruption> s_outerNotices;

// The field that got the last key of a text, until anything else is pressed.
struct AcceptedText {
    HWND field;
    std::uint64_t time;
};
std::optional<AcceptedText> s_acceptedText;

// The last Tab has taken the keyboard from there.
struct FieldBeforeTab {
    HWND field;
    std::uint32_t time;
    HWND next;
};
std::optional<FieldBeforeTab> s_leftByTab;

template <class Record>
class Nested {
public:
    Nested(Record*& top, Record& record) : m_top(top) { m_top = &record; }
    ~Nested() { m_top = m_top->outer; }
    Nested(const Nested&) = delete;
    Nested& operator=(const Nested&) = delete;

private:
    Record*& m_top;
};

// Qt copies an event while it offers it to one parent after the other.
bool IsSameEvent(const QEvent& a, const QEvent& b) {
    if (&a == &b) return true;
    if (a.type() != b.type()) return false;
    if (a.isSinglePointEvent() && b.isSinglePointEvent()) {
        const auto& first = static_cast<const QSinglePointEvent&>(a);
        const auto& second = static_cast<const QSinglePointEvent&>(b);
        return first.timestamp() == second.timestamp() && first.globalPosition() == second.globalPosition();
    }
    return false;
}

// Scroll bars and menu bars of a window are not its client area.
bool IsOutsideClient(const QWidget* receiver, const NativeWindow& window) {
    for (; receiver && receiver != window.m_widget; receiver = receiver->parentWidget())
        if (qobject_cast<const QScrollBar*>(receiver) || qobject_cast<const QMenuBar*>(receiver)) return true;
    return false;
}

// A disabled window leaves its input to its parent; null when there is none around it that is enabled.
NativeWindow* EnabledWindow(NativeWindow* window) {
    if (window && window->m_takesInputAlways && window->m_enabled) return window;
    NativeWindow* enabled = window;
    for (; window; window = window->Parent())
        if (!window->m_enabled) enabled = window->Parent();
    return enabled;
}

HWND TopLevelOf(const NativeWindow& window) {
    return CWnd::FromHandle(window.m_handle)->GetTopLevelParent()->m_hWnd;
}

bool IsModifier(int key) {
    return (key >= Qt::Key_Shift && key <= Qt::Key_ScrollLock) || key == Qt::Key_AltGr;
}

void NoteRefusedInput(const NativeWindow& window) {
    ++s_refusedInput;
    for (const NativeWindow* around = &window; around; around = around->Parent())
        if (around->m_wantsInput && !around->m_enabled)
            s_refusedMove = {window.m_handle, TopLevelOf(window), GetTickCount64()};
}

void NoteInterruptedText(const NativeWindow& window, const QKeyEvent& key, bool isTaken) {
    if (!s_interruption || s_interruption->isNotice || key.key() == Qt::Key_Escape || IsModifier(key.key()))
        return;
    const NativeWindow* field = NativeWindow::Find(s_interruption->field);
    const bool isMeantForField =
        s_interruption->window == TopLevelOf(window) || (!isTaken && field == &window);
    if (!field || !isMeantForField) return;
    ++s_refusedInput;
    s_refusedMove = {field->m_handle, TopLevelOf(*field), GetTickCount64()};
}

// The field, if it always takes text. It gets what waits when the work is done.
NativeWindow* FieldOfInterruptedText(const NativeWindow& window) {
    while (!s_outerNotices.empty() &&
           !NativeWindow::Find(s_interruption ? s_interruption->window : nullptr)) {
        s_interruption = s_outerNotices.back();
        s_outerNotices.pop_back();
    }
    if (!s_interruption || s_interruption->window != TopLevelOf(window)) return nullptr;
    NativeWindow* field = NativeWindow::Find(s_interruption->field);
    return field && field->m_takesInputAlways && field->m_enabled ? field : nullptr;
}

// Other keys than letters and digits are only meant for the field in the midst of a text.
bool IsOfInterruptedText(const QKeyEvent& key) {
    if (!s_interruption->isNotice) return true;
    constexpr std::uint64_t longestPause = 1000;
    const std::uint64_t now = GetTickCount64();
    const bool isLetter = !key.text().isEmpty() && key.text()[0].isLetterOrNumber();
    if (!isLetter && now - s_interruption->lastKeyOfText > longestPause) return false;
    s_interruption->lastKeyOfText = now;
    return true;
}

// The desktop gives the keyboard to the window of such a field only when the program looks at its events.
void FollowClickOfInterrupted(const NativeWindow& field) {
    if (s_interruption) s_interruption->field = field.m_handle;
}

QWidget* InnerWidget(const NativeWindow& window) {
    QWidget* inner = window.m_widget->focusProxy();
    return inner ? inner : window.m_widget;
}

bool IsRestOfRefusedText(const NativeWindow& window) {
    constexpr std::uint64_t longestPause = 1500;
    const std::uint64_t now = GetTickCount64();
    if (!s_refusedMove || now - s_refusedMove->time > longestPause) return false;
    const bool isOtherField = window.m_takesInputAlways && s_refusedMove->field != window.m_handle;
    if (isOtherField || s_refusedMove->window != TopLevelOf(window)) return false;
    s_refusedMove->time = now;
    return true;
}

// The beginning alone would be another text or number. The rest waits until the window takes input again.
bool IsRestOfAcceptedText(const NativeWindow& window) {
    constexpr std::uint64_t longestPause = 700;
    return s_acceptedText && s_acceptedText->field == window.m_handle &&
           GetTickCount64() - s_acceptedText->time <= longestPause;
}

// The shortcuts of a window around a disabled one still work, and so do those of the main window.
NativeWindow* ShortcutWindow(NativeWindow* disabled) {
    if (NativeWindow* around = EnabledWindow(disabled)) return around;
    NativeWindow* mainWindow = AfxGetMainWnd() ? NativeWindow::Find(AfxGetMainWnd()->m_hWnd) : nullptr;
    return mainWindow && mainWindow->m_enabled ? mainWindow : nullptr;
}

WPARAM HeldKeyFlags(Qt::MouseButtons buttons, Qt::KeyboardModifiers modifiers) {
    WPARAM held = 0;
    if (buttons & Qt::LeftButton) held |= MK_LBUTTON;
    if (buttons & Qt::RightButton) held |= MK_RBUTTON;
    if (buttons & Qt::MiddleButton) held |= MK_MBUTTON;
    if (modifiers & Qt::ShiftModifier) held |= MK_SHIFT;
    if (modifiers & Qt::ControlModifier) held |= MK_CONTROL;
    return held;
}

void TellOfRefusedClick(const NativeWindow& window, const QMouseEvent& event) {
    if (event.button() != Qt::LeftButton) return;
    const CWnd& clicked = *CWnd::FromHandle(window.m_handle);
    const auto flags = static_cast<UINT>(HeldKeyFlags(event.buttons(), event.modifiers()));
    const CPoint point = window.ToClient(window.m_widget->mapFromGlobal(event.globalPosition()));
    for (const NativeWindow* around = &window; around; around = around->Parent())
        CWnd::FromHandle(around->m_handle)->OnRefusedClick(clicked, flags, point);
}

// It does nothing, and so doesn't take the keyboard from a name either. The desktop may give that to the
// other window only after the press. The next name may be read before the field has it again.
void ReturnKeyboardFromRefusedClick(const NativeWindow& clicked, HWND formerField) {
    constexpr int longestActivation = 200;
    const std::uint64_t start = GetTickCount64();
    const HWND left = FindLeftField(start);
    const NativeWindow* const field = NativeWindow::Find(left ? left : formerField);
    // In the field's own window the next keys may be for what was clicked.
    const bool isElsewhere = field && TopLevelOf(*field) != TopLevelOf(clicked);
    if (isElsewhere) s_interruption = {TopLevelOf(clicked), field->m_handle, start, true, 0, true};
    QTimer::singleShot(longestActivation, qApp, [start, isElsewhere] {
        if (isElsewhere ? s_lastClick <= start : s_startOfClick && *s_startOfClick <= start)
            ReturnKeyboard(start);
    });
}

// Returns the field that the keyboard had been taken from.
HWND EndInterruptionByClick() {
    if (!s_interruption || !s_interruption->isByClick) return nullptr;
    const HWND field = s_interruption->field;
    s_interruption.reset();
    return field;
}

bool TellOfRefusedKey(const NativeWindow& window, UINT key) {
    const CWnd& focus = *CWnd::FromHandle(window.m_handle);
    // While keys are collected, the program goes on seeing those of before.
    const ScopeExit restore([former = GetHeldKeys()] { SetHeldKeys(former); });
    SetHeldKeys(s_newestKeys);
    for (const NativeWindow* around = &window; around; around = around->Parent())
        if (CWnd::FromHandle(around->m_handle)->OnRefusedKey(focus, key)) return true;
    return false;
}

// The program may handle a key in the early look at it.
bool IsKeyDown(const QEvent& event) {
    return event.type() == QEvent::KeyPress || event.type() == QEvent::ShortcutOverride;
}

bool IsPress(const QEvent& event) {
    return event.type() == QEvent::MouseButtonPress || event.type() == QEvent::MouseButtonDblClick ||
           event.type() == QEvent::Wheel || IsKeyDown(event);
}

bool IsTyping(const QEvent& press) {
    const QWidget* focus = QApplication::focusWidget();
    if (!IsKeyDown(press) || !focus || !focus->testAttribute(Qt::WA_InputMethodEnabled)) return false;
    const auto& key = static_cast<const QKeyEvent&>(press);
    constexpr int ends[] = {Qt::Key_Return, Qt::Key_Enter, Qt::Key_Tab, Qt::Key_Backtab, Qt::Key_Escape};
    const bool isCommand = key.modifiers() & (Qt::ControlModifier | Qt::AltModifier);
    return !isCommand && std::ranges::count(ends, key.key()) == 0;
}

void NoteHeldKeys(const QInputEvent& event) {
    if (IsPress(event))
        s_lastPress = {GetTickCount64() - GetDelayOfInput(event.timestamp()), IsTyping(event)};
    if (IsKeyDown(event)) s_startOfClick.reset();
    if (event.type() == QEvent::MouseButtonPress) s_startOfClick = s_lastClick = GetTickCount64();
    if (event.type() == QEvent::MouseButtonRelease && s_lastPress) s_lastPress->time = GetTickCount64();
    const Qt::KeyboardModifiers modifiers = event.modifiers();
    s_newestKeys[VK_SHIFT] = modifiers.testFlag(Qt::ShiftModifier);
    s_newestKeys[VK_CONTROL] = modifiers.testFlag(Qt::ControlModifier);
    s_newestKeys[VK_MENU] = modifiers.testFlag(Qt::AltModifier);
    if (event.isSinglePointEvent()) {
        const Qt::MouseButtons buttons = static_cast<const QSinglePointEvent&>(event).buttons();
        s_newestKeys[VK_LBUTTON] = buttons.testFlag(Qt::LeftButton);
        s_newestKeys[VK_RBUTTON] = buttons.testFlag(Qt::RightButton);
        s_newestKeys[VK_MBUTTON] = buttons.testFlag(Qt::MiddleButton);
    }
    if (event.type() == QEvent::KeyPress || event.type() == QEvent::KeyRelease) {
        const UINT key = VirtualKeyOf(static_cast<const QKeyEvent&>(event));
        if (key < s_newestKeys.size()) s_newestKeys[key] = event.type() == QEvent::KeyPress;
    }
    // A copy that waits brings them along.
    if (!MessageQueue::Get().IsCollecting()) SetHeldKeys(s_newestKeys);
}

UINT MouseMessage(const QMouseEvent& event) {
    const UINT button = event.button() == Qt::LeftButton    ? WM_LBUTTONDOWN
                        : event.button() == Qt::RightButton ? WM_RBUTTONDOWN
                                                            : WM_MBUTTONDOWN;
    switch (event.type()) {
        case QEvent::MouseButtonPress:
            return button;
        case QEvent::MouseButtonRelease:
            return button + 1;
        case QEvent::MouseButtonDblClick:
            return button + 2;
        default:
            return WM_MOUSEMOVE;
    }
}

bool IsSystemKey(const QKeyEvent& event) {
    const bool alt = event.modifiers() & Qt::AltModifier || event.key() == Qt::Key_Alt;
    return (alt && !(event.modifiers() & Qt::ControlModifier)) || event.key() == Qt::Key_F10;
}

MSG KeyMessage(HWND window, const QKeyEvent& event) {
    const bool down = event.type() != QEvent::KeyRelease;
    LPARAM details = std::max(event.count(), 1) | static_cast<LPARAM>(event.nativeScanCode() & 0xFF) << 16;
    if (event.modifiers() & Qt::AltModifier) details |= 1L << 29;
    if (event.isAutoRepeat() || !down) details |= 1L << 30;
    if (!down) details |= 1L << 31;
    const UINT message =
        IsSystemKey(event) ? (down ? WM_SYSKEYDOWN : WM_SYSKEYUP) : (down ? WM_KEYDOWN : WM_KEYUP);
    const auto time = static_cast<std::uint32_t>(GetTickCount64() - GetDelayOfInput(event.timestamp()));
    return {window, message, VirtualKeyOf(event), details, time, FromQPoint(QCursor::pos())};
}

// X11 sends a release before each repeat. Qt marks it only when the next press has already arrived.
bool IsRepeating(const QKeyEvent& release) {
    return release.isAutoRepeat() || QueryKeyDown(release.nativeScanCode());
}

bool IsKeyMessage(UINT message) {
    return message >= WM_KEYFIRST && message <= WM_KEYLAST;
}

bool IsMouseMessage(UINT message) {
    return message >= WM_MOUSEFIRST && message <= WM_MOUSEWHEEL;
}

std::shared_ptr<QEvent> Borrow(QEvent* event) {
    return {event, [](QEvent*) {}};
}

// While the program handles a message, it is told of the keys and the mouse as they were then.
class MomentOfMessage {
public:
    explicit MomentOfMessage(const InputEvent& input)
        : m_handling(input.keys.has_value()), m_formerField(s_typedField) {
        EventTranslator::TakeOverState(input);
        const auto* receiver = qobject_cast<const QWidget*>(input.receiver);
        if (receiver && IsKeyMessage(input.message.message) && receiver->window()->focusWidget() == receiver)
            s_typedField = {input.message.hwnd, QApplication::focusWidget()};
    }
    ~MomentOfMessage() { s_typedField = m_formerField; }

private:
    const EventTranslator::HandlingInput m_handling;
    const std::optional<TypedField> m_formerField;
};

// Delete has a character for Qt, but not for the program.
QString Characters(const QKeyEvent& event) {
    return event.key() == Qt::Key_Delete ? QString() : event.text();
}

// Tells the window and those around it that a click is coming; false when one of them swallows it.
bool MayClick(HWND window, UINT message) {
    LRESULT answer = MA_ACTIVATE;
    CallGuarded([&] {
        const CWnd* topLevel = CWnd::FromHandle(window)->GetTopLevelParent();
        answer = SendMessage(window, WM_MOUSEACTIVATE, reinterpret_cast<WPARAM>(topLevel->m_hWnd),
                             MAKELPARAM(HTCLIENT, static_cast<int>(message)));
    });
    return answer != MA_ACTIVATEANDEAT && answer != MA_NOACTIVATEANDEAT;
}

void AskForCursor(HWND window, UINT message, CPoint screen) {
    CallGuarded([&] {
        const LRESULT hit = SendMessage(window, WM_NCHITTEST, 0, MAKELPARAM(screen.x, screen.y));
        SendMessage(window, WM_SETCURSOR, reinterpret_cast<WPARAM>(window),
                    MAKELPARAM(static_cast<int>(hit), static_cast<int>(message)));
    });
}

// A field drops its selection for a menu that is opened by key, but not for another window.
bool KeepSelection(QWidget& widget, const QFocusEvent& focusOut) {
    const QWidget* const next = QApplication::focusWidget();
    const bool isToldSo =
        focusOut.reason() == Qt::ActiveWindowFocusReason || focusOut.reason() == Qt::PopupFocusReason;
    // The program may have given the keys to the other window by itself.
    const bool isForWindow =
        qobject_cast<QLineEdit*>(&widget) && !isToldSo && next && next->window() != widget.window();
    const bool isForMenu = focusOut.reason() == Qt::MenuBarFocusReason && !qobject_cast<QMenuBar*>(&widget);
    if (!isForWindow && !isForMenu) return false;
    QFocusEvent instead(QEvent::FocusOut, Qt::ActiveWindowFocusReason);
    QApplication::sendEvent(&widget, &instead);
    return true;
}

// The desktop keeps clicks on the title to itself. All that shows of a double click is that it maximizes or
// restores the window unasked.
bool IsMaximizeByUser(const QWidget& widget, const QWindowStateChangeEvent& event) {
    return event.spontaneous() && (event.oldState() ^ widget.windowState()) == Qt::WindowMaximized;
}

void SendTitleDoubleClick(NativeWindow& window) {
    const QPoint screen = QCursor::pos();
    CallGuarded([&] { window.Send(WM_NCLBUTTONDBLCLK, HTCAPTION, MAKELPARAM(screen.x(), screen.y())); });
}

bool PreTranslate(MSG& message) {
    if (CWinApp* application = AfxGetApp()) return application->PreTranslateMessage(&message);
    CWinThread withoutApplication;
    return withoutApplication.PreTranslateMessage(&message);
}

}  // namespace

static EventTranslator* s_translator = nullptr;
static std::uint64_t s_lastFocusChange = 0;

void EventTranslator::Install() {
    s_translator = new EventTranslator;
    QObject::connect(qApp, &QApplication::focusChanged, qApp, [] { s_lastFocusChange = GetTickCount64(); });
    qApp->installEventFilter(s_translator);
    FollowKeysOfDisplay([](quint64 time) {
        if (!QApplication::activeModalWidget()) return;
        QTimer::singleShot(0, qApp, [place = QCursor::pos(), time] { ClickBesideDialog(place, time); });
    });
    OutliveDisplay();
}

EventTranslator::HandlingInput::HandlingInput(bool isInput)
    : m_handledInput(std::exchange(s_handlesInput, isInput)) {}

EventTranslator::HandlingInput::~HandlingInput() {
    s_handlesInput = m_handledInput;
}

// What was typed while the program was busy has waited with the field of that time.
static void FollowTab(InputEvent& input) {
    MSG& message = input.message;
    NativeWindow* const field = NativeWindow::Find(s_leftByTab ? s_leftByTab->next : nullptr);
    const NativeWindow* const former = NativeWindow::Find(message.hwnd);
    const bool isAfterTab =
        s_leftByTab && s_leftByTab->field == message.hwnd && message.time <= s_leftByTab->time;
    if (!isAfterTab || !IsKeyMessage(message.message) || !field || !former ||
        TopLevelOf(*field) != TopLevelOf(*former))
        return;
    message.hwnd = field->m_handle;
    input.receiver = InnerWidget(*field);
}

// Somebody has clicked into another field since, and the keyboard stays there.
static CWnd* FindNextAfterTab(const MSG& tab) {
    CWnd* const field = CWnd::FromHandle(tab.hwnd);
    const CWnd* const focus = CWnd::GetFocus();
    CWnd* const dialog = field ? field->GetTopLevelParent() : nullptr;
    if (!focus || !dialog || focus == field || focus->GetTopLevelParent() != dialog) return nullptr;
    const std::vector<CWnd*> stops = GetTabStops(*dialog);
    const auto place = std::ranges::find(stops, field);
    if (place == stops.end()) return nullptr;
    const std::size_t step = IsKeyDown(VK_SHIFT) ? stops.size() - 1 : 1;
    return stops[(static_cast<std::size_t>(place - stops.begin()) + step) % stops.size()];
}

void EventTranslator::Deliver(const InputEvent& input) {
    InputEvent translated = input;
    FollowTab(translated);
    const MomentOfMessage moment(translated);
    const HWND field = translated.message.hwnd;
    const bool isTab = translated.message.message == WM_KEYDOWN && translated.message.wParam == VK_TAB;
    if (CWnd* const next = isTab ? FindNextAfterTab(translated.message) : nullptr) {
        SelectWholeText(*next);
        s_leftByTab = {input.message.hwnd, GetTickCount(), next->m_hWnd};
        return;
    }
    if (!PreTranslate(translated.message)) Dispatch(translated);
    const CWnd* const focus = isTab ? CWnd::GetFocus() : nullptr;
    if (focus && focus->m_hWnd != field) s_leftByTab = {input.message.hwnd, GetTickCount(), focus->m_hWnd};
}

LRESULT EventTranslator::Dispatch(const InputEvent& input) {
    const MomentOfMessage moment(input);
    const MSG& message = input.message;
    if (!message.hwnd) {
        MessageMapEntry::Event event;
        event.code = message.message;
        event.wParam = message.wParam;
        event.lParam = message.lParam;
        if (CWinApp* application = AfxGetApp())
            application->GetMessageMap().Dispatch(*application, MessageMapEntry::Kind::Thread, event);
        return event.result;
    }
    LRESULT result;
    {
        Current current{input, false, s_current};
        const Nested nested(s_current, current);
        result = SendMessage(message.hwnd, message.message, message.wParam, message.lParam);
    }
    const bool isKeyDown = message.message == WM_KEYDOWN || message.message == WM_SYSKEYDOWN;
    if (isKeyDown && input.event) {
        const auto& key = static_cast<const QKeyEvent&>(*input.event);
        const QList<uint> characters = Characters(key).toUcs4();
        if (!characters.isEmpty() && message.wParam == VirtualKeyOf(key)) {
            InputEvent character = input;
            character.message.message = message.message == WM_KEYDOWN ? WM_CHAR : WM_SYSCHAR;
            character.message.wParam = characters.first();
            Deliver(character);
        }
    }
    return result;
}

bool EventTranslator::PassOn(NativeWindow& window, UINT message, WPARAM wParam) {
    Current* current = s_current;
    while (current &&
           (current->input.message.hwnd != window.m_handle || current->input.message.message != message))
        current = current->outer;
    if (!current || !current->input.event) return false;
    if (std::exchange(current->passedOn, true)) return true;
    if (!current->input.receiver) return true;

    QEvent* event = current->input.event.get();
    const bool isText = message == WM_CHAR || message == WM_SYSCHAR || message == WM_DEADCHAR;
    if (IsKeyMessage(message) && !isText) {
        auto* key = static_cast<QKeyEvent*>(event);
        if (wParam != VirtualKeyOf(*key)) {
            // PreTranslateMessage made another key of it, as Return becomes Tab.
            const QString text = wParam == VK_TAB ? "\t" : wParam == VK_RETURN ? "\r" : "";
            QKeyEvent other(key->type(), QtKeyOf(static_cast<UINT>(wParam)), key->modifiers(), text);
            SendToWidget(window, current->input.receiver, &other);
            return true;
        }
        // The widget gets the key together with its character, which is the next message.
        if (key->type() == QEvent::KeyPress && !Characters(*key).isEmpty()) return true;
    }
    SendToWidget(window, current->input.receiver, event);
    if (message == WM_MOUSEWHEEL) return event->isAccepted();
    return true;
}

void EventTranslator::PassOnMadeUp(NativeWindow& window, UINT message, WPARAM wParam, LPARAM lParam) {
    QWidget* widget = window.m_widget;
    if (message >= WM_MOUSEFIRST && message <= WM_MBUTTONDBLCLK) {
        const QPoint point = window.ToWidget(PointFromParameter(lParam));
        if (QWidget* inner = widget->childAt(point); inner && NativeWindow::FromWidget(inner) == &window)
            widget = inner;
        const QPointF local = widget->mapFrom(window.m_widget, point);
        Qt::MouseButtons held;
        if (wParam & MK_LBUTTON) held |= Qt::LeftButton;
        if (wParam & MK_RBUTTON) held |= Qt::RightButton;
        Qt::KeyboardModifiers modifiers;
        if (wParam & MK_SHIFT) modifiers |= Qt::ShiftModifier;
        if (wParam & MK_CONTROL) modifiers |= Qt::ControlModifier;
        const Qt::MouseButton buttons[] = {Qt::LeftButton, Qt::RightButton, Qt::MiddleButton};
        const QEvent::Type types[] = {QEvent::MouseButtonPress, QEvent::MouseButtonRelease,
                                      QEvent::MouseButtonDblClick};
        const bool move = message == WM_MOUSEMOVE;
        const Qt::MouseButton button = move ? Qt::NoButton : buttons[(message - WM_LBUTTONDOWN) / 3];
        const QEvent::Type type = move ? QEvent::MouseMove : types[(message - WM_LBUTTONDOWN) % 3];
        if (type == QEvent::MouseButtonPress) held |= button;
        QMouseEvent event(type, local, widget->mapToGlobal(local), button, held, modifiers);
        SendToWidget(window, widget, &event);
        return;
    }
    if (QWidget* inner = widget->focusProxy()) widget = inner;
    const bool character = message == WM_CHAR || message == WM_SYSCHAR;
    const bool up = message == WM_KEYUP || message == WM_SYSKEYUP;
    const char32_t code = static_cast<char32_t>(wParam);
    QKeyEvent event(up ? QEvent::KeyRelease : QEvent::KeyPress,
                    character ? static_cast<int>(QChar::toUpper(code)) : QtKeyOf(static_cast<UINT>(wParam)),
                    Qt::NoModifier, character ? QString::fromUcs4(&code, 1) : QString());
    SendToWidget(window, widget, &event);
}

bool EventTranslator::SendToWidget(NativeWindow& window, QObject* receiver, QEvent* event) {
    Passing passing{event, window.m_handle, s_passing};
    const Nested nested(s_passing, passing);
    return QCoreApplication::sendEvent(receiver, event);
}

void EventTranslator::HandOver(const InputEvent& input) {
    MessageQueue& queue = MessageQueue::Get();
    queue.IsCollecting() ? queue.Collect(input) : queue.Deliver(input);
}

void EventTranslator::HandOver(const MSG& message, QObject* receiver, QEvent* event) {
    const bool isKept = MessageQueue::Get().IsCollecting();
    HandOver(
        {message, isKept ? std::shared_ptr<QEvent>(event->clone()) : Borrow(event), receiver, s_newestKeys});
    event->accept();
}

bool EventTranslator::MouseEvent(QWidget* receiver, QMouseEvent* event) {
    NoteHeldKeys(*event);
    if (IsPress(*event)) m_reading.NoteUse(*receiver, event->timestamp());
    if (IsPress(*event)) LeaveFieldOfReading(NativeWindow::FromWidget(receiver));
    if (IsPress(*event)) s_acceptedText.reset();
    NativeWindow* window = NativeWindow::FromWidget(receiver);
    NativeWindow* capture = NativeWindow::Find(GetCaptureHandle());
    // The click before it has ended, though the program hasn't looked at that yet.
    const bool isNextClick =
        event->type() == QEvent::MouseButtonPress && event->buttons() == Qt::MouseButtons(event->button());
    if (isNextClick) m_isAfterCapture = MessageQueue::Get().IsCollecting();
    if (m_isAfterCapture && MessageQueue::Get().IsCollecting()) capture = nullptr;
    if (event->type() == QEvent::MouseButtonRelease) m_isAfterCapture = false;
    if (!window && !capture) return false;
    NativeWindow* target = capture ? capture : EnabledWindow(window);
    const HWND formerField = IsPress(*event) ? EndInterruptionByClick() : nullptr;
    if (target != window && !capture && IsPress(*event)) {
        NoteRefusedInput(*window);
        TellOfRefusedClick(*window, *event);
        // What follows a click into another field, or on what has taken note of it, is meant for that.
        const bool isNoted = CWnd::GetFocus() && CWnd::GetFocus()->m_hWnd == window->m_handle;
        if (!receiver->testAttribute(Qt::WA_InputMethodEnabled) && !isNoted)
            ReturnKeyboardFromRefusedClick(*window, formerField);
    }
    if (target == window && IsPress(*event)) s_refusedMove.reset();
    // The click waits, and what is typed after it is meant for this field.
    if (target && target->m_takesInputAlways && IsPress(*event) && MessageQueue::Get().IsCollecting()) {
        receiver->setFocus(Qt::MouseFocusReason);
        FollowClickOfInterrupted(*target);
    }
    const NativeWindow* const dialog = NativeWindow::Find(GetModalDialog());
    if (target && target->m_takesInputAlways && IsPress(*event) && dialog)
        m_fieldBesideDialog.Begin(*dialog->m_widget, *target);
    if (!target) {
        event->accept();
        return true;
    }
    if (!capture && target == window && IsOutsideClient(receiver, *window)) return false;

    const HWND handle = target->m_handle;
    const UINT number = MouseMessage(*event);
    const CPoint screen = FromQPoint(event->globalPosition().toPoint());
    const CPoint client = target->ToClient(target->m_widget->mapFromGlobal(event->globalPosition()));
    if (!capture) {
        if (IsPress(*event) && !MayClick(handle, number)) return true;
        AskForCursor(handle, number, screen);
        if (!NativeWindow::Find(handle)) return true;
    }

    const MSG message{handle,
                      number,
                      HeldKeyFlags(event->buttons(), event->modifiers()),
                      MAKELPARAM(client.x, client.y),
                      GetTickCount(),
                      screen};
    if (target == window) {
        HandOver(message, receiver, event);
    } else {
        const QPointF local = target->m_widget->mapFromGlobal(event->globalPosition());
        QMouseEvent redirected(event->type(), local, event->globalPosition(), event->button(),
                               event->buttons(), event->modifiers());
        redirected.setTimestamp(event->timestamp());
        HandOver(message, target->m_widget, &redirected);
        event->accept();
    }
    return true;
}

bool EventTranslator::WheelEvent(QWidget* receiver, QWheelEvent* event) {
    NoteHeldKeys(*event);
    NativeWindow* window = NativeWindow::FromWidget(receiver);
    if (!window) return false;
    NativeWindow* target = EnabledWindow(window);
    if (!target) return true;
    // With Alt held Qt turns the wheel sideways; the program decides that itself.
    const int delta = event->angleDelta().y() ? event->angleDelta().y() : event->angleDelta().x();
    const QPoint screen = event->globalPosition().toPoint();
    const WPARAM held = HeldKeyFlags(event->buttons(), event->modifiers());
    const MSG message{target->m_handle,
                      WM_MOUSEWHEEL,
                      (held & 0xFFFF) | static_cast<WPARAM>(static_cast<std::uint16_t>(delta)) << 16,
                      MAKELPARAM(screen.x(), screen.y()),
                      GetTickCount(),
                      FromQPoint(screen)};
    HandOver(message, target == window ? receiver : target->m_widget, event);
    return true;
}

// Who answers a question with Return, and holds the key a little too long, doesn't mean the default button of
// the window that comes next.
bool EventTranslator::WasPressedElsewhere(const QKeyEvent& press, NativeWindow& window) {
    const HWND topLevel = TopLevelOf(window);
    const bool isRepetition =
        press.isAutoRepeat() || (m_repeatingScanCode != 0 && m_repeatingScanCode == press.nativeScanCode());
    if (press.type() == QEvent::KeyPress) m_repeatingScanCode = 0;
    if (isRepetition) return m_press.key == press.key() && m_press.window != topLevel;
    m_press = {press.key(), topLevel};
    return false;
}

// To type there, or goes on doing so, though a name has been read since.
static bool HasJustGoneToField(const LostReading& reading) {
    constexpr std::uint64_t timeToType = 10'000;
    const QWidget* const focus = QApplication::focusWidget();
    return focus && IsTextField(*focus) &&
           (GetTickCount64() - s_lastFocusChange < timeToType || reading.IsTypedInto(*focus));
}

bool EventTranslator::KeyEvent(QWidget* receiver, QKeyEvent* event) {
    const bool down = event->type() != QEvent::KeyRelease;
    if (down) HandOverComposed(event->timestamp());
    // For the program a held key goes up once.
    const bool isRepeating = !down && IsRepeating(*event);
    if (!down) m_repeatingScanCode = isRepeating ? event->nativeScanCode() : 0;
    if (isRepeating) return NativeWindow::FromWidget(receiver) != nullptr;
    // Also for the early look at a key: a modifier may have been released where we did not see it.
    NoteHeldKeys(*event);
    const bool isCommand = event->modifiers() & (Qt::ControlModifier | Qt::AltModifier);
    const bool mayBeText = down && !isCommand && !IsModifier(event->key()) && event->key() != Qt::Key_Escape;
    const bool isElsewhere = m_fieldBesideDialog.AwaitsText() && HasJustGoneToField(m_reading);
    const bool mayBeForField = !isElsewhere && (mayBeText || (down && FieldBesideDialog::IsEditing(*event)));
    if (const NativeWindow* field = mayBeForField ? m_fieldBesideDialog.Find(*receiver, *event) : nullptr) {
        const bool isFirstOfText = event->type() == QEvent::KeyPress && m_fieldBesideDialog.BeginText();
        if (isFirstOfText) CWnd::FromHandle(field->m_handle)->SetFocus();
        GiveTextTo(*field, *event);
        return true;
    }
    if (down && !IsModifier(event->key())) LeaveFieldOfReading(nullptr);
    NativeWindow* window = NativeWindow::FromWidget(receiver);
    if (!window) return m_letterForQuestion.Takes(*receiver, *event);
    if (down && WasPressedElsewhere(*event, *window)) {
        event->accept();
        return true;
    }
    const NativeWindow* const field = mayBeText ? FieldOfInterruptedText(*window) : nullptr;
    if (field && IsOfInterruptedText(*event)) {
        GiveTextTo(*field, *event);
        return true;
    }
    if (down && !IsModifier(event->key())) EndInterruptionByClick();
    const bool isText = down && IsTyping(*event);
    const bool isTaken = EnabledWindow(window) == window || (isText && IsRestOfAcceptedText(*window));
    if (down) NoteInterruptedText(*window, *event, isTaken);
    if (down && !IsModifier(event->key())) {
        s_acceptedText.reset();
        if (isText && isTaken) s_acceptedText = {window->m_handle, GetTickCount64()};
    }
    if (!isTaken) {
        event->accept();
        // A shortcut may just have closed the window.
        const bool isNew = event->type() == QEvent::KeyPress && !std::exchange(m_earlyKey.pending, false);
        // Without the event: there is nothing to type into.
        const NativeWindow* target = isNew ? ShortcutWindow(window) : nullptr;
        const bool isKey = isNew && !IsModifier(event->key());
        if (isKey) NoteRefusedInput(*window);
        const auto key = static_cast<UINT>(KeyMessage(window->m_handle, *event).wParam);
        if (isKey && TellOfRefusedKey(*window, key)) return true;
        if (target) HandOver({KeyMessage(target->m_handle, *event), nullptr, nullptr, s_newestKeys});
        return true;
    }
    if (isText && IsRestOfRefusedText(*window)) {
        s_acceptedText.reset();
        event->accept();
        return true;
    }
    MSG message = KeyMessage(window->m_handle, *event);
    if (down && m_endsReading) message.lParam |= kEndOfReading;

    // Qt asks here whether the widget wants the key before any shortcut: the program's accelerators come
    // first.
    if (event->type() == QEvent::ShortcutOverride) {
        // Qt goes on asking those around the focused widget.
        if (QApplication::focusWidget() && QApplication::focusWidget() != receiver) return false;
        if (MessageQueue::Get().IsCollecting()) {
            event->accept();
            return true;
        }
        // A menu that was opened during the shortcut's command doesn't want the key and passes it on.
        if (m_earlyKey.pending && m_earlyKey.consumed && m_earlyKey.key == event->key() &&
            !event->spontaneous()) {
            event->accept();
            return true;
        }
        MessageQueue::Get().NoteActivity(message);
        m_earlyKey = {true, false, event->key(), message, event->timestamp()};
        EarlyKey early = m_earlyKey;
        CallGuarded([&] { early.consumed = PreTranslate(early.message); });
        m_earlyKey = early;
        if (early.consumed) event->accept();
        return early.consumed;
    }

    const bool wasEarly = std::exchange(m_earlyKey.pending, false) && m_earlyKey.key == event->key() && down;
    // What its command has posted was handled before it, and may have asked a question.
    const bool isOlder = event->timestamp() < m_earlyKey.time ||
                         (event->timestamp() == m_earlyKey.time && event->key() == m_earlyKey.key);
    const bool isAnswered = down && !wasEarly && isOlder && event->timestamp() != 0;
    if (!wasEarly && (!isAnswered || MessageQueue::Get().IsCollecting())) {
        HandOver(message, receiver, event);
        return true;
    }
    if (wasEarly && !m_earlyKey.consumed) {
        const InputEvent input{m_earlyKey.message, Borrow(event), receiver, s_newestKeys};
        CallGuarded([&] { Dispatch(input); });
    }
    event->accept();
    return true;
}

// Its text no longer looks like one that the next takes the place of.
void EventTranslator::LeaveFieldOfReading(const NativeWindow* clicked) {
    const NativeWindow* const field = NativeWindow::Find(m_fieldBesideDialog.End());
    if (!field || clicked == field || InnerWidget(*field)->hasFocus()) return;
    NoteLeftField(field->m_handle);
    if (auto* edit = qobject_cast<QLineEdit*>(InnerWidget(*field))) edit->deselect();
}

// It has no keyboard.
void EventTranslator::GiveTextTo(const NativeWindow& field, QKeyEvent& press) {
    press.accept();
    if (press.type() != QEvent::KeyPress) return;
    const bool endsText = press.key() == Qt::Key_Return || press.key() == Qt::Key_Enter;
    s_lastPress = {GetTickCount64(), !endsText};
    m_reading.FindField();
    const QString text = m_accented.Add(press);
    if (!FindAccent(press.key()).isNull()) return;
    QKeyEvent whole(press.type(), press.key(), press.modifiers(), press.nativeScanCode(),
                    press.nativeVirtualKey(), press.nativeModifiers(), text, press.isAutoRepeat(),
                    static_cast<quint16>(press.count()));
    whole.setTimestamp(press.timestamp());
    HandOver(KeyMessage(field.m_handle, whole), InnerWidget(field), &whole);
}

void EventTranslator::ClickBesideDialog(QPoint place, std::uint64_t time) {
    QWidget* const clicked = QApplication::widgetAt(place);
    QWidget* const dialog = QApplication::activeModalWidget();
    const NativeWindow* const field = clicked ? NativeWindow::FromWidget(clicked) : nullptr;
    if (!dialog || !field || !field->m_takesInputAlways || !field->m_enabled) return;
    s_translator->m_reading.NoteUse(*clicked, time);
    s_translator->m_fieldBesideDialog.Begin(*dialog, *field);
    // Within its window.
    InnerWidget(*field)->setFocus(Qt::MouseFocusReason);
    const CPoint client = field->ToClient(field->m_widget->mapFromGlobal(place));
    for (const UINT message : {WM_LBUTTONDOWN, WM_LBUTTONUP}) {
        const LPARAM point = MAKELPARAM(client.x, client.y);
        HandOver({{field->m_handle, message, 0, point, GetTickCount(), FromQPoint(place)}, nullptr, nullptr});
    }
}

void EventTranslator::TakeBackReading() {
    constexpr std::size_t mostWaiting = 99;
    QWidget* const field = m_reading.GetOtherField();
    const CString& former = m_formerTexts.emplace_back(m_reading.GetFormerText());
    if (m_formerTexts.size() > mostWaiting) m_formerTexts.pop_front();
    if (const NativeWindow* window = field ? NativeWindow::FromWidget(field) : nullptr) {
        const LPARAM text = ToParameter(former.String().c_str());
        const WPARAM caret = m_reading.GetFormerCaret() + 1;
        HandOver({{window->m_handle, WM_TAKEBACKTEXT, caret, text, GetTickCount(), {}}, nullptr, nullptr});
    } else if (auto* edit = qobject_cast<QLineEdit*>(field)) {
        edit->setText(ToQString(former.String()));
        m_reading.GetFormerCaret() < 0 ? edit->selectAll()
                                       : edit->setCursorPosition(m_reading.GetFormerCaret());
        if (edit->completer()) edit->completer()->popup()->hide();
    }
    m_reading.RestoreList();
}

// Its end would otherwise press something, or move the keyboard on. Shortcuts are asked before the window
// gets the key.
bool EventTranslator::EndReading(const QObject& receiver, const QEvent& event) {
    const bool isPress = event.type() == QEvent::KeyPress && receiver.isWindowType();
    if (!isPress && event.type() != QEvent::ShortcutOverride) return false;
    const auto& key = static_cast<const QKeyEvent&>(event);
    AddComposedToReading(key.timestamp());
    m_endsReading = m_reading.EndsText(key);
    CWnd* const wanted = FindFieldForReadings();
    const bool isEnd = m_reading.IsEndedBy(key) && (wanted || m_reading.IsInNumbers());
    if (isPress && isEnd) {
        TakeBackReading();
        if (wanted) wanted->OnLostReading(FromQString(m_reading.GetText()));
    } else if (!isPress && wanted && m_reading.IsEndedInItsField(key)) {
        wanted->OnReadingInside(m_reading.GetFormerText(), FromQString(m_reading.GetText()));
    }
    if (isPress) m_reading.Add(key);
    return isEnd;
}

// They ask their own questions at once. In the midst of a shot the rest of it, and all that follow, would
// wait for the answer.
bool EventTranslator::KeepForQt(QWindow* window, QEvent* event) {
    const bool isKey = event->type() == QEvent::KeyPress || event->type() == QEvent::KeyRelease;
    const bool isButton = event->type() == QEvent::MouseButtonPress ||
                          event->type() == QEvent::MouseButtonRelease ||
                          event->type() == QEvent::MouseButtonDblClick;
    if (event == m_givenToQt || (!isKey && !isButton)) return false;
    const QWidget* const focus = QApplication::focusWidget();
    const int key = isKey ? static_cast<const QKeyEvent&>(*event).key() : 0;
    const QWidget* const widget = QWidget::find(window->winId());
    const bool isForField = isKey && widget && m_keptForQt.empty() &&
                            m_fieldBesideDialog.Find(*widget, static_cast<const QKeyEvent&>(*event));
    if (isForField) return false;
    const bool mayAsk = isButton || key == Qt::Key_Return || key == Qt::Key_Enter ||
                        (focus && !focus->testAttribute(Qt::WA_InputMethodEnabled));
    if (m_keptForQt.empty() && !(mayAsk && MessageQueue::Get().IsBetweenWork())) return false;
    if (!qobject_cast<const QDialog*>(widget) || NativeWindow::FromWidget(widget)) return false;
    if (m_keptForQt.empty()) GiveToQtAfterWork();
    m_keptForQt.push_back({std::unique_ptr<QEvent>(event->clone()), window});
    event->accept();
    return true;
}

void EventTranslator::GiveToQtAfterWork() {
    QTimer::singleShot(0, this, [this] {
        if (m_keptForQt.empty()) return;
        if (MessageQueue::Get().IsBetweenWork()) return GiveToQtAfterWork();
        const Kept kept = std::move(m_keptForQt.front());
        m_keptForQt.pop_front();
        // It may open another dialog, for which the rest is then.
        GiveToQtAfterWork();
        const ScopedValue<const QEvent*> given(m_givenToQt, kept.event.get());
        if (kept.window) QCoreApplication::sendEvent(kept.window, kept.event.get());
    });
}

// A dialog that a click opens in the midst of a reading would cost it some letters: until the dialog has the
// keyboard, nobody gets them.
bool EventTranslator::KeepForEndOfReading(QWindow* window, QEvent* event) {
    const bool isPress =
        event->type() == QEvent::MouseButtonPress || event->type() == QEvent::MouseButtonDblClick;
    const bool isMouse =
        isPress || event->type() == QEvent::MouseButtonRelease || event->type() == QEvent::MouseMove;
    if (!isMouse || event == m_givenAfterReading) return false;
    if (m_keptForReading.empty()) {
        // Work on the main thread looks at each click itself.
        if (!isPress || MessageQueue::Get().IsBetweenWork()) return false;
        if (!m_reading.IsGoingOn(static_cast<const QInputEvent*>(event))) return false;
        m_keptSince = GetTickCount64();
        GiveAfterReading();
    }
    m_keptForReading.push_back({std::unique_ptr<QEvent>(event->clone()), window});
    event->accept();
    return true;
}

void EventTranslator::GiveAfterReading() {
    constexpr int shortPause = 10;
    QTimer::singleShot(shortPause, this, [this] {
        // A look at the device is short. Longer work may bring another picture, for which the click wasn't
        // meant.
        constexpr std::uint64_t longestLook = 1000;
        const bool isAtWork = MessageQueue::Get().IsBetweenWork();
        if (isAtWork && GetTickCount64() - m_keptSince > longestLook) m_keptForReading.clear();
        if (m_keptForReading.empty()) return;
        // One may open a dialog, which gets the rest.
        GiveAfterReading();
        if (isAtWork || m_reading.IsGoingOn()) return;
        while (!m_keptForReading.empty()) {
            const Kept kept = std::move(m_keptForReading.front());
            m_keptForReading.pop_front();
            const ScopedValue<const QEvent*> given(m_givenAfterReading, kept.event.get());
            if (kept.window) QCoreApplication::sendEvent(kept.window, kept.event.get());
        }
    });
}

// What a dead key or an input method composes comes beside the keys, and would overtake those that wait.
bool EventTranslator::TextEvent(QWidget* receiver, QInputMethodEvent* event) {
    const bool isEmpty = event->commitString().isEmpty() && event->preeditString().isEmpty();
    if (m_isGivingToQt || (isEmpty && m_composed.empty())) return false;
    s_lastPress = {GetTickCount64(), true};
    m_composed.push_back({std::unique_ptr<QEvent>(event->clone()), receiver, GetTimeOfLastKey()});
    event->accept();
    // Other display systems tell no time, and keep the order themselves.
    HandOverComposed(0);
    HandOverComposedAtRest();
    return true;
}

// Under a field of Qt's own dialogs.
static bool IsListOfNames(const QWidget& widget) {
    return widget.windowType() == Qt::Popup && qobject_cast<const QAbstractItemView*>(&widget);
}

void EventTranslator::AddComposedToReading(std::uint64_t latest) {
    for (Composed& composed : m_composed) {
        if (composed.time > latest || std::exchange(composed.isInReading, true)) continue;
        m_reading.AddComposed(static_cast<const QInputMethodEvent&>(*composed.event).commitString(),
                              composed.time);
    }
}

void EventTranslator::HandOverComposed(std::uint64_t latest) {
    AddComposedToReading(latest);
    while (!m_composed.empty() && m_composed.front().time <= latest) {
        const Composed composed = std::move(m_composed.front());
        m_composed.pop_front();
        // A key before it may have taken the focus elsewhere, or a dialog that was being opened.
        QObject* const focus = QGuiApplication::focusObject();
        auto* receiver = qobject_cast<QWidget*>(focus ? focus : composed.receiver.data());
        // It would also choose the first name with that letter.
        if (receiver && IsListOfNames(*receiver) && receiver->focusProxy()) receiver = receiver->focusProxy();
        if (!receiver) continue;
        if (const NativeWindow* field = m_fieldBesideDialog.Find(*receiver)) receiver = InnerWidget(*field);
        if (NativeWindow* window = NativeWindow::FromWidget(receiver)) {
            if (NativeWindow* field = FieldOfInterruptedText(*window)) {
                window = field;
                receiver = InnerWidget(*field);
            }
            if (EnabledWindow(window) != window) {
                NoteRefusedInput(*window);
                continue;
            }
            if (IsRestOfRefusedText(*window)) continue;
            HandOver({window->m_handle, WM_DEADCHAR, 0, 0, GetTickCount(), FromQPoint(QCursor::pos())},
                     receiver, composed.event.get());
            continue;
        }
        const ScopedValue giving(m_isGivingToQt, true);
        QCoreApplication::sendEvent(receiver, composed.event.get());
    }
}

// When no key follows. What was typed before it may still be with Qt.
void EventTranslator::HandOverComposedAtRest() {
    if (m_composed.empty()) return;
    QTimer::singleShot(0, this, [this] {
        const bool isRest = !MessageQueue::Get().IsLeavingInput();
        isRest ? HandOverComposed(std::numeric_limits<std::uint64_t>::max()) : HandOverComposedAtRest();
    });
}

bool EventTranslator::ContextMenuEvent(QWidget* receiver, QContextMenuEvent* event) {
    NativeWindow* window = NativeWindow::FromWidget(receiver);
    if (!window || EnabledWindow(window) != window) return window != nullptr;
    const bool byKey = event->reason() == QContextMenuEvent::Keyboard;
    const LPARAM place = byKey ? -1 : MAKELPARAM(event->globalX(), event->globalY());
    HandOver({window->m_handle, WM_CONTEXTMENU, reinterpret_cast<WPARAM>(window->m_handle), place,
              GetTickCount(), FromQPoint(event->globalPos())},
             receiver, event);
    return true;
}

// Files from the desktop, for windows that asked for them.
bool EventTranslator::DropEvent(NativeWindow& window, QDropEvent* event) {
    if (!(window.m_exStyle & WS_EX_ACCEPTFILES) || !event->mimeData()->hasUrls()) return false;
    if (EnabledWindow(&window) != &window) return false;
    event->setDropAction(Qt::CopyAction);
    event->accept();
    if (event->type() != QEvent::Drop) return true;
    DroppedFiles files;
    for (const QUrl& url : event->mimeData()->urls())
        if (url.isLocalFile()) files.paths.push_back(ProgramPath(url.toLocalFile().toStdString()));
    files.point = window.ToClient(event->position().toPoint());
    const CCallToFront fromDesktop;
    CallGuarded([&] { window.Send(WM_DROPFILES, reinterpret_cast<WPARAM>(&files)); });
    return true;
}

void LetUserTypeAlways(const CWnd& field, bool always) {
    if (NativeWindow* window = NativeWindow::Find(field.m_hWnd)) window->m_takesInputAlways = always;
}

bool ExpectTextFor(const CWnd& field, char command) {
    QWidget* const window = QApplication::activeWindow();
    const NativeWindow* const native = NativeWindow::Find(field.m_hWnd);
    if (!s_translator || !window || !native || QApplication::activeModalWidget()) return false;
    s_translator->m_fieldBesideDialog.BeginAfterReading(*window, *native, command);
    return !HasJustGoneToField(s_translator->m_reading);
}

void GiveEarlyKeysTo(const CWnd& window) {
    if (const QWidget* widget = NativeWindow::WidgetOf(&window)) GiveKeysToNextWindow(*widget);
}

void KeepTextFrom(const CWnd& window, HWND field) {
    s_interruption = {window.m_hWnd, field, GetTickCount64()};
}

void KeepTextFromNotice(const CWnd& window, HWND field) {
    const NativeWindow* former = s_interruption ? NativeWindow::Find(s_interruption->window) : nullptr;
    if (former && !s_interruption->isNotice && former->m_widget->isVisible()) return;
    const std::uint64_t now = GetTickCount64();
    const bool isTyping = s_lastPress && s_lastPress->isTyping;
    const NativeWindow* const focus = NativeWindow::Find(field);
    if (former && former->m_widget->isVisible() && focus && TopLevelOf(*focus) == former->m_handle) {
        field = s_interruption->field;
        s_outerNotices.push_back(*s_interruption);
    }
    s_interruption = {window.m_hWnd, field, now, true, isTyping ? now : 0};
}

HWND GetKeptField(const CWnd& window) {
    return s_interruption && s_interruption->window == window.m_hWnd ? s_interruption->field : nullptr;
}

bool HasKeyboard() {
    return QApplication::activeWindow() != nullptr;
}

int CountRefusedInput() {
    return s_refusedInput;
}

bool IsPopupOpen() {
    return QApplication::activePopupWidget() != nullptr;
}

void ClosePopups() {
    QPointer<QWidget> former;
    for (QWidget* popup = QApplication::activePopupWidget(); popup && popup != former;
         popup = QApplication::activePopupWidget()) {
        former = popup;
        popup->close();
    }
}

std::optional<UserPress> GetLastPress() {
    return s_lastPress;
}

std::optional<std::uint64_t> GetStartOfClick() {
    return s_startOfClick;
}

std::uint64_t GetLastClick() {
    return s_lastClick;
}

std::uint64_t GetTimeOfInput() {
    constexpr std::uint64_t longestWait = 2000;
    const std::uint64_t now = GetTickCount64();
    return s_lastPress && now - s_lastPress->time < longestWait ? s_lastPress->time : now;
}

void EndTyping() {
    if (s_lastPress) s_lastPress->isTyping = false;
}

bool IsUserInAMove(std::uint64_t longestPause) {
    if (CWnd::GetCapture() || IsPrimaryButtonDown()) return true;
    if (!s_lastPress) return IsPopupOpen();
    const std::uint64_t pause = GetTickCount64() - s_lastPress->time;
    return (IsPopupOpen() && pause < kThinkingMilliseconds) ||
           (s_lastPress->isTyping && pause < longestPause);
}

bool WouldInterruptUser() {
    return CWnd::GetActiveWindow() && IsUserInAMove(kThinkingMilliseconds);
}

bool EventTranslator::IsHandlingInput() {
    return s_handlesInput;
}

HWND EventTranslator::GetTypedField() {
    return s_typedField && s_typedField->focus == QApplication::focusWidget() ? s_typedField->field : nullptr;
}

void EventTranslator::TakeOverState(const InputEvent& input) {
    if (!input.keys) return;
    SetHeldKeys(*input.keys);
    if (IsMouseMessage(input.message.message)) NoteMousePosition(input.message.pt);
}

// It hands on what is typed, but without this no accents of dead keys.
static void AcceptAccents(QWidget& widget) {
    if (IsListOfNames(widget)) widget.setAttribute(Qt::WA_InputMethodEnabled);
}

// As it comes from the desktop, before a widget has it. The program gets keys as ShortcutOverride.
static bool IsNewPress(const QObject& receiver, const QEvent& event) {
    return event.type() == QEvent::ShortcutOverride ||
           (receiver.isWindowType() &&
            (event.type() == QEvent::MouseButtonPress || event.type() == QEvent::MouseButtonDblClick));
}

bool EventTranslator::eventFilter(QObject* receiver, QEvent* event) {
    if (!s_passing && IsNewPress(*receiver, *event)) {
        const QPointer<QObject> guarded(receiver);
        MessageQueue::Get().FinishEarlierInput();
        if (!guarded) return true;
    }
    if (receiver->isWindowType() && event->type() == QEvent::KeyRelease)
        m_reading.NoteRelease(static_cast<const QKeyEvent&>(*event));
    if (receiver->isWindowType() && KeepForEndOfReading(static_cast<QWindow*>(receiver), event)) return true;
    if (receiver->isWindowType() && KeepForQt(static_cast<QWindow*>(receiver), event)) return true;
    if (EndReading(*receiver, *event)) {
        event->accept();
        return true;
    }
    if (!receiver->isWidgetType()) return false;
    auto* widget = static_cast<QWidget*>(receiver);
    if (s_passing && s_passing->event->type() == QEvent::KeyPress &&
        event->type() == QEvent::ShortcutOverride) {
        // Shortcuts had their turn when the key came from the desktop.
        event->accept();
        return true;
    }
    if (s_passing && IsSameEvent(*s_passing->event, *event)) {
        // The widget has it now. When it does not want it, Qt offers it to what is around it: the window
        // itself may have it, but no other window.
        const NativeWindow* window = NativeWindow::FromWidget(widget);
        return window && window->m_handle != s_passing->window;
    }
    switch (event->type()) {
        case QEvent::MouseButtonPress:
        case QEvent::MouseButtonRelease:
        case QEvent::MouseButtonDblClick:
        case QEvent::MouseMove:
            return MouseEvent(widget, static_cast<QMouseEvent*>(event));
        case QEvent::Wheel:
            return WheelEvent(widget, static_cast<QWheelEvent*>(event));
        case QEvent::ShortcutOverride:
        case QEvent::KeyPress:
        case QEvent::KeyRelease:
            return KeyEvent(widget, static_cast<QKeyEvent*>(event));
        case QEvent::InputMethod:
            return TextEvent(widget, static_cast<QInputMethodEvent*>(event));
        case QEvent::ContextMenu:
            return ContextMenuEvent(widget, static_cast<QContextMenuEvent*>(event));
        case QEvent::FocusOut:
            return KeepSelection(*widget, *static_cast<QFocusEvent*>(event));
        case QEvent::Polish:
            AcceptAccents(*widget);
            break;
        case QEvent::Paint:
            ShowAgainAtRest(*widget, static_cast<QPaintEvent*>(event)->region());
            break;
        default:
            break;
    }
    // The rest concerns only the widgets that are windows themselves.
    NativeWindow* window = NativeWindow::FromWidget(widget);
    if (!window || window->m_widget != widget) return false;
    switch (event->type()) {
        case QEvent::Paint:
            return window->PaintEvent(event);
        case QEvent::NonClientAreaMouseButtonDblClick:
            SendTitleDoubleClick(*window);
            return false;
        case QEvent::WindowStateChange: {
            const HWND handle = window->m_handle;
            if (IsMaximizeByUser(*widget, *static_cast<QWindowStateChangeEvent*>(event)))
                SendTitleDoubleClick(*window);
            if (!NativeWindow::Find(handle)) return false;
            [[fallthrough]];
        }
        case QEvent::Resize:
        case QEvent::Move:
        case QEvent::ScreenChangeInternal:
            CallGuarded([&] { window->PlaceChanged(); });
            return false;
        case QEvent::Leave:
            CallGuarded([&] { window->Send(WM_MOUSELEAVE); });
            return false;
        case QEvent::Close:
            event->ignore();
            PostMessage(window->m_handle, WM_SYSCOMMAND, SC_CLOSE);
            return true;
        case QEvent::WindowActivate:
        case QEvent::WindowDeactivate:
            if (widget->isWindow())
                CallGuarded([&] { window->ActivationChanged(event->type() == QEvent::WindowActivate); });
            return false;
        case QEvent::DragEnter:
        case QEvent::DragMove:
        case QEvent::Drop:
            return DropEvent(*window, static_cast<QDropEvent*>(event));
        default:
            return false;
    }
}
