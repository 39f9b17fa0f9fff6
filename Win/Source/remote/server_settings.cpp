/*
 * Loads and saves the server's settings as one section of an ini file in the settings folder. Load
 * starts from the defaults in the struct and replaces what the file provides; Save writes all the
 * values together. Both spell out the same keys, so a new setting has to be added to each.
 */
#include "Win/Source/remote/server_settings.h"

#include "Win/Cross/Source/settings/ini_file.h"
#include "Win/Source/framework/application_state.h"
#include "engine/foundation/application/constants.h"
#include "platform/base/file_system.h"

namespace {

constexpr const char* kSection = "Server";

std::string GetIniPath() {
    return (GetSettingsFolder() + kRemoteServerIniFileName).String();
}

}  // namespace

ServerSettings ServerSettings::Load() {
    ServerSettings settings;
    LTCIniFile file(GetIniPath());
    // A file that can't be loaded leaves the defaults.
    if (!file.Load()) return settings;
    // Earlier versions left it readable.
    MakeFilePrivate(GetIniPath());
    const std::int32_t port = file.GetInt(kSection, "Port", 0);
    // A missing or impossible port, such as 0 or 70000, leaves the default of 6000.
    if (port > 0 && port <= UINT16_MAX) settings.port = static_cast<std::uint16_t>(port);
    settings.acceptsOtherComputers = file.GetInt(kSection, "AcceptOtherComputers", 0) != 0;
    settings.passwordHash = file.GetString(kSection, "PasswordHash", "");
    settings.logsContents = file.GetInt(kSection, "LogContents", 0) != 0;
    settings.isWindowOpen = file.GetInt(kSection, "WindowOpen", 0) != 0;
    return settings;
}

bool ServerSettings::Save() const {
    LTCIniFile file(GetIniPath(), true);
    // While it is still empty. What replaces it takes over its rights.
    MakeFilePrivate(GetIniPath());
    // The flags are written as 0 or 1, which Load turns back by comparing with 0.
    return file.Load() &&
           file.WriteSection(kSection, {
                                           "Port=" + std::to_string(port),
                                           "AcceptOtherComputers=" + std::to_string(acceptsOtherComputers),
                                           "PasswordHash=" + passwordHash,
                                           "LogContents=" + std::to_string(logsContents),
                                           "WindowOpen=" + std::to_string(isWindowOpen),
                                       });
}
