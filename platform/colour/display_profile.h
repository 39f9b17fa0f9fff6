#pragma once

#include "platform/base/string.h"

// The path of the profile of a display: the one that is associated with its name; else, for the primary
// display, the one that the desktop uses; else that of sRGB.
CString GetDisplayProfile(const CString& displayName, bool isPrimary);
// Whether the file was made for that by the program: a copy of what the desktop uses now, or used once.
bool IsCopyOfDisplayProfile(const CString& fileName);
// Whether the desktop has given the primary display another profile since the last call. Main thread.
bool TakeDesktopProfileChange();
