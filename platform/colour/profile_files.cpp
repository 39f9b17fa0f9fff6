/*
 * Looks after the installed colour profiles in the user's own folder, with an optional spare
 * folder to read from. Lookups and searches go to the user's folder first, and a profile there
 * hides one of the same name in the spare folder. InstallColorProfile writes to the user's folder
 * alone, and makes it when it is missing.
 */
#include "platform/colour/profile_files.h"

#include "platform/base/error.h"
#include "platform/base/file.h"
#include "platform/base/file_system.h"
#include "platform/base/known_folders.h"
#include "platform/base/path.h"
#include "platform/colour/color_profile.h"

namespace {

// Empty means that there is none; the functions below test for that before they use it.
CString spareDirectory;

}  // namespace

void SetSpareColorDirectory(const CString& folder) {
    spareDirectory = folder;
}

CString GetColorDirectory() {
    // Where the desktop's own colour settings look for them, too.
    const CString folder = GetKnownFolder(KnownFolder::LocalApplicationData);
    // An empty folder stays empty, so that callers can tell; with the suffix it would become a
    // path at the root.
    return folder.IsEmpty() ? folder : folder + "\\icc";
}

bool MakeColorDirectory() {
    const CString directory = GetColorDirectory();
    if (directory.IsEmpty()) SetLastError(ERROR_PATH_NOT_FOUND);
    // An existing folder counts as success, so this can be called before each write.
    return !directory.IsEmpty() && (FolderExists(directory) || CreateDirectory(directory));
}

CString GetInstalledProfilePath(const CString& fileName) {
    const CString path = StoredPath(GetColorDirectory() + "\\" + fileName);
    // Without a spare folder the user's path comes back even when no such file exists. With one,
    // the last resort is the spare path, which may not exist either.
    if (spareDirectory.IsEmpty() || FileOrFolderExists(path)) return path;
    return StoredPath(spareDirectory + "\\" + fileName);
}

std::vector<FoundFile> FindInstalledProfiles() {
    std::vector<FoundFile> profiles;
    for (const char* pattern : {"\\*.icm", "\\*.icc"}) {
        for (FoundFile& file : SearchFolder(GetColorDirectory() + pattern)) {
            profiles.push_back(std::move(file));
        }
        if (spareDirectory.IsEmpty()) continue;
        for (FoundFile& file : SearchFolder(spareDirectory + pattern)) {
            // The user's own profile of that name counts.
            if (!FileOrFolderExists(StoredPath(GetColorDirectory() + "\\" + file.name))) {
                profiles.push_back(std::move(file));
            }
        }
    }
    return profiles;
}

bool IsColorProfileFile(const CString& path) {
    return CColorProfile::Open(path) != nullptr;
}

bool InstallColorProfile(const CString& path) {
    const std::shared_ptr<CColorProfile> profile = CColorProfile::Open(path);
    // The test comes first, so a file that is no profile neither creates the folder nor replaces
    // anything.
    if (!profile) return false;
    if (!MakeColorDirectory()) return false;
    const PathParts parts = SplitPath(path);
    try {
        CSafeFile copy(GetColorDirectory() + "\\" + parts.name + parts.extension);
        copy.Write(profile->GetBytes().data(), profile->GetBytes().size());
        copy.Commit();
        return true;
    } catch (const CFileException& failure) {
        // Callers look at the last error and don't catch exceptions, so the failure's code is
        // passed on there.
        SetLastError(failure.m_lOsError);
        return false;
    }
}
