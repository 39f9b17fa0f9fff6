#pragma once

// Tells the user why the program cannot go on, and ends it: the message loop stops as soon as the caller has
// returned to it. Source file and line help whoever gets the user's report.
void FatalErrorQuit(int line, const char* sourceFile, const char* reason);
