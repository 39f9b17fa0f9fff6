/*
 * Asks the X server over Qt's own connection for what Qt doesn't tell, and sends it requests that
 * Qt doesn't make. Apart from the check before Qt starts, the functions that need the server fetch
 * that connection when called, and do nothing or return an empty answer without one. Queries wait
 * for the server's reply. A single KeyClock sees native events before Qt does: it notes their
 * times, reports clicks, and hands keys to EarlyKeys, which may hold them back.
 */
#include "platform/window/native/display_server.h"

#include <xcb/xcb.h>

#include <QAbstractNativeEventFilter>
#include <QApplication>
#include <QWidget>
#include <QWindow>
#include <algorithm>
#include <cstdlib>
#include <memory>
#include <optional>
#include <string_view>

#include "common/clock.h"
#include "platform/window/native/early_keys.h"
// Last: it has macros with names that Qt's headers use.
#include <X11/Xlib.h>

// Null when Qt doesn't run on X11. The connection belongs to Qt and must not be closed here.
static xcb_connection_t* GetConnection() {
    const auto* display = qGuiApp->nativeInterface<QNativeInterface::QX11Application>();
    return display ? display->connection() : nullptr;
}

bool CanOpenXDisplay() {
    // Stays open: a server that loses its only client resets itself, and would refuse Qt meanwhile.
    static xcb_connection_t* const connection = xcb_connect(nullptr, nullptr);
    // xcb_connect() returns an object even when it fails, so only its error state tells.
    return !xcb_connection_has_error(connection);
}

bool IsDisplayGone() {
    xcb_connection_t* const connection = GetConnection();
    // A broken connection keeps its error, and asking for it sends nothing to the server.
    return connection && xcb_connection_has_error(connection);
}

void OutliveDisplay() {
    const auto* application = qGuiApp->nativeInterface<QNativeInterface::QX11Application>();
    Display* display = application ? application->display() : nullptr;
    // Xlib would end the program wherever it is, be it in the middle of a picture's file.
    if (display)
        XSetIOErrorExitHandler(
            display, [](Display*, void*) {}, nullptr);
}

std::optional<Qt::MouseButtons> QueryMouseButtons() {
    xcb_connection_t* connection = GetConnection();
    if (!connection) return {};
    const xcb_window_t root = xcb_setup_roots_iterator(xcb_get_setup(connection)).data->root;
    // Replies of xcb are allocated with malloc, hence free as the deleter here and below. A failed
    // request gives null.
    const std::unique_ptr<xcb_query_pointer_reply_t, decltype(&std::free)> pointer(
        xcb_query_pointer_reply(connection, xcb_query_pointer(connection, root), nullptr), std::free);
    if (!pointer) return {};
    Qt::MouseButtons buttons;
    // X numbers the buttons from the left, so the middle one is 2 and the right one 3.
    buttons.setFlag(Qt::LeftButton, pointer->mask & XCB_KEY_BUT_MASK_BUTTON_1);
    buttons.setFlag(Qt::MiddleButton, pointer->mask & XCB_KEY_BUT_MASK_BUTTON_2);
    buttons.setFlag(Qt::RightButton, pointer->mask & XCB_KEY_BUT_MASK_BUTTON_3);
    return buttons;
}

// With true, the server only looks the name up and doesn't create it; an unknown one gives
// XCB_ATOM_NONE. The length is passed along, so the name needs no final zero.
static xcb_atom_t FindAtom(xcb_connection_t* connection, std::string_view name) {
    const auto request =
        xcb_intern_atom(connection, true, static_cast<std::uint16_t>(name.size()), name.data());
    const std::unique_ptr<xcb_intern_atom_reply_t, decltype(&std::free)> atom(
        xcb_intern_atom_reply(connection, request, nullptr), std::free);
    return atom ? atom->atom : xcb_atom_t{XCB_ATOM_NONE};
}

bool IsOtherProgramActive() {
    xcb_connection_t* connection = GetConnection();
    if (!connection) return false;
    const xcb_setup_t* setup = xcb_get_setup(connection);
    const auto request = xcb_get_property(connection, false, xcb_setup_roots_iterator(setup).data->root,
                                          FindAtom(connection, "_NET_ACTIVE_WINDOW"), XCB_ATOM_WINDOW, 0, 1);
    const std::unique_ptr<xcb_get_property_reply_t, decltype(&std::free)> property(
        xcb_get_property_reply(connection, request, nullptr), std::free);
    // A property that nobody has set still brings a reply, but one without a value.
    if (!property || xcb_get_property_value_length(property.get()) < int{sizeof(xcb_window_t)}) return false;
    // All windows of one client share the upper bits of their ids. With base 0x4000000 and mask
    // 0x1fffff, 0x400002a is ours, while 0x5a00007 belongs to another program. XCB_WINDOW_NONE
    // counts as no other program.
    const xcb_window_t active = *static_cast<const xcb_window_t*>(xcb_get_property_value(property.get()));
    // One of ours may be gone already.
    return active != XCB_WINDOW_NONE && (active & ~setup->resource_id_mask) != setup->resource_id_base;
}

