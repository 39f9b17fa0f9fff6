/*
 * Describes each port of the current bus as an installed scanner, with names built from the vendor
 * and product that the device reports.
 */
#include "platform/base/scsi/still_image.h"

#include <map>

#include "platform/base/scsi/scsi_port.h"

std::vector<StillImageDevice> ListStillImageDevices() {
    constexpr std::uint32_t kScannerType = 0x10000;
    std::vector<StillImageDevice> devices;
    std::map<std::string, int> countOfName;
    for (const auto& [number, identity, hostName] : CScsiBus::Get().ListPorts()) {
        const std::string name = identity.vendor + " " + identity.product;
        // Equal names are told apart in the order of the ports: two devices "ACME S1" become "ACME
        // S1" and "ACME S1 #2".
        const int count = ++countOfName[name];
        devices.push_back({.type = kScannerType,
                           .internalName = count == 1 ? name : name + " #" + std::to_string(count),
                           .vendor = identity.vendor,
                           .description = identity.product,
                           .portName = GetScannerPortName(number),
                           .localName = name + " (" + hostName + ")"});
    }
    return devices;
}
