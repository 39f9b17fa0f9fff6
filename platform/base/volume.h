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

// While it lives, a folder is a volume of its own, as if a card had been mounted there. For tests.
class SimulatedVolume {
public:
    SimulatedVolume(const CString& folder, DriveType type);
    ~SimulatedVolume();
    SimulatedVolume(const SimulatedVolume&) = delete;
    SimulatedVolume& operator=(const SimulatedVolume&) = delete;

    const CString m_root;  // ends in a backslash
    const DriveType m_type;
};

// The folder that the volume appears at; ends in a backslash.
CString GetVolumeRoot(const CString& path);
// Empty for volumes without one.
CString GetVolumeLabel(const CString& path);

// Nobody can write there, whatever the rights of a file.
bool IsVolumeReadOnly(const CString& path);

// What this user may still write there, in bytes. False, and the last error set, when it cannot be known.
bool GetVolumeFreeSpace(const CString& path, std::uint64_t& bytes);
