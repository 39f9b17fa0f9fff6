// The folder links and the lists of folders that CPreferencesPC keeps in "UserLinks.ini".
#include <algorithm>
#include <chrono>
#include <future>
#include <memory>
#include <thread>
#include <utility>

#include "Win/Cross/Source/files/folder_names.h"
#include "Win/Cross/Source/files/path.h"
#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Cross/Source/settings/ini_file.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "engine/foundation/application/application_services.h"
#include "platform/base/path.h"

namespace {

// Bounds the recent lists when they are read, added to and written. The favourites pass SIZE_MAX
// in its place.
constexpr std::size_t kMostRecentLocations = 5;
// Indexed by the kind, as the member lists are: kind 0 takes the first section and kind 1 the
// second. A new kind needs an entry in both arrays.
constexpr const char* kRecentSections[] = {"RecentImageLocation", "RecentHWImageLocation"};
constexpr const char* kFavouriteSections[] = {"FavoriteImageLocation", "FavoriteHWImageLocation"};
constexpr const char* kDefaultHWSection = "DefaultHWImageLocation";
constexpr const char* kDefaultHWKey = "DefaultHWImageLocationKey";

// Callers append names straight to the result, so it has to keep the separator at its end.
CString SettingsFolder() {
    return JoinFolder(GetSettingsFolderSpec().GetFullPath());
}

// False for a path that doesn't exist as well as for one already listed. New entries go to the
// end, so the first one is the oldest, which AddToRecentList relies on.
bool AddLocation(CPreferencesPC::FolderList& list, const std::string& path) {
    if (!PathExists(path) || CPreferencesPC::FindLocation(list, path) >= 0) return false;
    list.push_back(path);
    return true;
}

// Doesn't ask whether the folder exists, so one that has been deleted meanwhile can still be taken
// off the list.
bool RemoveLocation(CPreferencesPC::FolderList& list, const std::string& path) {
    const std::int32_t position = CPreferencesPC::FindLocation(list, path);
    if (position < 0) return false;
    list.erase(list.begin() + position);
    return true;
}

// A share whose server is off would hold up the program's start for as long as that lasts.
bool AnswersSoon(const std::string& path) {
    // True says only that the check came to an end in time, not that the path exists. ReadFolders
    // therefore asks PathExists again afterwards.
    constexpr std::chrono::milliseconds patience(500);
    // Shared with the thread, which may still be waiting for a dead share after this function has
    // returned. A promise on the stack would be gone by then, and `path` is captured as a copy for
    // the same reason.
    const auto answered = std::make_shared<std::promise<void>>();
    std::thread([answered, path] {
        static_cast<void>(PathExists(path));
        answered->set_value();
    }).detach();
    return answered->get_future().wait_for(patience) == std::future_status::ready;
}

// An entry goes into one of the two lists at most: empty ones, repeated present ones and present
// ones beyond the maximum are dropped.
struct StoredFolders {
    CPreferencesPC::FolderList present;
    // Those that cannot be reached now, for example on a drive that is not attached.
    CPreferencesPC::FolderList absent;
};

// The names of the keys don't matter.
StoredFolders ReadFolders(const LTCIniFile& file, const char* section, std::size_t maximum) {
    // The maximum counts present folders only, so absent ones don't use up places.
    StoredFolders folders;
    for (const std::string& entry : file.GetSection(section, true)) {
        // Cuts at the first '=', so a path may contain that sign itself: "Loc0=D:\a=b" gives
        // "D:\a=b". Without any '=', npos + 1 wraps to 0 and the whole entry is taken as the path.
        const std::string stored = entry.substr(entry.find('=') + 1);
        const bool isReachable = AnswersSoon(stored);
        const std::string path = isReachable ? StoredPath(stored).String() : stored;
        // The order matters: PathExists runs on this thread and would wait for a dead share, so it
        // is skipped when AnswersSoon gave up.
        if (!isReachable || !PathExists(path)) {
            if (!path.empty()) folders.absent.push_back(path);
        } else if (folders.present.size() < maximum) {
            // Two entries that StoredPath turns into the same path leave one in the list.
            AddLocation(folders.present, path);
        }
    }
    return folders;
}

// Takes the place of a longer list of an earlier run.
void WriteList(LTCIniFile& file, const char* section, const CPreferencesPC::FolderList& list,
               std::size_t maximum) {
    // Numbers the keys anew from "Loc0" in the order of the list. Entries beyond the maximum are
    // left out from the end.
    std::vector<std::string> keys;
    for (std::size_t position = 0; position < std::min(list.size(), maximum); ++position)
        keys.push_back("Loc" + std::to_string(position) + "=" + list[position]);
    file.WriteSection(section, keys);
}

}  // namespace

// Empty rather than a bare "UserLinks.ini", which would name a file in the current directory.
CString CPreferencesPC::GetUserLinksIniPath() {
    const CString folder = SettingsFolder();
    return folder.IsEmpty() ? CString() : folder + "UserLinks.ini";
}

