// Another program's window, in which the person of a journey writes a letter whenever the program works by
// itself or has to answer a call from outside. The program must not take the keyboard away then: the letter's
// keys would approve or delete pictures. Only on a real display, for tests/desktop/letter.
#pragma once

#include <xcb/xcb.h>

class Letter {
public:
    Letter();
    ~Letter() { xcb_disconnect(m_connection); }
    Letter(const Letter&) = delete;
    Letter& operator=(const Letter&) = delete;

    // The desktop takes a moment for both.
    void Click() const;
    void Leave(xcb_window_t forWindow) const;
    bool HasKeyboard();
    xcb_window_t QueryFocus() const;

private:
    xcb_atom_t FindAtom(const char* name) const;

    xcb_connection_t* const m_connection = xcb_connect(nullptr, nullptr);
    const xcb_window_t m_screen = xcb_setup_roots_iterator(xcb_get_setup(m_connection)).data->root;
    const xcb_window_t m_window = xcb_generate_id(m_connection);
    bool m_hasKeyboard = false;
};
