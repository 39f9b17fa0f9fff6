#pragma once

#include "platform/base/string.h"

// Where the system keeps things for its users and programs. A folder that cannot be found is an empty text.

// By the system's own name for it: "AppData", "Local AppData", "Personal", "My Pictures", "Desktop". The
// registry may name another place than the usual one.
CString GetShellFolderPath(const CString& name);
// Without a backslash at its end.
CString GetApplicationDataFolder();
// Where captures lie unless the user chose another folder.
CString GetScratchpadFolder();

// The folder of the system's libraries and drivers. This host has none that the program could use.
CString GetSystemFolder();
CString GetDriversFolder();
bool IsQuickTimeInstalled();

// "LumiVista"; the name of its folder among the user's settings, too.
CString GetProductName();
