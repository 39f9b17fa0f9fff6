/*
 * Holds what all transports share: it checks a command's length and direction before the derived
 * class executes it, and keeps the last status, the queued sense errors and the current address.
 * SendCDB and SendData both pass through SendCommand. The bus and connection methods here only
 * record state and reach no hardware.
 */
#include "engine/devices/transport/hw_interface.h"

#include <algorithm>

#include "engine/foundation/application/application_services.h"

namespace {

// The adapter's own address on its bus.
constexpr std::int32_t kHostUnit = 7;
constexpr std::uint8_t kBusyMarker[] = {0xFF, 0xFF, 0xFF, 0xFF};

}  // namespace

ScsiStatus CHWInterface::SendCommand(const Cdb& cdb, std::span<std::uint8_t> data, Completion completion) {
    // A transfer of exactly the limit still goes through.
    if (data.size() <= kLongestScsiTransfer) return Execute(cdb, data, completion);
    DebugLog(kDebugLogAlways, "ERROR! %s of %zu bytes in one transfer", GetCommandName(cdb[0]), data.size());
    // Nothing was moved, so the whole length is left over.
    m_residue = data.size();
    return m_lastStatus = ScsiStatus::Failed;
}

ScsiStatus CHWInterface::SendCDB(std::uint8_t opcode, std::uint32_t address, std::span<std::uint8_t> data,
                                 Completion completion, std::uint8_t byte1) {
    return SendCommand(MakeCdb(opcode, address, static_cast<std::uint32_t>(data.size()), byte1), data,
                       completion);
}

ScsiStatus CHWInterface::SendData(const Cdb& cdb, std::span<const std::uint8_t> data) {
    // Must come before the const_cast: an opcode that reads from the device would write into the
    // caller's constant data. Without data any opcode passes.
    if (!data.empty() && !IsDataOut(cdb[0])) return m_lastStatus = ScsiStatus::Failed;
    return SendCommand(cdb, {const_cast<std::uint8_t*>(data.data()), data.size()}, Completion::Wait);
}

bool CHWInterface::CheckDevice(std::span<std::uint8_t> inquiry) {
    return IsGoodOrTolerated(SendCDB(kHwiInquiry, 0, inquiry));
}

bool CHWInterface::CheckReadBusyMarker(std::uint8_t opcode, std::span<const std::uint8_t> data) {
    // The check is off until SetBusyMarkerCheck turns it on.
    if (m_busyMarkerCheckOff || opcode != kHwiReadExt || data.size() < sizeof kBusyMarker) return false;
    if (!std::ranges::equal(data.first(sizeof kBusyMarker), kBusyMarker)) return false;
    m_lastStatus = ScsiStatus::Busy;
    return true;
}

std::int32_t CHWInterface::PopError() {
    if (m_errors.empty()) return 0;
    const std::int32_t code = m_errors.front();
    m_errors.erase(m_errors.begin());
    return code;
}

void CHWInterface::RemoveError(std::int32_t code) {
    // Removes every occurrence, as PushError also queues duplicates.
    std::erase(m_errors, code);
}

bool CHWInterface::HasError(std::int32_t code) const {
    return std::ranges::find(m_errors, code) != m_errors.end();
}

void CHWInterface::SetDeviceID(const CDeviceID& id) {
    m_deviceID = id;
    // Called for its side effect of selecting the bus; the answer is not used.
    IsDevicePresent(id);
    OnDeviceIDChanged();
}

bool CHWInterface::IsDevicePresent(const CDeviceID& id) {
    if (m_maxBus < 0) return false;
    // Asking about another bus also switches to it.
    if (id.GetBus() != m_currentBus && SetBus(id.GetBus()) != ScsiStatus::Good) return false;
    return id.GetUnit() <= m_maxUnit && id.GetUnit() != kHostUnit;
}

bool CHWInterface::NextDevice() {
    if (m_maxBus < 0 || !m_deviceID.Next(m_maxBus, m_maxUnit)) return false;
    // Selects the new address's bus. True means only that there was a further address, not that a
    // device answers there.
    IsDevicePresent(m_deviceID);
    return true;
}

ScsiStatus CHWInterface::SetBus(std::int32_t bus) {
    m_currentBus = static_cast<std::int16_t>(bus);
    return ScsiStatus::Good;
}

bool CHWInterface::Connect() {
    m_connected = true;
    return true;
}

bool CHWInterface::Disconnect() {
    m_connected = false;
    return true;
}
