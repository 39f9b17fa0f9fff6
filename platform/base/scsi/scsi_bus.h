// The numbered ports behind which scanners and camera backs may be: the host's SCSI generic nodes, or the
// simulated devices that LUMIVISTA_SIMULATE names.
#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "common/scsi_device.h"

enum class PortAccess { ReadWrite, ReadOnly };

struct ScsiPortInfo {
    std::uint32_t number = 0;
    ScsiIdentity identity;
    // What the user knows it by, such as "/dev/sg2".
    std::string hostName;
};

class CScsiBus {
public:
    virtual ~CScsiBus() = default;

    // In the order of their numbers; also those that the user may not open.
    virtual std::vector<ScsiPortInfo> ListPorts() = 0;
    // Null on failure; the last error is ERROR_FILE_NOT_FOUND for a port without a device.
    virtual std::shared_ptr<CScsiDevice> Open(std::uint32_t number, PortAccess access) = 0;
    // Why the bus has no devices, for the user. Reported once.
    virtual std::string TakeError() { return {}; }

    static CScsiBus& Get();
    // Not owned; null brings the system's back.
    static void Replace(CScsiBus* bus);
};

class CSimulatedBus final : public CScsiBus {
public:
    // Loads the simulators' library and attaches the devices of a list such as "scanner,back3".
    void AttachNamed(const std::string& names);
    void Attach(std::shared_ptr<CPluggableScsiDevice> device);

    std::vector<ScsiPortInfo> ListPorts() override;
    std::shared_ptr<CScsiDevice> Open(std::uint32_t number, PortAccess access) override;
    std::string TakeError() override;

private:
    std::mutex m_guard;
    std::vector<std::shared_ptr<CPluggableScsiDevice>> m_devices;
    std::string m_error;
};
