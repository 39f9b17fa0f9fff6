/*
 * Answers questions about the volume that a path lies on. Drive type, root and write protection
 * are looked up among the simulated volumes first, a list that a mutex guards, and then on the
 * host. There the path is cut back to its nearest existing ancestor, and the mount with the
 * longest folder around that place gives type, root and label. Free space and write protection
 * come from statvfs instead.
 */
#include "platform/base/volume.h"

#include <dirent.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/sysmacros.h>

#include <cstdlib>
#include <fstream>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "platform/base/error.h"
#include "platform/base/host_files.h"
#include "platform/base/host_mounts.h"
#include "platform/base/path.h"

namespace {

std::mutex s_simulatedGuard;
std::vector<const SimulatedVolume*> s_simulated;

std::optional<std::pair<CString, DriveType>> FindSimulated(const CString& path) {
    const std::lock_guard lock(s_simulatedGuard);
    for (const SimulatedVolume* volume : s_simulated)
        if ((FullPath(path) + "\\").String().starts_with(volume->m_root.String()))
            return {{volume->m_root, volume->m_type}};
    return {};
}

// The real path of the nearest thing that exists; empty for drives and shares that do not.
std::string ExistingHostPath(const CString& path) {
    // The climb ends where a place is its own parent. As realpath follows links, a link counts for
    // the volume of its target.
    for (CString place = FullPath(path);;) {
        const std::unique_ptr<char, void (*)(void*)> real(realpath(HostPath(place).c_str(), nullptr),
                                                          std::free);
        if (real) return real.get();
        const CString parent = CanonicalPath(place + "\\..");
        if (parent == place) return {};
        place = parent;
    }
}

bool IsInside(const std::string& path, const std::string& folder) {
    // "/mnt/cardinal" also starts with "/mnt/card", but has an "i" where the slash would have to
    // be.
    return path.starts_with(folder) &&
           (folder.ends_with('/') || path.size() == folder.size() || path[folder.size()] == '/');
}

HostMount FindMount(const CString& path) {
    const std::string host = ExistingHostPath(path);
    if (host.empty()) return {};
    // A program that is kept within a folder sees no mount of its root.
    HostMount best = {"/", "", ""};
    // Two folders of equal length around the same path are the same folder, so >= lets the later
    // of two mounts on one place win.
    for (const HostMount& mount : ReadHostMounts())
        if (mount.folder.size() >= best.folder.size() && IsInside(host, mount.folder)) best = mount;
    return best;
}

bool IsNetworkType(const std::string& type) {
    // Compared as beginnings, so that "nfs" covers "nfs4" as well.
    for (const char* network :
         {"nfs", "cifs", "smb", "afs", "9p", "ceph", "fuse.sshfs", "fuse.gvfs", "davfs"})
        if (type.starts_with(network)) return true;
    return false;
}

dev_t DeviceNumber(const std::string& device) {
    struct stat status;
    // 0 means that no block device is behind the name, as with network shares. stat follows links,
    // which GetVolumeLabel() needs for its folder of links.
    return stat(device.c_str(), &status) == 0 && S_ISBLK(status.st_mode) ? status.st_rdev : 0;
}

bool IsRemovable(dev_t device) {
    const std::string folder =
        "/sys/dev/block/" + std::to_string(major(device)) + ":" + std::to_string(minor(device));
    // A partition knows it from the disk that its folder lies in.
    for (const char* place : {"/removable", "/../removable"}) {
        char removable = '0';
        if (std::ifstream(folder + place) >> removable) return removable == '1';
    }
    return false;
}

}  // namespace

SimulatedVolume::SimulatedVolume(const CString& folder, DriveType type)
    : m_root(FullPath(folder + "\\")), m_type(type) {
    const std::lock_guard lock(s_simulatedGuard);
    s_simulated.push_back(this);
}

SimulatedVolume::~SimulatedVolume() {
    const std::lock_guard lock(s_simulatedGuard);
    std::erase(s_simulated, this);
}

DriveType GetDriveType(const CString& path) {
    if (const auto simulated = FindSimulated(path)) return simulated->second;
    const HostMount mount = FindMount(path);
    if (mount.folder.empty()) return DRIVE_NO_ROOT_DIR;
    if (IsNetworkType(mount.type)) return DRIVE_REMOTE;
    // Asked before the device, because optical drives report themselves as removable too.
    if (mount.type == "iso9660" || mount.type == "udf") return DRIVE_CDROM;
    const dev_t device = DeviceNumber(mount.device);
    return device != 0 && IsRemovable(device) ? DRIVE_REMOVABLE : DRIVE_FIXED;
}

CString GetVolumeRoot(const CString& path) {
    if (const auto simulated = FindSimulated(path)) return simulated->first;
    const HostMount mount = FindMount(path);
    if (mount.folder.empty()) return {};
    return ProgramPath(mount.folder.ends_with('/') ? mount.folder : mount.folder + "/");
}

CString GetVolumeLabel(const CString& path) {
    const dev_t device = DeviceNumber(FindMount(path).device);
    const std::string labels = "/dev/disk/by-label/";
    const std::unique_ptr<DIR, int (*)(DIR*)> directory(opendir(labels.c_str()), closedir);
    // Without the test for 0, the entry "." would match a volume that has no block device, as
    // DeviceNumber() gives 0 for both.
    while (const dirent* entry = directory && device != 0 ? readdir(directory.get()) : nullptr)
        if (DeviceNumber(labels + entry->d_name) == device)
            return ValidUtf8(UnescapedHostName(entry->d_name));
    return {};
}

bool IsVolumeReadOnly(const CString& path) {
    if (const auto simulated = FindSimulated(path)) return simulated->second == DRIVE_CDROM;
    const std::string host = ExistingHostPath(path);
    struct statvfs status;
    return !host.empty() && statvfs(host.c_str(), &status) == 0 && (status.f_flag & ST_RDONLY);
}

bool GetVolumeFreeSpace(const CString& path, std::uint64_t& bytes) {
    const std::string host = ExistingHostPath(path);
    struct statvfs status;
    if (host.empty() || statvfs(host.c_str(), &status) != 0) {
        // With an empty host path statvfs was never called, so errno says nothing about this path.
        SetLastError(ErrorOfHostPath(host.empty() ? ENOENT : errno, host));
        return false;
    }
    // Widened before the product, which may not fit the type of the block count: 1000 blocks of
    // 4096 bytes give 4096000.
    bytes = static_cast<std::uint64_t>(status.f_bavail) * status.f_frsize;
    return true;
}
