/*
 * Tests the browser's list of images against real files in a test folder, with a capture flow
 * behind it that opens, reads and saves them. A typical test copies one scan under several names,
 * reads the folder into the list or adds files by hand, changes something, and then checks the
 * list, the files on disk or both. Reads and saves run as tasks, so a test waits for them or polls
 * until none is open before it looks at a result. Where the list and a file hold the same fact,
 * such as an approval, the file is opened afresh for the check.
 */
#include <filesystem>

#include "engine/capture/browser/late_progress.h"
#include "engine/capture/browser/thumbnail_job_options.h"
#include "engine/rawfiles/capture_file/write_claim.h"
#include "engine/rawfiles/tiff/image_file_directory.h"
#include "platform/image/raster_image.h"
#include "tests/Win/Source/framework/capture/flow_fixture.h"
#include "tests/support/engine/capture_file_fixture.h"
#include "tests/support/test_clock.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class BrowserModelTest : public FlowFixture {
protected:
    // All files get the bytes of one scan, so tests can tell them apart only by name or by what
    // they change afterwards. The scan goes at the end, which leaves just the given names in the
    // folder.
    void MakeFiles(std::initializer_list<const char*> names) {
        const CFileSpec scan = Scan();
        for (const char* name : names)
            std::filesystem::copy_file(folder.Host(scan.GetName()), folder.Host(name));
        flow->RemoveFile(scan);
    }
    // Clearing the flags first lets the read tell which images it has found again; those it hasn't
    // are dropped when it ends. The wait makes the list final on return.
    void ReadFolder() {
        browser.ClearPresentFlags();
        WaitForReader(flow->QueueReadDirectory(browser.GetCurrentFolder(), browser));
    }
    void WaitForReader(std::uint32_t id) { flow->GetTaskManager().WaitForTask(id, true); }
    // Gives base names in list order, without endings, and relies on GetImage returning null past
    // the last index.
    static std::vector<std::string> GetNames(const CThumbnailHandler& model) {
        std::vector<std::string> names;
        for (int i = 0; const CRawImageFile* image = model.GetImage(i); ++i)
            names.push_back(image->GetBaseName());
        return names;
    }
};

TEST_F(BrowserModelTest, ReadingAgainKeepsWhatHasNotChanged) {
    MakeFiles({"kept.qvx", "changed.qvx", "gone.qvx", "other.tif"});
    // These two have the right ending but no picture in them, while other.tif has a picture but
    // another ending. None of the three may be listed.
    folder.Write("junk.qvx", "no picture");
    folder.Write("empty.qvx", "");
    ReadFolder();
    ASSERT_THAT(GetNames(browser), ElementsAre("changed", "gone", "kept"));

    // Gives the second read a selection and a work list to act on. The recorded updates are
    // cleared so that only those of the second read are compared.
    browser.SetSelected(CThumbnailHandler::kAllImages, true);
    browser.BuildWorkList(JobScope::kSelected);
    browser.infoWindowUpdates.clear();
    std::filesystem::rename(folder.Host("gone.qvx"), folder.Host("new.qvx"));
    // An hour ahead is sure to differ from the time seen by the first read, however coarse the
    // file system's clock is.
    std::filesystem::last_write_time(folder.Host("changed.qvx"),
                                     std::filesystem::file_time_type::clock::now() + std::chrono::hours(1));
    ReadFolder();
    EXPECT_THAT(GetNames(browser), ElementsAre("changed", "kept", "new"));
    // All three were selected, but only "kept" stays so: "changed" was replaced by a fresh image
    // and "new" was never selected. In the order changed, kept, new its index is 1.
    EXPECT_EQ(browser.CountSelected(), 1);
    EXPECT_EQ(browser.GetFirstSelectedIndex(), 1);
    // The work list is emptied although one of its images is still there and selected.
    EXPECT_THAT(browser.GetWorkList(), IsEmpty());
    EXPECT_THAT(browser.infoWindowUpdates, testing::UnorderedElementsAre("changed.qvx", "gone.qvx"));
}

