/*
 * Takes pictures on their way from the scanner to raw files and back onto the screen, with a
 * simulated scanner, clock, disk and message box. Scans become files with records, thumbnails and
 * a first setting; opening one loads a setting into the shared correction and description, which
 * the tests then change as a user would. Much of it is about when such pending changes reach the
 * file: on leaving the image, on saving and before a batch. They may replace a setting or be added
 * as a new one, but must not overwrite what was stored on purpose or by someone else. Tests read
 * the result through a fresh file object, so they see the disk and not the flow's memory.
 */
#include "engine/capture/browser/thumbnail_job_options.h"
#include "engine/pipeline/image/image_buffer.h"
#include "platform/base/volume.h"
#include "tests/Win/Source/framework/capture/flow_fixture.h"
#include "tests/support/engine/capture_file_fixture.h"
#include "tests/support/full_disk.h"
#include "tests/support/test_clock.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// Adds a batch change of settings to the fixture. Both the batch's setting and the shown image's
// pending change go through the same correction object.
class ScannerRoadTest : public FlowFixture {
protected:
    // As the browser's Modify does it. The shown image has another contrast meanwhile.
    ModifyResult GiveSetting(const CFileSpec& file, JobSettingMode mode, std::int8_t contrast,
                             std::int8_t shownContrast) {
        CThumbnailJobOptions& options = browser.GetJobOptions();
        options.m_JobScope = JobScope::kNamedFile;
        options.m_ScopeFile = file;
        options.m_bNeutralise = false;
        options.m_bApplySetting = true;
        options.m_SettingMode = mode;
        // The order matters: the batch's setting is made while the correction holds its contrast,
        // and only then does the correction get the value of the shown image. The two can thus be
        // told apart in the file afterwards.
        correction.SetContrast(contrast);
        options.m_pSettingSource = imageData.MakeImageSetting();
        correction.SetContrast(shownContrast);
        CProgress progress;
        return browser.ModifyImages(progress);
    }
};

TEST_F(ScannerRoadTest, APreviewFillsTheViewOrShowsItsError) {
    std::int32_t lastRow = -1;
    // The callback is told which rows are ready. The last call has to reach row 599, or the view
    // would stay partly unfilled.
    ASSERT_EQ(flow->ScanPreview([&](std::int32_t, std::int32_t to) { lastRow = to; }, {}),
              ScanStatus::kFinished);
    EXPECT_EQ(lastRow, 599);
    // Blue, green, red.
    EXPECT_GT(view[2], view[0] + 50);
    // A preview counts as an image but has no raw file behind it, so it isn't real.
    EXPECT_TRUE(flow->IsCurrentImageSet());
    EXPECT_FALSE(flow->IsCurrentImageReal());

    scanner->startStatus = ScanStatus::kUnusableHolder;
    EXPECT_EQ(flow->ScanPreview({}, {}), ScanStatus::kUnusableHolder);
    EXPECT_THAT(messages, ElementsAre(HasSubstr("holder")));
}

TEST_F(ScannerRoadTest, ChoosesTheResolutionByThePreferences) {
    // 12000 x 8000 pixels, 549 MiB.
    scanner->width = 12000;
    scanner->height = 8000;
    // The size grows with the square of the resolution. 274 of 549.3 MiB allow 1200 * sqrt(274 /
    // 549.3) = 847.5, rounded to 848. In the last case 50 percent would allow 600, but 34 MiB
    // allow only 298.5, so the lower value, 299, counts.
    const struct {
        std::int16_t percent;
        std::int32_t megabytes;
        std::uint16_t resolution;
    } cases[] = {{100, 549, 1200}, {35, 549, 420}, {100, 274, 848}, {50, 34, 299}};
    for (const auto& [percent, megabytes, resolution] : cases) {
        preferences.SetQvxDPIResize(percent);
        preferences.SetQvxMaxSize(megabytes);
        // An old zoom must not survive, as it would scale the new scan once more; the setup puts
        // it back to 100.
        description.SetZoom(250);
        flow->SetupScanResolution(false);
        EXPECT_EQ(description.GetResolution(), resolution) << percent << " " << megabytes;
        EXPECT_EQ(description.GetZoom(), 100);
    }
}

