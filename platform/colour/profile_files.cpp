#include "platform/colour/profile_files.h"

#include "platform/base/error.h"
#include "platform/base/file.h"
#include "platform/base/file_system.h"
#include "platform/base/known_folders.h"
#include "platform/base/path.h"
#include "platform/colour/color_profile.h"

CString GetColorDirectory() {
    // Where the desktop's own colour settings look for them, too.
    const CString folder = GetKnownFolder(KnownFolder::LocalApplicationData);
    return folder.IsEmpty() ? folder : folder + "\\icc";
}

bool MakeColorDirectory() {
    const CString directory = GetColorDirectory();
    if (directory.IsEmpty()) SetLastError(ERROR_PATH_NOT_FOUND);
    return !directory.IsEmpty() && (FolderExists(directory) || CreateDirectory(directory));
}

CString GetInstalledProfilePath(const CString& fileName) {
    return StoredPath(GetColorDirectory() + "\\" + fileName);
}

bool IsColorProfileFile(const CString& path) {
    return CColorProfile::Open(path) != nullptr;
}

bool InstallColorProfile(const CString& path) {
    const std::shared_ptr<CColorProfile> profile = CColorProfile::Open(path);
    if (!profile) return false;
    if (!MakeColorDirectory()) return false;
    const PathParts parts = SplitPath(path);
    try {
        CSafeFile copy(GetColorDirectory() + "\\" + parts.name + parts.extension);
        copy.Write(profile->GetBytes().data(), profile->GetBytes().size());
        copy.Commit();
        return true;
    } catch (const CFileException& failure) {
        SetLastError(failure.m_lOsError);
        return false;
    }
}
