// Puts simulated devices behind the scanner ports for as long as it lives, in place of whatever the machine
// has.
//
//     SimulatedDevices devices;
//     auto& scanner = devices.Attach<CSimulatedScanner>(ScannerSetup{.film = Film::Negative});
//     scanner.Inject({.kind = Fault::Kind::Unplug, .after = 17});
#pragma once

#include "platform/base/scsi/scsi_bus.h"
#include "simulators/simulated_device.h"

class SimulatedDevices {
public:
    SimulatedDevices() { CScsiBus::Replace(&m_bus); }
    ~SimulatedDevices() { CScsiBus::Replace(nullptr); }

    // Devices get the ports 0, 1, ... and the units 1, 2, ... of bus 0.
    template <class Device, class... Arguments>
    Device& Attach(Arguments&&... arguments) {
        const auto device = std::make_shared<Device>(std::forward<Arguments>(arguments)...);
        m_bus.Attach(device);
        return *device;
    }

private:
    CSimulatedBus m_bus;
};
