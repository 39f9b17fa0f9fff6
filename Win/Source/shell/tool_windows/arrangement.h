#pragma once

#include <cstdint>
#include <vector>

class CApp;
class CWnd;

// The number under which the preferences keep the place of the progress window.
constexpr std::int32_t kProgressWindowState = 17;

// For a user who has lost a window: the main window fills the first monitor, and the tool windows are
// cascaded over the picture.
void RearrangeAllWindows(CApp& app);

// In columns from the right edge of the first monitor, none over another. What finds no room stays.
void PlaceSideBySide(std::vector<CWnd*> windows);

// Moves a window to the left of another that it covers, unless it would take the picture's place there.
void KeepBeside(CWnd* window, const CWnd* other);

// Moves a window that stands partly outside the screens, which may be smaller than those of the last time.
void KeepOnScreen(CWnd& window);

enum class ScreenCorner { TopRight, BottomRight, BottomLeft };
// Near that corner of the first monitor, clear of the desktop's bars and the main window's caption.
void PlaceInCorner(CWnd& window, ScreenCorner corner);
