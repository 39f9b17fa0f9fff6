#pragma once

#include <utility>

#include "platform/base/string.h"
#include "platform/window/messages/message.h"

// The program runs once for each user. A second instance brings the first one's window to the front, hands
// over the file that it was asked to open, and ends.

// The file to open, from the command line or from a second instance; empty when there is none.
const CString& GetPendingFilePath();
// Shows that file in the preview, and forgets it.
void OpenPendingFile();
void SetPendingFilePath(const CString& path);
// From a second instance. A file that is gone by now changes nothing.
void ReceiveHandedOverPath(const CString& path);

// False when the program runs already; the user has been told or sees its window then. One that is just
// ending is waited for.
bool CheckSingleInstance();
// The running program has come to the front or got the file, so this start was a success.
bool HasHandedOver();
void ReleaseSingleInstance();

// Messages from a second instance to the first one's main frame: to come to the front, and that a file waits
// in the user's links.
extern const UINT kComeToFrontMessage;
extern const UINT kHandOverMessage;

// What one instance leaves for the other: the number of the hand-over message, -1 when nobody listens, and
// the path of the file.
using ShellOpenLink = std::pair<std::int32_t, CString>;
void WriteShellOpenLink(std::int32_t messageId, const CString& path);
ShellOpenLink ReadShellOpenLink();