TEST_F(ScannerRoadTest, AScanBecomesAFileWithItsRecordsAndPictures) {
    // Fixes the time, so that the date and time records can be compared with known values.
    TestClock clock;
    clock.SetUniversalMilliseconds(
        ToUniversalMilliseconds({.year = 2031, .month = 3, .day = 7, .hour = 9, .minute = 5}));
    preferences.SetByline("A. Photographer");
    // The settings get a name and are changed after that. The stored setting is then called
    // "Slides+", the plus telling that it no longer equals the one it is named after.
    const std::unique_ptr<CImageSetting> slides = imageData.MakeImageSetting();
    slides->SetName("Slides");
    imageData.CopySettingsFrom(*slides);
    correction.SetContrast(17);
    scanner->noiseLevel = 2.5f;
    std::vector<ScanEvent> scanEvents;
    std::string errors;
    ASSERT_EQ(
        flow->ScanToRawFiles(errors, [&](ScanEvent event, std::int32_t) { scanEvents.push_back(event); }),
        ScanStatus::kOK);
    EXPECT_THAT(scanEvents, ElementsAre(ScanEvent::kScanStarts, ScanEvent::kFrameSaved));
    EXPECT_TRUE(flow->IsCurrentImage(File("Image 1.qvx")));
    EXPECT_TRUE(browser.highlighted.IsEqual(File("Image 1.qvx")));

    // The browser's own object, which shows that the new file was added to the browser as well.
    CRawImageFile& file = *browser.FindImage(File("Image 1.qvx"));
    EXPECT_EQ(std::pair(file.GetWidth(), file.GetHeight()), std::pair(240, 160));
    const CSourceInfo source = file.ReadSourceInfo().value();
    EXPECT_EQ(source.GetSourceKind(), RawSourceKind::kFilmScan);
    EXPECT_EQ(source.GetScanValueB(), 1200);
    EXPECT_EQ(source.GetNoiseLevel(), 2.5f);
    EXPECT_EQ(source.GetSoftware(), "Test 1.0");
    EXPECT_EQ(file.GetIPTCTag(CTagIPTC::kByline).GetText(), "A. Photographer");
    EXPECT_EQ(file.GetIPTCTag(CTagIPTC::kCaption).GetText(), "Image 1");
    EXPECT_EQ(file.GetIPTCTag(55).GetText(), "20310307");
    // The time record ends with the offset from universal time, which depends on the zone of the
    // machine, so only its form is checked.
    EXPECT_THAT(file.GetIPTCTag(60).GetText(), testing::MatchesRegex("090500[+-][0-9]{4}"));
    const CImageSetting& setting = *file.GetCurrentSetting();
    EXPECT_EQ(setting.GetName(), "Slides+");
    EXPECT_EQ(setting.GetCorrection()->GetContrast(), 17);
    EXPECT_EQ(setting.GetDescription()->GetResolution(), 300);
    EXPECT_FALSE(setting.GetDescription()->HasCrop());

    std::vector<std::uint8_t> thumbnail(kThumbnailBytes);
    std::int32_t width = 0;
    std::int32_t height = 0;
    ASSERT_EQ(file.ReadThumbnail(width, height, thumbnail), RawFileStatus::kOK);
    // Column 200 of row 20 lies in the green quarter. The scanner's values lose six bits for the
    // thumbnail: 12000 becomes 187 and 2000 becomes 31.
    EXPECT_THAT(std::span(thumbnail).subspan(3 * (20 * width + 200), 3),
                ElementsAre(2000 >> 6, 12000 >> 6, 2000 >> 6));
    // The large copy uses the full 16 bits, four times the scanner's value, here for the red of a
    // pixel in the upper left quarter. A small tolerance allows for rounding.
    EXPECT_NEAR(flow->GetLargeCopy()[3 * (20 * 240 + 20)], 4 * 12000, 8);
}

