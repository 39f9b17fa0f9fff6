// Folders that the system provides for each user. All paths end without a backslash, except that of the
// temporary folder, to which names are appended directly.
#pragma once

#include "platform/base/string.h"

enum class KnownFolder {
    ApplicationData,       // settings
    LocalApplicationData,  // larger data of programs
    Documents,
    Pictures,
    Desktop,
};

// Empty when the user has no home. The folders for data are made when they are missing.
CString GetKnownFolder(KnownFolder folder);

// A folder with room for large files that only this user may enter; made when it is missing.
CString GetTemporaryFolder();

// A new folder inside the temporary one, which is removed with its contents when the process ends. Ends in a
// backslash.
CString MakeFolderForThisRun();
