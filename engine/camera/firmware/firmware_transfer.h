// Moves firmware images into a back. What is to be sent is decided in back_firmware_update.cpp.
#pragma once

#include <cstdint>
#include <span>

#include "engine/camera/protocol/back_codes.h"

class CCameraBackProtocol;
class CProgress;

// Each is the kind of data of its module; the one before it is that of the module's header.
enum FirmwareModuleId : std::uint8_t {
    kModuleBank = 0x3E,
    kModuleCCD = 0x40,
    kModuleLink = 0x42,
    kModuleOSCode = 0x44,
    // Added to an id: the back keeps the module in its flash memory.
    kModuleStore = 0x80,
};

// Sends one module to a back with mode pages, in up to three attempts.
bool WriteDataBlock(CCameraBackProtocol& protocol, std::span<const std::uint8_t> image, std::uint8_t code);

// Sends an old back its images, either of which may be empty, and restarts it after each whole one. A back in
// boot mode cannot be restarted from here: its result is kNotSupported when all was sent. The progress may be
// null.
BackResult DownloadFirmware(CCameraBackProtocol& protocol, std::span<const std::uint8_t> firmware,
                            std::span<const std::uint8_t> fpga, CProgress* progress);
