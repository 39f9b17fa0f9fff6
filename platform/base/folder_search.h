// Lists a folder.
#pragma once

#include <vector>

#include "platform/base/file_system.h"
#include "platform/base/string.h"

struct FoundFile : FileInformation {
    CString name;
    CString path;
};

// What matches a pattern such as C:\Scans\*.tif, in the order of the names, without regard to letter case;
// *.* matches every name. A link to a folder is listed as a file, so that nobody who walks or removes a tree
// gets out of it. Empty, with the last error set, when nothing is found.
std::vector<FoundFile> SearchFolder(const CString& pattern);

// With * and ?, without regard to letter case.
bool MatchesPattern(const CString& name, const CString& pattern);
