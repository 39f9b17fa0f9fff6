// The files in the "Firmware" folder.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

class CStream;

// Where a back reports a version for such a file, this is also its IdentKind.
enum class FirmwareKind : std::int32_t {
    kOldFirmware = 0,
    kOldFpga = 1,
    kOldSecondFpga = 2,
    kOSCode = 3,
    kBank = 4,
    kLink = 5,
    kCCD = 6,
    kFirstChineseFont = 7,
    kEditionOSCode = 11,
    kEditionFpga = 12,
    kEditionCygnalA = 13,
    kEditionCygnalB = 14,
    kEditionDsp = 15,
    kEditionCpld = 17,
};

const char* GetFirmwareFileName(FirmwareKind kind);
// Empty when the file is missing or cannot be read whole.
std::vector<std::uint8_t> LoadFirmwareFile(FirmwareKind kind);
// Null when there is no file of that name; empty when it cannot be read whole.
std::optional<std::vector<std::uint8_t>> ReadFirmwareFolderFile(const std::string& name);
// Empty when the stream cannot be read to its end, or is far too long for any firmware.
std::vector<std::uint8_t> ReadWholeFirmware(CStream& stream);
