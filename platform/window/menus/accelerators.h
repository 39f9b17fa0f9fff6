// Keyboard shortcuts: key messages become commands before the focused control sees them.
#pragma once

#include <cstdint>

class CWnd;
struct AcceleratorTemplate;
struct MSG;

using HACCEL = const AcceleratorTemplate*;

// From the resources, which keep it; null when there is none with this number.
HACCEL LoadAccelerators(std::int32_t resourceId);

// Sends the command of a key-down message to the window. True when the key is one of the table's, also
// when the command's menu item is greyed and nothing was sent.
bool TranslateAccelerator(CWnd* target, HACCEL accelerators, const MSG* message);
