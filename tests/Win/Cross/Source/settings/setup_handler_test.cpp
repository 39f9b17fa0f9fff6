/*
 * Tests the lists of setups that CSetupHandler and its relatives build from the files in the
 * program and settings folders. ReadSetupList fills a list, items are fetched by position, and an
 * item's id then serves to load, replace or delete its setup; after a forced new reading the tests
 * look ids up again by name. Setups below the program folder can be loaded but not changed, while
 * those in "User defined" belong to the user. Much of the file deals with damaged files, taken
 * names, full disks and closed folders, where a failure must cost no setup that existed before.
 */
#include "engine/imagemodel/setups/setup_handler.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/settings/setup_handler_batch_pc.h"
#include "engine/foundation/archives/key_coder.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/foundation/streams/stream_memory.h"
#include "engine/imagemodel/capture_settings.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_description.h"
#include "engine/imagemodel/image_setting.h"
#include "platform/base/error.h"
#include "platform/base/file_system.h"
#include "tests/Win/Cross/Source/catalogue_fixture.h"
#include "tests/platform/base/temporary_folder.h"
#include "tests/support/full_disk.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

constexpr char kStandard[] = "program/Settings/Rolvenfax/Standard/";
constexpr char kNegative[] = "program/Settings/Rolvenfax/Standard Negative/";
// This folder has the same name as the one above but lies below the settings, and the two appear
// as one group in the list.
constexpr char kOwnNegative[] = "settings/Settings/Rolvenfax/Standard Negative/";
constexpr char kUser[] = "settings/Settings/Rolvenfax/User defined/";
constexpr char kCameraUser[] = "settings/Settings/Skarnvold/User defined/";

class SetupHandlerTest : public CatalogueFixture {
protected:
    SetupHandlerTest() {
        GetApplicationStandIn().settingsFolder.SetPath(m_folder.Program("settings\\").String());
        GetApplicationStandIn().applicationFolder.SetPath(m_folder.Program("program\\").String());
        for (const char* folder : {kStandard, kNegative, kOwnNegative, kUser, kCameraUser}) {
            std::filesystem::create_directories(m_folder.Host(folder));
        }
    }

    // What the program writes for a setup, with the keys that somebody may add by hand.
    static std::string SetupText(std::int32_t filmType, std::int8_t contrast = 0, const char* sortKey = "",
                                 std::int32_t defaultValue = 0) {
        CImageCorrection correction;
        correction.SetFilmType(FilmType{filmType});
        correction.SetContrast(contrast);
        const CImageDescription description;
        // The archive has no file of its own; its text is taken from memory through SaveToStream.
        const auto archive = gStreamFactory->CreateKeyCoder(nullptr, 0);
        archive->WriteObject("ImageSetting",
                             CSetupHandler::MakeImageSetting(&correction, &description).get());
        // Both keys are left out unless a test asks for them, so the plain text is what the
        // program writes itself.
        if (*sortKey != 0) archive->WriteString("SortKey", sortKey);
        if (defaultValue != 0) archive->WriteLong("Default", defaultValue);
        CStreamMemory text;
        archive->SaveToStream(text, false);
        return {text.GetBytes().begin(), text.GetBytes().end()};
    }
    // The older binary form is just the two records one after the other: the correction, whose
    // first byte is its version, and then the description.
    static std::string OldSetupBytes(std::int32_t filmType, std::int8_t contrast = 0) {
        CImageCorrection correction;
        correction.SetFilmType(FilmType{filmType});
        correction.SetContrast(contrast);
        CStreamMemory bytes;
        correction.Write(bytes);
        CImageDescription().Write(bytes);
        return {bytes.GetBytes().begin(), bytes.GetBytes().end()};
    }
    void Write(const std::string& folder, const std::string& name, const std::string& bytes) const {
        m_folder.Write(folder + name, bytes);
    }
    // The order of a directory listing is not defined, so tests that expect several names compare
    // them without order.
    std::vector<std::string> FilesIn(const std::string& folder) const {
        std::vector<std::string> names;
        for (const auto& entry : std::filesystem::directory_iterator(m_folder.Host(folder))) {
            names.push_back(entry.path().filename());
        }
        return names;
    }
    // Positions count from 1 and include the group headers, so the checks below expect nothing at
    // 0 or right behind the last item. A film type of -1 stands for all.
    static std::vector<std::string> Names(const CSetupListHandler& handler, std::int32_t filmType = -1) {
        std::vector<std::string> names;
        for (std::int32_t i = 1; i <= handler.GetItemCount(filmType); ++i) {
            names.push_back(handler.GetItem(i, filmType).value().name);
        }
        EXPECT_FALSE(handler.GetItem(static_cast<std::int32_t>(names.size()) + 1, filmType));
        EXPECT_FALSE(handler.GetItem(0, filmType));
        return names;
    }
    static std::int8_t ContrastOf(CSetupHandler& setups, std::int32_t id) {
        CImageCorrection correction;
        CImageDescription description;
        EXPECT_TRUE(setups.LoadSettingById(id, correction, description));
        return correction.GetContrast();
    }

