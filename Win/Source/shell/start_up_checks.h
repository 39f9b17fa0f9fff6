#pragma once

#include "platform/base/string.h"

// False when the screen shows too few colours and the user doesn't want to go on.
bool CheckColorDepth();

// Warns the user of a computer that is too small. The version names the file with the requirements.
void CheckMemory(const CString& version);
