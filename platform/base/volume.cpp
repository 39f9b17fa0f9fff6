#include "platform/base/volume.h"

#include <dirent.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/sysmacros.h>

#include <cstdlib>
#include <fstream>
#include <memory>
#include <sstream>
#include <string>

#include "platform/base/error.h"
#include "platform/base/host_files.h"
#include "platform/base/path.h"

namespace {

struct Mount {
    std::string folder;
    std::string type;
    std::string device;
};

// The system writes blanks and the like as \040 in its lists, and as \x20 in names of devices.
std::string Unescaped(const std::string& text) {
    std::string plain;
    for (std::size_t position = 0; position < text.size(); ++position) {
        if (text[position] == '\\' && position + 3 < text.size()) {
            const bool hexadecimal = text[position + 1] == 'x';
            const std::string digits = text.substr(position + (hexadecimal ? 2 : 1), hexadecimal ? 2 : 3);
            plain += static_cast<char>(std::strtol(digits.c_str(), nullptr, hexadecimal ? 16 : 8));
            position += 3;
        } else {
            plain += text[position];
        }
    }
    return plain;
}

// The real path of the nearest thing that exists.
std::string ExistingHostPath(const CString& path) {
    for (std::string host = HostPath(FullPath(path)); !host.empty();) {
        const std::unique_ptr<char, void (*)(void*)> real(realpath(host.c_str(), nullptr), std::free);
        if (real) return real.get();
        host.erase(host.find_last_not_of('/') + 1);
        host.erase(host.rfind('/') + 1);
    }
    return {};
}

bool IsInside(const std::string& path, const std::string& folder) {
    return path.starts_with(folder) &&
           (folder.ends_with('/') || path.size() == folder.size() || path[folder.size()] == '/');
}

// Where several volumes are mounted at one folder, the last one hides the others.
Mount FindMount(const CString& path) {
    const std::string host = ExistingHostPath(path);
    std::ifstream list("/proc/self/mountinfo");
    Mount best;
    for (std::string line; !host.empty() && std::getline(list, line);) {
        // number, parent, device, root, folder, options, optional fields up to "-", type, device, options
        std::istringstream fields(line);
        std::string skipped;
        Mount mount;
        fields >> skipped >> skipped >> skipped >> skipped >> mount.folder;
        while (fields >> skipped && skipped != "-") {
        }
        fields >> mount.type >> mount.device;
        mount.folder = Unescaped(mount.folder);
        mount.device = Unescaped(mount.device);
        if (mount.folder.size() >= best.folder.size() && IsInside(host, mount.folder)) best = mount;
    }
    return best;
}

bool IsNetworkType(const std::string& type) {
    for (const char* network :
         {"nfs", "cifs", "smb", "afs", "9p", "ceph", "fuse.sshfs", "fuse.gvfs", "davfs"})
        if (type.starts_with(network)) return true;
    return false;
}

dev_t DeviceNumber(const std::string& device) {
    struct stat status;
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

DriveType GetDriveType(const CString& path) {
    const Mount mount = FindMount(path);
    if (mount.folder.empty()) return DRIVE_NO_ROOT_DIR;
    if (IsNetworkType(mount.type)) return DRIVE_REMOTE;
    if (mount.type == "iso9660" || mount.type == "udf") return DRIVE_CDROM;
    const dev_t device = DeviceNumber(mount.device);
    return device != 0 && IsRemovable(device) ? DRIVE_REMOVABLE : DRIVE_FIXED;
}

CString GetVolumeRoot(const CString& path) {
    const Mount mount = FindMount(path);
    if (mount.folder.empty()) return {};
    return ProgramPath(mount.folder.ends_with('/') ? mount.folder : mount.folder + "/");
}

CString GetVolumeLabel(const CString& path) {
    const dev_t device = DeviceNumber(FindMount(path).device);
    const std::string labels = "/dev/disk/by-label/";
    const std::unique_ptr<DIR, int (*)(DIR*)> directory(opendir(labels.c_str()), closedir);
    while (const dirent* entry = directory && device != 0 ? readdir(directory.get()) : nullptr)
        if (DeviceNumber(labels + entry->d_name) == device) return ValidUtf8(Unescaped(entry->d_name));
    return {};
}

bool GetVolumeFreeSpace(const CString& path, std::uint64_t& bytes) {
    const std::string host = ExistingHostPath(path);
    struct statvfs status;
    if (host.empty() || statvfs(host.c_str(), &status) != 0) {
        SetLastError(ErrorOfHostPath(host.empty() ? ENOENT : errno, host));
        return false;
    }
    bytes = static_cast<std::uint64_t>(status.f_bavail) * status.f_frsize;
    return true;
}
