#pragma once

#include <vector>

#include "platform/base/string.h"

// The colour profiles of scanners and cameras, under the names that the system has for these devices.

// The application tells the name of the device that is used now; any thread asks. Empty without a device.
void SetCurrentDeviceNameSource(CString (*source)());
CString GetCurrentDeviceSystemName();

// Fills the list with the names of the profiles' files, the one that counts first, and returns their number.
std::size_t DeviceToColorProfiles(const CString& deviceName, std::vector<CString>& profileNames);
CString GetFirstDeviceProfile(const CString& deviceName);
bool IsProfileAssociated(const CString& profileName, const CString& deviceName);
// Without a name the user chooses the profile.
bool AssociateProfileWithDevice(CString profileName, const CString& deviceName);
// Without a name the device loses all its profiles.
bool DisassociateProfileFromDevice(const CString& deviceName, const CString& profileName);

// The names that a profile's file may have when the user's name for it has no extension; otherwise this one
// name.
std::vector<CString> GetProfileFileNames(const CString& profileName);
