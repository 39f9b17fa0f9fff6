// The raw capture files, and the pictures of a batch save, that are being written. They are noted in the
// registry, so that the next start can remove what a crash left of them.
#pragma once

#include "platform/base/string.h"

void NoteUnfinishedFile(const CString& path);
void ForgetUnfinishedFile(const CString& path);
// For the start, when no other program of this user is running.
void RemoveUnfinishedFiles();
