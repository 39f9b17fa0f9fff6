// Where a disk was mounted, an empty folder is left. What went into it would be out of sight as soon as the
// disk is back.
#pragma once

#include "platform/base/string.h"

// False when there is no such folder, or when a disk had been mounted in it that is gone. Remembered between
// runs.
bool HasFolderWithDisk(const CString& folder);
// The Scratchpad is always there. True once when the disk that it was on, or a folder around it, has gone
// since the last call, perhaps in another session.
bool HasScratchpadLostDisk();
// Asks the user about a chosen folder whose disk isn't there. False when another one is to be chosen.
bool ConfirmFolderWithoutDisk(const CString& folder);
