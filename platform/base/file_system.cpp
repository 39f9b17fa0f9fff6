/*
 * Answers questions about files and folders and changes them by path, turning each path into the
 * host's form first and host errors into the thread's last error. Small helpers set that error and
 * return false, so callers can write a check and its failure in one expression. Copies, and moves
 * to another volume, share one routine that fills a CSafeFile and names it only once its contents,
 * times and rights are in place. The exceptions of CFile are caught here and become return values.
 */
#include "platform/base/file_system.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <vector>

#include "common/clock.h"
#include "platform/base/error.h"
#include "platform/base/file.h"
#include "platform/base/host_files.h"
#include "platform/base/path.h"

namespace {

// The false it returns is what lets callers write "condition || Fail(...)".
bool Fail(std::uint32_t error) {
    SetLastError(error);
    return false;
}

// Reads errno, so it must follow the failed host call with nothing between that could change
// errno.
bool FailFromHost(const std::string& hostPath) {
    return Fail(ErrorOfHostPath(errno, hostPath));
}

// "/a/link/" becomes "/a/link". With the slash, the host would follow a link instead of acting on
// the link itself. The root "/" is left alone.
std::string WithoutLastSeparator(std::string hostPath) {
    if (hostPath.size() > 1 && hostPath.back() == '/') hostPath.pop_back();
    return hostPath;
}

// Read-only means that nobody has the right to write: 0444 is, 0644 is not.
bool IsReadOnly(mode_t mode) {
    return (mode & 0222) == 0;
}

std::int64_t Milliseconds(const statx_timestamp& time) {
    return time.tv_sec * 1000 + time.tv_nsec / 1000000;
}

// Compares device and inode, so two hard links, or a link and what it points to, count as the same
// file. False when either cannot be reached.
bool IsSameFile(const std::string& left, const std::string& right) {
    struct stat leftStatus;
    struct stat rightStatus;
    return stat(left.c_str(), &leftStatus) == 0 && stat(right.c_str(), &rightStatus) == 0 &&
           leftStatus.st_dev == rightStatus.st_dev && leftStatus.st_ino == rightStatus.st_ino;
}

// The null offsets make the host advance the position of both files, which is what lets the loop
// below carry on from there.
void CopyContents(CFile& source, CFile& target) {
    // Within one volume the host can often share the data instead of copying it.
    while (copy_file_range(source.GetHostFile(), nullptr, target.GetHostFile(), nullptr, 1 << 30, 0) > 0) {
    }
    // Takes over wherever that stopped, and reports what is wrong.
    std::vector<std::uint8_t> buffer(1 << 20);
    while (const std::size_t count = source.Read(buffer.data(), buffer.size()))
        target.Write(buffer.data(), count);
}

// Whether the data must be on the disk before the file gets its name. A move needs that, because
// it deletes the source afterwards.
enum class Durable { No, Yes };

void CopyWhole(const CString& source, const CString& target, CSafeFile::Existing existing, Durable durable) {
    CFile from(source, CFile::modeRead);
    CSafeFile to(target);
    CopyContents(from, to);
    struct stat status;
    // Comes after the contents, since writing would set a new write time. Rights that forbid
    // writing do no harm to a file that is already open.
    if (fstat(from.GetHostFile(), &status) == 0) {
        const timespec times[2] = {status.st_atim, status.st_mtim};
        futimens(to.GetHostFile(), times);
        fchmod(to.GetHostFile(), status.st_mode & 0777);
    }
    if (durable == Durable::Yes) to.Flush();
    to.Commit(existing);
}

bool MoveToOtherVolume(const CString& source, const CString& target) {
    // Only single files are copied across volumes; a folder is refused before anything is touched.
    if (FolderExists(source)) return Fail(ERROR_NOT_SAME_DEVICE);
    try {
        CopyWhole(source, target, CSafeFile::Existing::Keep, Durable::Yes);
    } catch (const CFileException& error) {
        return Fail(error.m_lOsError);
    }
    const std::string host = HostPath(source);
    // A source that has vanished meanwhile is no failure: the copy is whole and the old name is
    // gone, as a move promises.
    if (unlink(host.c_str()) == 0 || errno == ENOENT) return true;
    // Saved because the next unlink may overwrite errno.
    const int error = errno;
    // Else there would be two of it, and the next attempt would find the name taken.
    unlink(HostPath(target).c_str());
    return Fail(ErrorOfHostPath(error, host));
}

// Without a lease, what was not written for a second counts as complete.
bool IsQuiet(const struct stat& status) {
    const std::int64_t written = status.st_mtim.tv_sec * 1000 + status.st_mtim.tv_nsec / 1000000;
    // The distance counts in both directions: written 400 ms ago is not quiet, 1000 ms ago is. A
    // time well in the future, as after the clock was set back, does not block the file forever.
    return std::llabs(CClock::Get().GetUniversalMilliseconds() - written) >= 1000;
}

}  // namespace

