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

void KeepUnsavedFiles(const std::vector<std::string>& files) {
    if (files.empty()) {
        std::error_code ignored;
        std::filesystem::remove(GetListPath(), ignored);
        return;
    }
    std::ofstream list(GetListPath());
    for (const std::string& file : files)
        list << file << '\n';
}

void TellOfUnsavedFiles() {
    CString files;
    std::ifstream list(GetListPath());
    for (std::string file; std::getline(list, file);)
        files += CString("\n") + file.c_str();
    KeepUnsavedFiles({});
    if (files.IsEmpty()) return;
    ShowMessageBox(GetLocalizedString("The last session ended before these files were saved:", 64610) +
                   files);
}