TEST_F(ScannerRoadTest, AFailedScanLeavesNoFileAndTheNextOneWorks) {
    std::string errors;
    // Whatever goes wrong, the scanner has to be stopped, raw mode left and the unfinished file
    // removed. A cancel is the user's own wish and brings no message; any other failure brings
    // exactly one.
    const auto expectFailure = [&](ScanStatus expected) {
        messages.clear();
        EXPECT_EQ(flow->ScanToRawFiles(errors, {}), expected);
        EXPECT_FALSE(folder.Has("Image 1.qvx"));
        EXPECT_FALSE(scanner->running);
        EXPECT_FALSE(imageData.IsRawMode());
        EXPECT_EQ(messages.size(), expected == ScanStatus::kCancelled ? 0u : 1u);
    };
    scanner->failingLine = 70;
    expectFailure(ScanStatus::kNoWhiteCalibration);
    scanner->failure = ScanStatus::kCancelled;
    expectFailure(ScanStatus::kCancelled);
    scanner->failingLine = -1;
    // The first two limits lie below the 230,400 bytes of the pixels. The other two have room for
    // the pixels but not for all that is stored with them, so a late failure is cleaned up too.
    for (const rlim_t size : {100, 100000, 300000, 600000}) {
        const FullDisk full(size);
        expectFailure(ScanStatus::kDiskFull);
    }
    // The pixels take 225 KiB, give or take the rounding of the crop.
    browser.freeKB = 323;
    expectFailure(ScanStatus::kDiskFull);
    browser.freeKB = 325;
    // A missing autofocus doesn't stop a scan. The name "Image 1.qvx" is still free, which also
    // proves that none of the failures above has used it up.
    scanner->startStatus = ScanStatus::kNoAutoFocus;
    EXPECT_EQ(Scan().GetName(), "Image 1.qvx");
}

TEST_F(ScannerRoadTest, OpeningAFileBringsBackItsSettingAndPictures) {
    correction.SetContrast(17);
    const CFileSpec first = Scan();
    // The file now has two settings: 0 with a contrast of 17 from the scan, and 1 with -30, which
    // is the default.
    ASSERT_EQ(GiveSetting(first, JobSettingMode::kAddAsDefault, -30, 17), ModifyResult::kOK);
    // The second scan is flat and dark and has another contrast. If something of it were left when
    // the first file is opened, the checks below would notice.
    scanner->picture = [](std::int32_t, std::int32_t, std::int32_t) { return 500; };
    correction.SetContrast(5);
    Scan();

    ASSERT_TRUE(flow->PreprocessFile(first, 0));
    EXPECT_EQ(correction.GetContrast(), 17);
    EXPECT_TRUE(flow->IsLoadedProcessed());
    EXPECT_EQ(std::pair(flow->GetPreviewWidth(), flow->GetPreviewHeight()), std::pair(120, 80));
    // Column 20 of row 60 lies in the lower left quarter of the 120x80 preview, which is blue.
    EXPECT_NEAR(imageData.GetPreviewBuffer()->GetPixel(20, 60).m_blue, 12000, 2);
    // The large copy is read in the background and must not be looked at before the reader has
    // ended.
    EXPECT_EQ(WaitForPending(), PendingStatus::kReaderEnded);
    EXPECT_NEAR(flow->GetLargeCopy()[3 * (20 * 240 + 200) + 1], 4 * 12000, 8);

    // Without an index the default setting is used. As the file is already shown, the event tells
    // of a reload and not of a new image.
    ASSERT_TRUE(flow->PreprocessFile(first));
    EXPECT_EQ(correction.GetContrast(), -30);
    EXPECT_THAT(events, ElementsAre(CaptureEvent::kNewImage, CaptureEvent::kImageReloaded));
    correction.SetContrast(44);
    // Replaces the setting that was shown and leaves the scan's first one alone.
    ASSERT_TRUE(flow->StoreChangedSettings());
    CRawImageFile stored(first);
    EXPECT_EQ(stored.GetCurrentSetting()->GetCorrection()->GetContrast(), 44);
    EXPECT_EQ(stored.GetSetting(0)->GetCorrection()->GetContrast(), 17);
    EXPECT_THAT(messages, IsEmpty());

    // A file that can't be opened gives one message and leaves the current image in place. Trying
    // a missing one must not create it.
    folder.Write("junk.qvx", "no picture");
    EXPECT_FALSE(flow->PreprocessFile(File("junk.qvx")));
    EXPECT_FALSE(flow->PreprocessFile(File("missing.qvx")));
    EXPECT_FALSE(folder.Has("missing.qvx"));
    EXPECT_EQ(messages.size(), 2u);
    EXPECT_TRUE(flow->IsCurrentImage(first));
}

