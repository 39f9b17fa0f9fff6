// The volumes that paths lie on. All of them hang below C:\, so every question takes a whole path; one that
// does not exist yet stands for the folder that it would be made in.
#pragma once

#include <cstdint>

#include "platform/base/string.h"

enum DriveType : std::uint32_t {
    DRIVE_UNKNOWN = 0,
    DRIVE_NO_ROOT_DIR = 1,
    DRIVE_REMOVABLE = 2,
    DRIVE_FIXED = 3,
    DRIVE_REMOTE = 4,
    DRIVE_CDROM = 5,
    DRIVE_RAMDISK = 6,
};
DriveType GetDriveType(const CString& path);

// The folder that the volume appears at; ends in a backslash.
CString GetVolumeRoot(const CString& path);
// Empty for volumes without one.
CString GetVolumeLabel(const CString& path);

// What this user may still write there, in bytes. False, and the last error set, when it cannot be known.
bool GetVolumeFreeSpace(const CString& path, std::uint64_t& bytes);
