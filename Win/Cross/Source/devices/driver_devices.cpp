/*
 * Opens and closes the ports of single device records and keeps the two process-wide lists of
 * those records. The public methods that read or change the lists take the recursive request lock
 * themselves, while GetAll relies on its callers here holding it. Lookups hand out shared records
 * and copied lists, so a caller may keep a record after it has left the lists, but must hold the
 * lock while it uses one.
 */
#include "Win/Cross/Source/devices/driver_devices.h"

#include <algorithm>

#include "Win/Cross/Source/devices/device_log.h"
#include "platform/base/error.h"
#include "platform/base/scsi/scsi_port.h"

CString CDriverDevice::Describe(bool current) const {
    return FormatText("No:%d Cur:%s Prot:%s Maxblck:%d devName:%s GUID:%s adapterName:%s Bus:%d Target:%d\n",
                      {no, current ? "Yes" : "No", GetID().IsFireWire() ? "FireWire IOCtl" : "SCSI IOCtl",
                       maxBlock, devName, GUID, adapterName, scsiInfo.port, scsiInfo.target});
}

bool CDriverDevice::Open() {
    if (handle) Close();
    handle = CScsiPort::Open(no, PortAccess::ReadWrite);
    // A missing port ends the attempt at once. Any other error, such as a refused write access, is
    // logged and followed by a second try that only asks for reading.
    if (handle || GetLastError() == ERROR_FILE_NOT_FOUND) return handle != nullptr;
    LogDevice("ERROR! IOCTL_InitDevice - cannot open %s err:%d", adapterName, GetLastError());
    handle = CScsiPort::Open(no, PortAccess::ReadOnly);
    return handle != nullptr;
}

bool CDriverDevice::Close() {
    if (!handle) {
        LogDevice("2.IOCTL_TermDevice - handle is NULL no:%d addr:%x", no, this);
        return false;
    }
    // Drops just this record's share. An asynchronous request that holds the same port keeps it
    // open until it is done.
    handle.reset();
    LogDevice("1.IOCTL_TermDevice - succeeded closing handle no:%d addr:%x", no, this);
    return true;
}

CDriverDevices& CDriverDevices::Get() {
    // Never destroyed, so the references that transports hold stay valid until the process ends.
    static auto& devices = *new CDriverDevices;
    return devices;
}

CDriverDevices::Record CDriverDevices::FindDeviceRecord(const CDeviceID& id) {
    const auto lock = Lock();
    for (const List* list : {&m_scsi, &m_fireWire}) {
        const auto found = std::ranges::find(*list, id, &CDriverDevice::GetID);
        if (found != list->end()) return *found;
    }
    return nullptr;
}

CDriverDevices::Record CDriverDevices::FindOpenRecord() {
    const auto lock = Lock();
    for (const Record& record : GetAll()) {
        if (record->handle) return record;
    }
    return nullptr;
}

CDriverDevices::List CDriverDevices::GetList(bool fireWire) {
    const auto lock = Lock();
    return fireWire ? m_fireWire : m_scsi;
}

CDriverDevices::List CDriverDevices::GetAll() {
    List all = m_fireWire;
    all.insert(all.end(), m_scsi.begin(), m_scsi.end());
    return all;
}

void CDriverDevices::Remove(const Record& record) {
    const auto lock = Lock();
    std::erase(m_scsi, record);
    std::erase(m_fireWire, record);
}

bool CDriverDevices::KeepMissing(const Record& record) {
    const auto lock = Lock();
    const List all = GetAll();
    // The port number decides, not the address: if the search has listed port 2 again, a former
    // record of port 2 is refused.
    if (std::ranges::count(all, record->no, &CDriverDevice::no) > 0) return false;
    (record->GetID().IsFireWire() ? m_fireWire : m_scsi).push_back(record);
    return true;
}

void CDriverDevices::ReleaseAllHandles() {
    const auto lock = Lock();
    for (const Record& record : GetAll()) {
        if (record->handle) record->Close();
    }
}

void CDriverDevices::ReleaseAllDevices() {
    const auto lock = Lock();
    // Closing comes before clearing because others may still share the records, which would
    // otherwise keep their handles open.
    ReleaseAllHandles();
    m_scsi.clear();
    m_fireWire.clear();
}

std::uint32_t CDriverDevices::ResetAllBuses() {
    const auto lock = Lock();
    std::uint32_t firstError = ERROR_SUCCESS;
    for (const Record& record : GetAll()) {
        if (!record->handle) continue;
        const std::uint32_t error = record->handle->ResetBus() ? ERROR_SUCCESS : GetLastError();
        LogDevice("Error = 0x%x\r\n", error);
        LogDevice("Exit BusReset = %d\r\n", error);
        // A failure doesn't stop the loop. With the results 0, 5 and 31, all three buses are reset
        // and 5 is returned.
        if (firstError == ERROR_SUCCESS) firstError = error;
    }
    return firstError;
}
