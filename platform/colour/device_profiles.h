// Which profiles belong to which device: a list for each device's name that lasts. Scanners, camera backs and
// displays are devices.
#pragma once

#include <vector>

#include "platform/base/string.h"

// The names of the profiles' files, the one that counts first.
std::vector<CString> GetDeviceProfiles(const CString& deviceName);

// Puts a profile in front of the others. One that is named with its folder is installed first. False, with
// the last error set, when there is no such profile.
bool AssociateColorProfileWithDevice(const CString& profile, const CString& deviceName);
// False when the device doesn't have it.
bool DisassociateColorProfileFromDevice(const CString& profile, const CString& deviceName);
