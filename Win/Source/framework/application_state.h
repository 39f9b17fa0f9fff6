#pragma once

#include <array>
#include <atomic>
#include <cstdint>

#include "engine/foundation/application_services.h"
#include "platform/base/string.h"

// What the engine asks of the application (engine/foundation/application_services.h) is answered from here.

// Set once, when the program begins to end. Worker threads and nearly every handler do nothing more then.
void SetAppQuitting(bool quitting = true);
void SetServiceMode(bool on);

// Edited in the "Debug values" dialog.
extern std::array<std::atomic<std::uint16_t>, kDebugValueCount> DebugValues;

// Windows of the shell that show what the engine tells: the one of the program's start, and the batch scan's.
// Null while there is none.
void SetStartupStatusWindow(void (*show)(const char* text));
void SetBatchScanWindow(void (*show)(std::uint32_t position, std::uint32_t rangeStart,
                                     std::uint32_t rangeEnd));

// The file that holds this code, and the folder of the program: its library may lie in the sub-folder DLLS.
CString GetProgramModulePath();
const CString& GetApplicationFolder();
// Where this user's settings are kept; the application folder when there is no place for them. Folders end in
// a backslash.
const CString& GetSettingsFolder();
// False with a read-only home: the settings folder is a temporary one then.
bool AreSettingsKept();
