// The values that a camera body's firmware demands before it lets itself be replaced. They don't come with
// the program: service puts them into "BodyFirmwareKeys.txt" in the firmware folder, in hexadecimal, as
//
//     FlashUnlock=...  GuardValue=...  GuardAddress=...  DownloadRequest=...
//
// separated by white space. The two values are sent low byte first. The request is written as it is sent: the
// command, then its three parameters.
#pragma once

#include <cstdint>
#include <optional>

#include "engine/camera/firmware/kvp_package.h"

struct BodyFirmwareKeys {
    std::uint32_t flashUnlock = 0;
    // Writing this there tells the body that its new program is whole.
    std::uint16_t guardValue = 0;
    std::uint32_t guardAddress = 0;
    // The second of the two requests that make a running body ready for a download.
    ModuleRequest downloadRequest;
};

// Null unless all of them are there.
std::optional<BodyFirmwareKeys> LoadBodyFirmwareKeys();