TEST_F(BrowserModelTest, TheModelMayChangeWhileItsFolderIsRead) {
    MakeFiles({"a.qvx", "b.qvx"});
    const std::uint32_t read = flow->QueueReadDirectory(browser.GetCurrentFolder(), browser);
    flow->GetTaskManager().PollTasks();
    // The list is changed between the start of the read and its end. The file that both of them
    // deliver must still appear only once.
    browser.RefreshFile(File("a.qvx"), false, false);
    WaitForReader(read);
    EXPECT_THAT(GetNames(browser), ElementsAre("a", "b"));

    browser.DeleteAllImages();
    const std::uint32_t outdated = flow->QueueReadDirectory(browser.GetCurrentFolder(), browser);
    // The folder changes before the read is waited for, so its result belongs to a folder that is
    // no longer shown and must not reach the list.
    browser.SetCurrentFolder(File("elsewhere\\"));
    WaitForReader(outdated);
    EXPECT_THAT(GetNames(browser), IsEmpty());
}

TEST_F(BrowserModelTest, TheListGrowsWhileItsFolderIsRead) {
    MakeFiles({"a.qvx", "b.qvx", "c.qvx", "elsewhere.qvx"});
    // The year stands in for the file's times: an image of 2031 counts as a changed version of the
    // one of 2030.
    const auto read = [&](const char* name, int year) {
        const CDateTime date(year, 1, 1, 0, 0, 0);
        return CThumbnailHandler::ReadImage(File(name), {date, date});
    };
    const auto makePart = [&](std::initializer_list<const char*> names) {
        FolderContents part;
        part.folder = browser.GetCurrentFolder();
        for (const char* name : names)
            part.images.push_back(read(name, 2031));
        return part;
    };
    browser.AddImage(read("a.qvx", 2030));
    browser.AddImage(read("b.qvx", 2030));
    browser.ClearPresentFlags();
    // A part of the result replaces what it names at once, but b stays, since a later part could
    // still bring it.
    browser.OnReaderProgress(makePart({"a.qvx"}));
    EXPECT_THAT(GetNames(browser), ElementsAre("a", "b")) << "the new one has taken the old one's place";
    FolderContents elsewhere = makePart({"elsewhere.qvx"});
    // A part that carries another folder than the current one is ignored.
    elsewhere.folder = File("elsewhere\\");
    browser.OnReaderProgress(std::move(elsewhere));
    // Only the end of the read settles what is missing. Here a stays because the earlier part
    // found it, c is added and b goes.
    browser.OnReaderFinished(makePart({"c.qvx"}));
    EXPECT_THAT(GetNames(browser), ElementsAre("a", "c")) << "nobody has found b";
}

TEST(LateProgressTest, ComesWhenARunLastsAndStopsIt) {
    struct Stopped : CProgress {
        bool CheckCancel() override { return true; }
    };
    TestClock clock;
    int windows = 0;
    // The factory counts its calls, which shows when the window is made. Each window it makes
    // reports a cancel at once.
    CLateProgress progress("Deleting images", 2, [&windows] {
        ++windows;
        return std::make_unique<Stopped>();
    });
    // No window exists yet, so nothing can cancel and the run goes on.
    EXPECT_TRUE(progress.BeginItem(0, "a"));
    EXPECT_EQ(windows, 0);
    clock.Advance(500);
    // Once the clock has advanced, the second item brings up the window, whose cancel turns the
    // result to false.
    EXPECT_FALSE(progress.BeginItem(1, "b"));
    EXPECT_EQ(windows, 1);
}

TEST_F(BrowserModelTest, ApproveTakesNoApprovalAwayUnlessAllHaveIt) {
    MakeFiles({"a.qvx", "b.qvx", "c.qvx"});
    // Only b starts with an approval, which makes the first toggle meet a mixed selection.
    ASSERT_TRUE(CRawImageFile(File("b.qvx")).SetApproved(true));
    ReadFolder();
    browser.SetSelected(CThumbnailHandler::kAllImages, true);
    // Mixed becomes all approved, all approved becomes none, and none becomes all again. The count
    // is 3 even in the first round, where b already had its approval.
    for (const bool approved : {true, false, true}) {
        EXPECT_EQ(browser.ToggleApproval(), 3);
        for (const char* name : {"a.qvx", "b.qvx", "c.qvx"}) {
            EXPECT_EQ(browser.IsApproved(File(name)), approved) << name;
            EXPECT_EQ(CRawImageFile(File(name)).IsApproved(), approved) << name;
        }
    }
}

