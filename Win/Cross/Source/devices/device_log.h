#pragma once

#include "Win/Cross/Source/diagnostics/debug_log.h"
#include "engine/foundation/application/application_services.h"

// A line about device commands in the debug log. Costs next to nothing while the log is off: every command
// writes several.
template <typename... Arguments>
void LogDevice(const char* format, const Arguments&... arguments) {
    if (IsDebugLogEnabled())
        DebugLog(kDebugLogDeviceCommands, "%s",
                 FormatText(format, {FormatArgument(arguments)...}).String().c_str());
}
