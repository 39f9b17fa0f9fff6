/*
 * Helpers for host paths that report failure through errno or a plain false. ErrorOfHostPath turns
 * errno into the program's error codes. The others rename without replacing, bring a folder's
 * names to the disk, make a folder for one user, and hold a lock file for the lifetime of an
 * object.
 */
#include "platform/base/host_files.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>

#include "platform/base/error.h"

std::uint32_t ErrorOfHostPath(int hostError, const std::string& path) {
    if (hostError == ENOENT) {
        // An empty path stands for a drive that does not exist.
        if (path.empty()) return ERROR_PATH_NOT_FOUND;
        // Trailing slashes are skipped to find the parent: "/a/b/" gives "/a/". A bare name gives
        // length 0, and no folder is checked.
        const std::size_t nameEnd = path.find_last_not_of('/');
        const std::size_t folderLength = path.rfind('/', nameEnd) + 1;
        if (folderLength > 0 && access(path.substr(0, folderLength).c_str(), F_OK) != 0)
            return ERROR_PATH_NOT_FOUND;
    }
    // Some volumes refuse certain characters in names with this.
    if (hostError == EINVAL) return ERROR_INVALID_NAME;
    return ErrorFromHost(hostError);
}

bool RenameToFreeName(const std::string& source, const std::string& target) {
    if (renameat2(AT_FDCWD, source.c_str(), AT_FDCWD, target.c_str(), RENAME_NOREPLACE) == 0) return true;
    // These values mean that the flag is not supported. Others, such as EEXIST, are final and stay
    // in errno for the caller.
    if (errno != EINVAL && errno != ENOSYS && errno != EOPNOTSUPP) return false;

    // This file system cannot do it in one step: the name is reserved first.
    struct stat status;
    if (lstat(source.c_str(), &status) != 0) return false;
    // The placeholder must be of the source's kind, since rename does not put a folder over a file
    // or a file over a folder. Both mkdir and O_EXCL fail with EEXIST when the name is taken.
    if (S_ISDIR(status.st_mode)) {
        if (mkdir(target.c_str(), 0777) != 0) return false;
    } else {
        const int reserved = open(target.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
        if (reserved < 0) return false;
        close(reserved);
    }
    if (rename(source.c_str(), target.c_str()) == 0) return true;
    // Removing the placeholder may change errno, and the caller needs the value from rename.
    const int error = errno;
    remove(target.c_str());
    errno = error;
    return false;
}

void SyncFolderOf(const std::string& path) {
    const int folder = open(path.substr(0, path.rfind('/') + 1).c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (folder < 0) return;
    fsync(folder);
    close(folder);
}

bool MakePrivateHostFolder(const std::string& path) {
    // The result is ignored because the folder may exist already. The lstat below decides, and
    // does not follow a link put in its place.
    mkdir(path.c_str(), 0700);
    struct stat status;
    return lstat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode) && status.st_uid == geteuid() &&
           (status.st_mode & 0077) == 0;
}

HostFileLock::HostFileLock(const std::string& path)
    : m_file(open((path + ".lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600)) {
    // Waits until the lock is free. flock belongs to this one open call, so two objects in the
    // same process exclude each other too; a thread that locks the same path twice waits for
    // itself.
    if (m_file >= 0) Uninterrupted([this] { return flock(m_file, LOCK_EX); });
}

HostFileLock::~HostFileLock() {
    // Closing gives up the lock; the lock file stays for the next user.
    if (m_file >= 0) close(m_file);
}