TEST_F(ScannerRoadTest, OnlyChangedSettingsAreKeptWhenAnotherImageIsShown) {
    correction.SetContrast(17);
    const CFileSpec first = Scan();
    const CFileSpec second = Scan();
    // One round trip: open the first image, change it, and go to the second, which is when the
    // change is stored. The second must then show its own contrast.
    const auto change = [&](std::int16_t contrast) {
        EXPECT_TRUE(flow->OpenImage(first));
        correction.SetContrast(contrast);
        EXPECT_TRUE(flow->OpenImage(second));
        EXPECT_EQ(correction.GetContrast(), 17);
    };
    const auto stored = [&] {
        return CRawImageFile(first).GetCurrentSetting()->GetCorrection()->GetContrast();
    };
    const auto protect = [&](bool readOnly) { SetFileReadOnly(first.GetFullPath(), readOnly); };

    // Doesn't want to try again.
    saysYes = false;
    protect(true);
    // The contrast is set to what it was. Nothing has to be written, so the protection goes
    // unnoticed and no message appears.
    change(17);
    EXPECT_THAT(messages, IsEmpty());
    // A real change fails on the protected file. The user is told and declines another try, and
    // the stored value stays.
    change(30);
    EXPECT_THAT(messages, ElementsAre(HasSubstr("Image 1.qvx")));
    EXPECT_EQ(stored(), 17);
    protect(false);
    change(30);
    EXPECT_EQ(stored(), 30);
    // The browser shows another folder by now.
    browser.RemoveImage(first);
    change(-12);
    EXPECT_EQ(stored(), -12);

    // A batch has given the image another one since.
    ASSERT_TRUE(flow->OpenImage(first));
    // The batch stores 60 while the shown image has a contrast of 8. Leaving the image must not
    // put the 8 over it.
    EXPECT_EQ(GiveSetting(first, JobSettingMode::kUpdateDefault, 60, 8), ModifyResult::kOK);
    ASSERT_TRUE(flow->OpenImage(second));
    EXPECT_EQ(stored(), 60);

    ASSERT_TRUE(flow->OpenImage(first));
    correction.SetContrast(40);
    // With its file gone, the change has nowhere to go. The user gets a message, and the file
    // isn't created again just to hold a setting.
    ASSERT_TRUE(gStreamFactory->RemoveFile(first));
    ASSERT_TRUE(flow->OpenImage(second));
    EXPECT_EQ(messages.size(), 2u);
    EXPECT_FALSE(gStreamFactory->FileExists(first));
}

