// The host's list of mounted volumes.
#pragma once

#include <string>
#include <vector>

struct HostMount {
    std::string folder;
    std::string type;    // such as ext4 or cifs
    std::string device;  // such as /dev/sda1 or //server/share
};

// In the order in which they were mounted: of several at one folder, the last one is seen.
std::vector<HostMount> ReadHostMounts();

// The system writes blanks and the like as \040 in its lists, and as \x20 in names of devices.
std::string UnescapedHostName(const std::string& text);