void SetActiveWindowAtOnce(QWidget* window) {
    // What Qt recommends instead only asks the desktop.
    QT_WARNING_PUSH
    QT_WARNING_DISABLE_DEPRECATED
    QApplication::setActiveWindow(window);
    QT_WARNING_POP
}

void KeepAbove(const QWidget& window, const QWidget& other) {
    xcb_connection_t* connection = GetConnection();
    if (!connection || !window.isVisible()) return;
    // Qt tells the desktop only when it shows a window.
    const auto below = static_cast<xcb_window_t>(other.winId());
    // The property of the upper window names the one below it. The request stays in xcb's buffer
    // until something flushes it, such as FlushRequestsToDisplay().
    xcb_change_property(connection, XCB_PROP_MODE_REPLACE, static_cast<xcb_window_t>(window.winId()),
                        XCB_ATOM_WM_TRANSIENT_FOR, XCB_ATOM_WINDOW, 32, 1, &below);
}

void FlushRequestsToDisplay() {
    if (xcb_connection_t* connection = GetConnection()) xcb_flush(connection);
}

// Null when another program has it.
static const QWindow* QueryFocusWindow(xcb_connection_t* connection) {
    const std::unique_ptr<xcb_get_input_focus_reply_t, decltype(&std::free)> input(
        xcb_get_input_focus_reply(connection, xcb_get_input_focus(connection), nullptr), std::free);
    const QWindowList windows = QGuiApplication::topLevelWindows();
    const auto found = std::ranges::find_if(windows, [&](const QWindow* window) {
        // handle() comes before winId(), which would create a native window where there is none
        // yet. Without a reply no window matches.
        return input && window->isVisible() && window->handle() && window->winId() == input->focus;
    });
    return found == windows.end() ? nullptr : *found;
}

void MoveFocusBetweenOurWindows(const QWidget& to) {
    xcb_connection_t* connection = GetConnection();
    const QWindow* wanted = to.windowHandle();
    // The server refuses the keyboard to a window that isn't on the screen yet.
    if (!connection || !wanted || !wanted->isExposed()) return;
    const QWindow* current = QueryFocusWindow(connection);
    // Without a current window of ours another program has the keys, and they must not be taken
    // from it.
    if (!current || current == wanted) return;
    // This goes to the server and not to the desktop. If the window vanishes, the focus falls to
    // its parent.
    xcb_set_input_focus(connection, XCB_INPUT_FOCUS_PARENT, static_cast<xcb_window_t>(wanted->winId()),
                        XCB_CURRENT_TIME);
}

void FollowFocusOfDisplay() {
    xcb_connection_t* connection = GetConnection();
    // Menus and lists take the keys by themselves.
    if (!connection || QApplication::activePopupWidget()) return;
    const QWindow* focus = QueryFocusWindow(connection);
    // Nothing to tell when another program has the keys, or when Qt already assumes the right
    // window.
    if (!focus || focus == QGuiApplication::focusWindow()) return;
    // Every event on the wire has 32 bytes.
    struct {
        xcb_focus_in_event_t focusIn;
        // xcb_send_event() reads the full 32 bytes whatever the kind; the focus event fills 12 of
        // them, and zeros the other 20.
        char rest[32 - sizeof(xcb_focus_in_event_t)];
    } event{};
    event.focusIn.response_type = XCB_FOCUS_IN;
    event.focusIn.detail = XCB_NOTIFY_DETAIL_NONLINEAR;
    event.focusIn.event = static_cast<xcb_window_t>(focus->winId());
    // With an empty event mask the server sends it to the client that created the window, thus
    // back to us, where it passes the filter below and reaches Qt like a real one.
    xcb_send_event(connection, false, event.focusIn.event, XCB_EVENT_MASK_NO_EVENT,
                   reinterpret_cast<const char*>(&event));
}

void TakeFocusFromHiddenWindow() {
    const QWindow* assumed = QGuiApplication::focusWindow();
    if (assumed && !assumed->isVisible()) FollowFocusOfDisplay();
}