TEST_F(ScannerRoadTest, ChangedSettingsAreKeptBeforeTheFileIsUsedOtherwise) {
    correction.SetContrast(17);
    const CFileSpec file = Scan();
    ASSERT_EQ(GiveSetting(file, JobSettingMode::kAddAsDefault, 17, 17), ModifyResult::kOK);
    // Lists the contrast of every setting in the order of the file, so that replaced and added
    // settings can be told apart.
    const auto stored = [&] {
        CRawImageFile read(file);
        std::vector<int> contrasts;
        for (std::int32_t i = 0; i < read.GetSettingCount(); ++i)
            contrasts.push_back(read.GetSetting(i)->GetCorrection()->GetContrast());
        return contrasts;
    };

    // Another of its own settings is shown. What was stored on purpose stays.
    ASSERT_TRUE(flow->OpenImage(file, 1));
    correction.SetContrast(44);
    ASSERT_TRUE(flow->OpenImage(file, 0));
    EXPECT_EQ(correction.GetContrast(), 17);
    EXPECT_THAT(stored(), ElementsAre(17, 17, 44));

    // Setting 2 came into being when the image was left, not by a command. A further change
    // replaces it, so the number of settings stays the same.
    ASSERT_TRUE(flow->OpenImage(file, 2));
    correction.SetContrast(-8);
    BrowserSaveOptions& saving = browser.GetSaveOptions();
    saving.m_SaveFolder = File("");
    saving.m_bIndividualSettings = true;
    const CFileSpec files[] = {file};
    // The pending change is stored as soon as the jobs are queued, since they need it in the file.
    // They don't have to run for that and are cancelled below.
    EXPECT_TRUE(browser.SaveImages(files));
    EXPECT_THAT(stored(), ElementsAre(17, 17, -8));
    flow->GetTaskManager().CancelAllTasks();

    // A batch adds one.
    EXPECT_EQ(GiveSetting(file, JobSettingMode::kAddAsDefault, 60, 5), ModifyResult::kOK);
    EXPECT_THAT(stored(), ElementsAre(17, 17, 5, 60));

    // The setting that is shown has been deleted.
    flow->SetSettingIndex(-1);
    correction.SetContrast(9);
    flow->LeaveCurrentImage();
    EXPECT_THAT(stored(), ElementsAre(17, 17, 5, 60, 9));
}

TEST(CaptureFlow, KnowsTheProfileOfABackByItsNameWithoutAnExtension) {
    // Tells whether the correction's input profile was replaced, given the name in use and the
    // name belonging to the shown file.
    const auto replace = [](const char* inUse, const char* ofShown) {
        CImageCorrection correction;
        CFileSpec profile;
        profile.SetName(inUse);
        correction.SetInputProfile(profile);
        profile.SetName(ofShown);
        CCaptureFlow::ReplaceProfileOfFile(correction, profile, nullptr);
        return correction.GetInputProfile().GetName() != inUse;
    };
    // The extension is ignored if one of the names lacks it. The rest has to be equal: "Back 4" is
    // only the beginning of "Back 40" and doesn't match.
    EXPECT_TRUE(replace("Back 40.icm", "Back 40"));
    EXPECT_TRUE(replace("Scanner.icm", "Scanner.icm"));
    EXPECT_FALSE(replace("Back 40.icm", "Back 4"));
}

TEST_F(ScannerRoadTest, ALookThatIsOnlyTriedStaysAsItIs) {
    correction.SetContrast(17);
    const CFileSpec file = Scan();
    // The first number is the index of the current setting, the others are the contrasts.
    const auto stored = [&] {
        CRawImageFile read(file);
        std::vector<int> contrasts{read.GetCurrentIndex()};
        for (std::int32_t i = 0; i < read.GetSettingCount(); ++i)
            contrasts.push_back(read.GetSetting(i)->GetCorrection()->GetContrast());
        return contrasts;
    };
    const auto change = [&](std::int16_t contrast) {
        correction.SetContrast(contrast);
        EXPECT_TRUE(flow->StoreChangedSettings());
    };
    // Adds the setting without making it current, so the image still opens with 17.
    ASSERT_EQ(GiveSetting(file, JobSettingMode::kAdd, 44, 17), ModifyResult::kOK);
    ASSERT_TRUE(flow->OpenImage(file));
    // Imitates choosing the second look: its index, description and contrast are taken over. As
    // nothing differs from the stored look, it becomes the current one and no copy is added.
    flow->SetSettingIndex(1);
    description.TakeOver(*CRawImageFile(file).GetSetting(1)->GetDescription());
    change(44);
    EXPECT_THAT(stored(), ElementsAre(1, 17, 44));
    // Undo knows nothing of the file's settings.
    change(-25);
    EXPECT_THAT(stored(), ElementsAre(2, 17, 44, -25));
    change(-30);
    EXPECT_THAT(stored(), ElementsAre(2, 17, 44, -30));
}

