// Makes windows from dialog templates.
#pragma once

#include <functional>

#include "platform/window/window.h"

struct DialogTemplate;

// The window takes `object`; each control gets one of its own until the program attaches another. Not shown
// yet.
bool MakeDialogWindow(const DialogTemplate& dialog, CWnd& object, CWnd* parent);

// One more control, with that font; the window's number, place and style are in `create`.
NativeWindow* MakeControlWindow(CREATESTRUCT& create, CFont* font);

// Makes a window (with its owner as argument) and shows it until EndModalLoop, with the owner disabled.
// Returns what that was given, -1 when the window could not be made. The window is destroyed in any case.
int RunModalDialog(CWnd* owner, CWnd& dialog, const std::function<bool(CWnd*)>& make);
// The one that waits for the user, the innermost; null when there is none.
HWND GetModalDialog();
