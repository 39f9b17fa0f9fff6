/*
 * Keeps a filtered copy of the system's still image devices and answers lookups in it.
 * EnumerateDevices() reads the system's list, logs each entry and keeps those whose vendor
 * matches; the list before it is retained for comparison. GetPortNames() can trigger that
 * enumeration when a refresh has been asked for, while the other lookups use whatever is held.
 * Access goes through GetInstance(), which yields nothing while the service is off.
 */
#include "Win/Cross/Source/devices/still_image_manager.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "Win/Cross/Source/devices/scsi_access.h"
#include "Win/Cross/Source/diagnostics/debug_log.h"
#include "Win/Cross/Source/system/system_version.h"
#include "engine/foundation/application/application_services.h"
#include "platform/base/scsi/still_image.h"

namespace {

using Device = CStillImageManager::Device;

std::unique_ptr<CStillImageManager> instance;

// Indexed by the value of Field, so the order here must follow that enum exactly.
constexpr CString Device::*kFields[] = {&Device::szDeviceInternalName, &Device::pszVendorDescription,
                                        &Device::pszDeviceDescription, &Device::pszPortName,
                                        &Device::pszPropProvider,      &Device::pszLocalName};

void LogEventText(const char* format, const CString& text = {}) {
    if (IsDebugLogEnabled())
        DebugLog(kDebugLogDeviceStatus, "%s", FormatText(format, {text}).String().c_str());
}

// The members not named here, dwGeneric, dwHardwareConfiguration and pszPropProvider, keep their
// defaults and show as 0 or empty in the dump.
Device Convert(const StillImageDevice& device) {
    return {.DeviceType = device.type,
            .szDeviceInternalName = device.internalName,
            .pszVendorDescription = device.vendor,
            .pszDeviceDescription = device.description,
            .pszPortName = device.portName,
            .pszLocalName = device.localName};
}

void LogFields(int position, const Device& device) {
    const CString dump = CStillImageManager::DumpDevice(device);
    for (int start = 0;;) {
        // Tokenize() moves start past the line it returns, and gives an empty string once the dump
        // is used up, which ends the loop.
        const CString line = dump.Tokenize("\n", start);
        if (line.IsEmpty()) return;
        LogEventText("%s", FormatText("%d pInfo->%s\n", {position, line}));
    }
}

}  // namespace

// The service's availability is fixed here. If the option is off at this moment, switching it on
// later has no effect until DestroyInstance() lets a new object be made.
CStillImageManager::CStillImageManager()
    : m_available(HasStillImageService(GetAccessSystemKind()) && GetDebugOptions()->UseSTIManager) {}

CStillImageManager* CStillImageManager::GetInstance() {
    if (!instance) instance.reset(new CStillImageManager);
    // While the option is off the object stays alive with its devices; callers merely get null.
    return instance->IsEnabled() ? instance.get() : nullptr;
}

void CStillImageManager::DestroyInstance() {
    instance.reset();
}

bool CStillImageManager::IsEnabled() const {
    return m_available && GetDebugOptions()->UseSTIManager;
}

bool CStillImageManager::IsListed(const CString& vendor, const std::vector<CString>& vendors) {
    // Cutting comes before trimming, so a shorter name loses the blank after it: "Marlo Corp"
    // becomes "Marlo " and then "Marlo". Names in the list must therefore have at most six letters
    // to match; case doesn't matter.
    const CString word = vendor.Left(6).Trim(' ');
    return std::ranges::any_of(vendors,
                               [&word](const CString& listed) { return listed.CompareNoCase(word) == 0; });
}

void CStillImageManager::EnumerateDevices(const std::vector<CString>& vendors) {
    if (IsDebugLogEnabled() && !GetDebugOptions()->UseSTIManager)
        return LogEventText("STI manager SKIPPED!\n");
    // Moved before the check below, so that a service switched off leaves an empty list and
    // HasListChanged() reports the loss of devices.
    m_previous = std::exchange(m_devices, {});
    m_refreshNeeded = false;
    if (!IsEnabled()) return LogEventText("STI Not supported.\n");

    const std::vector<StillImageDevice> listed = ListStillImageDevices();
    if (listed.empty()) LogEventText("EMPTY STI list.\n");
    int position = 0;
    for (const StillImageDevice& record : listed) {
        const Device device = Convert(record);
        // Counts every device of the system, the skipped ones too, so the logged position isn't an
        // index into m_devices.
        LogFields(position++, device);
        if (vendors.empty() || IsListed(record.vendor, vendors)) {
            LogEventText("OK! STI manager found Tavrin device:\nDeviceInfo\n%s", DumpDevice(device));
            m_devices.push_back(device);
        } else {
            LogEventText(
                "SKIPPED! STI manager skipping the device :\nDeviceInfo\n%s NOT found in match_vendors list",
                DumpDevice(device));
        }
    }
}

std::vector<CString> CStillImageManager::GetPortNames(bool refresh, const std::vector<CString>& vendors) {
    if (refresh && IsEnabled() && m_refreshNeeded) EnumerateDevices(vendors);
    std::vector<CString> names;
    // A device without a port name gets a placeholder, which keeps the names in step with
    // m_devices in number and order.
    for (const Device& device : m_devices)
        names.push_back(device.pszPortName.IsEmpty() ? "zero_portname_length" : device.pszPortName);
    return names;
}

// The pointer leads into m_devices and is invalid after the next enumeration; the same holds for
// FindDevice().
const Device* CStillImageManager::GetDevice(std::size_t index) const {
    return m_devices.empty() ? nullptr : &m_devices[index < m_devices.size() ? index : 0];
}

const Device* CStillImageManager::FindDevice(Field field, const CString& text) const {
    const auto found = std::ranges::find(m_devices, text, kFields[static_cast<int>(field)]);
    // An empty text must not match, since it would find the first device that merely lacks this
    // field.
    return text.IsEmpty() || found == m_devices.end() ? nullptr : &*found;
}

bool CStillImageManager::ContainsDevice(const Device& device) const {
    // Compares all fields, so a device whose port name alone has changed counts as a different
    // one.
    return std::ranges::find(m_devices, device) != m_devices.end();
}

CString CStillImageManager::DumpDevice(const Device& device) {
    return FormatText(
        "DeviceType:%u\nDeviceCapabilities.dwGeneric:%u\nszDeviceInternalName:%s\ndwHardwareConfiguration:%"
        "u\n"
        "pszVendorDescription:%s\npszPortName:%s\npszPropProvider:%s\npszLocalName:%s\n",
        {device.DeviceType, device.dwGeneric, device.szDeviceInternalName, device.dwHardwareConfiguration,
         device.pszVendorDescription, device.pszPortName, device.pszPropProvider, device.pszLocalName});
}
