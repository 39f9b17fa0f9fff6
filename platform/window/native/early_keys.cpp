#include "platform/window/native/early_keys.h"

#include <QApplication>
#include <QTimer>

#include "common/clock.h"

constexpr std::uint8_t kSentByProgram = 0x80;

void EarlyKeys::BeginWindow(const QWidget& window) {
    m_window = &window;
    m_start.reset();
}

void EarlyKeys::BeginCommand() {
    if (std::exchange(m_isCommandRunning, true)) return;
    QTimer::singleShot(0, qApp, [this] {
        m_isCommandRunning = false;
        if (m_sent == 0 && !IsWindowAwaited()) Send();
    });
}

bool EarlyKeys::Keep(xcb_key_press_event_t key) {
    const bool isSent = key.response_type & kSentByProgram;
    if (isSent && m_sent > 0) --m_sent;
    const bool isForWindow = !isSent && IsWindowAwaited() && key.event != m_window->winId();
    if (m_isCommandRunning || isForWindow || (!isSent && m_sent > 0)) {
        key.response_type &= ~kSentByProgram;
        const std::size_t place = isSent ? m_olderKeys++ : m_keys.size();
        m_keys.insert(m_keys.begin() + static_cast<std::ptrdiff_t>(place), key);
        return true;
    }
    constexpr int commandMask = XCB_MOD_MASK_CONTROL | XCB_MOD_MASK_1;
    if ((key.response_type & ~kSentByProgram) == XCB_KEY_PRESS && key.state & commandMask)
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
    if (!m_start) m_start = now;
    if (now - *m_start <= longestStart) return true;
    m_window = nullptr;
    m_keys.clear();
    m_olderKeys = 0;
    return false;
}

void EarlyKeys::Send(xcb_window_t receiver) {
    for (xcb_key_press_event_t& key : m_keys) {
        if (receiver != XCB_WINDOW_NONE) key.event = receiver;
        xcb_send_event(m_getConnection(), false, key.event, XCB_EVENT_MASK_NO_EVENT,
                       reinterpret_cast<const char*>(&key));
    }
    m_sent += m_keys.size();
    m_keys.clear();
    m_olderKeys = 0;
    xcb_flush(m_getConnection());
}
