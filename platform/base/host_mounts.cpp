/*
 * Reads the kernel's mount table, one line for each mount, and picks out folder, type and device.
 * UnescapedHostName then undoes the escapes in folder and device.
 */
#include "platform/base/host_mounts.h"

#include <cstdlib>
#include <fstream>
#include <sstream>

std::string UnescapedHostName(const std::string& text) {
    std::string plain;
    for (std::size_t position = 0; position < text.size(); ++position) {
        // Both forms are four characters long: "\040" is read as octal and "\x20" as hexadecimal,
        // and both give 32, a blank. A backslash with fewer than three characters after it is
        // copied as it is.
        if (text[position] == '\\' && position + 3 < text.size()) {
            const bool hexadecimal = text[position + 1] == 'x';
            const std::string digits = text.substr(position + (hexadecimal ? 2 : 1), hexadecimal ? 2 : 3);
            plain += static_cast<char>(std::strtol(digits.c_str(), nullptr, hexadecimal ? 16 : 8));
            position += 3;
        } else {
            plain += text[position];
        }
    }
    return plain;
}

std::vector<HostMount> ReadHostMounts() {
    std::ifstream list("/proc/self/mountinfo");
    std::vector<HostMount> mounts;
    for (std::string line; std::getline(list, line);) {
        // number, parent, device, root, folder, options, optional fields up to "-", type, device, options
        std::istringstream fields(line);
        std::string skipped;
        HostMount mount;
        fields >> skipped >> skipped >> skipped >> skipped >> mount.folder;
        // The number of optional fields varies, so only the "-" tells where the type follows.
        while (fields >> skipped && skipped != "-") {
        }
        fields >> mount.type >> mount.device;
        // Done after the line is split, as an unescaped blank would cut the name in two.
        mount.folder = UnescapedHostName(mount.folder);
        mount.device = UnescapedHostName(mount.device);
        mounts.push_back(std::move(mount));
    }
    return mounts;
}