TEST_F(BrowserModelTest, SortsStablyAndFilters) {
    MakeFiles({"b.qvx", "A.qvx", "a.qvx", "c.qvx"});
    // The dates fall in the order of adding: b the 20th, A the 19th, a the 18th and c the 17th.
    // Sorting by date thus gives another order than sorting by name.
    int day = 20;
    for (const char* name : {"b.qvx", "A.qvx", "a.qvx", "c.qvx"}) {
        browser.AddFile(File(name), {});
        browser.FindImage(File(name))->SetCaptureDate(CDateTime(2030, 1, day--, 0, 0, 0));
    }
    EXPECT_TRUE(browser.SortList());
    // The result says whether the order has changed, so a second sort with the same settings
    // returns false.
    EXPECT_FALSE(browser.SortList());
    EXPECT_THAT(GetNames(browser), ElementsAre("A", "a", "b", "c"));
    browser.SetSortDescending(true);
    browser.SortList();
    // A and a are equal when case is ignored. They keep their order even in a descending sort,
    // which therefore can't be a plain reversal of the ascending list.
    EXPECT_THAT(GetNames(browser), ElementsAre("c", "b", "A", "a"));
    browser.SetSortKey(SortKey::kDate);
    browser.SortList();
    EXPECT_THAT(GetNames(browser), ElementsAre("b", "A", "a", "c"));

    ASSERT_TRUE(flow->OpenImage(File("c.qvx")));
    browser.SetSelected(3, true);
    EXPECT_EQ(browser.ToggleApproval(), 1);
    EXPECT_THAT(events, ElementsAre(CaptureEvent::kApprovalChanged));
    EXPECT_TRUE(CRawImageFile(File("c.qvx")).IsApproved());
    {
        // While another writer holds the claim on the file, the approval can't be written. The
        // list must then go on showing what the file has, and the user gets a message. The claim
        // ends with this block.
        const std::unique_ptr<CWriteClaim> otherWriter = CWriteClaim::Take(File("c.qvx").GetFullPath());
        browser.ToggleApproval();
        EXPECT_THAT(messages, ElementsAre(testing::HasSubstr("failed")));
        EXPECT_TRUE(browser.IsApproved(File("c.qvx")));
    }
    // Approval outranks the date here: c is the oldest and would come last, but is the only
    // approved one.
    browser.SetApprovedFirst(true);
    browser.SortList();
    EXPECT_EQ(GetNames(browser).front(), "c");

    // The step follows the list as now sorted, c, b, A, a, and so goes from c to b.
    browser.StepCurrentImage(true);
    EXPECT_TRUE(flow->IsCurrentImage(File("b.qvx")));
    browser.SetFilterText("B");
    EXPECT_THAT(GetNames(browser), ElementsAre("b"));
}

TEST_F(BrowserModelTest, TheBankHidesWhatTheFolderHolds) {
    MakeFiles({"here.qvx", "there.qvx"});
    PlainBrowser bank;
    bank.SetBankHandler(true);
    bank.SetCaptureFlow(&*flow);
    bank.AddFile(File("here.qvx"), {});
    bank.AddFile(File("there.qvx"), {});
    browser.AddFile(File("here.qvx"), {});
    // The same identity in both lists marks the two entries as one capture, which the bank then
    // hides. Its other entry stays visible.
    bank.GetImage(0)->SetCaptureIdentity(77);
    browser.GetImage(0)->SetCaptureIdentity(77);
    bank.RebuildVisibleList();
    EXPECT_THAT(GetNames(bank), ElementsAre("there"));
    bank.SetShowAllBankImages(true);
    bank.RebuildVisibleList();
    EXPECT_EQ(bank.GetImageCount(), 2);
}

TEST_F(BrowserModelTest, IdleTimeFillsTheThumbnailCache) {
    MakeFiles({"1.qvx", "2.qvx", "3.qvx", "4.qvx", "5.qvx", "6.qvx", "7.qvx"});
    ReadFolder();
    // Damaged only after the read, so the file is already listed but its thumbnail can't be made.
    folder.Write("2.qvx", "damaged since");
    EXPECT_TRUE(browser.QueueThumbnailReads(2));
    do {
        flow->PollTasks();
    } while (flow->GetTaskManager().HasOpenTasks());
    for (int i = 0; i < 7; ++i) {
        EXPECT_EQ(browser.GetImage(i)->IsThumbnailCached(), i != 1) << i;
        // Index 1 is 2.qvx. Its request stays set after the failure, while the others have theirs
        // cleared and the thumbnail cached.
        EXPECT_EQ(browser.GetImage(i)->IsThumbnailRequested(), i == 1) << i;
    }
    EXPECT_EQ(browser.DeleteTasks(), 1) << "the one that has failed";
}

