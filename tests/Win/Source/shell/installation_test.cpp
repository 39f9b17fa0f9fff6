/*
 * Checks three jobs done around start-up with files in a temporary folder: copying the plug-in
 * into the Photoshop versions found in the registry, loading the libraries switched on in an ini
 * file, and finding the newest picture folder on a card. File times are set by hand, since they
 * decide whether a plug-in is copied and which folder counts as newest.
 */
#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "Win/Source/framework/system/registry_functions.h"
#include "Win/Source/shell/install/plugin_installer_pc.h"
#include "Win/Source/shell/install/preloaded_libraries.h"
#include "Win/Source/shell/services.h"
#include "platform/base/library.h"
#include "tests/platform/base/temporary_folder.h"

namespace {

namespace fs = std::filesystem;

class InstallationTest : public testing::Test {
protected:
    void Write(const char* name, const std::string& text) const {
        fs::create_directories(fs::path(m_folder.Host(name)).parent_path());
        std::ofstream(m_folder.Host(name)) << text;
    }
    std::string Read(const char* name) const {
        std::string text;
        // Reads up to the first white space, which is enough for the single words the tests write.
        std::ifstream(m_folder.Host(name)) >> text;
        return text;
    }
    // Moves the time back from its present value, so repeated calls add up.
    void Age(const char* name, int hours) const {
        fs::last_write_time(m_folder.Host(name),
                            fs::last_write_time(m_folder.Host(name)) - std::chrono::hours(hours));
    }
    static void Register(const char* key, const char* name, const CString& text) {
        WriteRegistryString(HKEY_LOCAL_MACHINE, CString("SOFTWARE\\Adobe\\Photoshop\\") + key, name, text);
    }

    TemporaryFolder m_folder;
};

TEST_F(InstallationTest, ThePlugInGoesToEveryVersionOnceAndAgainWhenItChanges) {
    Write("ours/Qvx.8BI", "first");
    Age("ours/Qvx.8BI", 5);
    Write("seven/plug/readme", "");
    Register("7.0", "PluginPath", "");
    // Version 7.0 names its plug-in folder directly and gets a subfolder in it.
    Register("7.0\\PluginPath", "", m_folder.Program("seven/plug"));
    // Version 8.0 names just its program folder, where the right place has to be found: the folder
    // of b.8bi is taken, the one called "Adobe Photoshop Only" is passed over although it also
    // holds a plug-in.
    Write("eight/Adobe Photoshop Only/a.8bi", "");
    Write("eight/other/b.8bi", "");
    Register("8.0", "ApplicationPath", m_folder.Program("eight"));
    // Names no folder, and must not get the current one.
    Register("9.0", "ApplicationPath", "");
    const char* copies[] = {"seven/plug/LumiVista Formats/Qvx.8BI", "eight/other/Qvx.8BI"};

    const CPluginInstallerPC installer(m_folder.Program("ours"));
    EXPECT_EQ(CPluginInstallerPC::FindTargetFolders().size(), 2U);
    installer.Install();
    for (const char* copy : copies)
        EXPECT_EQ(Read(copy), "first") << copy;

    // With the old time put back, the new text goes unnoticed, so the time and not the content is
    // compared.
    const auto time = fs::last_write_time(m_folder.Host("ours/Qvx.8BI"));
    Write("ours/Qvx.8BI", "second");
    fs::last_write_time(m_folder.Host("ours/Qvx.8BI"), time);
    installer.Install();
    EXPECT_EQ(Read(copies[0]), "first");
    // The plug-in is now older than before and is copied nevertheless: a different time is enough,
    // it need not be a later one.
    Age("ours/Qvx.8BI", 1);
    installer.Install();
    EXPECT_EQ(Read(copies[0]), "second");
}

TEST_F(InstallationTest, PreloadsTheLibrariesThatAreSwitchedOn) {
    const CString folder = m_folder.Program("program") + "\\";
    EXPECT_EQ(PreloadSystemLibraries(folder), 0);
    Write("program/Misc/qzvm.ini", "[PreloadDLLS]\nOn.dll=1\nOff.dll=0\nMissing.dll=1\n");
    for (const char* name : {"On.dll", "Off.dll"})
        CLibrary::Supply(folder + name, {{"Entry", this}});
    // One is counted: On.dll. Off.dll could be loaded but is switched off, and Missing.dll is
    // switched on but cannot be found.
    EXPECT_EQ(PreloadSystemLibraries(folder), 1);
}

TEST_F(InstallationTest, FindsTheCardFolderWrittenLastUnderItsRealName) {
    const CString card = m_folder.Program("card") + "\\";
    Write("card/Misc/note", "");
    // Without a DCIM folder the answer is the card itself.
    EXPECT_EQ(FindNewestDcimFolder(card), card);
    for (const char* picture : {"card/DCIM/100ABC/1.qvx", "card/DCIM/101ABC/1.qvx", "card/DCIM/102ABC/1.qvx"})
        Write(picture, "");
    // This leaves 101ABC with the latest folder time, and it wins although the picture in 102ABC
    // was written after its own.
    for (const char* older : {"card/DCIM", "card/DCIM/100ABC", "card/DCIM/102ABC"})
        Age(older, 1);
    EXPECT_EQ(FindNewestDcimFolder(card), card + "DCIM\\101ABC\\");
    // A folder's time isn't that of its pictures.
    Write("card/DCIM/103ABC/note", "");
    // The three folders with pictures now share one time, and 102ABC is expected. 103ABC holds
    // just a note and must not be chosen.
    for (const char* folder : {"card/DCIM", "card/DCIM/100ABC", "card/DCIM/101ABC", "card/DCIM/102ABC"})
        fs::last_write_time(m_folder.Host(folder), fs::file_time_type());
    EXPECT_EQ(FindNewestDcimFolder(card), card + "DCIM\\102ABC\\");
}

}  // namespace
