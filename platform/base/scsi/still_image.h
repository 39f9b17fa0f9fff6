// The system's list of installed scanners and cameras.
#pragma once

#include <cstdint>
#include <vector>

#include "platform/base/string.h"

struct StillImageDevice {
    std::uint32_t type = 0;
    // Stays the same when the device is plugged in elsewhere; colour profiles are associated with it.
    CString internalName;
    CString vendor;
    CString description;
    CString portName;
    CString localName;
};

std::vector<StillImageDevice> ListStillImageDevices();
