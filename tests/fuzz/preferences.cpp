// The files that the program starts with: preferences in both forms, frames, folder links.
#include <cstdlib>

#include "Win/Cross/Source/settings/preferences_pc.h"
#include "engine/imagemodel/frames/frame_manager.h"
#include "platform/window/application.h"
#include "platform/window/dialogs/message_box.h"
#include "platform/window/window_constants.h"
#include "tests/fuzz/fuzzing.h"
#include "tests/platform/base/temporary_folder.h"
#include "tests/support/engine/application_stand_in.h"
#include "tests/support/test_clock.h"

namespace {

// Loads the preferences and frames from one damaged file at a time and saves them again. The seeds
// are the files of a regular save, each led by its index in this list. A round takes such an index
// from the data, removes all four files, writes the chosen one and then reads, rebuilds the frame
// list and saves.
constexpr const char* kFiles[] = {"Pref.xml", "Pref.prf", "FramesPref.prf", "UserLinks.ini"};

const TemporaryFolder folder;

void UseFolder() {
    ResetApplicationStandIn();
    CFileSpec::SetPathSeparator('\\');
    GetApplicationStandIn().settingsFolder.SetPath(folder.Program("").String());
    GetApplicationStandIn().applicationFolder.SetPath(folder.Program("").String());
}

}  // namespace

std::vector<std::string> MakeSeeds() {
    setenv("XDG_CONFIG_HOME", folder.Host("").c_str(), 1);
    // Has to be set before the window system starts, since Qt chooses its platform then.
    setenv("QT_QPA_PLATFORM", "offscreen", 1);
    StartWindowSystem();
    // Static, so that boxes are still answered in the rounds after this function has returned.
    static const MessageBoxAnswers answers([](const MessageBoxRequest&) { return static_cast<int>(IDOK); });
    UseFolder();
    CPreferencesPC().SavePreferences();
    std::vector<std::string> seeds;
    for (const char* file : kFiles)
        seeds.push_back(static_cast<char>(seeds.size()) + folder.Read(file));
    return seeds;
}

void ReadDamaged(std::string_view data) {
    UseFolder();
    TestClock clock;
    const std::size_t choice = TakeChoice(data, std::size(kFiles));
    // The binary form is read in place of a missing keyed one.
    for (const char* file : kFiles)
        std::filesystem::remove(folder.Host(file));
    folder.Write(kFiles[choice], std::string(data));
    CPreferencesPC preferences;
    CFrameManager frames;
    // Frames that can't be read don't end the round: the list is rebuilt and saved all the same.
    try {
        frames.Read(*preferences.OpenFramesPrefStream());
    } catch (const std::runtime_error&) {
    }
    frames.RebuildFrameList(true);
    preferences.SavePreferences();
}
