/*
 * Checks two things that are done once after an installation, each remembered by a mark in an ini
 * file. The first takes the capture folder chosen in the installer into the preferences; the
 * second gathers user presets from folders named in other languages. Each test runs the step, then
 * runs it again to see that the mark holds it back.
 */
#include "Win/Source/shell/start/installed_settings.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "Win/Cross/Source/files/stream_factory_pc.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Cross/Source/texts/message_factory_pc.h"
#include "Win/Source/framework/application_state.h"
#include "engine/imagemodel/setups/setup_texts.h"
#include "platform/base/path.h"
#include "tests/platform/base/temporary_folder.h"

namespace {

using testing::HasSubstr;

class InstalledSettingsTest : public testing::Test {
protected:
    // The destructor takes the factories down in the opposite order.
    InstalledSettingsTest() {
        CreateStreamFactory();
        SetLanguageFolder();
        CreateMessageFactory();
    }
    ~InstalledSettingsTest() override {
        DestroyMessageFactory();
        ReleaseStreamFactory();
    }

    CString IniPath() const { return m_folder.Program("Misc.ini"); }

    TemporaryFolder m_folder;
};

TEST_F(InstalledSettingsTest, CapturesGoOnceToTheFolderChosenAtInstallation) {
    const CString chosen = m_folder.Program("my captures");
    m_folder.Write("Misc.ini", "[ScratchpadInstall]\nInited=0\nPath=" + chosen.String() + "\n");
    CPreferencesPC preferences;
    // True means that the folder was taken over. It is also created on disk, and Inited turns to
    // 1.
    EXPECT_TRUE(InitScratchFolder(preferences, IniPath()));
    EXPECT_EQ(preferences.GetIconFolder().GetFullPath(), chosen.String() + "\\");
    EXPECT_TRUE(m_folder.Has("my captures"));
    EXPECT_THAT(m_folder.Read("Misc.ini"), HasSubstr("Inited=1"));

    preferences.SavePreferences();
    CPreferencesPC atTheNextStart;
    // The folder is emptied to show that the second call leaves it alone: with the mark set, even
    // an empty folder is not filled from the ini file.
    atTheNextStart.SetIconFolder(CFileSpec());
    EXPECT_FALSE(InitScratchFolder(atTheNextStart, IniPath()));
    EXPECT_EQ(atTheNextStart.GetIconFolder().GetFullPath(), "");
}

TEST_F(InstalledSettingsTest, PresetsInFoldersWithForeignNamesAreFoundAgain) {
    const std::filesystem::path settings = HostPath(GetSettingsFolder());
    // The folder names come from the program's texts, so the test follows the current language
    // instead of fixing its own names.
    const std::filesystem::path setups = settings / GetSetupText(kTextSettings) / GetSetupText(kTextScanner);
    const std::filesystem::path own = setups / GetSetupText(kTextUserDefined);
    const auto write = [](const std::filesystem::path& file, const char* text) {
        std::filesystem::create_directories(file.parent_path());
        std::ofstream(file) << text;
    };
    // Both levels can be foreign here: the user folder and the colour corrections in it. The
    // latter must arrive under its English name, beside the preset already there, and not as a
    // second folder.
    write(setups / "Benutzerdefiniert/Farbkorrekturen/warm.xml", "German");
    write(setups / "Réglage utilisateur/nuit.xml", "French");
    write(own / "Color Corrections/cold.xml", "English");
    m_folder.Write("Misc.ini", "[kCollectLanguagePresetsSection]\nkCollectLanguagePresetsKey=0\n");

    CollectLanguagePresets(IniPath());
    EXPECT_TRUE(exists(own / "nuit.xml"));
    EXPECT_TRUE(exists(own / "Color Corrections/warm.xml"));
    EXPECT_TRUE(exists(own / "Color Corrections/cold.xml"));
    EXPECT_FALSE(exists(own / "Farbkorrekturen"));

    // A preset the user deletes must not come back at the next start. With true as last argument
    // the mark is ignored and nuit.xml returns, which also shows that collecting copies the French
    // file and does not move it.
    remove(own / "nuit.xml");
    CollectLanguagePresets(IniPath());
    EXPECT_FALSE(exists(own / "nuit.xml"));
    CollectLanguagePresets(IniPath(), true);
    EXPECT_TRUE(exists(own / "nuit.xml"));

    // Color Corrections already has a cold.xml, so this one stays where it is and neither of the
    // two is lost.
    write(own / "Farbkorrekturen/cold.xml", "Deutsch");
    CollectLanguagePresets(IniPath(), true);
    EXPECT_TRUE(exists(own / "Farbkorrekturen/cold.xml")) << "another preset has its name";
}

}  // namespace
