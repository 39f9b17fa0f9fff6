// The program's place in the user's session: whether there is a display, and requests to end.
#pragma once

// Whether the windows are drawn into memory, for tests (QT_QPA_PLATFORM=offscreen).
bool IsOffscreen();
// Why windows can't be shown, for the terminal; null when they can. To be asked before StartWindowSystem,
// which cannot do without a display.
const char* WhyNoWindows();

// From now on SIGTERM, SIGINT, SIGHUP and logging out give the main window the Exit command, as soon as there
// is one. The same signal a second time ends the process at once. Main thread.
void AskForExitOnSystemRequest();
