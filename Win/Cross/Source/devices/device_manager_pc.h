// The device manager of this platform: which transport reaches the devices, where their settings folders lie,
// and under which name colour management knows them.
#pragma once

#include <optional>

#include "Win/Cross/Source/devices/driver_devices.h"
#include "engine/capture/devices/device_manager.h"
#include "platform/base/string.h"

class CPreferencesPC;
class CProgress;

class CDeviceManagerPC : public CDeviceManager {
public:
    // None of the three is owned; each may be null, and must else outlive the manager.
    CDeviceManagerPC(CScannerSCSI* scanner, CCamera* camera, const CPreferencesPC* preferences);
    ~CDeviceManagerPC() override;

    void Rescan(bool addVirtual, const CDeviceID* preferred = nullptr) override;
    void OnSelectionChanged(std::int32_t index, bool force) override;
    CFileSpec GetDevicesFolder() override;

    // These select the first such device that has a transport; false when there is none.
    bool SelectDeviceOfKind(DeviceKind kind, bool isVirtual, bool notify);
    bool SelectFirstCamera() { return SelectDeviceOfKind(DeviceKind::Camera, false, false); }
    bool SelectFirstScanner() { return SelectDeviceOfKind(DeviceKind::Scanner, false, false); }

    // What it takes to select a device again that a search has not found.
    struct ChosenDevice {
        CDeviceID id;
        Identity identity;
        CDriverDevices::Record record;
    };
    // Nothing for a virtual device.
    std::optional<ChosenDevice> GetChosenDevice() const;
    // It may be away; it works as soon as it is back at its address. False when another device is there.
    bool SelectAgain(const ChosenDevice& chosen);

    static bool IsVirtualDevice(const CDevice& device) { return device.IsVirtual(); }
    static bool IsHardwareDevice(const CDevice& device, bool checkName);
    static bool IsOnSCSIBus(const CDevice& device);

    // Set the connected flags of the selected device's transport; they return whether one changed.
    bool MarkTransportInUse() { return MarkTransport(true); }
    bool MarkTransportFree() { return MarkTransport(false); }

    // The system's name for the device: as the search noted it, and asked for anew. Empty when it has none.
    static CString GetDeviceSystemName(const CDevice& device);
    static CString GetStillImageName(const CDevice& device);
    static std::size_t GetStillImageCount();

    // Copies an older installation's device settings into the folder. Without a progress the splash window
    // shows how far it is.
    void ImportDevicesFolder(const CFileSpec& target, CProgress* progress = nullptr);

protected:
    std::vector<std::string> ListDeviceFolders() override;
    std::unique_ptr<CHWInterface> CreateInterface(const CDeviceID& id) override;
    void PrepareDeviceFolder(const CFileSpec& folder) override;
    bool SearchBuses(const std::optional<CDeviceID>& preferred) override;
    void OnModelExchanged(const CDevice& device, const std::string& product) override;

private:
    bool SearchWithBothAccessKinds(const std::optional<CDeviceID>& preferred);
    bool MarkTransport(bool inUse);
    CString GetDeviceRootFolder() const;

    const CPreferencesPC* m_preferences;
    bool m_importDevicesFolder = false;
    bool m_devicesFolderImported = false;
    bool m_changingSelection = false;
};
