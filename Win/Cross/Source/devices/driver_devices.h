// The devices that the last search found on the scanner driver's ports, in a list for SCSI and one for
// FireWire, with their open handles. One for the process.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

#include "common/scsi_device.h"
#include "engine/foundation/devices/device_id.h"
#include "platform/base/string.h"

class CScsiPort;

// Shared, so that a record outlives the search that replaces it while somebody still works with it.
struct CDriverDevice {
    enum Kind : std::uint32_t { kScsi = 2, kFireWire = 4 };

    // The number in the port's name.
    std::uint32_t no = 0;
    Kind kind = kScsi;
    std::uint32_t maxBlock = 0;
    CString devName;
    // The still-image service's internal name, if it lists the device.
    CString GUID;
    CString adapterName;
    ScsiAddress scsiInfo;
    // Null while it is closed.
    std::shared_ptr<CScsiPort> handle;

    CDeviceID GetID() const { return {scsiInfo.port, scsiInfo.target}; }
    CString Describe(bool current) const;
    // Falls back to reading only. False, with the last error, when neither works.
    bool Open();
    // False when it was closed already.
    bool Close();
};

class CDriverDevices {
public:
    using Record = std::shared_ptr<CDriverDevice>;
    using List = std::vector<Record>;

    // How long a search waits for one answer of a device.
    static constexpr std::uint32_t kSearchTimeout = 5000;

    static CDriverDevices& Get();

    // The request lock: held around every request and every use of a record. Re-entrant.
    std::unique_lock<std::recursive_mutex> Lock() { return std::unique_lock(m_requestLock); }

    // Probes all ports and replaces both lists; the handles stay open. Tells the user of devices that are
    // there and cannot be used. Main thread only.
    void FindDevices(std::uint32_t maxBlockSize);
    // Makes the next transport that is constructed search anew.
    void SetSearchPending() { m_searchPending = true; }
    bool TakeSearchPending() { return m_searchPending.exchange(false); }

    Record FindDeviceRecord(const CDeviceID& id);
    // The first record with an open handle, FireWire first.
    Record FindOpenRecord();
    List GetList(bool fireWire);
    std::size_t GetDeviceCount(bool fireWire) { return GetList(fireWire).size(); }
    void Remove(const Record& record);
    // Lists a device that the last search has missed, so that the first command after its return opens it
    // again. False when its port has another one by now.
    bool KeepMissing(const Record& record);

    void ReleaseAllHandles();
    // Also empties the lists.
    void ReleaseAllDevices();
    // Returns the first error, or ERROR_SUCCESS.
    std::uint32_t ResetAllBuses();

    // While a camera system's firmware is downloaded, requests are not logged and their device is not looked
    // up again.
    void SetFirmwareDownload(bool running) { m_firmwareDownload = running; }
    bool IsFirmwareDownload() const { return m_firmwareDownload; }

private:
    class Search;

    List GetAll();

    std::recursive_mutex m_requestLock;
    List m_scsi;
    List m_fireWire;
    std::atomic<bool> m_searchPending = false;
    std::atomic<bool> m_firmwareDownload = false;
};
