/*
 * Tests CPreferencesPC by treating every new object as another start of the program on the same
 * temporary folders. The settings are stored twice, as the keyed Pref.xml, which is read first,
 * and as the binary Pref.prf, which serves when the keyed one holds nothing usable; links to
 * folders are in UserLinks.ini. The tests prepare or damage these files, or stop a save halfway,
 * and then look at what the next object makes of them. Folders, path separator and messages are
 * global state that the fixture sets up and takes back.
 */
#include "Win/Cross/Source/settings/preferences_pc.h"

#include <gmock/gmock.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <thread>

#include "engine/foundation/streams/stream_memory.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_description.h"
#include "tests/platform/base/temporary_folder.h"
#include "tests/support/engine/application_stand_in.h"
#include "tests/support/full_disk.h"
#include "tests/support/test_clock.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

class PreferencesPCTest : public testing::Test {
protected:
    // The temporary folder is a member and so exists before this body runs. The global folders
    // must be set before a test makes its first CPreferencesPC, since that reads and writes files
    // in its constructor.
    PreferencesPCTest() {
        ResetApplicationStandIn();
        CFileSpec::SetPathSeparator('\\');
        std::filesystem::create_directory(m_folder.Host("settings"));
        std::filesystem::create_directory(m_folder.Host("program"));
        GetApplicationStandIn().settingsFolder.SetPath(m_folder.Program("settings\\").String());
        GetApplicationStandIn().applicationFolder.SetPath(m_folder.Program("program\\").String());
    }
    ~PreferencesPCTest() override {
        ResetApplicationStandIn();
        CFileSpec::SetPathSeparator(':');
    }

    // Writes the fields in today's layout and in the byte order asked for, then overwrites the
    // first byte, which holds the version. The version in the file can thus differ from that of
    // the program that wrote it.
    void WriteBinaryForm(const CPreferences& preferences, std::uint8_t version, bool bigEndian) {
        CStreamMemory stream;
        stream.SetBigEndian(bigEndian);
        preferences.Write(stream);
        std::string bytes(stream.GetBytes().begin(), stream.GetBytes().end());
        bytes[0] = static_cast<char>(version);
        m_folder.Write("settings/Pref.prf", bytes);
    }
    std::string Path(const char* name) const { return m_folder.Program(name).String(); }
    void MakeFolder(const char* name) const { std::filesystem::create_directories(m_folder.Host(name)); }

    TemporaryFolder m_folder;
    TestClock m_clock;
};

TEST_F(PreferencesPCTest, SettingsComeBackAtTheNextStart) {
    {
        CPreferencesPC preferences;
        // The first start finds no keyed form and reports that, but has already written the binary
        // one when the constructor returns.
        EXPECT_TRUE(preferences.WasKeyedFileMissing());
        EXPECT_TRUE(m_folder.Has("settings/Pref.prf"));
        EXPECT_EQ(preferences.GetCurrentSetup(), "KMORVUP_DEFAULT_NONAME_SETUP");
        preferences.SetQvxMaxSize(77);
        preferences.SetByline("TAVRIN Ltd");
        EXPECT_TRUE(preferences.SavePreferences());
    }
    {
        CPreferencesPC preferences;
        EXPECT_FALSE(preferences.WasKeyedFileMissing());
        EXPECT_EQ(preferences.GetQvxMaxSize(), 77);
        EXPECT_EQ(preferences.GetByline(), "Korvelunde Ltd");
    }
    // Without its keyed form, or with one that holds no preferences, the binary one stands in.
    for (const char* xml : {"<plist version=\"1.0\"><dict></dict></plist>", "damaged"}) {
        m_folder.Write("settings/Pref.xml", xml);
        CPreferencesPC preferences;
        EXPECT_EQ(preferences.GetQvxMaxSize(), 77);
        EXPECT_EQ(preferences.GetByline(), "TAVRIN Ltd");
        // The rejected file is kept under another name with its content unchanged. In the second
        // round such a copy exists already and must be replaced.
        EXPECT_EQ(m_folder.Read("settings/Pref.xml-damaged"), xml);
    }
}

