#pragma once

#include <span>

#include "platform/base/string.h"

// Moves files into the recycle bin, or deletes them for good, without asking. Returns 0 when all are gone, -1
// for an empty list, otherwise the system's error number of the first that stayed; the others are still
// tried. A file that the bin can't take is never deleted instead.
int RecycleFiles(std::span<const CString> paths, bool permanent);