TEST_F(ScannerRoadTest, SettingsThatAreCarriedOverLeaveThePicturesOwnInItsFile) {
    correction.SetContrast(17);
    const CFileSpec first = Scan();
    correction.SetContrast(-30);
    const CFileSpec second = Scan();
    ASSERT_TRUE(flow->OpenImage(first));
    // The last argument keeps the shown settings instead of loading those of the file. The second
    // picture is thus shown with 17, although its file holds -30.
    ASSERT_TRUE(flow->OpenImage(second, CCaptureFlow::kCurrentSetting, false));
    EXPECT_EQ(correction.GetContrast(), 17);
    flow->LeaveCurrentImage();
    CRawImageFile stored(second);
    // The carried settings are appended and become current, while the scan's own setting stays at
    // index 0.
    ASSERT_EQ(stored.GetSettingCount(), 2);
    EXPECT_EQ(stored.GetSetting(0)->GetCorrection()->GetContrast(), -30);
    EXPECT_EQ(stored.GetCurrentSetting()->GetCorrection()->GetContrast(), 17);
}

TEST_F(ScannerRoadTest, WhatAnotherUserHasChangedMeanwhileStaysInTheFile) {
    correction.SetContrast(17);
    const CFileSpec file = Scan();
    ASSERT_TRUE(flow->OpenImage(file));
    {
        // Someone else changes the very setting that is on screen. The block closes their file
        // before ours is stored.
        CRawImageFile theirs(file);
        theirs.GetSetting(0)->GetCorrection()->SetContrast(33);
        ASSERT_EQ(theirs.SaveChanges(), RawFileStatus::kOK);
    }
    correction.SetContrast(-12);
    flow->LeaveCurrentImage();
    CRawImageFile stored(file);
    // The setting in the file no longer is the one that was opened, so ours is added beside it and
    // made current.
    ASSERT_EQ(stored.GetSettingCount(), 2);
    EXPECT_EQ(stored.GetSetting(0)->GetCorrection()->GetContrast(), 33);
    EXPECT_EQ(stored.GetCurrentSetting()->GetCorrection()->GetContrast(), -12);
}

TEST_F(ScannerRoadTest, ASaveNeverBringsOlderSettingsBack) {
    correction.SetContrast(17);
    const CFileSpec first = Scan();
    const CFileSpec second = Scan();
    // The job uses the shown settings and also adds them to the file, under the target's name. It
    // can write to the raw file later than the flow does.
    const auto save = [&](const char* name) {
        return flow->QueueSaveTask(first, File(name), nullptr, {.addSettingToFile = true});
    };
    const auto finish = [&](std::uint32_t task) { flow->GetTaskManager().WaitForTask(task, true); };
    // Setting 0 is the picture's own, so the names of the settings added by saving start at index
    // 1. More settings than names make the call fail.
    const auto expectStored = [&](int contrast, std::vector<std::string> names) {
        CRawImageFile file(first);
        EXPECT_EQ(file.GetCurrentSetting()->GetCorrection()->GetContrast(), contrast);
        for (int index = 1; index < file.GetSettingCount(); ++index)
            EXPECT_EQ(file.GetSetting(index)->GetName(), names.at(index - 1));
    };
    ASSERT_TRUE(flow->OpenImage(first));
    correction.SetContrast(9);
    // The file now holds 9 as the picture's own setting and a copy named "nine".
    finish(save("nine.tif"));
    expectStored(9, {"nine"});

    // A double click on the picture that is shown changes nothing.
    correction.SetContrast(25);
    ASSERT_TRUE(flow->OpenImage(first));
    EXPECT_EQ(correction.GetContrast(), 25);

    // Back to what the picture was opened with.
    correction.SetContrast(17);
    ASSERT_TRUE(flow->OpenImage(second));
    // The contrast equals the one from the opening, but the file has had 9 since the save. The
    // comparison must be with what is stored last, or the 17 would be lost.
    expectStored(17, {"nine"});

    // The save ends after the picture was changed and left.
    ASSERT_TRUE(flow->OpenImage(first));
    correction.SetContrast(10);
    // Still queued with a contrast of 10 when the picture changes to 26 and is left. When it ends,
    // it may add "ten" but must not make the older 10 current again.
    const std::uint32_t slow = save("ten.tif");
    correction.SetContrast(26);
    ASSERT_TRUE(flow->OpenImage(second));
    finish(slow);
    expectStored(26, {"nine", "ten"});
}

