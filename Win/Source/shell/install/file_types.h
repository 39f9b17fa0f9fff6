#pragma once

// Makes the program's files known to the system.

// At every start: a raw capture file gets its icon, and opens from the file manager, unless the user has
// deregistered the program.
void RegisterFileTypes();

// Commands of the preferences; both ask the user and report the result.
bool RunShellHandlerCommand(bool doRegister);
void ChooseQvxViewer();
