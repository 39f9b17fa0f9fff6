#pragma once

#include "platform/base/string.h"

// Loads, for the rest of the process, the libraries that the section [PreloadDLLS] of "Misc\qzvm.ini" names
// with a value other than 0. The file and relative names count from the given folder, which ends in a
// backslash. Returns how many were loaded; failures are not reported.
int PreloadSystemLibraries(const CString& applicationFolder);