    TemporaryFolder m_folder;
    CImageCorrection m_correction;
    CImageDescription m_description;
    // AddSetup stores the new id here, and a refused call leaves the -1 in place.
    std::int32_t m_id = -1;
};

TEST_F(SetupHandlerTest, ListsSetupsByGroupSortKeyAndName) {
    // A sort key goes before the name, and a setup without one comes first: "Plain", then "zoo"
    // with 1, then "Alps" with 2.
    Write(kStandard, "zoo.xml", SetupText(0, 0, "1"));
    Write(kStandard, "Alps.xml", SetupText(0, 0, "2"));
    Write(kStandard, "Plain.xml", SetupText(0));
    Write(kNegative, "Orange.xml", SetupText(1));
    Write(kOwnNegative, "Mask.xml", SetupText(1));
    Write(kUser, "Warm.xml", SetupText(1));
    // Same name but another extension and film type, so both are listed as items of their own.
    Write(kUser, "Warm.set", OldSetupBytes(2));
    Write(kUser, "Notes.txt", "remember");
    CSetupHandler setups;
    EXPECT_THAT(Names(setups), IsEmpty());
    setups.ReadSetupList();
    EXPECT_THAT(Names(setups),
                ElementsAre("=== Standard ===", "Plain", "zoo", "Alps", "=== Standard Negative ===", "Mask",
                            "Orange", "=== User defined ===", "Warm", "Warm"));
    // A group in which no setup fits the film type disappears together with its header.
    EXPECT_THAT(Names(setups, 1),
                ElementsAre("=== Standard Negative ===", "Mask", "Orange", "=== User defined ===", "Warm"));
    EXPECT_THAT(Names(setups, 2), ElementsAre("=== User defined ===", "Warm"));

    // Position 1 is the header, so the setup itself is at 2.
    const SetupItem warm = setups.GetItem(2, 2).value();
    EXPECT_TRUE(warm.isUserSetup);
    EXPECT_EQ(setups.GetExtension(warm.id), ".set");
    EXPECT_EQ(setups.GetSetupName(warm.id), "Warm");
    // The second argument chooses where to search: true for the user's setups, false for those of
    // the program. That keeps "Plain" from being found among the user's.
    EXPECT_FALSE(setups.IsUserSetup(setups.FindSetupByName("Plain", false)));
    EXPECT_EQ(setups.FindSetupByName("Plain", true), -1);
    EXPECT_TRUE(setups.IsGroupHeader(setups.GetItem(1).value().id));

    // A new file shows when the folders are read again.
    Write(kUser, "New.xml", SetupText(2));
    setups.ReadSetupList();
    EXPECT_EQ(setups.FindSetupByName("New", true), -1);
    setups.ReadSetupList(true);
    EXPECT_NE(setups.FindSetupByName("New", true), -1);
}

