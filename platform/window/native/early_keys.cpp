/*
 * Holds X11 key events back from Qt and later sends them through the server again, in their old
 * order. Each key enters by Keep(), where KeepForReading() first looks for a barcode reader's
 * letters. Others are queued in m_keys while a command runs, a new window lacks the keyboard, or
 * earlier keys are still under way. Send() empties the queue; its keys return through Keep() with
 * the mark of a sent event, and m_sent counts them off.
 */
#include "platform/window/native/early_keys.h"

#include <QApplication>
#include <QTimer>
#include <algorithm>
#include <cstdlib>
#include <memory>
#include <span>

#include "common/clock.h"
#include "platform/window/user_beside_work.h"

constexpr std::uint8_t kSentByProgram = 0x80;
constexpr std::uint16_t kCommandMask = XCB_MOD_MASK_CONTROL | XCB_MOD_MASK_1;
// Two fingers are slower.
constexpr int kLongestPauseOfReader = 40;

void EarlyKeys::BeginWindow(const QWidget& window) {
    m_window = &window;
    m_start.reset();
}

void EarlyKeys::BeginCommand() {
    // One timer is enough for several commands in a row. It fires once Qt is back in its event
    // loop, so the command has been handled by then.
    if (std::exchange(m_isCommandRunning, true)) return;
    QTimer::singleShot(0, qApp, [this] {
        m_isCommandRunning = false;
        SendIfFree();
    });
}

void EarlyKeys::SendIfFree() {
    if (!m_isCommandRunning && m_sent == 0 && !IsWindowAwaited()) Send();
}

// Shift pressed while Ctrl is down also arrives as a press with Ctrl, but it is no letter. The
// server is asked each time, as the user may change the mapping.
bool EarlyKeys::IsModifier(xcb_keycode_t key) const {
    xcb_connection_t* const connection = m_getConnection();
    const std::unique_ptr<xcb_get_modifier_mapping_reply_t, decltype(&std::free)> map(
        xcb_get_modifier_mapping_reply(connection, xcb_get_modifier_mapping(connection), nullptr), std::free);
    if (!map) return false;
    const std::span keys(xcb_get_modifier_mapping_keycodes(map.get()),
                         static_cast<std::size_t>(xcb_get_modifier_mapping_keycodes_length(map.get())));
    return std::ranges::find(keys, key) != keys.end();
}

bool EarlyKeys::KeepForReading(xcb_key_press_event_t key) {
    const bool isPress = key.response_type == XCB_KEY_PRESS;
    const bool isCommand = key.state & kCommandMask;
    if (m_undecided.empty()) {
        const bool goesOn = m_lastLetter && isCommand && key.time - *m_lastLetter <= kLongestPauseOfReader;
        const bool isLetter = isPress && isCommand && !IsModifier(key.detail);
        if (!goesOn) m_lastLetter.reset();
        // Ordinary typing leaves here. Only a letter with Ctrl or Alt is worth a delay, and only
        // if a field can take the reading.
        if (!goesOn && !(isLetter && FindFieldForReadings())) return false;
        m_undecided.push_back(key);
        if (isPress && goesOn) m_lastLetter = key.time;
        // Letters with Ctrl at 100, 112 and 124: the first waits, the second proves a reading, and
        // the third lands here and loses its Ctrl without waiting.
        if (goesOn) return GiveUndecided(true), true;
        // A decision made in the meantime has raised m_decisions, so this timer then leaves newer
        // undecided keys alone.
        QTimer::singleShot(kLongestPauseOfReader, qApp, [this, decision = m_decisions] {
            // What has come while the program was busy is handled first.
            QTimer::singleShot(0, qApp, [this, decision] {
                if (decision == m_decisions) GiveUndecided(false);
            });
        });
        return true;
    }
    // Copies, taken before push_back(), which may move the elements and would make the new key the
    // last one.
    const xcb_key_press_event_t first = m_undecided.front(), last = m_undecided.back();
    m_undecided.push_back(key);
    // A key that is held down comes with its release again and again.
    const bool isRepeated = isPress && key.detail == last.detail && key.time == last.time;
    const bool isSlow = key.time - first.time > kLongestPauseOfReader;
    // Each of these points to a person, whose keys keep their Ctrl or Alt. Otherwise a second
    // letter within the pause decides for the reader.
    if (!isCommand || isRepeated || isSlow) {
        GiveUndecided(false);
    } else if (isPress && !IsModifier(key.detail)) {
        m_lastLetter = key.time;
        GiveUndecided(true);
    }
    return true;
}

void EarlyKeys::GiveUndecided(bool isReading) {
    ++m_decisions;
    for (xcb_key_press_event_t& key : m_undecided) {
        // Shift stays, so capitals in a reading remain capitals.
        if (isReading) key.state &= static_cast<std::uint16_t>(~kCommandMask);
        m_keys.push_back(key);
    }
    m_undecided.clear();
    SendIfFree();
}

bool EarlyKeys::Keep(xcb_key_press_event_t key) {
    const bool isSent = key.response_type & kSentByProgram;
    // Keys sent again skip this test, or they would be held back a second time.
    if (!isSent && KeepForReading(key)) return true;
    // Other programs can send keys too, so the count must not fall below zero.
    if (isSent && m_sent > 0) --m_sent;
    const bool isForWindow = !isSent && IsWindowAwaited() && key.event != m_window->winId();
    if (m_isCommandRunning || isForWindow || (!isSent && m_sent > 0)) {
        key.response_type &= ~kSentByProgram;
        // A returning key goes before those that have never been sent. If B comes back while C
        // waits, the queue becomes B, C, and m_olderKeys 1 puts the next returning key between
        // them.
        const std::size_t place = isSent ? m_olderKeys++ : m_keys.size();
        m_keys.insert(m_keys.begin() + static_cast<std::ptrdiff_t>(place), key);
        return true;
    }
    // Qt gets this key now. If it is a command, what follows waits for it; if it is the last one
    // under way, the keys queued behind it are sent.
    if ((key.response_type & ~kSentByProgram) == XCB_KEY_PRESS && key.state & kCommandMask)
        BeginCommand();
    else if (isSent && m_sent == 0)
        Send();
    return false;
}

void EarlyKeys::FollowFocus(xcb_window_t focus) {
    if (!IsWindowAwaited() || focus != m_window->winId()) return;
    m_window = nullptr;
    Send(focus);
}

// A disk that has to spin up can hold it back for longer than the user would wait.
bool EarlyKeys::IsWindowAwaited() {
    constexpr std::uint64_t longestStart = 3000;
    if (!m_window || !m_window->isVisible()) return false;
    const std::uint64_t now = GetTickCount64();
    // The time limit starts with the first question after the window is visible, not with
    // BeginWindow().
    if (!m_start) m_start = now;
    if (now - *m_start <= longestStart) return true;
    m_window = nullptr;
    // The keys were meant for the new window, so they are dropped and not given to the old one.
    m_keys.clear();
    m_olderKeys = 0;
    return false;
}

void EarlyKeys::Send(xcb_window_t receiver) {
    for (xcb_key_press_event_t& key : m_keys) {
        // Without a receiver, each key returns to the window it first came for.
        if (receiver != XCB_WINDOW_NONE) key.event = receiver;
        xcb_send_event(m_getConnection(), false, key.event, XCB_EVENT_MASK_NO_EVENT,
                       reinterpret_cast<const char*>(&key));
    }
    m_sent += m_keys.size();
    m_keys.clear();
    m_olderKeys = 0;
    // Otherwise the keys could stay in xcb's buffer while the program waits for events.
    xcb_flush(m_getConnection());
}