namespace {

class KeyClock : public QAbstractNativeEventFilter {
public:
    void SetOnClick(std::function<void(quint64)> onClick) { m_onClick = std::move(onClick); }
    void SetNextWindow(const QWidget& window) { m_early.BeginWindow(window); }
    // True keeps an event from Qt, and only EarlyKeys asks for that. The focus and the mouse are
    // just watched.
    bool nativeEventFilter(const QByteArray& type, void* message, qintptr*) override {
        if (type != "xcb_generic_event_t") return false;
        const auto* event = static_cast<const xcb_generic_event_t*>(message);
        constexpr int sentByProgram = 0x80;
        // The server sets this bit on events that a program has sent, among them the keys that
        // EarlyKeys sends again. Without it both sorts compare alike.
        const int kind = event->response_type & ~sentByProgram;
        if (kind == XCB_KEY_PRESS) {
            // Noted before Keep(), so that a press counts even while it is held back.
            m_lastPress = reinterpret_cast<const xcb_key_press_event_t*>(event)->time;
            Compare(m_lastPress);
        }
        // Releases have the same layout and must go the same way, or they would overtake their
        // presses.
        if (kind == XCB_KEY_PRESS || kind == XCB_KEY_RELEASE)
            return m_early.Keep(*reinterpret_cast<const xcb_key_press_event_t*>(event));
        if (kind == XCB_FOCUS_IN)
            m_early.FollowFocus(reinterpret_cast<const xcb_focus_in_event_t*>(event)->event);
        const auto* mouse = static_cast<const MouseEvent*>(message);
        // The fields of MouseEvent mean something only for a generic event, so kind is tested
        // first. Motion gives the clock more times to compare.
        if (kind == XCB_GE_GENERIC && mouse->kind >= kButtonPress && mouse->kind <= kMotion)
            Compare(mouse->time);
        if (kind == XCB_GE_GENERIC && mouse->kind == kButtonPress && mouse->button == 1)
            m_onClick(mouse->time);
        // What is typed after a click waits until the program has handled the click.
        if (kind == XCB_GE_GENERIC && mouse->kind == kButtonRelease) m_early.BeginCommand();
        return false;
    }
    quint64 GetLastPress() const { return m_lastPress; }
    quint64 GetDelay(quint64 time) const {
        constexpr std::int64_t longest = 10'000;
        // If the smallest difference is 30000 and a press with time 30000 is asked about at 60250,
        // the difference is 30250 and the press has waited 250. A result of ten seconds or more is
        // taken for a clock that has jumped, as when the server's 32 bits overflow, and gives 0.
        const std::int64_t delay = m_least ? GetAhead(time) - *m_least : 0;
        return delay > 0 && delay < longest ? static_cast<quint64>(delay) : 0;
    }

private:
    // Those of the extension that Qt takes the mouse from begin like this.
    struct MouseEvent {
        // Order and widths are those of the protocol, as the event's bytes are read through this
        // struct. No field may be moved or widened.
        std::uint8_t type, extension;
        std::uint16_t sequence;
        std::uint32_t length;
        std::uint16_t kind, device;
        std::uint32_t time;
        std::uint32_t button;
    };
    static constexpr int kButtonPress = 4, kButtonRelease = 5, kMotion = 6;

    // Signed, since the two clocks start at unrelated moments and either may be ahead.
    static std::int64_t GetAhead(quint64 time) { return static_cast<std::int64_t>(GetTickCount64() - time); }
    // The server has a clock of its own. An event that came at once shows how far it is off.
    void Compare(quint64 time) { m_least = std::min(m_least.value_or(GetAhead(time)), GetAhead(time)); }

    std::function<void(quint64)> m_onClick;
    EarlyKeys m_early{GetConnection};
    quint64 m_lastPress = 0;
    // The smallest difference so far. Waiting can only add to it, so it comes closest to the true
    // distance of the clocks.
    std::optional<std::int64_t> m_least;
};

// Made at the first use and kept until the program ends, because Qt holds just a pointer to the
// filter.
KeyClock& GetKeyClock() {
    static KeyClock clock;
    return clock;
}

}  // namespace

void FollowKeysOfDisplay(std::function<void(quint64 time)> onClick) {
    // Set before the filter is installed, since a click calls the function without testing that
    // there is one.
    GetKeyClock().SetOnClick(std::move(onClick));
    if (GetConnection()) qApp->installNativeEventFilter(&GetKeyClock());
}

void GiveKeysToNextWindow(const QWidget& window) {
    GetKeyClock().SetNextWindow(window);
}

quint64 GetDelayOfInput(quint64 time) {
    return GetKeyClock().GetDelay(time);
}

quint64 GetTimeOfLastKey() {
    return GetKeyClock().GetLastPress();
}

bool QueryKeyDown(quint32 keyCode) {
    xcb_connection_t* connection = GetConnection();
    // The server's map has 32 bytes, one bit for each of 256 codes. A higher code would read
    // behind it.
    if (!connection || keyCode > 255) return false;
    const std::unique_ptr<xcb_query_keymap_reply_t, decltype(&std::free)> map(
        xcb_query_keymap_reply(connection, xcb_query_keymap(connection), nullptr), std::free);
    // Code 38 is bit 6 of byte 4.
    return map && (map->keys[keyCode / 8] >> keyCode % 8 & 1) != 0;
}
