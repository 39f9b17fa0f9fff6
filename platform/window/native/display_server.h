// What Qt does not ask the X server for us.
#pragma once

#include <Qt>
#include <optional>

class QWidget;

// Before the Qt application is made, which aborts without a display.
bool CanOpenXDisplay();

// Qt only knows the buttons from events, and gets none while the user holds a window's border. Empty on other
// display systems.
std::optional<Qt::MouseButtons> QueryMouseButtons();

// Makes a window the active one before the desktop has said so; null when there is none.
void SetActiveWindowAtOnce(QWidget* window);

// Has the desktop keep one window above another, even when the user clicks that one's title.
void KeepAbove(const QWidget& window, const QWidget& other);

// Qt sends its requests, such as another order of the windows, only when it draws the next time.
void FlushRequestsToDisplay();
// Whether the key of that X11 key code is down now; false on any other window system.
bool QueryKeyDown(quint32 keyCode);

// After a window that was shown for only a moment, Qt may go on giving it the keys that the server sends to
// another of ours. This tells Qt once more which one has the focus.
void TakeFocusFromHiddenWindow();
