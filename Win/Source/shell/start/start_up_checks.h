#pragma once

#include "platform/base/string.h"

// Older systems reach the scanner through a driver in this folder. False, after a message to the user, when
// it is missing or too old. Systems without such a folder need none.
bool CheckScannerDriver(const CString& driversFolder);

// False when the screen shows too few colours and the user doesn't want to go on.
bool CheckColorDepth();

// Warns the user of a computer that is too small. The version names the file with the requirements.
void CheckMemory(const CString& version);
