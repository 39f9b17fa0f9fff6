// What can be done with files and folders by their path. Functions that return bool set the thread's last
// error when they return false. None of them replaces or deletes a file that it was not told to.
#pragma once

#include <cstdint>

#include "platform/base/string.h"

// Times are milliseconds since 1970, universal time; clock.h turns them into local ones.
struct FileInformation {
    std::int64_t creationTime = 0;  // the last write where the file system does not know it
    std::int64_t accessTime = 0;
    std::int64_t writeTime = 0;
    std::uint64_t size = 0;
    std::uint64_t volume = 0;  // with fileIndex, the same for all paths that lead to one file
    std::uint64_t fileIndex = 0;
    std::uint32_t linkCount = 0;
    bool isFolder = false;
    bool isSystem = false;  // a device, pipe or the like
    bool isReadOnly = false;
};

bool GetFileInformation(const CString& path, FileInformation& information);
bool FileOrFolderExists(const CString& path);
// After a rename: a stick that is pulled out now has the file under its new name.
void KeepNameOnDisk(const CString& path);
// Also by a link that leads nowhere, for example to a disk that is not mounted.
bool IsNameTaken(const CString& path);
bool FolderExists(const CString& path);
// Whether a disk is mounted in that very folder. When it is gone, an empty folder is left there.
bool IsMountPoint(const CString& folder);
// Whether this user may make files there. Writes nothing.
bool MayWriteInFolder(const CString& path);
// A read-only file can be neither written nor deleted, not even by an administrator, until this is taken
// back.
bool SetFileReadOnly(const CString& path, bool readOnly);

// Takes all rights to the file from everybody but its owner.
bool MakeFilePrivate(const CString& path);

// False while any program, this one included, has the file open for writing.
bool IsFileComplete(const CString& path);

// Both take over the contents, the time of the last write and the rights.
bool CopyFile(const CString& source, const CString& target, bool failIfExists = true);
// For a file that could not be understood, before something takes its place: its contents stay beside it, in
// a file whose name ends in "-damaged".
bool KeepDamagedFile(const CString& path);
// Renames files and folders; moves files also to another volume. Fails when the target exists.
bool MoveFile(const CString& source, const CString& target);
// For good: MoveToRecycleBin() is what users can take back. A link is deleted, not what it points to.
bool DeleteFile(const CString& path);

// One level; the parent must exist.
bool CreateDirectory(const CString& path);
// Only an empty one, or a link to one.
bool RemoveDirectory(const CString& path);
