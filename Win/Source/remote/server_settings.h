#pragma once

#include <cstdint>
#include <string>

// What the remote-control server keeps in "QZRPServer.ini" among the user's settings. Whether it ran is not
// among it: only the user starts it.
struct ServerSettings {
    static ServerSettings Load();
    bool Save() const;

    std::uint16_t port = 6000;
    // Otherwise only programs on this computer can connect.
    bool acceptsOtherComputers = false;
    // From HashPassword; empty until the user has set one.
    std::string passwordHash;
    bool logsContents = false;
    bool isWindowOpen = false;
};