TEST_F(BrowserModelTest, AModifiedScanKeepsItsFrameAndGetsTheRest) {
    description.SetFrame(kFrame4x6Print, -1);
    const CFileSpec scan = Scan();
    ASSERT_TRUE(flow->OpenImage(scan));
    const auto readPreview = [&] {
        std::vector<std::uint16_t> pixels(3 * 1000 * 1000);
        std::int32_t width = 1000, height = 1000;
        EXPECT_EQ(CRawImageFile(scan).ReadPreviewImage(pixels, PreviewDepth::k8Bit, width, height),
                  RawFileStatus::kOK);
        return pixels;
    };
    const std::vector<std::uint16_t> before = readPreview();
    // The shown description now differs from the scan in frame and brightness. The job may take
    // over the brightness, but the frame of the file has to survive.
    description.SetFrame(FrameId{8}, -1);
    correction.SetBrightness(40);
    CThumbnailJobOptions& options = browser.GetJobOptions();
    options.m_JobScope = JobScope::kAll;
    options.m_bNeutralise = false;
    options.m_bApplySetting = true;
    options.m_SettingName = "Bright";
    options.m_Crop = {0.25, 0.75, 0, 0.5, 0, 0, {0.25, 0, 0.75, 0.5}};
    CProgress progress;
    ASSERT_EQ(browser.ModifyImages(progress), ModifyResult::kOK);

    CRawImageFile file(scan);
    const CImageDescription& stored = *file.GetCurrentSetting()->GetDescription();
    EXPECT_EQ(file.GetCurrentSetting()->GetName(), "Bright");
    EXPECT_EQ(stored.GetFrame(), 5);
    // The job's crop runs from 0.25 to 0.75 of the width, so left to right is 1 to 3 whatever the
    // size of the scan.
    EXPECT_NEAR(stored.GetCropLeft() / stored.GetCropRight(), 1.0 / 3, 0.001);
    EXPECT_GT(stored.GetCropBottom(), 0);
    EXPECT_NE(readPreview(), before);

    // As a setup is given, which has another resolution and no crop. The user has just drawn one.
    const auto inPixels = [](const CImageDescription& with, float edge) {
        // Crop edges are in centimetres, so they compare across resolutions only as pixels: 0.1 cm
        // at 1200 per inch is about 47.
        return edge * with.GetResolution() / 2.54;
    };
    description.SetCrop(0.1f, 0.05f, 0.4f, 0.25f);
    options.m_pSettingSource = imageData.MakeImageSetting();
    // At 72 per inch the same 0.1 cm would be only about 3 pixels, so the crop can't be carried
    // over in centimetres without regard to the resolution.
    options.m_pSettingSource->GetDescription()->SetResolution(72);
    options.m_SettingMode = JobSettingMode::kUpdateDefault;
    options.m_bKeepCrop = true;
    options.m_Crop = {};
    ASSERT_EQ(browser.ModifyImages(progress), ModifyResult::kOK);
    CRawImageFile again(scan);
    const CImageDescription& given = *again.GetCurrentSetting()->GetDescription();
    constexpr double scanned = 1200 / 2.54;
    EXPECT_NEAR(inPixels(given, given.GetCropLeft()), 0.1 * scanned, 1);
    EXPECT_NEAR(inPixels(given, given.GetCropRight()), 0.4 * scanned, 1);
    EXPECT_NEAR(inPixels(given, given.GetCropBottom()), 0.25 * scanned, 1);

    // Of a picture that isn't shown.
    flow->LeaveCurrentImage();
    // With no picture open, the crop to keep has to come from the file, where the run before has
    // stored it. The right edge is still about 189 pixels.
    ASSERT_EQ(browser.ModifyImages(progress), ModifyResult::kOK);
    CRawImageFile third(scan);
    const CImageDescription& kept = *third.GetCurrentSetting()->GetDescription();
    EXPECT_NEAR(inPixels(kept, kept.GetCropRight()), inPixels(given, given.GetCropRight()), 1);
}