bool GetHostFileInformation(const std::string& host, FileInformation& information) {
    struct statx status;
    // Follows links, so the information is that of the file a link leads to, and a link that leads
    // nowhere fails.
    if (statx(AT_FDCWD, host.c_str(), 0, STATX_BASIC_STATS | STATX_BTIME, &status) != 0)
        return FailFromHost(host);
    information.writeTime = Milliseconds(status.stx_mtime);
    information.accessTime = Milliseconds(status.stx_atime);
    information.creationTime =
        status.stx_mask & STATX_BTIME ? Milliseconds(status.stx_btime) : information.writeTime;
    information.size = status.stx_size;
    // Widened before the shift, as both numbers have 32 bits: major 8 and minor 1 give
    // 0x800000001.
    information.volume = static_cast<std::uint64_t>(status.stx_dev_major) << 32 | status.stx_dev_minor;
    information.fileIndex = status.stx_ino;
    information.linkCount = status.stx_nlink;
    information.isFolder = S_ISDIR(status.stx_mode);
    information.isSystem = !information.isFolder && !S_ISREG(status.stx_mode);
    information.isReadOnly = IsReadOnly(status.stx_mode);
    return true;
}

bool GetFileInformation(const CString& path, FileInformation& information) {
    return GetHostFileInformation(HostPath(path), information);
}

bool FileOrFolderExists(const CString& path) {
    const std::string host = HostPath(path);
    return access(host.c_str(), F_OK) == 0 || FailFromHost(host);
}

void KeepNameOnDisk(const CString& path) {
    SyncFolderOf(HostPath(path));
}

bool IsNameTaken(const CString& path) {
    struct stat status;
    return lstat(HostPath(path).c_str(), &status) == 0;
}

bool FolderExists(const CString& path) {
    FileInformation information;
    if (!GetFileInformation(path, information)) return false;
    return information.isFolder || Fail(ERROR_DIRECTORY);
}

bool IsMountPoint(const CString& folder) {
    std::string host = HostPath(folder);
    // "/mnt/disk/" becomes "/mnt/disk", whose parent is then "/mnt/". A different device on the
    // two means a mount. The root becomes empty, stat fails, and the answer is false.
    host.erase(host.find_last_not_of('/') + 1);
    struct stat status;
    struct stat parent;
    return stat(host.c_str(), &status) == 0 &&
           stat(host.substr(0, host.rfind('/') + 1).c_str(), &parent) == 0 && status.st_dev != parent.st_dev;
}

bool SetFileReadOnly(const CString& path, bool readOnly) {
    const std::string host = HostPath(path);
    struct stat status;
    if (stat(host.c_str(), &status) != 0) return FailFromHost(host);
    if (IsReadOnly(status.st_mode) == readOnly) return true;
    // Taking the mark back gives the right to write to the owner alone: 0664 becomes 0444 and then
    // 0644.
    const mode_t mode = readOnly ? status.st_mode & ~0222 : status.st_mode | S_IWUSR;
    return chmod(host.c_str(), mode & 07777) == 0 || FailFromHost(host);
}

bool MakeFilePrivate(const CString& path) {
    const std::string host = HostPath(path);
    struct stat status;
    return (stat(host.c_str(), &status) == 0 && chmod(host.c_str(), status.st_mode & 0700) == 0) ||
           FailFromHost(host);
}