TEST_F(SetupHandlerTest, SaysNothingOfWhatItCannotRead) {
    const std::string whole = SetupText(1, 7);
    const std::string old = OldSetupBytes(1, 8);
    Write(kUser, "Read-only.xml", whole);
    SetFileReadOnly(m_folder.Program("settings\\Settings\\Rolvenfax\\User defined\\Read-only.xml"), true);
    Write(kUser, "Old.set", old);
    // From here on come files that must not be listed: cut, empty, of another kind, with a version
    // that is not accepted, a folder with the extension of a setup, and a link to nothing.
    Write(kUser, "Cut.xml", whole.substr(0, whole.size() / 2));
    Write(kUser, "Cut.set", old.substr(0, old.size() - 1));
    Write(kUser, "Empty.xml", "");
    Write(kUser, "Empty.set", "");
    Write(kUser, "Page.xml", "<html><body>Hello</body></html>");
    Write(kUser, "Text.set", std::string(5000, 'x'));
    Write(kUser, "Later.set", "\x0C" + old.substr(1));
    std::filesystem::create_directory(m_folder.Host(kUser) + "Folder.xml");
    std::filesystem::create_symlink("nowhere", m_folder.Host(kUser) + "Broken.xml");
    // An archive that holds something else: nobody knows for which film.
    Write(kUser, "Other.xml", "<plist version=\"1.0\"><dict><key>A</key><integer>1</integer></dict></plist>");
    // Taken before the list is read, so that the check at the end also notices files that reading
    // made or removed.
    const std::vector<std::string> files = FilesIn(kUser);

    CSetupHandler setups;
    setups.ReadSetupList();
    EXPECT_THAT(Names(setups), ElementsAre("=== User defined ===", "Old", "Other", "Read-only"));
    // An archive that does not name a film type is listed under type 0.
    EXPECT_THAT(Names(setups, 0), ElementsAre("=== User defined ===", "Other"));
    EXPECT_EQ(ContrastOf(setups, setups.FindSetupByName("Read-only", true)), 7);
    EXPECT_EQ(ContrastOf(setups, setups.FindSetupByName("Old", true)), 8);
    EXPECT_THAT(GetApplicationStandIn().messages, IsEmpty());

    const std::int32_t oldId = setups.FindSetupByName("Old", true);
    // A file that went away is not made anew, and leaves the settings alone.
    std::filesystem::remove(m_folder.Host(kUser) + "Old.set");
    m_correction.SetContrast(3);
    EXPECT_FALSE(setups.LoadSettingById(oldId, m_correction, m_description));
    EXPECT_FALSE(setups.LoadPart(oldId, kGroupTone, m_correction));
    // A failed load must not touch the caller's settings, neither as a whole nor for one part.
    EXPECT_EQ(m_correction.GetContrast(), 3);
    EXPECT_EQ(FilesIn(kUser).size(), files.size() - 1);
}

TEST_F(SetupHandlerTest, AnOldSetupTakesNothingFromTheOneBefore) {
    // The first version's record ends before the output type.
    constexpr std::size_t laterBytes = 58;
    CStreamMemory correction;
    CImageCorrection().Write(correction);
    CStreamMemory description;
    CImageDescription().Write(description);
    const std::vector<std::uint8_t>& record = correction.GetBytes();
    std::string setup(record.begin(), record.end() - laterBytes);
    // The first byte is the version. Without this change the reader would expect the bytes that
    // were cut off and take them from the description.
    setup.front() = 1;
    setup.append(description.GetBytes().begin(), description.GetBytes().end());
    Write(kUser, "First.set", setup);
    CSetupHandler setups;
    setups.ReadSetupList();

    // Values other than the defaults, as if another setup had been loaded before. The old record
    // has no fields for them, so they would remain if the load did not reset them.
    m_correction.SetMode(kModeGray16);
    m_correction.SetSaturation(40);
    m_correction.SetThreshold(77);
    m_correction.SetColorNoiseRadius(6);
    ASSERT_TRUE(setups.LoadSettingById(setups.FindSetupByName("First", true), m_correction, m_description));
    EXPECT_EQ(m_correction.GetMode(), kModeRGB);
    EXPECT_EQ(m_correction.GetSaturation(), 0);
    EXPECT_EQ(m_correction.GetThreshold(), 128);
    EXPECT_EQ(m_correction.GetColorNoiseRadius(), 0);
}