TEST_F(ScannerRoadTest, OnlyThePictureThatWasChangedGetsTheChanges) {
    correction.SetContrast(17);
    const CFileSpec first = Scan();
    // Gives the current setting's contrast and whether it has a crop, the two things that the
    // steps below change.
    const auto stored = [](const CFileSpec& spec) {
        CRawImageFile file(spec);
        const CImageSetting& setting = *file.GetCurrentSetting();
        return std::pair<int, bool>(setting.GetCorrection()->GetContrast(),
                                    setting.GetDescription()->HasCrop());
    };

    // Other settings are loaded for the next scan, and the crop of the picture is cleared with them.
    ASSERT_TRUE(flow->OpenImage(first));
    correction.SetContrast(30);
    description.SetCrop(0.1f, 0.1f, 1, 1);
    correction.SetContrast(31);
    // Copying other settings over the shown ones is not a change of the picture. What it had just
    // before, a contrast of 31 with its crop, is what goes into the file when the image is
    // cleared.
    const std::unique_ptr<CImageSetting> other = imageData.MakeImageSetting();
    other->GetCorrection()->SetContrast(-50);
    imageData.CopySettingsFrom(*other);
    description.SetCrop(0, 0, 0, 0);
    flow->ClearCurrentImage();
    EXPECT_EQ(stored(first), (std::pair<int, bool>(31, true)));

    // The user can make its file writable, and nothing is lost.
    ASSERT_TRUE(flow->OpenImage(first));
    correction.SetContrast(33);
    SetFileReadOnly(first.GetFullPath(), true);
    {
        // The answer itself lifts the protection before it says yes, so the second attempt
        // succeeds. It holds only within this block.
        const MessageBoxAnswers answer([&](const MessageBoxRequest&) {
            SetFileReadOnly(first.GetFullPath(), false);
            return static_cast<int>(IDYES);
        });
        flow->LeaveCurrentImage();
    }
    EXPECT_EQ(stored(first), (std::pair<int, bool>(33, true)));

    // Another program has put another picture in its place.
    ASSERT_TRUE(flow->OpenImage(first));
    correction.SetContrast(44);
    // The new file has the same name but is another picture. It must keep its own contrast of 20,
    // and the user is told that the changes found no place.
    ASSERT_TRUE(gStreamFactory->RemoveFile(first));
    TestCapture().Write(first);
    saysYes = false;
    flow->LeaveCurrentImage();
    EXPECT_EQ(stored(first), (std::pair<int, bool>(20, false)));
    EXPECT_THAT(messages, ElementsAre(HasSubstr("Image 1.qvx")));
}