// False when there can be no such file.
bool CPreferencesPC::InitUserLinks() {
    LTCIniFile file(GetUserLinksIniPath().String(), true);
    if (!file.Load()) return false;
    // Only a new file gets the defaults here. The links of an existing one stay untouched until
    // ReadUserLinks reads them.
    if (file.WasCreated()) {
        SetDefaultFolders();
        WriteLinks(file);
    }
    return true;
}

// The settings folder comes first because the folders for presets and devices are joined to it. A
// device folder that exists already is kept, whereas the other folders are always set anew.
void CPreferencesPC::SetDefaultFolders() {
    m_prefsRootFolder = SettingsFolder();
    m_batchPresetsRootFolder = JoinFolder(m_prefsRootFolder, kBatchPresetsFolderName);
    if (!PathExists(m_deviceRootFolder, true)) {
        m_deviceRootFolder = JoinFolder(m_prefsRootFolder, kDevicesFolderName);
    }
    m_deviceRootFolder = JoinFolder(m_deviceRootFolder);
    m_settingsRootFolder = JoinFolder(GetApplicationFolderSpec().GetFullPath(), kSettingsFolderName);
}

void CPreferencesPC::ReadUserLinks() {
    LTCIniFile file(GetUserLinksIniPath().String());
    if (!file.Load()) return;

    // Where the settings lay when the links were last written, which may differ from
    // SettingsFolder() now.
    const CString formerRoot = StoredPath(file.GetString("Links", "PrefsRootFolder", ""));
    const auto read = [&](const char* key) {
        const CString path = StoredPath(file.GetString("Links", key, ""));
        // What lay among the settings has moved or been copied along with them.
        const int length = formerRoot.GetLength();
        // With a former root "C:\Old\" of 7 characters and a present one "D:\New\",
        // "C:\Old\Devices\" becomes "D:\New\Devices\". An empty former root would match every
        // path, hence the test of the length.
        const bool isAmongSettings = length > 0 && path.Left(length) == formerRoot;
        const CString moved = isAmongSettings ? SettingsFolder() + path.Mid(length) : CString();
        // The moved path counts only if it exists. Otherwise the stored one stands, as the folder
        // may still be at its old place.
        return isAmongSettings && PathExists(moved) ? moved : path;
    };
    const CString batchPresets = read("BatchPresetsRootFolder");
    const CString device = read("DeviceRootFolder");
    const CString settings = read("SettingsRootFolder");
    // Otherwise SetDefaultFolders would keep an existing folder from before instead of choosing
    // the default.
    m_deviceRootFolder.Empty();
    SetDefaultFolders();
    // A folder that is missing leaves the default from SetDefaultFolders in force.
    if (PathExists(batchPresets)) m_batchPresetsRootFolder = JoinFolder(batchPresets);
    if (PathExists(settings)) m_settingsRootFolder = JoinFolder(settings);
    // The folder of the devices may still have to be made.
    CString deviceItself = device;
    // With the separator at its end, the path's folder would be the device folder itself and not
    // its parent, whose existence is asked for next.
    RemoveSeparator(deviceItself);
    if (PathExists(device) || PathExists(GetPathFolder(deviceItself))) {
        m_deviceRootFolder = JoinFolder(device);
    } else {
        // The default serves for now, while WriteLinks goes on storing this path, so that the
        // user's choice survives a drive that is not attached.
        m_absent.deviceRoot = device;
    }
    // The key's spelling has to match the one in WriteUserLinks and in files already stored. A
    // missing key means on.
    m_cropMaskTransparency = file.GetInt("Misc", "CropMaskTransperency", 1) != 0;
}

void CPreferencesPC::WriteUserLinks() {
    LTCIniFile file(GetUserLinksIniPath().String());
    if (!file.Load()) return;
    WriteLinks(file);
    file.SetInt("Misc", "CropMaskTransperency", m_cropMaskTransparency);
}

void CPreferencesPC::WriteLinks(const LTCIniFile& file) const {
    // While a second object holds the file, it is written once for all changes.
    LTCIniFile change(file);
    change.SetString("Links", "BatchPresetsRootFolder", m_batchPresetsRootFolder);
    change.SetString("Links", "DeviceRootFolder",
                     m_absent.deviceRoot.IsEmpty() ? m_deviceRootFolder : m_absent.deviceRoot);
    change.SetString("Links", "SettingsRootFolder", m_settingsRootFolder);
    // The root that ReadUserLinks compares the other paths with, to find those that have to follow
    // the settings to a new place.
    change.SetString("Links", "PrefsRootFolder", m_prefsRootFolder);
}

// Forgets the absent folder, since WriteLinks would otherwise store that one instead of the new
// choice. Returns the folder that was set before.
CString CPreferencesPC::SetDeviceRootFolder(const CString& folder) {
    m_absent.deviceRoot.Empty();
    return std::exchange(m_deviceRootFolder, folder);
}

