// The desktop's trash.
#pragma once

#include "platform/base/string.h"

// The desktop can restore the file or folder from there. False, with the last error set, when the volume has
// no place for it: it then stays where it is and is never deleted instead.
bool MoveToRecycleBin(const CString& path);
