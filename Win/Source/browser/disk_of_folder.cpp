#include "Win/Source/browser/disk_of_folder.h"

#include <algorithm>
#include <string>
#include <vector>

#include "Win/Cross/Source/settings/ini_file.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "platform/base/file_system.h"

namespace {

constexpr const char* kMountPointsSection = "MountPoints";

CString WithoutEnd(const CString& folder) {
    std::string path = folder.String();
    path.erase(path.find_last_not_of('\\') + 1);
    return path;
}

// Of the folders that the user has worked in.
class CMountPoints {
public:
    CMountPoints() : m_file(CPreferencesPC::GetUserLinksIniPath().String()) {
        if (!m_file.Load()) return;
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
    const bool isMounted = IsMountPoint(folder);
    CMountPoints known;
    if (isMounted) known.Set(path, true);
    return isMounted || !known.Has(path);
}

void ForgetDiskOfFolder(const CString& folder) {
    CMountPoints().Set(WithoutEnd(folder), false);
}
