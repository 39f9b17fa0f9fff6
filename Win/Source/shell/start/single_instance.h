#pragma once

#include <vector>

#include "platform/base/string.h"
#include "platform/window/messages/message.h"

// The program runs once for each user. A second instance brings the first one's window to the front, hands
// over the files that it was asked to open, and ends.

// The files to open, from the command line or from later instances. They wait until the preview can show
// them.
void AddPendingFile(const CString& path);
bool HasPendingFiles();
// In the order in which they came.
std::vector<CString> TakePendingFiles();
// What other instances have left since the last call becomes pending.
void ReceiveHandedOverFiles();

// False when the program runs already; the user has been told or sees its window then. One that is just
// starting or ending is waited for.
bool CheckSingleInstance();
// The running program has come to the front or got the file, so this start was a success.
bool HasHandedOver();
void ReleaseSingleInstance();

// Messages from a second instance to the first one's main frame: to come to the front, and that files wait
// there.
extern const UINT kComeToFrontMessage;
extern const UINT kHandOverMessage;

// From now on the first instance hears the others. What one that has ended was given is forgotten.
void ListenForInstances();
