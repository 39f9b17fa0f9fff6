// Colour profiles as files: where the installed ones lie, and whether a file is one.
#pragma once

#include <vector>

#include "platform/base/folder_search.h"
#include "platform/base/string.h"

// The folder of this user's profiles, without a backslash at its end. It may not exist yet.
CString GetColorDirectory();
bool MakeColorDirectory();
// Where a user's own folder cannot be written, profiles that it lacks are read from this one. Main thread, at
// the start.
void SetSpareColorDirectory(const CString& folder);
// Where the installed profile of that file name lies. Setups and captures from other systems may spell it in
// another letter case.
CString GetInstalledProfilePath(const CString& fileName);
// Their files: *.icm, and then *.icc.
std::vector<FoundFile> FindInstalledProfiles();
bool IsColorProfileFile(const CString& path);

// Copies a profile into that folder, where it replaces an older one of the same name. False, with the last
// error set, also for a file that is no profile.
bool InstallColorProfile(const CString& path);