TEST_F(SetupHandlerTest, KeepsTheSetupsOfTheUser) {
    Write(kStandard, "Built-in.xml", SetupText(0));
    CSetupHandler setups;
    m_correction.SetContrast(11);
    m_correction.SetFilmType(kFilmBlackWhiteNegative);
    m_description.SetResolution(1234);
    ASSERT_TRUE(setups.AddSetup("Mine", m_correction, m_description, m_id));
    EXPECT_EQ(ContrastOf(setups, m_id), 11);
    EXPECT_THAT(Names(setups, 2), ElementsAre("=== User defined ===", "Mine"));
    EXPECT_EQ(setups.FindSetupByName("Mine", true), m_id);

    m_correction.SetContrast(12);
    m_correction.SetFilmType(kFilmPositive);
    EXPECT_TRUE(setups.ReplaceSetup(m_id, m_correction, m_description));
    EXPECT_EQ(ContrastOf(setups, m_id), 12);
    // The film type changed with the replacement. The list follows at once, and the header goes
    // with its last setup.
    EXPECT_THAT(Names(setups, 2), IsEmpty());
    setups.ReadSetupList(true);
    // Reading the folders again may number the setups anew, so the id is looked up.
    m_id = setups.FindSetupByName("Mine", true);
    EXPECT_EQ(ContrastOf(setups, m_id), 12);

    // RenameEntry adjusts the list alone, so the file has to be renamed first. The id stays valid
    // and leads to the new file.
    std::filesystem::rename(m_folder.Host(kUser) + "Mine.xml", m_folder.Host(kUser) + "Yours.xml");
    setups.RenameEntry(m_id, "Yours.xml", "Yours");
    EXPECT_EQ(ContrastOf(setups, m_id), 12);
    EXPECT_EQ(setups.GetSetupName(m_id), "Yours");

    const std::int32_t builtIn = setups.FindSetupByName("Built-in", false);
    EXPECT_FALSE(setups.ReplaceSetup(builtIn, m_correction, m_description));
    EXPECT_FALSE(setups.DeleteSetup(builtIn));
    // Position 3 is the header of the user's group, after the header and the one setup of the
    // standard group. A header cannot be deleted.
    EXPECT_FALSE(setups.DeleteSetup(setups.GetItem(3).value().id));
    EXPECT_TRUE(setups.DeleteSetup(m_id));
    EXPECT_THAT(FilesIn(kUser), IsEmpty());
    EXPECT_THAT(FilesIn(kStandard), ElementsAre("Built-in.xml"));
    EXPECT_EQ(setups.FindSetupByName("Yours", true), -1);
}

TEST_F(SetupHandlerTest, NewNamesAreFree) {
    Write(kStandard, "Lake.xml", SetupText(0));
    Write(kUser, "My-Setup.xml", SetupText(0));
    Write(kUser, "My-Setup#1.xml", SetupText(0));
    Write(kUser, "Damaged.xml", "<plist");
    CSetupHandler setups;
    setups.ReadSetupList();
    // In the first case the extension goes and ':' becomes '-'. That gives "My-Setup", which is
    // taken, as is "My-Setup#1", so the result is "My-Setup#2". "Lake" is free because a setup of
    // the program does not occupy a name for the user. When nothing is left without the
    // extensions, the name is empty.
    const std::pair<const char*, const char*> cases[] = {
        {"My:Setup.xml", "My-Setup#2"},
        // So that the user can change the case of a name.
        {"my-setup", "my-setup"},
        {"Lake", "Lake"},
        {".xml.set", ""},
        {"a/b\\c", "a-b-c"},
        {"Is it?", "Is it-"},
    };
    for (const auto& [wanted, unique] : cases) {
        EXPECT_EQ(setups.MakeUniqueName(wanted), unique);
    }
    // File systems commonly allow 255 bytes for a name. The name has to be shortened without
    // losing the extension, or the file could not be found again.
    ASSERT_TRUE(setups.AddSetup(std::string(400, 'n'), m_correction, m_description, m_id));
    EXPECT_EQ(setups.GetExtension(m_id), ".xml");
    EXPECT_EQ(ContrastOf(setups, m_id), 0);

    // Names that are free in the list may still be those of files.
    ASSERT_TRUE(setups.AddSetup("Damaged", m_correction, m_description, m_id));
    EXPECT_EQ(setups.GetSetupName(m_id), "Damaged#1");
    EXPECT_EQ(m_folder.Read(std::string(kUser) + "Damaged.xml"), "<plist");
    m_correction.SetContrast(9);
    // The contrast of 9 must go into a file of its own; the check below finds the older setup,
    // whose name differs in case alone, still at 0.
    ASSERT_TRUE(setups.AddSetup("my-setup", m_correction, m_description, m_id));
    EXPECT_EQ(setups.GetSetupName(m_id), "my-setup");
    EXPECT_EQ(ContrastOf(setups, setups.FindSetupByName("My-Setup", true)), 0);
}

