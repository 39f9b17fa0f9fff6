// What belongs to the whole desktop: keys and mouse at this moment, cursor, screens, clipboard, sizes.
#pragma once

#include <string>
#include <vector>

#include "platform/base/string.h"
#include "platform/window/drawing/icons.h"
#include "platform/window/geometry.h"
#include "platform/window/messages/message.h"
#include "platform/window/window_constants.h"

// Whether a key or mouse button is held (GetKeyState). While the program handles input, or a message that was
// posted for it, that means at the moment of that input, however long it has waited. From any thread, and
// before the first window exists.
bool IsKeyDown(int virtualKey);
bool IsKeyToggled(int virtualKey);
// The button for the index finger: the right one when the user swapped them.
bool IsPrimaryButtonDown();

// Shows a cursor until the mouse moves into another window or WM_SETCURSOR sets another one. Returns the
// former.
HCURSOR SetCursor(HCURSOR cursor);
CPoint GetCursorPos();
// Where the mouse was on the screen at its last message.
CPoint GetMessagePos();
void ReleaseCapture();
void MessageBeep(UINT type = 0xFFFFFFFF);

// Shows the hourglass while it lives, also during long work without messages.
class CWaitCursor {
public:
    CWaitCursor();
    ~CWaitCursor();
    void Restore();  // after something else changed the cursor
};

struct Monitor {
    CRect bounds;    // the primary one starts at 0, 0
    CRect workArea;  // without task bars
    bool primary = false;
    CString name;
};
// Answered from a copy that the main thread keeps, so worker threads may ask too.
std::vector<Monitor> GetMonitors();
Monitor MonitorFromPoint(CPoint screen);
Monitor MonitorFromRect(const CRect& screen);
Monitor MonitorFromWindow(const CWnd* window);
CRect GetPrimaryScreenRect();
CRect GetVirtualScreenRect();
int GetScrollBarWidth();

class Clipboard {
public:
    static bool HasText();
    static CString GetText();
    static void SetText(const char* text);
};
