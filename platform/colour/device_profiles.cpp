/*
 * Keeps, for each device, an ordered list of colour profile names in the current user's registry.
 * Each change reads the whole list, alters it and writes it back, with the newest association in
 * front. The names carry no folder; they stand for files among the installed profiles, which
 * associating checks or sees to first.
 */
#include "platform/colour/device_profiles.h"

#include <algorithm>

#include "platform/base/error.h"
#include "platform/base/path.h"
#include "platform/base/registry.h"
#include "platform/colour/profile_files.h"

namespace {

// One value for each device: its profiles' names, each with a zero after it.
constexpr const char* kDevicesKey = "Software\\LumiVista\\Color Devices";

// Ignores case, so that "Photo.icc" and "photo.ICC" count as one profile and a list doesn't get
// both.
std::vector<CString>::iterator FindProfile(std::vector<CString>& profiles, const CString& name) {
    return std::ranges::find_if(profiles,
                                [&](const CString& profile) { return profile.CompareNoCase(name) == 0; });
}

bool StoreDeviceProfiles(const CString& deviceName, const std::vector<CString>& profiles) {
    // A device without profiles has no value at all, which GetDeviceProfiles() reads as an empty
    // list.
    if (profiles.empty()) return RemoveRegistryValue(HKEY_CURRENT_USER, kDevicesKey, deviceName);
    RegistryValue value{deviceName, REG_MULTI_SZ, {}};
    for (const CString& profile : profiles) {
        value.data += profile.String() + '\0';
    }
    return WriteRegistryValue(HKEY_CURRENT_USER, kDevicesKey, value);
}

}  // namespace

std::vector<CString> GetDeviceProfiles(const CString& deviceName) {
    std::vector<CString> profiles;
    RegistryValue value;
    if (deviceName.IsEmpty() || !ReadRegistryValue(HKEY_CURRENT_USER, kDevicesKey, deviceName, value)) {
        return profiles;
    }
    // Each name ends at its zero: "a.icc" and "b.icc" start at 0 and 6, and the loop ends at 12.
    // An empty name, such as a further zero at the end makes, is stepped over by one byte.
    for (std::size_t start = 0; start < value.data.size();) {
        const CString profile = value.data.c_str() + start;
        start += profile.GetLength() + 1;
        if (!profile.IsEmpty()) profiles.push_back(profile);
    }
    return profiles;
}

bool AssociateColorProfileWithDevice(const CString& profile, const CString& deviceName) {
    if (profile.IsEmpty() || deviceName.IsEmpty()) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return false;
    }
    const PathParts parts = SplitPath(profile);
    const CString name = parts.name + parts.extension;
    const bool hasFolder = name != profile;
    // A profile given with a folder is installed from there; a bare name must already be
    // installed. The list is touched after that, so a failure leaves it unchanged.
    if (hasFolder ? !InstallColorProfile(profile) : !IsColorProfileFile(GetInstalledProfilePath(name))) {
        return false;
    }
    std::vector<CString> profiles = GetDeviceProfiles(deviceName);
    const auto former = FindProfile(profiles, name);
    // The former entry goes first, so associating a profile again moves it to the front and
    // doesn't list it twice.
    if (former != profiles.end()) profiles.erase(former);
    profiles.insert(profiles.begin(), name);
    return StoreDeviceProfiles(deviceName, profiles);
}

// Expects the name as the list holds it, without a folder. The entry goes, but nothing here
// removes the installed file, which other devices may use. An unknown device has an empty list and
// so ends in ERROR_FILE_NOT_FOUND.
bool DisassociateColorProfileFromDevice(const CString& profile, const CString& deviceName) {
    std::vector<CString> profiles = GetDeviceProfiles(deviceName);
    const auto found = FindProfile(profiles, profile);
    if (found == profiles.end()) {
        SetLastError(ERROR_FILE_NOT_FOUND);
        return false;
    }
    profiles.erase(found);
    return StoreDeviceProfiles(deviceName, profiles);
}
