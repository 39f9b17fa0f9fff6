/*
 * Looks a path up on disk and tells by file index and creation time whether it still leads to the
 * file seen before.
 */
#include "Win/Source/browser/viewer/exact_file.h"

std::optional<FileInformation> FindExactFile(const CString& path) {
    FileInformation information;
    if (!GetFileInformation(path, information) || information.isFolder || information.isSystem) return {};
    return information;
}

bool IsAnotherFileNow(const CString& path, const std::optional<FileInformation>& before) {
    const std::optional<FileInformation> now = FindExactFile(path);
    // What exists but is no plain file, such as a folder, counts as another file; a missing name
    // does not.
    if (!now) return FileOrFolderExists(path);
    return !before || before->fileIndex != now->fileIndex || before->creationTime != now->creationTime;
}
