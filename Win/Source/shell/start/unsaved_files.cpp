/*
 * Carries two lists over to the next start in one text file in the settings folder: places of an
 * ended run and files that were not saved. Each setter replaces its own list in memory and
 * rewrites the whole file from both. TellOfUnsavedFiles reads the lines back without telling the
 * two kinds apart.
 */
#include "Win/Source/shell/start/unsaved_files.h"

#include <filesystem>
#include <fstream>

#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Source/framework/application_state.h"
#include "engine/foundation/application/application_services.h"
#include "platform/base/path.h"

static std::filesystem::path GetListPath() {
    return HostPath(GetSettingsFolder() + "Unsaved files.txt");
}

static std::string s_places;
static std::vector<std::string> s_files;

static void StoreList() {
    std::error_code ignored;
    if (s_places.empty() && s_files.empty()) {
        std::filesystem::remove(GetListPath(), ignored);
        return;
    }
    std::ofstream list(GetListPath());
    // Written as given, so a text that is not empty must end with a line break, or the first file
    // would join its last line.
    list << s_places;
    for (const std::string& file : s_files)
        list << file << '\n';
}

void KeepUnsavedFiles(const std::vector<std::string>& files) {
    s_files = files;
    StoreList();
}

void KeepUnscannedPlaces(const std::string& places) {
    s_places = places;
    StoreList();
}

void ForgetUnsavedFiles() {
    s_places.clear();
    KeepUnsavedFiles({});
}

void TellOfUnsavedFiles() {
    CString files;
    std::ifstream list(GetListPath());
    for (std::string file; std::getline(list, file);)
        files += CString("\n") + file.c_str();
    ForgetUnsavedFiles();
    if (files.IsEmpty()) return;
    ShowMessageBox(GetLocalizedString("The last session ended before these files were saved:", 64610) +
                   files);
}
