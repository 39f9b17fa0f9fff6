#include "Win/Source/framework/dialogs/location_manager.h"

#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Cross/Source/settings/ini_file.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Source/framework/texts/text_functions.h"
#include "platform/base/path.h"

constexpr char kSection[] = "BrowserDialogLocationsSection";

static CString GetFolderOf(const CString& path) {
    return LooksLikeFolderPath(path) ? path : GetPathFolder(path);
}

CLocationManager& CLocationManager::Get() {
    static CLocationManager manager;
    return manager;
}

void CLocationManager::Load() {
    LTCIniFile file(CPreferencesPC::GetUserLinksIniPath().String());
    if (!file.Load()) return;
    Clear();
    for (const std::string& key : file.GetSection(kSection, false)) {
        const CString folder = GetFolderOf(file.GetString(kSection, key.c_str(), ""));
        if (!folder.IsEmpty()) m_folders.emplace(CStringToInt(key), folder);
    }
}

void CLocationManager::Save() const {
    std::vector<std::string> entries;
    for (const auto& [id, folder] : m_folders)
        entries.push_back(FormatStdString("%u=%s", id, folder));
    LTCIniFile file(CPreferencesPC::GetUserLinksIniPath().String());
    if (file.Load()) file.WriteSection(kSection, entries);
}

CString CLocationManager::GetLocation(LocationId id) const {
    const auto found = m_folders.find(id);
    if (found == m_folders.end()) return {};
    const CString folder = StoredPath(found->second);
    return PathExists(folder, true) ? folder : CString();
}

bool CLocationManager::SetLocation(LocationId id, const CString& path) {
    const CString folder = GetFolderOf(path);
    if (folder.IsEmpty() || !PathExists(folder, true)) return false;
    m_folders[id] = folder;
    return true;
}
