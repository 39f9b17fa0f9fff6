/*
 * Takes over the capture folder, the presets and the order folder that earlier installations left.
 * The first two jobs note in the installer's file that they are done, so that later starts pass
 * them by. Presets in folders with foreign names are copied and the originals stay; only the two
 * merged folders are removed, and only after each of their files has been compared with its copy.
 */
#include "Win/Source/shell/start/installed_settings.h"

#include <algorithm>

#include "Win/Cross/Source/files/file_fetcher.h"
#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Cross/Source/files/whole_file.h"
#include "Win/Cross/Source/settings/ini_file.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Source/framework/application_state.h"
#include "engine/imagemodel/setups/setup_texts.h"
#include "platform/base/path.h"

namespace {

constexpr const char* kScratchSection = "ScratchpadInstall";
constexpr const char* kPresetsSection = "kCollectLanguagePresetsSection";
constexpr const char* kPresetsKey = "kCollectLanguagePresetsKey";

// How programs in other languages called the folders of batch presets and of the user's own settings.
constexpr struct {
    const char* batchPresets;
    const char* userDefined;
} kForeignFolders[] = {
    {"Batch Voreinstellungen", "Benutzerdefiniert"},
    {"Presettaggi Batch", "Definito dall'utente"},
    {"Traitement par lots prédéfini", "Réglage utilisateur"},
};

bool IsOrBecomesFolder(const CString& folder) {
    return PathExists(folder, true) || CreateFolderTree(folder);
}

// If "D:\Scans" neither exists nor can be created, a "Scratchpad" folder on drive D is tried. The
// preferences change only once a folder is there.
bool SetScratchFolder(CPreferencesPC& preferences, const CString& chosen) {
    if (chosen.IsEmpty()) return false;
    CString folder = JoinFolder(chosen);
    if (folder == preferences.GetIconFolder().GetFullPath().c_str()) return true;
    if (!IsOrBecomesFolder(folder)) {
        folder = JoinFolder(GetPathDrive(chosen), "Scratchpad");
        if (!IsOrBecomesFolder(folder)) return false;
    }
    CFileSpec place;
    SetFileSpecFromPath(place, folder);
    preferences.SetIconFolder(place);
    return true;
}

CString FolderOf(const CString& parent, SetupText name) {
    return JoinFolder(parent, GetSetupText(name));
}

void CopyPresets(const CString& source, const CString& target) {
    if (PathExists(source, true)) CopyFolderContents(source.String(), target.String());
}

// The whole contents are compared. A file that can't be read counts as not copied, which keeps the
// old folder.
bool IsCopyOf(const CString& copy, const CString& file) try {
    return PathExists(copy) && ReadWholeFile(copy) == ReadWholeFile(file);
} catch (const std::exception&) {
    return false;
}

// The old folder goes only when all of its files are in the new one: a preset whose name was taken is not.
void MergePresets(const CString& oldFolder, const CString& newFolder) {
    if (!PathExists(oldFolder, true)) return;
    CopyPresets(oldFolder, newFolder);
    CFileFetcher presets(oldFolder.String(), {}, CFileFetcher::kAnyDepth);
    const bool complete = std::ranges::all_of(presets.FetchFiles(), [&](const std::string& file) {
        // What follows the old folder in the path, subfolders included, is looked up under the new
        // one.
        return IsCopyOf(newFolder + file.substr(oldFolder.String().size()), file);
    });
    // An old folder without any files counts as complete, since all_of is true for an empty list,
    // and goes too.
    if (complete) RemoveFolderTree(oldFolder.String());
}

}  // namespace

CString GetInstallerIniPath() {
    return GetApplicationFolder() + "Misc\\Misc.ini";
}

bool InitScratchFolder(CPreferencesPC& preferences, const CString& installerIniPath) {
    LTCIniFile installer(installerIniPath.String());
    if (!installer.Load()) return false;
    // A missing entry counts as taken. A folder already taken is read again only when the
    // preferences' own file was missing.
    const bool isTaken = installer.GetInt(kScratchSection, "Inited", 1) != 0;
    if (isTaken && !preferences.WasKeyedFileMissing()) return false;
    const bool done =
        SetScratchFolder(preferences, StoredPath(installer.GetString(kScratchSection, "Path", "")));
    // Set even when no folder could be made, so a failed attempt is not repeated at each start.
    if (!isTaken) installer.SetInt(kScratchSection, "Inited", 1);
    return done;
}

void CollectLanguagePresets(const CString& installerIniPath, bool force) {
    LTCIniFile installer(installerIniPath.String());
    const bool isInstalled = installer.Load();
    // Here a missing entry means that the work is still to do, unlike "Inited" above. With force,
    // the copying runs even without the installer's file.
    if (!force && (!isInstalled || installer.GetInt(kPresetsSection, kPresetsKey, 0) != 0)) return;

    const CString& settings = GetSettingsFolder();
    const CString batchPresets = FolderOf(FolderOf(settings, kTextBatchPresets), kTextUserDefined);
    for (const auto& foreign : kForeignFolders)
        CopyPresets(JoinFolder(JoinFolder(settings, foreign.batchPresets), foreign.userDefined),
                    batchPresets);
    for (const SetupText device : {kTextScanner, kTextCamera}) {
        const CString setups = FolderOf(FolderOf(settings, kTextSettings), device);
        const CString own = FolderOf(setups, kTextUserDefined);
        for (const auto& foreign : kForeignFolders)
            CopyPresets(JoinFolder(setups, foreign.userDefined), own);
        // The merges follow the copies so that they also cover what those have just brought into
        // this folder.
        MergePresets(JoinFolder(own, "Farbkorrekturen"), JoinFolder(own, "Color Corrections"));
        MergePresets(JoinFolder(own, "Histogramm"), JoinFolder(own, "Histogram"));
    }
    // Noted last: if an exception ends the work early, the next start does it again.
    if (isInstalled) installer.SetInt(kPresetsSection, kPresetsKey, 1);
}

void SetOrderSystemFolder(CPreferencesPC& preferences) {
    const CString folder = JoinFolder(GetSettingsFolder(), "BriselFolder");
    // Without that folder the preferences keep the order folder they have.
    if (!PathExists(folder, true)) return;
    CFileSpec place;
    SetFileSpecFromPath(place, folder);
    preferences.SetOrderFolder(place);
}
