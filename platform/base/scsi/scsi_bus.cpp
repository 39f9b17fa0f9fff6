/*
 * Decides which bus the process talks to and runs the simulated one. Get prefers a bus set by
 * Replace; without one it makes the system's bus on first use, as LUMIVISTA_SIMULATE demands. On
 * the simulated bus a port's number is the device's index in m_devices, which only grows, so a
 * number keeps its meaning. m_guard covers that list and the pending error text.
 */
#include "platform/base/scsi/scsi_bus.h"

#include <atomic>
#include <cstdlib>
#include <utility>

#include "platform/base/error.h"
#include "platform/base/library.h"
#include "platform/base/path.h"
#include "platform/base/scsi/sg_bus.h"

namespace {

std::atomic<CScsiBus*> replacement = nullptr;

// An unset or empty variable means the real devices. "none" gives a simulated bus without devices
// and doesn't load the library.
CScsiBus* MakeSystemBus() {
    const char* variable = std::getenv("LUMIVISTA_SIMULATE");
    const std::string names = variable ? variable : "";
    if (names.empty()) return new CSgBus;
    auto* bus = new CSimulatedBus;
    if (names != "none") bus->AttachNamed(names);
    return bus;
}

// It lies beside the application's library, which is in the folder DLLS of the programs. It stays loaded,
// because its devices live as long as the process.
CreateSimulatedDevicesFunction* LoadSimulators() {
    static auto& library = *new CLibrary;
    const PathParts module = SplitPath(GetModuleFileName(&replacement));
    const CString folder = module.drive + module.directory;
    if (!library.IsLoaded() && !library.Load(folder + "Simulators.dll"))
        library.Load(folder + "DLLS\\Simulators.dll");
    return library.GetEntry<CreateSimulatedDevicesFunction>(kCreateSimulatedDevices);
}

}  // namespace

CScsiBus& CScsiBus::Get() {
    // Looked up on each call, so Replace also takes effect after the system's bus has been made.
    // That bus is never destroyed.
    if (CScsiBus* bus = replacement) return *bus;
    static CScsiBus& system = *MakeSystemBus();
    return system;
}

void CScsiBus::Replace(CScsiBus* bus) {
    replacement = bus;
}

void CSimulatedBus::AttachNamed(const std::string& names) {
    std::vector<std::shared_ptr<CPluggableScsiDevice>> devices;
    std::string error;
    if (auto* create = LoadSimulators())
        create(names, devices, error);
    else
        error = "LUMIVISTA_SIMULATE is set, but the library DLLS/Simulators.so could not be loaded.";

    // Attach locks m_guard itself, and a std::mutex can't be locked twice by one thread, so the
    // lock below comes after this loop.
    for (auto& device : devices)
        Attach(std::move(device));
    const std::lock_guard lock(m_guard);
    m_error = error;
}

void CSimulatedBus::Attach(std::shared_ptr<CPluggableScsiDevice> device) {
    const std::lock_guard lock(m_guard);
    // The first device gets target 1. Counting and adding under one lock keeps two devices from
    // getting the same target.
    device->SetTarget(static_cast<std::uint8_t>(m_devices.size() + 1));
    m_devices.push_back(std::move(device));
}

std::vector<ScsiPortInfo> CSimulatedBus::ListPorts() {
    const std::lock_guard lock(m_guard);
    std::vector<ScsiPortInfo> ports;
    for (std::uint32_t number = 0; number < m_devices.size(); ++number) {
        // A device without an identity is left out but keeps its number: when the second of three
        // has none, ports 0 and 2 are listed.
        if (const auto identity = m_devices[number]->GetIdentity())
            ports.push_back({number, *identity, "simulated " + std::to_string(number)});
    }
    return ports;
}

std::shared_ptr<CScsiDevice> CSimulatedBus::Open(std::uint32_t number, PortAccess) {
    const std::lock_guard lock(m_guard);
    if (number < m_devices.size() && m_devices[number]->GetIdentity()) return m_devices[number];
    SetLastError(ERROR_FILE_NOT_FOUND);
    return nullptr;
}

std::string CSimulatedBus::TakeError() {
    const std::lock_guard lock(m_guard);
    return std::exchange(m_error, {});
}
