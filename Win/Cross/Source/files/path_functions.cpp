#include "Win/Cross/Source/files/path_functions.h"

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/system/system_version.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/streams/file_spec.h"
#include "platform/base/error.h"
#include "platform/base/file_system.h"
#include "platform/base/path.h"
#include "platform/base/volume.h"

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

CString GetExtensionAfterDot(const CString& text) {
    const int dot = text.ReverseFind('.');
    return dot < 0 ? CString() : text.Mid(dot + 1);
}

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

CString GetLongPath(const CString& path) {
    const CString longPath = path.Find('~') >= 0 ? LongPath(path) : CString();
    return longPath.IsEmpty() ? path : longPath;
}

bool ValidateFileName(const CString& name, CString& errorText) {
    errorText.Empty();
    if (IsLegalName(name)) return true;
    if (name.IsEmpty()) {
        errorText = GetLocalizedString("An empty name is not allowed", 45046);
    } else {
        const char* reason = GetLocalizedString(
            "contains illegal character(s) e.g. one or more of the following characters:", 45041);
        errorText = name + " " + reason + " " + GetIllegalNameCharacters();
    }
    return false;
}

std::uint32_t GetPathDriveType(const CString& path) {
    if (path.IsEmpty() || !IsWindows2000OrLater()) return DRIVE_UNKNOWN;
    if (!GetPathDrive(path).IsEmpty()) return GetDriveType(path);
    return path[0] == '\\' && PathExists(path) ? DRIVE_REMOTE : DRIVE_UNKNOWN;
}

CString GetDriveTypeName(const CString& path) {
    static constexpr const char* kNames[] = {
        "DRIVE_UNKNOWN", "DRIVE_NO_ROOT_DIR", "DRIVE_REMOVABLE", "DRIVE_FIXED",
        "DRIVE_REMOTE",  "DRIVE_CDROM",       "DRIVE_RAMDISK",
    };
    return kNames[GetPathDriveType(path)];
}

bool PathExists(const CString& path, bool normalise) {
    return FileOrFolderExists(normalise ? JoinFolder(path) : path);
}

bool CreateFolderTree(const CString& path) {
    const CString folder = GetPathFolder(path);
    for (int end = folder.Find('\\'); end >= 0; end = folder.Find('\\', end + 1)) {
        const CString level = folder.Left(end + 1);
        if (!FolderExists(level)) CreateDirectory(level);
    }
    return FolderExists(folder);
}

int MakeFileWritable(const CString& path) {
    if (path.IsEmpty()) return -1;
    return SetFileReadOnly(path, false) ? 0 : static_cast<int>(GetLastError());
}

bool CopyFileWritable(const CString& source, const CString& target, bool failIfExists) {
    if (source.IsEmpty() || target.IsEmpty()) return false;
    // A source on a write-protected card stays as it is and can be read all the same.
    MakeFileWritable(source);
    MakeFileWritable(target);
    if (!CopyFile(source, target, failIfExists)) return false;
    // The copy got that file's rights.
    MakeFileWritable(target);
    return true;
}

bool MoveFileWritable(const CString& from, const CString& to) {
    if (from.IsEmpty() || to.IsEmpty() || from == to) return false;
    if (MakeFileWritable(from) != 0) return false;
    MakeFileWritable(to);
    return MoveFile(from, to);
}

void SetFileSpecFromPath(CFileSpec& fileSpec, const CString& path) {
    if (path.IsEmpty()) return;
    const CFileSpec found = MakeFileSpec(LooksLikeFolderPath(path) ? JoinFolder(path) : path);
    fileSpec.SetPath(found.GetPath());
    fileSpec.SetName(found.GetName());
}
