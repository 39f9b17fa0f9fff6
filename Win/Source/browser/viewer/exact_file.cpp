#include "Win/Source/browser/viewer/exact_file.h"

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "platform/base/path.h"

std::optional<FileInformation> FindExactFile(const CString& path) {
    FileInformation information;
    if (!GetFileInformation(path, information) || information.isFolder || information.isSystem) return {};
    return HostPath(path).ends_with(MakeFileSpec(path).GetName()) ? std::optional(information) : std::nullopt;
}

bool IsAnotherFileNow(const CString& path, const std::optional<FileInformation>& before) {
    const std::optional<FileInformation> now = FindExactFile(path);
    if (!now) return FileOrFolderExists(path);
    return !before || before->fileIndex != now->fileIndex || before->creationTime != now->creationTime;
}