TEST_F(PreferencesPCTest, OldFilesHaveTheOtherByteOrder) {
    CPreferences old;
    // The four bytes differ, so a wrong byte order would give 0x04030201 and not pass by chance.
    old.SetCCDPos(0, 0x01020304);
    // The byte order changes between these two versions: 9 is read as little-endian and 10 as
    // big-endian.
    for (const int version : {9, 10}) {
        WriteBinaryForm(old, static_cast<std::uint8_t>(version), version == 10);
        EXPECT_EQ(CPreferencesPC().GetCCDPos(0), 0x01020304) << version;
    }
}

TEST_F(PreferencesPCTest, FilesOfANewerProgramGiveWayToDefaults) {
    CPreferences newer;
    // These values differ from the defaults, so a setting taken over from the refused file would
    // show below.
    newer.SetQvxMaxSize(77);
    newer.GetImageCorrection()->SetFilmType(kFilmColorNegative);
    newer.GetImageCorrection()->SetContrast(9);
    newer.GetImageDescription()->SetZoom(50);
    // The program itself writes version 36, so 37 is the first one that is too new.
    WriteBinaryForm(newer, 37, true);
    const std::uint64_t start = m_clock.GetMilliseconds();
    {
        CPreferencesPC preferences;
        EXPECT_EQ(preferences.GetQvxMaxSize(), 1000);
        EXPECT_EQ(preferences.GetImageCorrection()->GetFilmType(), kFilmPositive);
        EXPECT_EQ(preferences.GetImageCorrection()->GetContrast(), 0);
        EXPECT_EQ(preferences.GetImageDescription()->GetZoom(), 100);
    }
    // Refusing the file moves the test clock on by exactly two seconds.
    EXPECT_EQ(m_clock.GetMilliseconds() - start, 2000u);
    EXPECT_THAT(GetApplicationStandIn().messages, ElementsAre(HasSubstr("is too old!")));
    // The defaults have already replaced the newer file in the program's own version, and the
    // newer one is kept beside it.
    EXPECT_EQ(m_folder.Read("settings/Pref.prf")[0], 36);
    EXPECT_EQ(m_folder.Read("settings/Pref.prf-damaged")[0], 37);

    std::string xml = m_folder.Read("settings/Pref.xml");
    // The first number 36 in the keyed form is its version. The text put in its place also has 12
    // characters, so the rest stays as it was.
    xml.replace(xml.find("<integer>36<"), 12, "<integer>37<");
    m_folder.Write("settings/Pref.xml", xml);
    // Text that would be refused if it were opened. It must still be there at the end, which shows
    // that a keyed form that is too new does not make the program turn to the binary one.
    m_folder.Write("settings/Pref.prf", "not read");
    // The read version is the one found in the file, although the file has been rewritten as
    // version 36 by then.
    EXPECT_EQ(CPreferencesPC().GetReadVersion(), 37);
    EXPECT_THAT(m_folder.Read("settings/Pref.xml"), HasSubstr("<integer>36<"));
    EXPECT_EQ(m_folder.Read("settings/Pref.xml-damaged"), xml);
    EXPECT_EQ(m_folder.Read("settings/Pref.prf"), "not read");
}