TEST_F(SetupHandlerTest, ReplacedOldFilesBecomeNewOnes) {
    Write(kUser, "Old.set", OldSetupBytes(1));
    Write(kUser, "Warm.set", OldSetupBytes(1));
    Write(kUser, "Warm.xml", SetupText(0, 55));
    CSetupHandler setups;
    setups.ReadSetupList();
    m_correction.SetContrast(21);

    // Replacing always writes the newer form, so "Old.set" gives way to "Old.xml", while name and
    // id stay the same.
    m_id = setups.FindSetupByName("Old", true);
    EXPECT_TRUE(setups.ReplaceSetup(m_id, m_correction, m_description));
    EXPECT_EQ(setups.GetSetupName(m_id), "Old");
    EXPECT_EQ(ContrastOf(setups, m_id), 21);

    // "Old" now has the film type of m_correction, which leaves "Warm.set" as the one setup of
    // type 1, right behind the header.
    m_id = setups.GetItem(2, 1).value().id;
    EXPECT_TRUE(setups.ReplaceSetup(m_id, m_correction, m_description));
    // "Warm.xml" belongs to another setup, so the new file gets a free name and must not overwrite
    // it.
    EXPECT_EQ(setups.GetSetupName(m_id), "Warm#1");
    EXPECT_EQ(ContrastOf(setups, m_id), 21);
    EXPECT_EQ(ContrastOf(setups, setups.FindSetupByName("Warm", true)), 55);
    EXPECT_THAT(FilesIn(kUser), UnorderedElementsAre("Old.xml", "Warm.xml", "Warm#1.xml"));
}

TEST_F(SetupHandlerTest, FullDiskLosesNoSetup) {
    Write(kUser, "Mine.xml", SetupText(0, 5));
    Write(kUser, "Old.set", OldSetupBytes(0, 6));
    CSetupHandler setups;
    setups.ReadSetupList();
    const std::int32_t mine = setups.FindSetupByName("Mine", true);
    const std::int32_t old = setups.FindSetupByName("Old", true);
    {
        // The room does not suffice for the text of a setup. A full disk is reported by an
        // exception, whereas the refusals elsewhere in these tests return false.
        const FullDisk disk(1000);
        EXPECT_THROW(setups.ReplaceSetup(mine, m_correction, m_description), CException);
        EXPECT_THROW(setups.ReplaceSetup(old, m_correction, m_description), CException);
        EXPECT_THROW(setups.AddSetup("Third", m_correction, m_description, m_id), CException);
    }
    EXPECT_EQ(ContrastOf(setups, mine), 5);
    EXPECT_EQ(ContrastOf(setups, old), 6);
    // Neither a partly written file nor one for "Third" remains, and the old form is deleted only
    // after the new one is complete.
    EXPECT_THAT(FilesIn(kUser), UnorderedElementsAre("Mine.xml", "Old.set"));
}

// Nobody, when the tests run as a user to whom no folder is closed.
class PlainUser {
public:
    // Permissions do not stop root, so the effective user changes for as long as the object lives.
    // The real user stays the same, which is why the destructor can change back. For anybody else
    // this sets the id they already have.
    PlainUser() : m_before(geteuid()) { EXPECT_EQ(seteuid(m_before == 0 ? 65534 : m_before), 0); }
    ~PlainUser() { EXPECT_EQ(seteuid(m_before), 0); }

private:
    uid_t m_before;
};

TEST_F(SetupHandlerTest, FolderThatTakesNoNewFileLosesNoSetup) {
    namespace fs = std::filesystem;
    Write(kUser, "Mine.xml", SetupText(0, 5));
    Write(kUser, "Old.set", OldSetupBytes(0, 6));
    for (const char* file : {"Mine.xml", "Old.set"}) {
        // The files may belong to root, so others need permission to write to them; the folder
        // above must let them through as well.
        fs::permissions(m_folder.Host(kUser) + file, fs::perms(0666));
    }
    fs::permissions(m_folder.Host(""), fs::perms(0755));
    // Files in this folder can be read and overwritten, but none can be created, renamed or
    // deleted. A setup can therefore be replaced only by writing into its own file.
    fs::permissions(m_folder.Host(kUser), fs::perms(0555));
    CSetupHandler setups;
    setups.ReadSetupList();
    m_correction.SetContrast(42);
    {
        const PlainUser user;
        for (const char* name : {"Mine", "Old"}) {
            const std::int32_t id = setups.FindSetupByName(name, true);
            const std::int8_t contrast = ContrastOf(setups, id);
            {
                // Writing in place destroys the old content first. When the disk fills up after
                // 200 bytes, that content has to be put back, which the contrast check below
                // confirms.
                const FullDisk disk(200);
                EXPECT_THROW(setups.ReplaceSetup(id, m_correction, m_description), CException);
            }
            EXPECT_EQ(ContrastOf(setups, id), contrast);
            // With room on the disk the same replacement succeeds. "Old.set" keeps its name here,
            // since no file "Old.xml" can be made.
            EXPECT_TRUE(setups.ReplaceSetup(id, m_correction, m_description));
            EXPECT_EQ(ContrastOf(setups, id), 42);
        }
        EXPECT_FALSE(setups.AddSetup("New", m_correction, m_description, m_id));
        // The reason is what the user is told.
        EXPECT_FALSE(gStreamFactory->WriteFile(MakeFileSpec(m_folder.Program(kUser) + "New.xml"), {}));
        // The code must be read directly after the failed call, before another call replaces it.
        EXPECT_EQ(GetLastError(), ERROR_ACCESS_DENIED);
    }
    // The former user is back, as the scope has ended. Without permission to write, a plain user
    // could not delete the files in this folder afterwards.
    fs::permissions(m_folder.Host(kUser), fs::perms(0755));
    EXPECT_THAT(FilesIn(kUser), UnorderedElementsAre("Mine.xml", "Old.set"));
}

