#pragma once

#include "Win/Source/shell/app.h"
#include "Win/Source/shell/tool_windows/tool_windows.h"
#include "engine/foundation/application/application_services.h"

// One of the application's tool windows, as its own class. Null before it is made, and while the program
// quits.
template <class Window>
Window* FindToolWindow(ToolWindowId id) {
    return GetApp() && !IsAppQuitting() ? dynamic_cast<Window*>(GetApp()->GetToolWindows().Get(id)) : nullptr;
}
