#include "platform/window/native/display_server.h"

#include <xcb/xcb.h>

#include <QGuiApplication>
#include <cstdlib>
#include <memory>

static xcb_connection_t* GetConnection() {
    const auto* display = qGuiApp->nativeInterface<QNativeInterface::QX11Application>();
    return display ? display->connection() : nullptr;
}

bool CanOpenXDisplay() {
    // Stays open: a server that loses its only client resets itself, and would refuse Qt meanwhile.
    static xcb_connection_t* const connection = xcb_connect(nullptr, nullptr);
    return !xcb_connection_has_error(connection);
}

std::optional<Qt::MouseButtons> QueryMouseButtons() {
    xcb_connection_t* connection = GetConnection();
    if (!connection) return {};
    const xcb_window_t root = xcb_setup_roots_iterator(xcb_get_setup(connection)).data->root;
    const std::unique_ptr<xcb_query_pointer_reply_t, decltype(&std::free)> pointer(
        xcb_query_pointer_reply(connection, xcb_query_pointer(connection, root), nullptr), std::free);
    if (!pointer) return {};
    Qt::MouseButtons buttons;
    buttons.setFlag(Qt::LeftButton, pointer->mask & XCB_KEY_BUT_MASK_BUTTON_1);
    buttons.setFlag(Qt::MiddleButton, pointer->mask & XCB_KEY_BUT_MASK_BUTTON_2);
    buttons.setFlag(Qt::RightButton, pointer->mask & XCB_KEY_BUT_MASK_BUTTON_3);
    return buttons;
}

void FlushRequestsToDisplay() {
    if (xcb_connection_t* connection = GetConnection()) xcb_flush(connection);
}

bool QueryKeyDown(quint32 keyCode) {
    xcb_connection_t* connection = GetConnection();
    if (!connection || keyCode > 255) return false;
    const std::unique_ptr<xcb_query_keymap_reply_t, decltype(&std::free)> map(
        xcb_query_keymap_reply(connection, xcb_query_keymap(connection), nullptr), std::free);
    return map && (map->keys[keyCode / 8] >> keyCode % 8 & 1) != 0;
}