TEST_F(SetupHandlerTest, KnowsTheDefaults) {
    CSetupHandler setups;
    setups.ReadSetupList();
    EXPECT_EQ(setups.GetDefaultSetupId(), -1);
    Write(kStandard, "Standard Positive.xml", SetupText(0));
    Write(kNegative, "Standard Color Negative.xml", SetupText(1));
    // The user's setup has the same name as the program's default and must not be taken for it.
    Write(kUser, "Standard Color Negative.xml", SetupText(1));
    setups.ReadSetupList(true);
    EXPECT_EQ(setups.GetDefaultSetupId(), setups.FindSetupByName("Standard Positive", false));
    EXPECT_EQ(setups.GetDefaultSetupIdForFilmType(0), setups.GetDefaultSetupId());
    EXPECT_EQ(setups.GetDefaultSetupIdForFilmType(1),
              setups.FindSetupByName("Standard Color Negative", false));
    for (const std::int32_t filmType : {-1, 2, 3}) {
        EXPECT_EQ(setups.GetDefaultSetupIdForFilmType(filmType), -1);
    }

    // The last argument is the value of the "Default" key. With 1 a setup becomes the general
    // default and also that of its film type; with 2 it stands for its film type alone, so "Film"
    // does not displace "Chosen". Both go before the names that the program looks for otherwise.
    Write(kUser, "Chosen.xml", SetupText(1, 0, "", 1));
    Write(kUser, "Film.xml", SetupText(2, 0, "", 2));
    setups.ReadSetupList(true);
    EXPECT_EQ(setups.GetSetupName(setups.GetDefaultSetupId()), "Chosen");
    EXPECT_EQ(setups.GetSetupName(setups.GetDefaultSetupIdForFilmType(1)), "Chosen");
    EXPECT_EQ(setups.GetSetupName(setups.GetDefaultSetupIdForFilmType(2)), "Film");
}

TEST_F(SetupHandlerTest, HasAListForCameras) {
    Write(kUser, "Scan.xml", SetupText(0));
    Write(kCameraUser, "Studio.xml", SetupText(0));
    CSetupHandler setups;
    setups.ReadSetupList();
    // The result tells whether the list has been read already. It is false here, so a reading has
    // to follow, and true when the test switches back.
    EXPECT_FALSE(setups.SwitchList(true));
    setups.ReadSetupList();
    EXPECT_THAT(Names(setups), ElementsAre("=== User defined ===", "Studio"));
    ASSERT_TRUE(setups.AddSetup("Portrait", m_correction, m_description, m_id));
    EXPECT_TRUE(m_folder.Has(std::string(kCameraUser) + "Portrait.xml"));
    // The ids below 4 are not given to setups, so the first setup of a list has this one.
    const std::int32_t scan = 4;
    // Asks the other list without switching to it, so the camera list stays the current one.
    EXPECT_EQ(setups.GetSetupNameInList(scan, false), "Scan");
    EXPECT_TRUE(setups.IsUserSetupInList(scan, false));
    EXPECT_TRUE(setups.IsCameraList());
    EXPECT_TRUE(setups.SwitchList(false));
    EXPECT_THAT(Names(setups), ElementsAre("=== User defined ===", "Scan"));
}

class Capture : public CCaptureSettings {
public:
    std::vector<std::unique_ptr<CImageSetting>> settings;