bool IsFileComplete(const CString& path) {
    const std::string host = HostPath(path);
    // O_NONBLOCK keeps the call from waiting for a writer when the path is a pipe.
    const int file = open(host.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
    if (file < 0) return FailFromHost(host);
    // The host grants a read lease only while nobody has the file open for writing. Should somebody ask for
    // that in the instant before we give it back, the host sends a signal, which must be a harmless one.
    fcntl(file, F_SETSIG, SIGURG);
    // EAGAIN means that somebody has the file open in a conflicting way. Any other error says only
    // that no lease is to be had here, so the time of the last write decides.
    bool complete = fcntl(file, F_SETLEASE, F_RDLCK) == 0;
    struct stat status;
    if (complete)
        fcntl(file, F_SETLEASE, F_UNLCK);
    else if (errno != EAGAIN && fstat(file, &status) == 0)
        complete = IsQuiet(status);
    close(file);
    return complete || Fail(ERROR_SHARING_VIOLATION);
}

bool CopyFile(const CString& source, const CString& target, bool failIfExists) {
    const std::string hostTarget = HostPath(target);
    const bool exists = access(hostTarget.c_str(), F_OK) == 0;
    if (exists && failIfExists) return Fail(ERROR_FILE_EXISTS);
    // Another name of the source itself must not be replaced by a copy of it.
    if (exists && IsSameFile(HostPath(source), hostTarget)) return Fail(ERROR_SHARING_VIOLATION);
    try {
        CopyWhole(source, target, failIfExists ? CSafeFile::Existing::Keep : CSafeFile::Existing::Replace,
                  Durable::No);
        return true;
    } catch (const CFileException& error) {
        // A target that appears during the copy is noticed only by Commit(); its error is changed
        // to the one the early check gives.
        return Fail(error.m_lOsError == ERROR_ALREADY_EXISTS ? ERROR_FILE_EXISTS : error.m_lOsError);
    }
}

bool KeepDamagedFile(const CString& path) {
    // Replaces the copy kept from an earlier time.
    return CopyFile(path, path + "-damaged", false);
}

bool MoveFile(const CString& source, const CString& target) {
    const std::string from = WithoutLastSeparator(HostPath(source));
    const std::string to = WithoutLastSeparator(HostPath(target));
    if (from.empty() || to.empty()) return Fail(ERROR_PATH_NOT_FOUND);
    // A slash in a new name would move the file into a folder of the host.
    const int nameStart = target.ReverseFind('\\') + 1;
    if (nameStart > 0 && target.Find('/', nameStart) >= 0) return Fail(ERROR_INVALID_NAME);
    // Nothing to rename, but a source that does not exist must still fail.
    if (to == from) return FileOrFolderExists(source);
    if (RenameToFreeName(from, to)) return true;
    if (errno == EXDEV) return MoveToOtherVolume(source, target);
    // When the source is there, ENOENT must concern the target, so the error is worked out from
    // that path.
    return Fail(ErrorOfHostPath(errno, errno == ENOENT && access(from.c_str(), F_OK) == 0 ? to : from));
}

bool DeleteFile(const CString& path) {
    const std::string host = HostPath(path);
    struct stat status;
    if (lstat(host.c_str(), &status) != 0) return FailFromHost(host);
    // The host would delete it regardless, since unlink asks for rights to the folder, not to the
    // file. The mode of a link says nothing about its target and is not looked at.
    if (!S_ISLNK(status.st_mode) && IsReadOnly(status.st_mode)) return Fail(ERROR_ACCESS_DENIED);
    return unlink(host.c_str()) == 0 || FailFromHost(host);
}

bool CreateDirectory(const CString& path) {
    const std::string host = HostPath(path);
    return mkdir(host.c_str(), 0777) == 0 || FailFromHost(host);
}

bool RemoveDirectory(const CString& path) {
    const std::string host = WithoutLastSeparator(HostPath(path));
    struct stat status;
    // rmdir refuses links, so a link to a folder is unlinked, and the folder stays as it is.
    const bool isLink = lstat(host.c_str(), &status) == 0 && S_ISLNK(status.st_mode) && FolderExists(path);
    return (isLink ? unlink(host.c_str()) : rmdir(host.c_str())) == 0 || FailFromHost(host);
}

bool MayWriteInFolder(const CString& path) {
    // Making an entry takes both rights to the folder: to write and to pass through.
    return FolderExists(path) && access(HostPath(path).c_str(), W_OK | X_OK) == 0;
}