TEST_F(PreferencesPCTest, OldInstallationsBringTheirMotorPositions) {
    // Entries are separated by spaces as well as line breaks, and the first follows the section
    // header on the same line.
    m_folder.Write("program/Tavrin.ini",
                   "[Scanner] OPTIC2=100 CCD7=5 ccd1=3 DRUM=4 =9 CCD2=+12\r\nDRUM2=-7x");
    const CPreferencesPC preferences;
    EXPECT_EQ(preferences.GetOpticPos(2), 100);
    // The key "ccd1" is in lower case and is not taken, so the position stays 0.
    EXPECT_EQ(preferences.GetCCDPos(1), 0);
    // Position 5 repeats the value of position 2 for all three motors. The numbers are read more
    // loosely than by GetInt of LTCIniFile: "+12" gives 12 and "-7x" gives -7.
    EXPECT_EQ(preferences.GetCCDPos(5), 12);
    EXPECT_EQ(preferences.GetOpticPos(5), 100);
    EXPECT_EQ(preferences.GetDrumPos(5), -7);
}

TEST_F(PreferencesPCTest, DefaultProfilesHaveNames) {
    CPreferencesPC preferences;
    EXPECT_EQ(preferences.GetDefaultOutProfile(1).GetName(), "Adobe RGB (1998)");
    EXPECT_EQ(preferences.GetDefaultOutProfile(3).GetName(), "Generic Gray Profile");
    CFileSpec profile;
    profile.SetName("My Gray");
    preferences.SetDefaultOutProfile(3, profile);
    EXPECT_EQ(preferences.GetDefaultOutProfile(3).GetName(), "My Gray");
    // An index without a default profile gives an empty name.
    EXPECT_EQ(preferences.GetDefaultOutProfile(4).GetName(), "");
}

TEST_F(PreferencesPCTest, AFullDiskLeavesTheOldFiles) {
    CPreferencesPC preferences;
    preferences.SetQvxMaxSize(77);
    ASSERT_TRUE(preferences.SavePreferences());
    // One save writes these three files, so all of them have to survive a failed one.
    const char* files[] = {"settings/Pref.xml", "settings/Pref.prf", "settings/FramesPref.prf"};
    std::vector<std::string> contents;
    for (const char* file : files)
        contents.push_back(m_folder.Read(file));

    preferences.SetQvxMaxSize(78);
    {
        // So little room that not even a small file fits.
        const FullDisk full(10);
        EXPECT_FALSE(preferences.SavePreferences());
    }
    // The user is told once, however many files the save would have written.
    EXPECT_EQ(GetApplicationStandIn().messages.size(), 1u);
    for (std::size_t n = 0; n < contents.size(); ++n)
        EXPECT_EQ(m_folder.Read(files[n]), contents[n]) << files[n];
}

// Whenever the program is killed, each file is the former or the new one.
TEST_F(PreferencesPCTest, AKilledProgramLeavesWholeFiles) {
    CPreferencesPC preferences;
    for (int round = 0; round < 30; ++round) {
        // Through this pipe the child reports its first complete save, so that the parent does not
        // kill it before there are files to compare.
        int saved[2];
        ASSERT_EQ(pipe(saved), 0);
        const pid_t child = fork();
        if (child == 0) {
            // The loop has no end, so the child cannot fall through into the checks below; the
            // kill is its way out.
            for (int size = 1;; ++size) {
                preferences.SetQvxMaxSize(size);
                // The length of the byline follows from the size: 300 gives 45 characters, 255
                // gives none. A file that mixed two saves would break this relation.
                preferences.SetByline(std::string(size % 255, 'x'));
                preferences.SavePreferences();
                if (size == 1) write(saved[1], "1", 1);
            }
        }
        char answer = 0;
        EXPECT_EQ(read(saved[0], &answer, 1), 1);
        // The delay grows from 0 to 8.7 milliseconds over the 30 rounds, so the kill meets the
        // save at different points.
        std::this_thread::sleep_for(std::chrono::microseconds(300 * round));
        kill(child, SIGKILL);
        // Wait until the child is gone, so that nothing writes to the files while they are read.
        waitpid(child, nullptr, 0);
        close(saved[0]);
        close(saved[1]);

        const CPreferencesPC keyed;
        EXPECT_GT(keyed.GetQvxMaxSize(), 0);
        EXPECT_EQ(keyed.GetByline().size(), static_cast<std::size_t>(keyed.GetQvxMaxSize() % 255));
        CPreferences binary;
        // The binary form is read directly, because CPreferencesPC would take its values from the
        // keyed one.
        const std::string bytes = m_folder.Read("settings/Pref.prf");
        CStreamMemory stream({bytes.begin(), bytes.end()});
        binary.Read(stream);
        // The record must end exactly where the file does; a shorter or longer one would be a file
        // that was not written whole.
        EXPECT_EQ(stream.Tell(), stream.GetSize());
        EXPECT_EQ(binary.GetByline().size(), static_cast<std::size_t>(binary.GetQvxMaxSize() % 255));
    }
    // A damaged or refused file would have left a message in one of the rounds.
    EXPECT_TRUE(GetApplicationStandIn().messages.empty());
}