    void Add(const char* name, std::int32_t filmType, std::int8_t contrast) {
        CImageCorrection correction;
        correction.SetFilmType(FilmType{filmType});
        correction.SetContrast(contrast);
        const CImageDescription description;
        settings.push_back(CSetupHandler::MakeImageSetting(&correction, &description));
        settings.back()->SetName(name);
    }
    // Indexes count from 0, and a null pointer behind the last setting says that there are no
    // more.
    const CImageSetting* GetCurrentImageSetting(std::int16_t index) const override {
        return index < std::ssize(settings) ? settings[index].get() : nullptr;
    }
};

TEST_F(SetupHandlerTest, ShowsTheSettingsOfTheCurrentCapture) {
    Write(kUser, "Warm.xml", SetupText(1));
    Capture capture;
    CSetupHandler setups(&capture);
    setups.ReadSetupList();
    EXPECT_THAT(Names(setups), ElementsAre("=== User defined ===", "Warm"));
    EXPECT_FALSE(setups.LoadSettingById(501, m_correction, m_description));

    // The settings are added after the list was read and show without another reading, so they are
    // fetched from the capture when asked for.
    capture.Add("First", 1, 31);
    capture.Add("Second", 0, 32);
    capture.Add("Third", 1, 33);
    EXPECT_THAT(Names(setups, 1),
                ElementsAre("=== User defined ===", "Warm", "=== Current image ===", "First", "Third"));
    EXPECT_THAT(Names(setups, 2), IsEmpty());
    // The item is fifth for film type 1: a header, "Warm", another header, "First" and "Third".
    const SetupItem third = setups.GetItem(5, 1).value();
    // The id is 500 plus the place in the capture, counted from 1. The film type does not change
    // it: "Second" is filtered out here and still has 502.
    EXPECT_EQ(third.id, 503);
    EXPECT_FALSE(third.isUserSetup);
    EXPECT_EQ(ContrastOf(setups, third.id), 33);
    EXPECT_EQ(setups.GetSetupName(502), "Second");
    EXPECT_TRUE(setups.IsGroupHeader(500));
    EXPECT_FALSE(setups.LoadSettingById(500, m_correction, m_description));
    EXPECT_FALSE(setups.LoadSettingById(504, m_correction, m_description));
}

// Ids of the capture's settings follow.
TEST_F(SetupHandlerTest, ListEndsBeforeTheCaptureBegins) {
    // More files than there are ids for setups, so the list has to stop before 500, the header of
    // the capture's settings.
    for (std::int32_t i = 0; i < 510; ++i) {
        Write(kUser, std::to_string(i) + ".xml",
              "<plist version=\"1.0\"><dict><key>A</key><true/></dict></plist>");
    }
    CSetupHandler setups;
    setups.ReadSetupList();
    // Ids 4 to 499 make 496 setups, and the group's header makes 497 items.
    EXPECT_EQ(setups.GetItemCount(), 500 - 4 + 1);
    // A full list refuses the setup before a file is written, or there would be a file that no
    // list shows.
    EXPECT_FALSE(setups.AddSetup("More", m_correction, m_description, m_id));
    EXPECT_EQ(m_id, -1);
    EXPECT_FALSE(m_folder.Has(std::string(kUser) + "More.xml"));
    // Deleting a setup frees its id, and the next one gets it.
    EXPECT_TRUE(setups.DeleteSetup(17));
    EXPECT_TRUE(setups.AddSetup("More", m_correction, m_description, m_id));
    EXPECT_EQ(m_id, 17);
}

