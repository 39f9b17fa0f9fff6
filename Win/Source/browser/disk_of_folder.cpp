/*
 * Remembers in the user's ini file which folders have been mount points, so that an empty folder
 * left by a missing disk can be told from an ordinary one. Each check builds a new CMountPoints,
 * which reads the list, compares it with what IsMountPoint says now and writes a change back at
 * once.
 */
#include "Win/Source/browser/disk_of_folder.h"

#include <algorithm>
#include <string>
#include <vector>

#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Cross/Source/files/special_folders.h"
#include "Win/Cross/Source/settings/ini_file.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Source/framework/texts/text_functions.h"
#include "platform/base/file_system.h"
#include "platform/base/path.h"
#include "platform/window/dialogs/message_box.h"

namespace {

constexpr const char* kMountPointsSection = "MountPoints";

CString WithoutEnd(const CString& folder) {
    std::string path = folder.String();
    // "D:\Work\" becomes "D:\Work" and "C:\" becomes "C:". Has compares texts exactly, so paths
    // must go through here first.
    path.erase(path.find_last_not_of('\\') + 1);
    return path;
}

// Of the folders that the user has worked in.
class CMountPoints {
public:
    CMountPoints() : m_file(CPreferencesPC::GetUserLinksIniPath().String()) {
        if (!m_file.Load()) return;
        // From "0=D:\Work" the part after the first '=' is kept. Without a '=', npos + 1 is 0 and
        // the whole entry stays.
        for (const std::string& entry : m_file.GetSection(kMountPointsSection, true))
            m_paths.push_back(entry.substr(entry.find('=') + 1));
    }
    bool Has(const CString& path) const { return std::ranges::count(m_paths, path.String()) > 0; }
    void Set(const CString& path, bool isMountPoint) {
        if (Has(path) == isMountPoint) return;
        std::erase(m_paths, path.String());
        if (isMountPoint) m_paths.push_back(path.String());
        std::vector<std::string> entries;
        for (const std::string& kept : m_paths)
            entries.push_back(std::to_string(entries.size()) + "=" + kept);
        m_file.WriteSection(kMountPointsSection, entries);
    }

private:
    LTCIniFile m_file;
    std::vector<std::string> m_paths;
};

}  // namespace

bool HasFolderWithDisk(const CString& folder) {
    if (!FolderExists(folder)) return false;
    const CString path = WithoutEnd(folder);
    // Nothing takes the place of that one.
    if (path == WithoutEnd(GetScratchpadFolder())) return true;
    const bool isMounted = IsMountPoint(folder);
    CMountPoints known;
    // A missing disk is not forgotten here, so the answer stays false until it is back or the user
    // accepts the empty folder.
    if (isMounted) known.Set(path, true);
    return isMounted || !known.Has(path);
}

bool HasScratchpadLostDisk() {
    // The walk upwards ends at the drive, as "C:" has only 2 characters.
    constexpr int drive = 3;
    CMountPoints known;
    for (CString path = WithoutEnd(GetScratchpadFolder()); path.GetLength() > drive;
         path = WithoutEnd(GetPathFolder(path))) {
        const bool isMounted = IsMountPoint(path);
        const bool isLost = !isMounted && known.Has(path);
        // Overwrites what isLost was read from, so it has to come second. This is why a loss is
        // reported once.
        known.Set(path, isMounted);
        if (isMounted || isLost) return isLost;
    }
    return false;
}

bool ConfirmFolderWithoutDisk(const CString& folder) {
    if (HasFolderWithDisk(folder) || !FolderExists(folder)) return true;
    if (ShowMessageBox(
            FormatCString("%s\n%s\n%s", "The disk of this folder is not there:", HostPath(folder).c_str(),
                          "Do you want to use the empty folder in its place?"),
            MB_YESNO | MB_DEFBUTTON2 | MB_ICONQUESTION) != IDYES)
        return false;
    // Forgets the disk, so the question isn't asked again.
    CMountPoints().Set(WithoutEnd(folder), false);
    return true;
}
