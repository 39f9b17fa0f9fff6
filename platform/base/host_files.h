// What this folder's file calls share below the level of program paths. All paths here are the host's.
#pragma once

#include <cerrno>
#include <cstdint>
#include <string>

#include "platform/base/file_system.h"

bool GetHostFileInformation(const std::string& path, FileInformation& information);

// The error that stands for a value of errno after a call with this path: a missing file is told from a
// missing folder.
std::uint32_t ErrorOfHostPath(int hostError, const std::string& path);

// Renames without replacing anything; errno is EEXIST when the name is taken.
bool RenameToFreeName(const std::string& source, const std::string& target);

// Brings the names in the file's folder to the disk, where that can be done.
void SyncFolderOf(const std::string& path);

// Makes the folder when it is missing. False unless it is this user's alone: where everybody may write,
// another user could have been quicker with the name.
bool MakePrivateHostFolder(const std::string& path);

// Repeats a call of the host that a signal interrupted.
template <typename Call>
auto Uninterrupted(Call call) {
    auto result = call();
    while (result < 0 && errno == EINTR)
        result = call();
    return result;
}

// Keeps other threads and processes that change the same file away for its lifetime. The lock is a file
// beside it, because the file itself is replaced each time.
class HostFileLock {
public:
    explicit HostFileLock(const std::string& path);
    ~HostFileLock();
    HostFileLock(const HostFileLock&) = delete;
    HostFileLock& operator=(const HostFileLock&) = delete;

    // False, with errno set, when the folder cannot be written.
    bool IsHeld() const { return m_file >= 0; }

private:
    int m_file;
};
