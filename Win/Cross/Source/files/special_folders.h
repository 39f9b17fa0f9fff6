#pragma once

#include "platform/base/string.h"

// Where the system keeps things for its users and programs. A folder that cannot be found is an empty text.

// By the name that the registry has for it: "AppData", "Local AppData", "My Pictures" or "Desktop".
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
