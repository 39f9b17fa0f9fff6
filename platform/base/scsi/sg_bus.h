// Real devices, through Linux SCSI generic: port N is /dev/sgN. Disks, tapes and optical drives are left out,
// so that no command of ours ever reaches one.
#pragma once

#include <functional>
#include <string>

#include "platform/base/scsi/scsi_bus.h"

class CSgBus final : public CScsiBus {
public:
    using Ioctl = std::function<int(int file, unsigned long request, void* argument)>;

    CSgBus();
    // For tests: other folders, and a stand-in for the system call.
    CSgBus(std::string sysfsFolder, std::string nodeFolder, Ioctl ioctl);

    std::vector<ScsiPortInfo> ListPorts() override;
    std::shared_ptr<CScsiDevice> Open(std::uint32_t number, PortAccess access) override;

private:
    std::string GetDeviceFolder(std::uint32_t number) const;
    std::string GetNode(std::uint32_t number) const;
    bool MayBeImagingDevice(std::uint32_t number) const;
    std::optional<ScsiAddress> ReadAddress(std::uint32_t number);

    std::string m_sysfsFolder;
    std::string m_nodeFolder;
    Ioctl m_ioctl;
    std::mutex m_guard;
    // The host adapters seen so far; an adapter's index is its port number.
    std::vector<unsigned> m_hosts;
};
