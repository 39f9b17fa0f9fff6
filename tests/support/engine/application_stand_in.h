#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "engine/foundation/application/application_services.h"
#include "engine/foundation/application/debug_values.h"
#include "engine/foundation/streams/file_spec.h"

// What the engine's tests have in place of the application. A test sets what the engine shall be told, and
// looks at what the engine said. Made anew for each test by ResetApplicationStandIn().
struct ApplicationStandIn {
    std::array<std::uint16_t, kDebugValueCount> debugValues{};
    bool quitting = false;
    bool serviceMode = false;
    std::map<std::int32_t, std::string> texts;
    CFileSpec applicationFolder;
    CFileSpec settingsFolder;

    std::uint32_t batchScanPosition = 0;
    std::vector<std::string> logLines;
    std::vector<std::string> messages;
};

ApplicationStandIn& GetApplicationStandIn();
void ResetApplicationStandIn();
