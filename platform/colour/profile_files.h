// Colour profiles as files: where the installed ones lie, and whether a file is one.
#pragma once

#include "platform/base/string.h"

// The folder of this user's profiles, without a backslash at its end. It may not exist yet.
CString GetColorDirectory();
bool MakeColorDirectory();
// Where the installed profile of that file name lies. Setups and captures from other systems may spell it in
// another letter case.
CString GetInstalledProfilePath(const CString& fileName);
bool IsColorProfileFile(const CString& path);

// Copies a profile into that folder, where it replaces an older one of the same name. False, with the last
// error set, also for a file that is no profile.
bool InstallColorProfile(const CString& path);
