// The program's copy of the system's list of scanners and cameras, reduced to our makers'. It tells the
// device search how many devices to expect and gives colour management its device names. One for the process;
// main thread only.
#pragma once

#include <cstdint>
#include <vector>

#include "platform/base/string.h"

struct CSTI_DEVICE_INFORMATION {
    std::uint32_t DeviceType = 0;
    CString szDeviceInternalName{};
    std::uint32_t dwGeneric = 0;
    std::uint32_t dwHardwareConfiguration = 0;
    CString pszVendorDescription{};
    CString pszDeviceDescription{};
    CString pszPortName{};
    CString pszPropProvider{};
    CString pszLocalName{};

    bool operator==(const CSTI_DEVICE_INFORMATION&) const = default;
};

class CStillImageManager {
public:
    using Device = CSTI_DEVICE_INFORMATION;
    enum class Field { InternalName, Vendor, Description, PortName, PropertyProvider, LocalName };

    // Null while the service may not be used.
    static CStillImageManager* GetInstance();
    static void DestroyInstance();
    bool IsEnabled() const;

    // The makers whose devices the program can use. Six letters tell them apart.
    static std::vector<CString> MakeVendorList() { return {"Tavrin", "Marlo", "Korvel", "Brantv"}; }
    static bool IsListed(const CString& vendor, const std::vector<CString>& vendors);
    // An empty vendor list accepts every device.
    void EnumerateDevices(const std::vector<CString>& vendors);
    void SetRefreshNeeded() { m_refreshNeeded = true; }
    // With `refresh`, the devices are enumerated first if that is needed.
    std::vector<CString> GetPortNames(bool refresh, const std::vector<CString>& vendors);

    // The first one for an index out of range; null when the list is empty.
    const Device* GetDevice(std::size_t index) const;
    const Device* FindDevice(Field field, const CString& text) const;
    bool ContainsDevice(const Device& device) const;
    bool ContainsInternalName(const CString& name) const { return FindDevice(Field::InternalName, name); }
    // Whether the last enumeration found other devices than the one before it.
    bool HasListChanged() const { return m_devices != m_previous; }

    static CString DumpDevice(const Device& device);

private:
    CStillImageManager();

    std::vector<Device> m_devices;
    std::vector<Device> m_previous;
    bool m_available;
    bool m_refreshNeeded = true;
};
