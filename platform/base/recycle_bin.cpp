#include "platform/base/recycle_bin.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <memory>
#include <string>

#include "common/clock.h"
#include "platform/base/error.h"
#include "platform/base/host_files.h"
#include "platform/base/known_folders.h"
#include "platform/base/path.h"
#include "platform/base/volume.h"

// The folders and the information file follow the rules that all desktops share for their trash: "files"
// holds what was thrown away, "info" a small text with the same name for each.
namespace {

struct Trash {
    std::string folder;     // without a slash at the end; empty when there is none
    std::string pathsFrom;  // what the paths in the information files count from
};

bool Exists(const std::string& path) {
    struct stat status;
    return lstat(path.c_str(), &status) == 0;
}

// Leaves room for the number and the ending that the names in the trash have.
constexpr std::size_t longestName = 235;

dev_t DeviceOf(const std::string& path) {
    struct stat status;
    return lstat(path.c_str(), &status) == 0 ? status.st_dev : 0;
}

bool MakeFolder(const std::string& folder) {
    mkdir(folder.c_str(), 0700);
    struct stat status;
    return lstat(folder.c_str(), &status) == 0 && S_ISDIR(status.st_mode) && status.st_uid == geteuid();
}

bool MakeTrashFolders(const std::string& folder) {
    return MakeFolder(folder) && MakeFolder(folder + "/files") && MakeFolder(folder + "/info");
}

// An administrator may provide one folder for all users; only a sticky one is safe.
bool IsSharedTrash(const std::string& folder) {
    struct stat status;
    return lstat(folder.c_str(), &status) == 0 && S_ISDIR(status.st_mode) && (status.st_mode & S_ISVTX);
}

Trash FindTrash(const std::string& file) {
    const std::string home = HostPath(GetKnownFolder(KnownFolder::LocalApplicationData)) + "/Trash";
    if (MakeTrashFolders(home) && DeviceOf(home) == DeviceOf(file)) return {home, ""};
    const std::string top = HostPath(GetVolumeRoot(ProgramPath(file)));
    const std::string user = std::to_string(getuid());
    if (IsSharedTrash(top + ".Trash") && MakeTrashFolders(top + ".Trash/" + user))
        return {top + ".Trash/" + user, top};
    if (MakeTrashFolders(top + ".Trash-" + user)) return {top + ".Trash-" + user, top};
    return {};
}

std::string PercentEncoded(const std::string& path) {
    constexpr std::string_view plain = "-_.~/";
    std::string encoded;
    for (const char character : path) {
        const unsigned byte = static_cast<unsigned char>(character);
        const bool isLetterOrDigit = (byte | 32) - 'a' < 26 || byte - '0' < 10;
        if (isLetterOrDigit || plain.find(character) != std::string_view::npos)
            encoded += character;
        else
            encoded += FormatText("%%%02X", {byte}).String();
    }
    return encoded;
}

std::string InformationText(const std::string& file, const Trash& trash) {
    const LocalTime now = GetLocalTime();
    const CString date = FormatText("%04d-%02d-%02dT%02d:%02d:%02d",
                                    {now.year, now.month, now.day, now.hour, now.minute, now.second});
    return "[Trash Info]\nPath=" + PercentEncoded(file.substr(trash.pathsFrom.size())) +
           "\nDeletionDate=" + date.String() + "\n";
}

// Reserves a name in the trash by its information file. Empty, with errno set, when that fails.
std::string ReserveName(const std::string& file, const Trash& trash) {
    std::string original = file.substr(file.rfind('/') + 1);
    original.resize(CutLength(original, longestName));
    const std::string text = InformationText(file, trash);
    for (int number = 1;; ++number) {
        const std::string name = number == 1 ? original : original + "." + std::to_string(number);
        if (Exists(trash.folder + "/files/" + name)) continue;
        const std::string information = trash.folder + "/info/" + name + ".trashinfo";
        const int created = open(information.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
        if (created < 0 && errno == EEXIST) continue;
        if (created < 0) return {};
        const bool written = write(created, text.data(), text.size()) == static_cast<ssize_t>(text.size());
        close(created);
        if (written) return name;
        unlink(information.c_str());
        errno = ENOSPC;
        return {};
    }
}

// The folder's real path with the last name kept, so that a link is thrown away and not its target.
std::string RealHostPath(const CString& path) {
    std::string host = HostPath(FullPath(path));
    host.erase(host.find_last_not_of('/') + 1);
    const std::size_t nameStart = host.rfind('/') + 1;
    if (nameStart == 0) return {};
    const std::unique_ptr<char, void (*)(void*)> folder(realpath(host.substr(0, nameStart).c_str(), nullptr),
                                                        std::free);
    if (!folder) return {};
    const std::string parent = folder.get();
    return (parent == "/" ? "" : parent) + "/" + host.substr(nameStart);
}

bool Fail(std::uint32_t error) {
    SetLastError(error);
    return false;
}

}  // namespace

bool MoveToRecycleBin(const CString& path) {
    const std::string file = RealHostPath(path);
    if (file.empty() || !Exists(file)) return Fail(ErrorOfHostPath(ENOENT, file));
    const Trash trash = FindTrash(file);
    if (trash.folder.empty()) return Fail(ERROR_NOT_SUPPORTED);
    const std::string name = ReserveName(file, trash);
    if (name.empty()) return Fail(ErrorFromHost(errno));
    if (RenameToFreeName(file, trash.folder + "/files/" + name)) return true;
    const int error = errno;
    unlink((trash.folder + "/info/" + name + ".trashinfo").c_str());
    return Fail(ErrorFromHost(error));
}