void CPreferencesPC::ReadLocations(std::int32_t kind) {
    // Cleared before the file is opened, so a failed load leaves empty lists. at() also throws for
    // a kind out of range before the plain indexing below.
    m_recentLocations.at(kind).clear();
    m_favouriteLocations.at(kind).clear();
    LTCIniFile file(GetUserLinksIniPath().String(), true);
    if (!file.Load()) return;
    if (kind == 1) {
        // There is one default folder, which belongs to kind 1. An unreachable one is remembered
        // apart, for WriteLocations to store again.
        const CString folder = StoredPath(file.GetString(kDefaultHWSection, kDefaultHWKey, ""));
        (PathExists(folder) ? m_defaultHWImageFolder : m_absent.defaultHWImages) = folder;
    }
    // Recent folders that are absent are not kept, so the next WriteLocations drops them from the
    // file. Absent favourites are kept.
    m_recentLocations[kind] = ReadFolders(file, kRecentSections[kind], kMostRecentLocations).present;
    StoredFolders favourites = ReadFolders(file, kFavouriteSections[kind], SIZE_MAX);
    m_favouriteLocations[kind] = std::move(favourites.present);
    m_absent.favourites[kind] = std::move(favourites.absent);
}

void CPreferencesPC::WriteLocations(std::int32_t kind) {
    LTCIniFile file(GetUserLinksIniPath().String(), true);
    if (!file.Load()) return;
    LTCIniFile change(file);
    if (kind == 1) {
        // A folder in use wins over the remembered absent one.
        change.SetString(
            kDefaultHWSection, kDefaultHWKey,
            m_defaultHWImageFolder.IsEmpty() ? m_absent.defaultHWImages : m_defaultHWImageFolder);
    }
    WriteList(change, kRecentSections[kind], m_recentLocations.at(kind), kMostRecentLocations);
    FolderList favourites = m_favouriteLocations.at(kind);
    // Absent favourites go behind the present ones. One that has been added again since its drive
    // came back is in both lists and must be written once.
    for (const std::string& path : m_absent.favourites.at(kind)) {
        if (FindLocation(favourites, path) < 0) favourites.push_back(path);
    }
    WriteList(change, kFavouriteSections[kind], favourites, SIZE_MAX);
}

// Returns -1 when nothing is found. The comparison is exact, so paths that differ only in case are
// two entries.
std::int32_t CPreferencesPC::FindLocation(const FolderList& list, const std::string& path) {
    const auto found = std::ranges::find(list, path);
    return found == list.end() ? -1 : static_cast<std::int32_t>(found - list.begin());
}

// A path that is listed already keeps its place, and the result is false. The order is thus that
// of adding, not of last use.
bool CPreferencesPC::AddToRecentList(const std::string& path, std::int32_t kind) {
    FolderList& list = m_recentLocations.at(kind);
    if (!AddLocation(list, path)) return false;
    // Removing one is enough, as the list held five at most before: a sixth entry pushes out the
    // first.
    if (list.size() > kMostRecentLocations) list.erase(list.begin());
    return true;
}

bool CPreferencesPC::RemoveFromRecentList(const std::string& path, std::int32_t kind) {
    return RemoveLocation(m_recentLocations.at(kind), path);
}

// A listed folder that can't be reached now isn't recent here, though GetRecentCount still counts
// it.
bool CPreferencesPC::IsRecent(std::int32_t kind, const std::string& path) const {
    return PathExists(path) && FindLocation(GetRecentList(kind), path) >= 0;
}

std::int32_t CPreferencesPC::GetRecentCount(std::int32_t kind) const {
    return static_cast<std::int32_t>(GetRecentList(kind).size());
}

bool CPreferencesPC::AddToFavourites(std::int32_t kind, const std::string& path) {
    return AddLocation(m_favouriteLocations.at(kind), path);
}

// The absent list has to lose the path, too, or WriteLocations would put it back into the file.
// The result speaks only of the present list.
bool CPreferencesPC::RemoveFromFavourites(const std::string& path, std::int32_t kind) {
    RemoveLocation(m_absent.favourites.at(kind), path);
    return RemoveLocation(m_favouriteLocations.at(kind), path);
}

bool CPreferencesPC::IsFavourite(std::int32_t kind, const std::string& path) const {
    return PathExists(path) && FindLocation(GetFavouriteList(kind), path) >= 0;
}

std::int32_t CPreferencesPC::GetFavouriteCount(std::int32_t kind) const {
    return static_cast<std::int32_t>(GetFavouriteList(kind).size());
}

CFileSpec CPreferencesPC::GetDefaultHWImageFolder() const {
    CFileSpec folder;
    SetFileSpecFromPath(folder, m_defaultHWImageFolder);
    return folder;
}

// Once this path isn't empty, WriteLocations stores it in place of a remembered absent one.
void CPreferencesPC::SetDefaultHWImageFolder(const CFileSpec& folder) {
    m_defaultHWImageFolder = folder.GetFullPath();
}
