#pragma once

#include <array>
#include <atomic>
#include <cstdint>

#include "engine/foundation/application/debug_values.h"
#include "platform/base/string.h"

// What the engine asks of the application (engine/foundation/application/application_services.h) is answered
// from here. ShowStartupStatus and ForwardBatchScanPosition are defined beside the windows that they speak
// to.

// Set once, when the program begins to end. Worker threads and nearly every handler do nothing more then.
void SetAppQuitting(bool quitting = true);
void SetExitPending(bool pending);
void SetServiceMode(bool on);

// Edited in the "Debug values" dialog.
extern std::array<std::atomic<std::uint16_t>, kDebugValueCount> DebugValues;

// The file that holds this code, and the folder of the program: its library may lie in the sub-folder DLLS.
CString GetProgramModulePath();
const CString& GetApplicationFolder();
// Where this user's settings are kept; the application folder when there is no place for them. Folders end in
// a backslash.
const CString& GetSettingsFolder();
// False with a read-only home: the settings folder is a temporary one then.
bool AreSettingsKept();
