/*
 * Takes paths apart, joins them, and creates, copies and moves what they name. The parts come from
 * SplitPath, while the question of file or folder is decided by the text alone, without a look at
 * the disk. Copying and moving go through MakeFileWritable first, so that a read-only mark doesn't
 * stop them.
 */
#include "Win/Cross/Source/path_functions.h"

#include "engine/foundation/file_spec.h"
#include "platform/base/error.h"
#include "platform/base/file_system.h"
#include "platform/base/path.h"

CString GetPathDrive(const CString& path) {
    return SplitPath(path).drive;
}

CString GetPathDirectory(const CString& path) {
    return SplitPath(path).directory;
}

CString GetPathFolder(const CString& path) {
    const PathParts parts = SplitPath(path);
    return parts.drive + parts.directory;
}

CString GetPathBaseName(const CString& path) {
    return SplitPath(path).name;
}

CString GetPathExtension(const CString& path) {
    return SplitPath(path).extension;
}

CString GetFileNameFromPath(const CString& path, bool withExtension) {
    const PathParts parts = SplitPath(path);
    return withExtension ? parts.name + parts.extension : parts.name;
}

// Looks at the last dot of the whole text, not of the file name: "a.b.tif" gives "tif", but
// "a.b\c" gives "b\c". Without a dot the result is empty.
CString GetExtensionAfterDot(const CString& text) {
    const int dot = text.ReverseFind('.');
    return dot < 0 ? CString() : text.Mid(dot + 1);
}

// The result ends with a backslash: "C:\a" and "b" give "C:\a\b\". Pass subFolder without a
// closing one, as it is added here. An empty folder gives an empty result.
CString JoinFolder(const CString& folder, const CString& subFolder) {
    if (folder.IsEmpty()) return {};
    CString joined = folder;
    if (joined[joined.GetLength() - 1] != '\\') joined += '\\';
    if (!subFolder.IsEmpty() && subFolder != "\\") joined += subFolder + '\\';
    return joined;
}

bool LooksLikeFolderPath(const CString& path) {
    const int length = path.GetLength();
    if (length == 0) return false;
    // Find gives the first match, so a lone dot counts only at the very end. The length test
    // matters for a single letter: there Find answers -1, which equals length - 2, and "a" would
    // pass for a folder. A folder such as "C:\a", without a closing backslash, looks like a file.
    return path[length - 1] == '\\' || path.Find('.') == length - 1 ||
           (length > 1 && path.Find("..") == length - 2);
}

bool LooksLikeFilePath(const CString& path) {
    return !path.IsEmpty() && !LooksLikeFolderPath(path);
}

bool EndsWithNoCase(const CString& text, const CString& suffix) {
    return !text.IsEmpty() && !suffix.IsEmpty() && text.Right(suffix.GetLength()).CompareNoCase(suffix) == 0;
}

bool IsQvxFileName(const CString& path) {
    return EndsWithNoCase(path, ".qvx");
}

bool PathExists(const CString& path, bool normalise) {
    return FileOrFolderExists(normalise ? JoinFolder(path) : path);
}

bool CreateFolderTree(const CString& path) {
    const CString folder = GetPathFolder(path);
    // Goes from the root down, since a folder can be made only inside one that exists: for
    // "C:\a\b\" the levels are "C:\", "C:\a\" and "C:\a\b\". Failures on the way show in the final
    // check.
    for (int end = folder.Find('\\'); end >= 0; end = folder.Find('\\', end + 1)) {
        const CString level = folder.Left(end + 1);
        if (!FolderExists(level)) CreateDirectory(level);
    }
    return FolderExists(folder);
}

// Answers 0 for success, -1 for an empty path, and otherwise the system's error code.
int MakeFileWritable(const CString& path) {
    if (path.IsEmpty()) return -1;
    return SetFileReadOnly(path, false) ? 0 : static_cast<int>(GetLastError());
}

bool CopyFileWritable(const CString& source, const CString& target, bool failIfExists) {
    if (source.IsEmpty() || target.IsEmpty()) return false;
    // A source on a write-protected card stays as it is and can be read all the same.
    MakeFileWritable(source);
    MakeFileWritable(target);
    return CopyFile(source, target, failIfExists);
}

bool MoveFileWritable(const CString& from, const CString& to) {
    // Names that differ only in case count as the same file, so such a renaming is refused.
    if (from.IsEmpty() || to.IsEmpty() || from.CompareNoCase(to) == 0) return false;
    if (MakeFileWritable(from) != 0) return false;
    // The target need not exist, so this result doesn't matter.
    MakeFileWritable(to);
    return MoveFile(from, to);
}

void SetFileSpecFromPath(CFileSpec& fileSpec, const CString& path) {
    const bool isFolder = LooksLikeFolderPath(path);
    const CString folder = isFolder ? path : GetPathFolder(path);
    // Emptied first, so that a folder that is too long leaves an empty specification and not the
    // former one.
    fileSpec.SetName("");
    fileSpec.SetPath("");
    if (folder.GetLength() >= CFileSpec::GetMaxPathLength()) return;
    fileSpec.SetPath(folder.String());
    if (!isFolder) fileSpec.SetName(GetFileNameFromPath(path, true).String());
}