TEST_F(BrowserModelTest, NumberingCountsTheNamesOfItsOwnFilesAsFree) {
    // What is renamed, in the order of the list; the first number; what each file was called before.
    using Names = std::vector<std::string>;
    // The first case moves names down into ones being freed, and the fourth is a ring in which
    // each new name is still held by another file of the run. In the last, P 0001 is on disk but
    // not in the list, so its name is taken and a becomes P 0001a.
    const std::tuple<Names, int, std::map<std::string, std::string>> cases[] = {
        {{"P 0002", "P 0003", "P 0007"},
         1,
         {{"P 0001", "P 0002"}, {"P 0002", "P 0003"}, {"P 0003", "P 0007"}}},
        {{"P 0001", "P 0002"}, 1, {{"P 0001", "P 0001"}, {"P 0002", "P 0002"}}},
        {{"P 0001", "P 0002", "a"}, 2, {{"P 0002", "P 0001"}, {"P 0003", "P 0002"}, {"P 0004", "a"}}},
        {{"P 0003", "P 0001", "P 0002"},
         1,
         {{"P 0001", "P 0003"}, {"P 0002", "P 0001"}, {"P 0003", "P 0002"}}},
        {{"a", "P 0002"}, 1, {{"P 0001", "P 0001"}, {"P 0001a", "a"}, {"P 0002", "P 0002"}}},
    };
    // Without an ending this master copy is skipped by the clean-up below and serves all cases.
    MakeFiles({"original"});
    CThumbnailJobOptions& options = browser.GetJobOptions();
    options.m_bNeutralise = false;
    options.m_bRename = true;
    options.m_RenameBase = "P";
    options.m_JobScope = JobScope::kSelected;
    for (const auto& [renamed, firstNumber, expected] : cases) {
        browser.DeleteAllImages();
        for (const auto& [now, before] : expected) {
            std::filesystem::copy_file(folder.Host("original"), folder.Host(before + ".qvx"));
            // The copies are identical, so each gets its old name appended behind a '<'. Searching
            // for the last '<' after the renaming tells which file it was.
            std::ofstream(folder.Host(before + ".qvx"), std::ios::app) << '<' << before;
        }
        // Only the files to be renamed enter the list; others in the expected map merely lie in
        // the folder and occupy their names.
        for (const std::string& name : renamed)
            browser.AddFile(File((name + ".qvx").c_str()), {});
        browser.SetSelected(CThumbnailHandler::kAllImages, true);
        options.m_RenameCounter = firstNumber;
        CProgress progress;
        EXPECT_EQ(browser.ModifyImages(progress), ModifyResult::kOK);

        std::map<std::string, std::string> names;
        for (const auto& entry : std::filesystem::directory_iterator(folder.Host(""))) {
            if (entry.path().extension() != ".qvx") continue;
            const std::string bytes = folder.Read(entry.path().filename());
            names[entry.path().stem()] = bytes.substr(bytes.rfind('<') + 1);
            std::filesystem::remove(entry.path());
        }
        EXPECT_EQ(names, expected);
        // The counter moves on by one per file, even where a file keeps its name or gets a letter
        // added.
        EXPECT_EQ(options.m_RenameCounter, firstNumber + std::ssize(renamed));
    }
}

TEST_F(BrowserModelTest, SavesEachFileOnceWithItsShareOfTheShownCrop) {
    const CFileSpec large = Scan();
    // The second scan is made narrower, 180 instead of the usual width, which is put back
    // afterwards.
    const std::int32_t width = std::exchange(scanner->width, 180);
    const CFileSpec small = Scan();
    scanner->width = width;
    std::filesystem::copy_file(folder.Host(small.GetName()), folder.Host("Image 2.raw"));
    ReadFolder();
    ASSERT_TRUE(flow->OpenImage(large));
    description.SetCrop(0, 0, imageData.GetActiveSource()->GetMaxWidth() / 2,
                        imageData.GetActiveSource()->GetMaxHeight());
    browser.GetSaveOptions().m_SaveFolder = File("");
    browser.GetSaveOptions().m_bIndividualSettings = false;
    // The third file would be saved as Image 2.tif, just like the second. It is left out and the
    // result is false, yet the other two are queued.
    EXPECT_FALSE(browser.SaveImages(std::vector{large, small, File("Image 2.raw")}));
    EXPECT_EQ(flow->GetTaskManager().GetOpenTasks(TaskKind::kSave).size(), 2U);
    while (flow->GetTaskManager().HasOpenTasks())
        flow->PollTasks();
    const auto getWidth = [&](const char* name) {
        CRasterImage image;
        EXPECT_TRUE(image.Load(folder.Program(name))) << image.GetLastError();
        return image.GetPixels().width;
    };
    // The shown crop covers half the width of the large picture, and each file gets half of its
    // own: 120 of 240 and 90 of 180.
    EXPECT_EQ(getWidth("Image 1.tif"), 120);
    EXPECT_EQ(getWidth("Image 2.tif"), 90);
}

