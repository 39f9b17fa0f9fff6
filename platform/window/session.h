// The program's place in the user's session: whether there is a display, and ends that come from outside.
#pragma once

#include <functional>

// Whether the windows are drawn into memory, for tests (QT_QPA_PLATFORM=offscreen).
bool IsOffscreen();
// Why windows can't be shown, for the terminal; null when they can. To be asked before StartWindowSystem,
// which cannot do without a display.
const char* WhyNoWindows();

// From now on SIGTERM, SIGINT, SIGHUP and the session's request to quit give the main window the Exit
// command, as soon as there is one. `store` is called before: it writes what the user has done, whatever
// window is open, and asks nothing, since there may be nobody to answer. It is also called when the session
// is only saved. A second SIGTERM or SIGINT ends the process at once after it, and so does the end of the
// display. Main thread.
//
// Soon after the program's answer the session is over, whatever still works. When `isUnwelcome` says that
// this would cost something, `confirm` asks, as long as it takes, and returns whether the session may end.
void FollowSession(std::function<void()> store, std::function<bool()> isUnwelcome = {},
                   std::function<bool()> confirm = {});

// In one of these ways, and the user has not refused since. Nobody may be there.
bool IsAskedToEnd();

// The user wants to go on: the next SIGTERM or SIGINT is a first one again.
void RefuseToEnd();

// The program has ended by itself.
void LeaveSession();
