// What Qt does not ask the X server for us.
#pragma once

#include <Qt>
#include <functional>
#include <optional>

class QWidget;

// Before the Qt application is made, which aborts without a display.
bool CanOpenXDisplay();

// As after a logout under a plain window manager. False on any other window system.
bool IsDisplayGone();
// Then the program ends when it waits for events the next time, and not in the middle of its work.
void OutliveDisplay();

// Qt only knows the buttons from events, and gets none while the user holds a window's border. Empty on other
// display systems.
std::optional<Qt::MouseButtons> QueryMouseButtons();

// As the desktop says: Qt learns of it only when the program looks at its events. False on any other window
// system.
bool IsOtherProgramActive();

// Makes a window the active one before the desktop has said so; null when there is none.
void SetActiveWindowAtOnce(QWidget* window);

// Has the desktop keep one window above another, even when the user clicks that one's title.
void KeepAbove(const QWidget& window, const QWidget& other);

// Qt sends its requests, such as another order of the windows, only when it draws the next time.
void FlushRequestsToDisplay();
// The X11 time of the last press that has arrived, whether Qt has handed it on or not. 0 on any other window
// system, and before FollowKeysOfDisplay().
quint64 GetTimeOfLastKey();
// For how many milliseconds the user's press or click with that time has waited for the program; 0 where it
// can't be told.
quint64 GetDelayOfInput(quint64 time);
// The function is called for each click, also for those that Qt keeps from a window.
void FollowKeysOfDisplay(std::function<void(quint64 time)> onClick);
// Whoever opens a window by a command may type on at once, before the desktop gives it the keyboard. Until
// then Qt would drop the keys.
void GiveKeysToNextWindow(const QWidget& window);
// Whether the key of that X11 key code is down now; false on any other window system.
bool QueryKeyDown(quint32 keyCode);

// Gives a window the keys when another one of ours has them. The desktop refuses that when it has chosen
// another window since the last event that Qt knows of.
void MoveFocusBetweenOurWindows(const QWidget& to);

// Tells Qt once more which of our windows gets the keys from the server, when it gives them to another.
void FollowFocusOfDisplay();
// Qt may go on giving them to a window that was shown for only a moment.
void TakeFocusFromHiddenWindow();
