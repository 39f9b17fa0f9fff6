// Tells a window when scanners and camera backs are plugged in or out, and when volumes come and go.
#pragma once

#include "platform/base/string.h"
#include "platform/window/messages/message.h"

// wParam of WM_DEVICECHANGE. No other event is sent, and lParam is always 0.
constexpr WPARAM DBT_DEVNODES_CHANGED = 7;

// lParam of the media message. Its wParam points to a CString, the volume's root with a backslash at its end.
enum MediaEvent : LPARAM { SHCNE_MEDIAINSERTED = 32, SHCNE_MEDIAREMOVED = 64 };

// One window at a time gets the notices; null ends them. Main thread.
void ReceiveSystemNotices(HWND window, UINT mediaMessage);

// What the system's events lead to; tests and simulated devices may call them too, from any thread. The
// notice arrives from the message loop.
void RaiseDeviceNotice();
void RaiseMediaNotice(MediaEvent event, const CString& root);