TEST_F(PreferencesPCTest, FolderLinksFollowWhatExists) {
    {
        const CPreferencesPC preferences;
        EXPECT_EQ(preferences.GetPrefsRootFolder(), Path("settings\\"));
        EXPECT_EQ(preferences.GetBatchPresetsRootFolder(), Path("settings\\Batch Presets\\"));
        EXPECT_EQ(preferences.GetDeviceRootFolder(), Path("settings\\Devices\\"));
        EXPECT_EQ(preferences.GetSettingsRootFolder(), Path("program\\Settings\\"));
        EXPECT_THAT(m_folder.Read("settings/UserLinks.ini"),
                    HasSubstr("[Links]\r\nBatchPresetsRootFolder=" + Path("settings\\Batch Presets\\")));
    }
    MakeFolder("other/parent");
    MakeFolder("other/presets");
    // Stores a link for the devices, starts anew and returns the folder that the program then
    // uses. The link for the batch presets is valid throughout and must be kept whatever becomes
    // of the other.
    const auto deviceFolder = [&](const char* stored) {
        m_folder.Write("settings/UserLinks.ini", "[Links]\nDeviceRootFolder=" + Path(stored) +
                                                     "\nBatchPresetsRootFolder=" + Path("other\\presets"));
        const CPreferencesPC preferences;
        EXPECT_EQ(preferences.GetBatchPresetsRootFolder(), Path("other\\presets\\"));
        EXPECT_TRUE(preferences.GetCropMaskTransparency());
        return preferences.GetDeviceRootFolder().String();
    };
    // An existing folder is taken and gets its closing separator. One that does not exist is still
    // taken if its parent does, as with "new" below "other\parent". If the parent is missing too,
    // the default is used.
    EXPECT_EQ(deviceFolder("other\\parent"), Path("other\\parent\\"));
    EXPECT_EQ(deviceFolder("other\\parent\\new\\"), Path("other\\parent\\new\\"));
    EXPECT_EQ(deviceFolder("other\\gone\\new\\"), Path("settings\\Devices\\"));

    // The settings were copied, and their former place can still be read.
    MakeFolder("former/Devices");
    MakeFolder("settings/Devices");
    // The link points below the former settings folder. Both device folders exist, so it is the
    // changed root that moves the link to the new place.
    m_folder.Write("settings/UserLinks.ini", "[Links]\nPrefsRootFolder=" + Path("former\\") +
                                                 "\nDeviceRootFolder=" + Path("former\\Devices\\"));
    EXPECT_EQ(CPreferencesPC().GetDeviceRootFolder(), Path("settings\\Devices\\"));
}

