// The list of devices that the user can choose from: those found on the buses, those remembered by their
// settings folder, and virtual ones when nothing answers. Selecting one hands its transport to the scanner or
// the camera. The preview window owns it; main thread only.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "engine/capture/devices/device.h"
#include "engine/devices/transport/scsi.h"
#include "engine/foundation/devices/device_id.h"
#include "engine/foundation/streams/streamable.h"

class CPlanesLease;

class CDeviceManager : public CStreamable {
public:
    static constexpr std::int32_t kNoDevice = -1;

    // Neither is owned, and both must outlive the manager. Null: devices of that kind are not listed.
    CDeviceManager(CScannerSCSI* scanner, CCamera* camera);
    ~CDeviceManager() override;

    // Replaces the whole list; pointers to its devices become invalid. The selected device stays selected if
    // it is found again. When the preferred address answers, no other is tried.
    virtual void Rescan(bool addVirtual, const CDeviceID* preferred = nullptr);

    std::int32_t GetCount() const { return static_cast<std::int32_t>(m_devices.size()); }
    // Null outside the list.
    CDevice* GetDevice(std::int32_t index) const;
    std::int32_t FindDeviceIndex(const CDeviceID& id) const;
    // The first device of the same kind and name.
    std::int32_t FindDeviceByName(const CDevice& device) const;

    std::int32_t GetSelectedIndex() const { return m_selected; }
    CDevice* GetSelectedDevice() const { return GetDevice(m_selected); }
    void Select(std::int32_t index);
    // False when there is no such device.
    bool Reselect(const CDeviceID& id);
    bool SelectFirstWithTransport();
    // The selected device. But where a virtual one stands in for the preferred one, that, once it is back.
    std::int32_t GetIndexToPropose() const;
    // The user has chosen the selected device.
    void ConfirmSelection() { m_preferred.reset(); }
    // Applies the device's colour profile.
    virtual void OnSelectionChanged(std::int32_t index, bool force);

    bool IsKindAllowed(DeviceKind kind) const;
    void SetCameraAllowed(bool allowed) { m_cameraAllowed = allowed && m_cameraEngine; }
    void SetScannerAllowed(bool allowed) { m_scannerAllowed = allowed && m_scannerEngine; }

    // --- Devices that come and go ---

    // True when a new search ran.
    virtual bool DeviceArrived(const CDeviceID& id);
    virtual void DeviceRemoved(const CDeviceID& id);
    virtual void DeviceReconnected(const CDeviceID& id);
    void DeviceRemovedOnAllTransports(const CDeviceID& id);
    bool TestAndClearListChanged();
    void SetAutoRescan(bool on) { m_autoRescan = on; }
    void SetRescanning(bool rescanning);

    // --- Settings folders ---

    virtual CFileSpec GetDevicesFolder();
    // The devices folder itself for null.
    CFileSpec GetDeviceFolder(const CDevice* device);
    // For when a back has been identified and its name is known at last.
    void RefreshDeviceFolder(CDevice& device);
    // Asks the selected scanner who it is: another one may have been put on its cable since the last search.
    void RefreshSelectedScanner();

protected:
    struct Identity {
        DeviceKind kind;
        std::string name;
        std::string modelName;
    };

    virtual std::vector<std::string> ListDeviceFolders() = 0;
    // Null when there is no way to reach devices.
    virtual std::unique_ptr<CHWInterface> CreateInterface(const CDeviceID& id) = 0;
    virtual void PrepareDeviceFolder(const CFileSpec& folder) = 0;
    virtual bool CanSearchFireWire() const { return true; }
    // A scanner of another model has taken the device's place.
    virtual void OnModelExchanged(const CDevice&, const std::string& /*product*/) {}
    virtual bool CanSearchBus5() const { return false; }

    // True when a device was added.
    virtual bool SearchBuses(const std::optional<CDeviceID>& preferred);
    bool Probe(const CDeviceID& start, bool iterate, bool stopAtFirst);
    // Also for a device that doesn't answer at the moment.
    std::unique_ptr<CDevice> MakeDevice(const CDeviceID& id, const Identity& identity);
    // Returns its index.
    std::int32_t AddDevice(std::unique_ptr<CDevice> device);
    std::int32_t FindDevice(const std::function<bool(const CDevice&)>& matches) const;
    // The scanner or camera composes the profile's device name from the name and the variant, which may be
    // null.
    void ApplyDeviceProfile(const CDevice& device, const std::string& name, const char* variant, bool force);

private:
    std::unique_ptr<CPlanesLease> TakePlanes() const;
    std::unique_ptr<CDevice> ProbeDevice(CHWInterface& probe);
    std::optional<Identity> IdentifyDevice(CHWInterface& probe, const InquiryData& inquiry);
    void TellOfUnusableDevices();
    bool IsForScannersOnly() const;
    void AddRememberedDevices();
    void AddVirtualDevice(DeviceKind kind);
    void GiveFolder(CDevice& device);

    std::vector<std::unique_ptr<CDevice>> m_devices;
    // What the search at hand has to tell the user. It may come to the same device more than once.
    std::set<std::string> m_complaints;
    // The last search has found a scanner that cannot be used now.
    bool m_missesScanner = false;
    std::int32_t m_selected = kNoDevice;
    // By the last search that was to find a certain one, until the user chooses.
    std::optional<CDeviceID> m_preferred;
    CScannerSCSI* m_scannerEngine;
    CCamera* m_cameraEngine;
    bool m_cameraAllowed;
    bool m_scannerAllowed;
    bool m_listChanged = false;
    bool m_autoRescan = true;
    bool m_rescanning = false;
};