TEST_F(ScannerRoadTest, NoCommandChangesAWriteProtectedFile) {
    const CFileSpec file = Scan();
    const std::string original = folder.Read("Image 1.qvx");
    SetFileReadOnly(file.GetFullPath(), true);
    // Batch, approval and preprocessing each come to the file by a way of their own, and each has
    // to respect the protection and report it.
    EXPECT_EQ(GiveSetting(file, JobSettingMode::kAddAsDefault, 60, 5), ModifyResult::kProtected);
    browser.SetSelected(CThumbnailHandler::kAllImages, true);
    EXPECT_EQ(browser.ToggleApproval(), 1);
    EXPECT_THAT(messages, ElementsAre(HasSubstr("write-protected")));
    EXPECT_THAT(Finish(flow->QueuePreprocessTask(file, "Image 1")).GetStatusText(),
                HasSubstr("write-protected"));
    EXPECT_TRUE(gStreamFactory->IsMarkedReadOnly(file));

    // The mark is removed, so now the drive alone protects the file: a disc counts as
    // write-protected whatever its files say.
    SetFileReadOnly(file.GetFullPath(), false);
    const SimulatedVolume disc(file.GetPath(), DRIVE_CDROM);
    EXPECT_EQ(GiveSetting(file, JobSettingMode::kAddAsDefault, 60, 5), ModifyResult::kProtected);
    // Compares the whole content, since even a changed date or record would be a change.
    EXPECT_TRUE(folder.Read("Image 1.qvx") == original);
}

TEST_F(ScannerRoadTest, ClearsAStoredCropThatDoesNotFit) {
    // Its 16 shots of 40 x 30 samples make 80 x 60 pixels.
    TestCapture series;
    series.GetCapture().m_BufferInfo.m_nShotKind = CRawImageBufferInfo::kSixteenShots;
    series.Write(File("series.qvx"));
    for (const auto& [spec, width] : {std::pair{Scan(), 240}, {File("series.qvx"), 80}}) {
        CRawImageFile file(spec);
        CImageDescription& stored = *file.GetCurrentSetting()->GetDescription();
        // Sets a known resolution, so that a pixel is 2.54 / 300 cm in both files.
        stored.SetResolution(300);
        // The right edge decides, and one pixel too many is enough: 240 fits into the scan and 241
        // doesn't. The lower edge of 0.4 cm is about 47 pixels and fits both heights, 160 and 60.
        for (const auto& [left, right, fits] :
             {std::tuple{0, width, true}, {0, width + 1, false}, {20, width, true}, {20, width + 9, false}}) {
            stored.SetCrop(left * 2.54f / 300, 0, right * 2.54f / 300, 0.4f);
            // A crop that doesn't fit is removed from the setting, not trimmed to the picture.
            EXPECT_EQ(flow->ValidateCrop(file), fits) << width << ' ' << left << ' ' << right;
            EXPECT_EQ(stored.HasCrop(), fits);
        }
    }
}

TEST_F(ScannerRoadTest, RenamingNeverReplacesAFile) {
    Scan();
    folder.Write("taken.qvx", "other");
    // Anything but 0 is an error. The file in the way keeps its content.
    EXPECT_NE(flow->RenameCurrentImage(folder.Program("taken.qvx")), 0u);
    EXPECT_EQ(folder.Read("taken.qvx"), "other");
    // Only the case differs, so the name that seems to be taken is the file's own and the renaming
    // has to work.
    EXPECT_EQ(flow->RenameCurrentImage(folder.Program("IMAGE 1.QVX")), 0u);
    EXPECT_TRUE(flow->IsCurrentImage(File("IMAGE 1.QVX")) && folder.Has("IMAGE 1.QVX"));
    EXPECT_EQ(flow->RenameCurrentImage(folder.Program("free.qvx")), 0u);
    EXPECT_TRUE(flow->IsCurrentImage(File("free.qvx")));
    EXPECT_TRUE(flow->RemoveFile(File("free.qvx")));
    EXPECT_FALSE(folder.Has("free.qvx"));

    // Only what the disk has no room for is left out.
    const std::string castle = "Schloss Neuschwanstein im Winter 0001", longest(251, 'x');
    // With its extension the long name has 255 characters, the most that common file systems take.
    // There is no room for one more, so the first character gives way to the added "a"; the
    // shorter name is kept whole.
    for (const auto& [taken, free] : {std::pair{castle, castle + "a"}, {longest, longest.substr(1) + "a"}}) {
        folder.Write((taken + ".qvx").c_str(), "other");
        EXPECT_EQ(browser.MakeUniqueFileSpec(taken + ".qvx").GetName(), free + ".qvx");
    }
}

}  // namespace