TEST_F(BrowserModelTest, SavesUnderANameThatTheDiskTakes) {
    const CFileSpec capture = File("Hall 12:30?.qvx");
    browser.GetSaveOptions().m_SaveFolder = File("");
    EXPECT_EQ(browser.MakeSaveFileSpec(capture).GetName(), "Hall 12:30?.tif");
    browser.GetSaveOptions().m_refusedCharacters = ":?";
    EXPECT_EQ(browser.MakeSaveFileSpec(capture).GetName(), "Hall 12_30_.tif");

    // Such a disk has one file for both of these.
    for (const char* name : {"Party 001.qvx", "party 001.qvx"})
        TestCapture().Write(File(name));
    ReadFolder();
    for (const BatchSaveMode mode : {BatchSaveMode::Dng, BatchSaveMode::Preview}) {
        browser.GetSaveOptions().m_SaveMode = mode;
        const std::vector both{File("Party 001.qvx"), File("party 001.qvx")};
        browser.GetSaveOptions().m_refusedCharacters = ":?";
        // With refused characters set, names that differ only in case count as one target, so
        // saving both fails. Once the setting is reset, the same two files go through.
        EXPECT_FALSE(browser.SaveImages(both));
        browser.GetSaveOptions().m_refusedCharacters = "";
        EXPECT_TRUE(browser.SaveImages(both));
    }
}

TEST_F(BrowserModelTest, ExportsADngTurnedAsItsCaptureIs) {
    TestCapture().Write(File("a.qvx"));
    ReadFolder();
    // The turn is set only on the listed image and not written to the capture, so the export has
    // to take it from the list.
    browser.FindImage(File("a.qvx"))->GetCurrentSetting()->GetDescription()->SetRotation(90);
    browser.GetSaveOptions().m_SaveFolder = File("");
    browser.GetSaveOptions().m_SaveMode = BatchSaveMode::Dng;
    EXPECT_TRUE(browser.SaveImages(std::vector{File("a.qvx")}));
    while (flow->GetTaskManager().HasOpenTasks())
        flow->PollTasks();
    const std::unique_ptr<CStream> dng = gStreamFactory->OpenFileStream(File("a.dng"));
    // In TIFF's orientation tag, 6 means that a viewer has to turn the picture by 90 degrees
    // clockwise.
    constexpr std::uint16_t turnedClockwise = 6;
    EXPECT_EQ(CImageFileDirectory(dng.get(), true).GetTagValue(kTagOrientation), turnedClockwise);
}

// The crop stays for a camera's next picture, which may be upright.
TEST_F(BrowserModelTest, SavesAPictureWholeWhenItsStoredCropLiesOutside) {
    const CFileSpec scan = Scan();
    ReadFolder();
    browser.GetSaveOptions().m_SaveFolder = File("");
    // Each picture is saved with its own stored crop, not with the one on show.
    browser.GetSaveOptions().m_bIndividualSettings = true;
    const auto saveCropped = [&](std::int32_t left, std::int32_t right) {
        // Turns pixels into the centimetres of a crop at 300 per inch, so that 300 pixels are
        // 2.54.
        const auto centimetres = [](std::int32_t pixels) { return pixels * 2.54f / 300; };
        browser.FindImage(scan)->GetCurrentSetting()->GetDescription()->SetCrop(
            centimetres(left), 0, centimetres(right), centimetres(160));
        EXPECT_TRUE(browser.SaveImages(std::vector{scan}));
        while (flow->GetTaskManager().HasOpenTasks())
            flow->PollTasks();
        CRasterImage image;
        EXPECT_TRUE(image.Load(folder.Program("Image 1.tif"))) << image.GetLastError();
        return image.GetPixels().width;
    };
    // The picture is 240 wide, so 140 to 240 just fits and gives 100.
    EXPECT_EQ(saveCropped(140, 240), 100);
    // The right edge lies 60 pixels outside. The whole width is saved rather than the 40 pixels
    // still inside, and the file of the first call is replaced.
    EXPECT_EQ(saveCropped(200, 300), 240);
}

}  // namespace
