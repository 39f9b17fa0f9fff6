// The program's place in the user's session: whether there is a display, and requests to end.
#pragma once

// To be asked before StartWindowSystem, which cannot do without one.
bool HasDisplay();

// From now on SIGTERM, SIGINT, SIGHUP and logging out give the main window the Exit command, as soon as there
// is one. The same signal a second time ends the process at once. Main thread.
void AskForExitOnSystemRequest();
