#pragma once

#include "platform/base/string.h"

struct MemoryStatus;

// One line for each figure.
CString DescribeMemory(const MemoryStatus& status);

// Texts about the computer, for the log. With `log` they are written there too. Empty when the system doesn't
// tell.
CString GetMemoryReport(bool log = false);
CString GetHardwareReport(bool log = false);

// Restarting the computer is the desktop's business on this host: the program never has the right, and both
// return false. Callers then ask the user to do it.
bool EnableShutdownPrivilege();
bool RebootWindows();
