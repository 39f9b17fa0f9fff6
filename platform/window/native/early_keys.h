// Keys that the desktop sends to a window, though they are meant for the one that a command before them
// opens. Qt hands out all that has arrived together, and would drop them there.
#pragma once

#include <xcb/xcb.h>

#include <QPointer>
#include <QWidget>
#include <cstdint>
#include <optional>
#include <vector>

class EarlyKeys {
public:
    explicit EarlyKeys(xcb_connection_t* (*getConnection)()) : m_getConnection(getConnection) {}

    // A window comes up by the user's command, and has no keyboard yet.
    void BeginWindow(const QWidget& window);
    // What follows a command, or a click, waits until the program has done it.
    void BeginCommand();
    // Whether Qt doesn't get this key now. It is sent once more, in its order.
    bool Keep(xcb_key_press_event_t key);
    // The desktop has given the keyboard to that window.
    void FollowFocus(xcb_window_t focus);

private:
    // A barcode reader's letters have the Ctrl or Alt that somebody holds at the other keyboard, and would
    // run as commands. The first one waits until the next shows whose it is.
    bool KeepForReading(xcb_key_press_event_t key);
    void GiveUndecided(bool isReading);
    bool IsModifier(xcb_keycode_t key) const;
    void SendIfFree();
    void Send(xcb_window_t receiver = XCB_WINDOW_NONE);
    bool IsWindowAwaited();

    xcb_connection_t* (*const m_getConnection)();
    QPointer<const QWidget> m_window;
    // When the first key came after it.
    std::optional<std::uint64_t> m_start;
    bool m_isCommandRunning = false;
    std::vector<xcb_key_press_event_t> m_keys;
    // Of these, were sent once more already.
    std::size_t m_olderKeys = 0;
    // And are on their way.
    std::size_t m_sent = 0;
    std::vector<xcb_key_press_event_t> m_undecided;
    int m_decisions = 0;
    // Of a reading beside Ctrl or Alt.
    std::optional<xcb_timestamp_t> m_lastLetter;
};