TEST_F(SetupHandlerTest, PresetsHoldOnePartOfTheCorrection) {
    const std::string folder = std::string(kUser) + "Sharpening/";
    // The name selects a folder of its own inside "User defined", so presets and whole setups do
    // not mix.
    CSetupHandlerPart presets("Sharpening");
    presets.ReadSetupList();
    m_correction.SetUSMAmount(77);
    m_correction.SetContrast(9);
    ASSERT_TRUE(presets.AddPart("Crisp", kGroupSharpening, m_correction, m_id));
    Write(folder, "Setup.xml", "<plist version=\"1.0\"><dict><key>A</key><true/></dict></plist>");
    // The binary form holds whole setups and is not listed among the presets.
    Write(folder, "Old.set", OldSetupBytes(0));
    presets.ReadSetupList(true);
    EXPECT_THAT(Names(presets), ElementsAre("=== User defined ===", "Crisp", "Setup"));

    CImageCorrection other;
    m_id = presets.FindSetupByName("Crisp", true);
    EXPECT_TRUE(presets.LoadPart(m_id, kGroupSharpening, other));
    EXPECT_EQ(other.GetUSMAmount(), 77);
    // The correction that was saved has a contrast of 9, but the file holds the sharpening alone,
    // so the 0 stays.
    EXPECT_EQ(other.GetContrast(), 0);
    // A file without the part's settings would read as zeros.
    EXPECT_FALSE(presets.LoadPart(m_id, kGroupTone, other));
    EXPECT_FALSE(presets.LoadPart(presets.FindSetupByName("Setup", true), kGroupSharpening, other));
    EXPECT_GT(other.GetGamma(), 1);
    EXPECT_EQ(other.GetUSMAmount(), 77);

    other.SetUSMAmount(5);
    EXPECT_TRUE(presets.ReplacePart(m_id, kGroupSharpening, other));
    // Loads into a correction whose contrast is 9. That value must outlast the load, as the whole
    // setup below is made from it.
    EXPECT_TRUE(presets.LoadPart(m_id, kGroupSharpening, m_correction));
    EXPECT_EQ(m_correction.GetUSMAmount(), 5);

    // A part of a whole setup.
    CSetupHandler setups;
    setups.ReadSetupList();
    ASSERT_TRUE(setups.AddSetup("Whole", m_correction, m_description, m_id));
    EXPECT_TRUE(setups.LoadPart(m_id, kGroupTone, other));
    EXPECT_EQ(other.GetContrast(), 9);
}

TEST_F(SetupHandlerTest, BatchPresetsAreTheDialogsOwn) {
    const std::string folder = "settings/Batch Presets/User defined/";
    CSetupHandlerBatchPC presets;
    presets.ReadSetupList();
    Write(folder, "Warm.BPR", "old preset");
    Write(folder, "Warm.xml",
          "<plist version=\"1.0\"><dict><key>Count</key><integer>1</integer></dict></plist>");
    presets.ReadSetupList(true);
    // Unlike the other lists, this one has no group header, so position 1 is a preset already.
    EXPECT_THAT(Names(presets), ElementsAre("Warm", "Warm"));

    std::string seen;
    // An XML preset arrives as an archive. For the older kind the archive is null and the callback
    // reads the raw contents itself.
    const auto read = [&seen](CKeyCoder* archive, CStream* contents) {
        seen = archive ? std::to_string(archive->ReadLong("Count")) : contents->ReadString();
    };
    const std::int32_t first = presets.GetItem(1).value().id;
    const std::int32_t second = presets.GetItem(2).value().id;
    // Both presets have the same name, so their order is not relied on and the extension tells
    // them apart.
    const std::int32_t old = presets.GetExtension(first) == ".BPR" ? first : second;
    EXPECT_TRUE(presets.LoadPreset(old, read));
    EXPECT_EQ(seen, "old preset");
    const auto write = [](CKeyCoder& archive) { archive.WriteLong("Count", 42); };
    // The replaced preset becomes an XML file. "Warm.xml" is taken by the other one, so it is
    // written as "Warm#1.xml" and the id still leads to it; the preset added below gets "#2".
    EXPECT_TRUE(presets.ReplacePreset(old, write));
    EXPECT_TRUE(presets.LoadPreset(old, read));
    EXPECT_EQ(seen, "42");
    EXPECT_TRUE(presets.AddPreset("Warm", write, m_id));
    EXPECT_THAT(FilesIn(folder), UnorderedElementsAre("Warm.xml", "Warm#1.xml", "Warm#2.xml"));
    // The preset that shared the name must still hold its own count of 1.
    EXPECT_TRUE(presets.LoadPreset(first == old ? second : first, read));
    EXPECT_EQ(seen, "1");
}

TEST_F(SetupHandlerTest, LoadsTheDescriptionWithTheCorrection) {
    CSetupHandler setups;
    m_correction.SetContrast(17);
    m_description.SetResolution(1250);
    m_description.SetRotation(270);
    ASSERT_TRUE(setups.AddSetup("Large", m_correction, m_description, m_id));
    // New objects, so the values checked below can come from the file alone.
    CImageCorrection correction;
    CImageDescription description;
    ASSERT_TRUE(setups.LoadSettingById(m_id, correction, description));
    EXPECT_EQ(correction.GetContrast(), 17);
    EXPECT_EQ(description.GetResolution(), 1250);
    EXPECT_EQ(description.GetRotation(), 270);
}

}  // namespace
