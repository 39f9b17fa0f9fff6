#pragma once

#include <cstdint>

class CApp;

// The number under which the preferences keep the place of the progress window.
constexpr std::int32_t kProgressWindowState = 17;

// For a user who has lost a window: the main window fills the first monitor, and the tool windows are
// cascaded over the picture.
void RearrangeAllWindows(CApp& app);
