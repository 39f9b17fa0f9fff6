#pragma once

#include <string>
#include <string_view>

#include "engine/foundation/devices/device_id.h"

// Names and serial numbers that a device reports become parts of paths, so they must not hold separators or
// control characters. Each of those becomes "-".
inline std::string MakeSafeDeviceName(std::string_view reported) {
    std::string name(reported);
    for (char& character : name) {
        const auto code = static_cast<unsigned char>(character);
        if (character == '/' || character == '\\' || code < 0x20 || code == 0x7F) character = '-';
    }
    return name;
}

// Such as "SCSI 0-3".
inline std::string GetConnectionName(const CDeviceID& id) {
    return (id.IsFireWire() ? "FireWire " : "SCSI ") + id.GetText();
}