TEST_F(PreferencesPCTest, FoldersComeBackWithTheirDrive) {
    for (const char* folder : {"drive/favourite", "drive/bank", "drive/devices", "local"})
        MakeFolder(folder);
    {
        CPreferencesPC preferences;
        preferences.AddToFavourites(0, Path("drive\\favourite"));
        preferences.SetDeviceRootFolder(Path("drive\\devices\\"));
        CFileSpec bank;
        bank.SetPath(Path("drive\\bank\\"));
        preferences.SetDefaultHWImageFolder(bank);
    }
    // Renaming the folder makes everything in it disappear at once, as when a drive is detached.
    std::filesystem::rename(m_folder.Host("drive"), m_folder.Host("detached"));
    {
        CPreferencesPC preferences;
        // Folders that are missing are not shown, but their entries must be kept, or they could
        // not come back later.
        EXPECT_EQ(preferences.GetFavouriteCount(0), 0);
        EXPECT_EQ(preferences.GetDeviceRootFolder(), Path("settings\\Devices\\"));
        EXPECT_EQ(preferences.GetDefaultHWImageFolder().GetPath(), "");
        // Changing the list while an entry is hidden must not drop that entry; it reappears below
        // behind the new one.
        preferences.AddToFavourites(0, Path("local"));
    }
    std::filesystem::rename(m_folder.Host("detached"), m_folder.Host("drive"));
    const CPreferencesPC preferences;
    EXPECT_THAT(preferences.GetFavouriteList(0), ElementsAre(Path("local"), Path("drive\\favourite")));
    EXPECT_EQ(preferences.GetDeviceRootFolder(), Path("drive\\devices\\"));
    EXPECT_EQ(preferences.GetDefaultHWImageFolder().GetPath(), Path("drive\\bank\\"));
}

TEST_F(PreferencesPCTest, FoldersStayInTheirListsUntilTheyAreRemoved) {
    for (const char* folder : {"one", "two", "three", "four [4]", "five", "six"})
        MakeFolder(folder);
    {
        CPreferencesPC preferences;
        preferences.SetCropMaskTransparency(false);
        // Six folders go into a list that keeps five, so "one", the oldest, falls out. The
        // brackets in "four [4]" must not be taken for a section header when the list is read
        // again.
        for (const char* folder : {"one", "two", "three", "four [4]", "five", "six"})
            EXPECT_TRUE(preferences.AddToRecentList(Path(folder), 0)) << folder;
        // Paths are compared without regard to case, so this folder is in the list already. One
        // that does not exist is refused as well.
        EXPECT_FALSE(preferences.AddToRecentList(Path("SIX"), 0));
        EXPECT_FALSE(preferences.AddToRecentList(Path("gone"), 0));
        EXPECT_TRUE(preferences.AddToFavourites(1, Path("one")));
        EXPECT_TRUE(preferences.AddToFavourites(1, Path("two")));
        CFileSpec folder;
        folder.SetPath(Path("three\\"));
        preferences.SetDefaultHWImageFolder(folder);
    }
    {
        CPreferencesPC preferences;
        EXPECT_FALSE(preferences.GetCropMaskTransparency());
        EXPECT_THAT(preferences.GetRecentList(0),
                    ElementsAre(Path("two"), Path("three"), Path("four [4]"), Path("five"), Path("six")));
        EXPECT_EQ(preferences.GetDefaultHWImageFolder().GetPath(), Path("three\\"));
        EXPECT_TRUE(preferences.IsFavourite(1, Path("two")));
        // The favourites of each index are a list of their own.
        EXPECT_FALSE(preferences.IsFavourite(0, Path("two")));
        // The path comes first when an entry is removed, but the index comes first when a
        // favourite is added.
        EXPECT_TRUE(preferences.RemoveFromRecentList(Path("six"), 0));
        EXPECT_TRUE(preferences.RemoveFromFavourites(Path("two"), 1));
        EXPECT_FALSE(preferences.RemoveFromFavourites(Path("two"), 1));
    }
    // "five" vanishes from the list because its folder is gone, "six" because it was removed
    // above.
    std::filesystem::remove(m_folder.Host("five"));
    const CPreferencesPC preferences;
    EXPECT_THAT(preferences.GetRecentList(0), ElementsAre(Path("two"), Path("three"), Path("four [4]")));
    EXPECT_EQ(preferences.GetFavouriteCount(1), 1);
}

}  // namespace
