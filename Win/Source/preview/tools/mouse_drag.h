#pragma once

#include <functional>

#include "platform/window/geometry.h"

class CWnd;

// For the handler of a button press: captures the mouse and calls `moved` with each new point of the window's
// client area, until the button goes up or the capture is lost. Other messages go on meanwhile. False when
// the user cancelled with Escape or the right button, or when another window has the mouse.
bool FollowMouseDrag(CWnd& window, const std::function<void(CPoint)>& moved);
// For a window that follows its pull itself, and ends it in OnCaptureChanged.
void CaptureForPull(CWnd& window);
// As the user would. What is being pulled in a tool window stays where it has come to. False when nothing is
// being dragged.
bool CancelMouseDrag();
