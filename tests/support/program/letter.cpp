/*
 * Puts a small window on the X display and follows whether it has the keyboard. Click gives it the
 * focus through a real mouse click, and Leave asks the window manager to activate another window.
 * Neither waits for the effect: HasKeyboard learns of it from focus events, while QueryFocus asks
 * the server directly.
 */
#include "tests/support/program/letter.h"

#include <cstdlib>
#include <memory>
#include <string>
#include <string_view>

Letter::Letter() {
    const std::uint32_t events = XCB_EVENT_MASK_FOCUS_CHANGE;
    xcb_create_window(m_connection, XCB_COPY_FROM_PARENT, m_window, m_screen, 1500, 900, 300, 100, 0,
                      XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT, XCB_CW_EVENT_MASK, &events);
    // It takes the keyboard when it gets it, and stays in reach.
    const std::uint32_t hints[9] = {1, 1};
    // Both properties are set before the window is mapped, because the window manager reads them
    // then; a later change of state would need a message to it.
    const xcb_atom_t above = FindAtom("_NET_WM_STATE_ABOVE");
    xcb_change_property(m_connection, XCB_PROP_MODE_REPLACE, m_window, XCB_ATOM_WM_HINTS, XCB_ATOM_WM_HINTS,
                        32, 9, hints);
    xcb_change_property(m_connection, XCB_PROP_MODE_REPLACE, m_window, FindAtom("_NET_WM_STATE"),
                        XCB_ATOM_ATOM, 32, 1, &above);
    xcb_map_window(m_connection, m_window);
    // Requests wait in a buffer of the connection until they are flushed.
    xcb_flush(m_connection);
}

xcb_atom_t Letter::FindAtom(const char* name) const {
    const auto request = xcb_intern_atom(m_connection, false, std::string_view(name).size(), name);
    const std::unique_ptr<xcb_intern_atom_reply_t, decltype(&std::free)> atom(
        xcb_intern_atom_reply(m_connection, request, nullptr), std::free);
    // Without a reply the result is the none atom, not an error.
    return atom ? atom->atom : xcb_atom_t{XCB_ATOM_NONE};
}

void Letter::Click() const {
    // The middle of the 300 by 100 window.
    const std::string command = "xdotool mousemove --window " + std::to_string(m_window) + " 150 50 click 1";
    if (std::system(command.c_str()) != 0) std::abort();
}

// As a list of windows does.
void Letter::Leave(xcb_window_t forWindow) const {
    constexpr std::uint32_t byUser = 2;
    union {
        // An event is sent as 32 bytes, so the union gives it that size and zeroes the fields that
        // are not set below.
        char wire[32]{};
        xcb_client_message_event_t message;
    } event;
    event.message.response_type = XCB_CLIENT_MESSAGE;
    event.message.format = 32;
    event.message.window = forWindow;
    event.message.type = FindAtom("_NET_ACTIVE_WINDOW");
    event.message.data.data32[0] = byUser;
    // The message names the window to activate but goes to the root window, with the two masks by
    // which a window manager receives such requests.
    xcb_send_event(m_connection, false, m_screen,
                   XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY | XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT, event.wire);
    xcb_flush(m_connection);
}

bool Letter::HasKeyboard() {
    // Empties the queue without waiting. The last lasting change counts, and with no new events
    // the earlier answer stands.
    while (xcb_generic_event_t* event = xcb_poll_for_event(m_connection)) {
        // The top bit only marks events that another client has sent.
        const int type = event->response_type & 0x7F;
        const std::uint8_t mode = reinterpret_cast<const xcb_focus_in_event_t*>(event)->mode;
        // Menus and key combinations of the desktop only borrow it.
        const bool isLasting = mode == XCB_NOTIFY_MODE_NORMAL || mode == XCB_NOTIFY_MODE_WHILE_GRABBED;
        if (isLasting && (type == XCB_FOCUS_IN || type == XCB_FOCUS_OUT))
            m_hasKeyboard = type == XCB_FOCUS_IN;
        std::free(event);
    }
    return m_hasKeyboard;
}

xcb_window_t Letter::QueryFocus() const {
    const std::unique_ptr<xcb_get_input_focus_reply_t, decltype(&std::free)> input(
        xcb_get_input_focus_reply(m_connection, xcb_get_input_focus(m_connection), nullptr), std::free);
    // None can mean a failed request as well as a display where no window has the focus.
    return input ? input->focus : xcb_window_t{XCB_NONE};
}
