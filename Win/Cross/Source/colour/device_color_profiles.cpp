/*
 * Looks up, adds and removes the colour profiles that the system associates with a device. The
 * queries and the removal all go through DeviceToColorProfiles, which asks the system anew each
 * time, so no list is kept here. The only shared state is the function that names the current
 * device, held atomically because threads may read it while it is set.
 */
#include "Win/Cross/Source/colour/device_color_profiles.h"

#include <algorithm>
#include <atomic>

#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/application/constants.h"
#include "platform/base/thread.h"
#include "platform/colour/device_profiles.h"
#include "platform/window/application.h"
#include "platform/window/dialogs/file_dialog.h"
#include "platform/window/window_constants.h"

namespace {

std::atomic<CString (*)()> currentDeviceNameSource = nullptr;

CString AskForProfile() {
    CFileDialog dialog(
        true, "icm", nullptr, OFN_EXPLORER | OFN_PATHMUSTEXIST | OFN_OVERWRITEPROMPT | OFN_ENABLESIZING,
        GetLocalizedString("ICM Files (*.icm)|*.icm|All Files (*.*)|*.*||", 41814), AfxGetMainWnd());
    return dialog.DoModal() == IDOK ? dialog.GetPathName() : CString();
}

}  // namespace

void SetCurrentDeviceNameSource(CString (*source)()) {
    currentDeviceNameSource = source;
}

CString GetCurrentDeviceSystemName() {
    // Loaded once, so the pointer that is tested is also the one that is called.
    CString (*const source)() = currentDeviceNameSource;
    return source && !IsAppQuitting() ? source() : CString();
}

std::size_t DeviceToColorProfiles(const CString& deviceName, std::vector<CString>& profileNames) {
    profileNames = GetDeviceProfiles(deviceName);
    DebugLog(kDebugLogColorManager, "DeviceToColorProfiles(ThreadId:%u) : %s has %zu profiles",
             GetCurrentThreadId(), static_cast<const char*>(deviceName), profileNames.size());
    return profileNames.size();
}

CString GetFirstDeviceProfile(const CString& deviceName) {
    std::vector<CString> names;
    return DeviceToColorProfiles(deviceName, names) > 0 ? names.front() : CString();
}

bool IsProfileAssociated(const CString& profileName, const CString& deviceName) {
    std::vector<CString> names;
    DeviceToColorProfiles(deviceName, names);
    // An empty name never matches; case is ignored.
    return !profileName.IsEmpty() && std::ranges::any_of(names, [&](const CString& name) {
        return name.CompareNoCase(profileName) == 0;
    });
}

bool AssociateProfileWithDevice(CString profileName, const CString& deviceName) {
    if (profileName.IsEmpty()) profileName = AskForProfile();
    // The name is still empty here if the user cancelled the dialog.
    if (profileName.IsEmpty() || deviceName.IsEmpty()) return false;
    // Stops at the first file name that the system accepts: for "Studio" that is Studio.icm, and
    // Studio.icc is tried only if it fails.
    return std::ranges::any_of(GetProfileFileNames(profileName), [&](const CString& fileName) {
        return AssociateColorProfileWithDevice(fileName, deviceName);
    });
}

bool DisassociateProfileFromDevice(const CString& deviceName, const CString& profileName) {
    std::vector<CString> names;
    // A device without profiles gives false, even when a name was passed.
    if (DeviceToColorProfiles(deviceName, names) == 0) return false;
    if (!profileName.IsEmpty()) return DisassociateColorProfileFromDevice(profileName, deviceName);
    bool all = true;
    for (const CString& name : names) {
        // The call stands before "&& all", so one failure doesn't keep the remaining profiles from
        // being removed.
        all = DisassociateColorProfileFromDevice(name, deviceName) && all;
    }
    return all;
}

std::vector<CString> GetProfileFileNames(const CString& profileName) {
    if (EndsWithNoCase(profileName, ".icm") || EndsWithNoCase(profileName, ".icc")) return {profileName};
    // The default RGB profile has a file name of its own, which adding an extension would not
    // give. If that file isn't found, the name is treated like others.
    if (profileName.CompareNoCase(kDefaultRGBProfileName) == 0 && FindAdobeRGBProfile()) {
        return {GetAdobeRGBProfileSpec().GetName()};
    }
    return {profileName + ".icm", profileName + ".icc"};
}
