#pragma once

#include "platform/base/string.h"

// Writes nothing, so that neither a file of the user nor a folder watch is disturbed. False for a missing
// folder.
bool IsFolderWritable(const CString& folder);
