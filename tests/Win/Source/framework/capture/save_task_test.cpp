/*
 * Runs save jobs through the capture flow and checks what reaches the disk: size and orientation
 * of the picture, texts, the settings added to the raw file, and what is left after failure,
 * cancelling or quitting. A test makes raw files with the simulated scanner or a test capture,
 * queues jobs with a copied setting or through the browser, then polls the flow until they end.
 * Jobs advance only while they are polled, so a test can change files between queueing and
 * running. To interfere in the middle of a conversion, a test puts its own stream factory into
 * gStreamFactory, after the scans are made and before the job is queued.
 */
#include "engine/capture/task_servers/task_server_save_from_qvx.h"
#include "engine/rawfiles/export/export_job.h"
#include "engine/rawfiles/tiff/image_file_directory.h"
#include "platform/image/raster_image.h"
#include "tests/Win/Source/framework/capture/flow_fixture.h"
#include "tests/support/engine/capture_file_fixture.h"
#include "tests/support/full_disk.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// Each conversion asks for the room on the disk when it is under way.
struct RenamingFactory : CStreamFactoryPC {
    // The callback is taken out of the member before it is called, so it runs once, at the first
    // question for free space after it was set. The base class answers afterwards and thus sees
    // the disk as the callback left it.
    double GetFreeSpace(const CFileSpec& spec) override {
        if (rename) std::exchange(rename, nullptr)();
        return CStreamFactoryPC::GetFreeSpace(spec);
    }
    // Empty means that nothing happens. Tests set it after queueing, so that the names change
    // during the conversion and not while the job is being set up.
    std::function<void()> rename;
};

// The scanned picture has a red upper left quarter, a green upper right one and a blue lower left
// one. The letter that Describe finds therefore tells how a result was turned or cropped: a turn
// by 90 degrees brings blue to the upper left, one by 270 degrees brings green there.
class SaveTaskTest : public FlowFixture {
protected:
    // The size of a picture and the strongest colour in its upper left quarter.
    std::string Describe(const char* name) {
        // A picture that can't be loaded yields the error text instead of a description, so the
        // failed comparison shows the reason.
        CRasterImage image;
        if (!image.Load(folder.Program(name))) return image.GetLastError();
        const ImagePixels& pixels = image.GetPixels();
        // The sample lies a quarter of the way down and across, well inside the quarter and away
        // from its edges. In a picture of 240x160 that is row 40, column 60, or pixel 40 * 240 +
        // 60 = 9660.
        const auto pixel =
            pixels.samples.begin() + pixels.channels * (pixels.height / 4 * pixels.width + pixels.width / 4);
        // The position of the largest of the three samples picks the letter. With equal samples
        // the first one wins, so a gray pixel reads as R.
        return std::to_string(pixels.width) + "x" + std::to_string(pixels.height) + " " +
               "RGB"[std::max_element(pixel, pixel + 3) - pixel];
    }
    std::unique_ptr<CImageSetting> GetSetting(const CFileSpec& file) {
        // The file object lives only until the end of this statement, so its setting has to be
        // copied before it goes.
        return std::make_unique<CImageSetting>(*CRawImageFile(file).GetCurrentSetting());
    }
};

// Covers the three formats, with the extension in capitals for one of them, and reads back both
// the targets and the settings that the jobs added to the source.
TEST_F(SaveTaskTest, WritesEachKindOfFileWithTheSettingThatItWasGiven) {
    preferences.SetByline("A. Photographer");
    const CFileSpec source = Scan();
    const struct {
        const char* name;
        std::int16_t rotation;
        float cropLeftPixels;
        // Cropping away the left 120 of 240 columns leaves 120x160 with green at the upper left.
        // The quarter turns exchange width and height.
        const char* expected;
    } cases[] = {{"plain.tif", 0, 0, "240x160 R"},
                 {"turned.tif", 90, 0, "160x240 B"},
                 {"crop.jpg", 0, 120, "120x160 G"},
                 {"upper.DNG", 270, 0, "160x240 G"}};
    for (const auto& [name, rotation, left, expected] : cases) {
        // Starts each time from setting 0, the scan's own, since every pass adds another setting
        // to the same file.
        auto setting = std::make_unique<CImageSetting>(*CRawImageFile(source).GetSetting(0));
        setting->GetDescription()->SetRotation(rotation);
        // Crop edges are lengths in centimetres, and the scan has 300 pixels per inch: 120 pixels
        // become 120 * 2.54 / 300 = 1.016 cm. Without a left edge no crop is set at all.
        if (left > 0)
            setting->GetDescription()->SetCrop(left * 2.54f / 300, 0, 240 * 2.54f / 300, 160 * 2.54f / 300);
        const CTask& task =
            Finish(flow->QueueSaveTask(source, File(name), std::move(setting), {.addSettingToFile = true}));
        EXPECT_EQ(task.GetState(), kTaskSucceeded) << name << " " << task.GetStatusText();
        EXPECT_EQ(task.GetNote(), "");
        EXPECT_EQ(task.GetProgress(), 1);
        EXPECT_EQ(std::max(task.GetThumbnail().width, task.GetThumbnail().height), 60);
        EXPECT_EQ(Describe(name), expected);
    }
    // Both qualities go to the same name, one replacing the other. The size is read right after
    // its own job, so it doesn't matter which argument of the comparison is evaluated first.
    const auto getJpegSize = [&](JpegQuality quality) {
        Finish(flow->QueueSaveTask(source, File("q.jpg"), GetSetting(source), {.jpegOptions = {quality}}));
        return folder.Read("q.jpg").size();
    };
    EXPECT_GT(getJpegSize(JpegQuality::kLossless), getJpegSize(JpegQuality::kMinimum) * 1.2);
    // The byline comes from the preferences, not from the setting, and has to arrive in the texts
    // embedded in the TIFF file.
    const std::unique_ptr<CStream> tiff = gStreamFactory->OpenFileStream(File("turned.tif"));
    CIPTCHandler texts;
    texts.Read(CImageFileDirectory(tiff.get(), true));
    EXPECT_EQ(texts.GetTag(CTagIPTC::kByline).GetText(), "A. Photographer");
    CRawImageFile stored(source);
    // One setting came with the scan and four were added by the loop; the JPEG jobs didn't ask for
    // that. They lie in the order of saving, each named after its target, so "turned" follows
    // "plain" at index 2.
    ASSERT_EQ(stored.GetSettingCount(), 5);
    EXPECT_EQ(stored.GetSetting(2)->GetName(), "turned");
    EXPECT_EQ(stored.GetSetting(2)->GetDescription()->GetRotation(), 90);
}

// The shown one is twice as large as the other.
TEST_F(SaveTaskTest, GivesAllPicturesTheSizeThatWasChosenForTheShownOne) {
    // The shown scan has 240x160 pixels and the other 120x80. A zoom of 75 makes 180x120 of the
    // shown one, and the small one has to be enlarged to 1.5 times its size to match. Applying 75
    // to both would give 90x60 for the small one.
    const CFileSpec large = Scan();
    scanner->width /= 2;
    scanner->height /= 2;
    const CFileSpec small = Scan();
    ASSERT_TRUE(flow->OpenImage(large));
    imageData.SelectImageSource(kSourceFile);
    description.SetZoom(75);
    BrowserSaveOptions& options = browser.GetSaveOptions();
    options.m_SaveFolder = File("");
    options.m_bIndividualSettings = false;
    for (const bool isCropped : {false, true}) {
        // The crop covers half the width and half the height of the shown picture, 120x80 pixels,
        // of which 75 percent are 90x60. The second pass writes over the files of the first.
        if (isCropped) description.SetCrop(0, 0, 120 * 2.54f / 300, 80 * 2.54f / 300);
        // SaveImages only queues the jobs, and they get no further until the flow is polled.
        EXPECT_TRUE(browser.SaveImages(std::vector{small, large}));
        while (flow->GetTaskManager().HasOpenTasks())
            flow->PollTasks();
        for (const char* name : {"Image 1.tif", "Image 2.tif"})
            EXPECT_EQ(Describe(name), isCropped ? "90x60 R" : "180x120 R") << name;
    }
}

// They lie in one place of the stand, not in its middle. One has half as many pixels on each side.
TEST_F(SaveTaskTest, CropsPagesThatAreTurnedInOppositeWaysInTheSamePlaceAndSize) {
    const CFileSpec large = Scan();
    scanner->width /= 2;
    scanner->height /= 2;
    // Doubled coordinates squeeze the whole pattern into the half-sized scan, so the same relative
    // place has the same colour in both pages.
    scanner->picture = [](std::int32_t x, std::int32_t y, std::int32_t channel) {
        return Quarters(2 * x, 2 * y, channel);
    };
    const CFileSpec small = Scan();
    constexpr float pixel = 2.54f / 300;
    // The crop is given in the coordinates of the unturned scan. For the large page it spans
    // columns 0 to 100 and rows 100 to 160, for the small one columns 0 to 50 and rows 50 to 80:
    // both lie wholly in the blue quarter at the lower left. Opening the second page leaves the
    // first, which stores the rotation and crop just given to it.
    for (const auto& [page, rotation, scale] : {std::tuple(small, 90, pixel / 2), {large, 270, pixel}}) {
        ASSERT_TRUE(flow->OpenImage(page));
        imageData.SelectImageSource(kSourceFile);
        description.SetRotation(rotation);
        description.SetCrop(0, 100 * scale, 100 * scale, 160 * scale);
    }
    // Only the large page is shown now and gets this zoom. Its crop of 100x60 becomes 50x30, and
    // 30x50 after the turn. The small page's crop already has 50x30 pixels and must keep them, not
    // be halved as well.
    description.SetZoom(50);
    browser.GetSaveOptions().m_SaveFolder = File("");
    browser.GetSaveOptions().m_bIndividualSettings = false;
    EXPECT_TRUE(browser.SaveImages(std::vector{small, large}));
    while (flow->GetTaskManager().HasOpenTasks())
        flow->PollTasks();
    for (const char* name : {"Image 1.tif", "Image 2.tif"})
        EXPECT_EQ(Describe(name), "30x50 B") << name;
}

TEST_F(SaveTaskTest, TellsThatTheSettingWasNotAddedToTheRawFile) {
    const CFileSpec source = Scan();
    // The limit is the present size of the raw file, so the file can't grow by another setting.
    const FullDisk full(std::filesystem::file_size(folder.Host(source.GetName())));
    const CTask& task = Finish(
        flow->QueueSaveTask(source, File("saved.tif"), GetSetting(source), {.addSettingToFile = true}));
    // The picture itself was written, so the job counts as a success, and only its note tells of
    // the setting that is missing.
    EXPECT_EQ(task.GetState(), kTaskSucceeded);
    EXPECT_THAT(task.GetNote(), HasSubstr("settings"));
    EXPECT_TRUE(folder.Has("saved.tif"));
}

// The changes of a protected picture can't be stored in it, and it stays as it is.
TEST_F(SaveTaskTest, SavesAProtectedPictureAsItIsShown) {
    // The rotation and contrast are changed on screen and not yet stored. Each save has to use
    // them whether or not they can be written to the file first.
    const CFileSpec source = Scan();
    ASSERT_TRUE(flow->OpenImage(source));
    description.SetRotation(90);
    correction.SetContrast(60);
    BrowserSaveOptions& options = browser.GetSaveOptions();
    options.m_SaveFolder = File("");
    options.m_bIndividualSettings = true;
    // Returns the decoded samples, so that the pictures saved under protection can be compared
    // exactly with those saved without it.
    const auto save = [&](BatchSaveMode mode, const char* name, const char* expected) {
        options.m_SaveMode = mode;
        EXPECT_TRUE(browser.SaveImages(std::vector{source}));
        while (flow->GetTaskManager().HasOpenTasks())
            flow->PollTasks();
        EXPECT_EQ(Describe(name), expected);
        CRasterImage image;
        EXPECT_TRUE(image.Load(folder.Program(name)));
        return image.GetPixels().samples;
    };
    // Each call sets its own mode, so the order in which the two arguments are evaluated has no
    // influence. The preview has half the pixels on each side: 80x120 where the full picture has
    // 160x240.
    const auto saveBoth = [&] {
        return std::pair(save(BatchSaveMode::Normal, "Image 1.tif", "160x240 B"),
                         save(BatchSaveMode::Preview, "Image 1_prv.tif", "80x120 B"));
    };
    // Read before the first save, because that is the moment when pending changes would be written
    // to the file.
    const std::string original = folder.Read("Image 1.qvx");
    SetFileReadOnly(source.GetFullPath(), true);
    const auto whileProtected = saveBoth();
    // Without a setting of its own, the job takes the one that is shown, which is why the result
    // is turned.
    const CTask& task =
        Finish(flow->QueueSaveTask(source, File("single.tif"), nullptr, {.addSettingToFile = true}));
    EXPECT_THAT(task.GetNote(), HasSubstr("could not be added"));
    EXPECT_EQ(Describe("single.tif"), "160x240 B");
    EXPECT_TRUE(folder.Read("Image 1.qvx") == original);
    EXPECT_TRUE(gStreamFactory->IsMarkedReadOnly(source));

    SetFileReadOnly(source.GetFullPath(), false);
    // Once the protection is gone, the same pictures must come out, but now the pending changes
    // are stored and the raw file differs from before.
    EXPECT_TRUE(saveBoth() == whileProtected);
    EXPECT_FALSE(folder.Read("Image 1.qvx") == original);
}

// What a turned picture or a JPEG file is made from lies elsewhere, if need be.
TEST_F(SaveTaskTest, APictureNeedsOnlyItsOwnRoom) {
    struct TightFactory : CStreamFactoryPC {
        double GetFreeSpace(const CFileSpec& spec) override {
            // A temporary file counts as being on the stick only if it was given a path. One
            // without a path lies elsewhere and gets the real free space of the disk.
            const bool isOnStick = !(spec.IsTempFile() ? spec.GetPath() : spec.GetFullPath()).empty();
            // One picture takes 240 * 160 * 3 = 115,200 bytes, and share tells how many of them
            // fit on top of the fixed million: 1.5 gives 1,172,800 bytes free, 0.9 gives
            // 1,103,680.
            return isOnStick ? 1000000 + share * 240 * 160 * 3 : CStreamFactoryPC::GetFreeSpace(spec);
        }
        double share = 1.5;
    };
    const CFileSpec source = Scan();
    // The scan is written before the exchange, so the shortage applies to the save jobs alone. The
    // pointer is kept to alter the share between them.
    ReleaseStreamFactory();
    auto* const factory = new TightFactory;
    gStreamFactory = factory;
    // A turned TIFF file passes with room for one and a half pictures, which would not hold a
    // second, unturned copy of 115,200 bytes beside it. A JPEG file gets by with half a picture's
    // room. Nine tenths are too little for a TIFF file, and the job has to say that the disk is
    // full.
    for (const auto& [name, share, expected] : {std::tuple{"turned.tif", 1.5, TaskResult::kOK},
                                                {"turned.jpg", 1.5, TaskResult::kOK},
                                                {"small.jpg", 0.5, TaskResult::kOK},
                                                {"large.tif", 0.9, TaskResult::kDiskFull}}) {
        factory->share = share;
        std::unique_ptr<CImageSetting> setting = GetSetting(source);
        setting->GetDescription()->SetRotation(90);
        EXPECT_EQ(Finish(flow->QueueSaveTask(source, File(name), std::move(setting))).GetResultCode(),
                  expected)
            << name;
    }
}

TEST_F(SaveTaskTest, LineArtIsTurnedToo) {
    const CFileSpec source = Scan();
    std::unique_ptr<CImageSetting> setting = GetSetting(source);
    setting->GetDescription()->SetRotation(90);
    // Line art knows only black and white, so this shows the turn by where the white quarter ends
    // up.
    setting->GetCorrection()->SetMode(kModeLineArt);
    Finish(flow->QueueSaveTask(source, File("art.tif"), std::move(setting)));
    CRasterImage image;
    ASSERT_TRUE(image.Load(folder.Program("art.tif"))) << image.GetLastError();
    const ImagePixels& pixels = image.GetPixels();
    ASSERT_EQ(std::pair(pixels.width, pixels.height), std::pair(160, 240));
    // After the turn the three points lie in what were the blue, the red and the green quarter.
    // The width of 160 in the index is the turned one, which the assertion above has made sure of.
    const auto at = [&](int x, int y) { return pixels.samples[pixels.channels * (y * 160 + x)]; };
    // Only the green quarter is bright enough: the upper right one before.
    EXPECT_THAT((std::array{at(40, 60), at(120, 60), at(120, 180)}), ElementsAre(0, 0, 255));
}

TEST_F(SaveTaskTest, CombinesSeveralFilesIntoLayers) {
    // Several sources in one context make one file with a layer for each, named after its source.
    // The context is handed over to the flow, so files have to be added before the task starts.
    auto context = std::make_unique<CTaskContextSaveFromQvx>(File("layers.psd"), SaveOptions());
    for (const CFileSpec& source : {Scan(), Scan()})
        context->AddFile(source, GetSetting(source));
    EXPECT_EQ(Finish(flow->StartTask(std::move(context), ":layers")).GetName(), "layers");
    EXPECT_THAT(folder.Read("layers.psd"),
                testing::AllOf(testing::StartsWith("8BPS"), HasSubstr("Image 1"), HasSubstr("Image 2")));

    // Layers have to share one colour mode. An RGB and a gray picture can't be combined, and the
    // job ends with a result of its own for that.
    auto unlike = std::make_unique<CTaskContextSaveFromQvx>(File("unlike.psd"), SaveOptions());
    for (const OutputMode mode : {kModeRGB, kModeGray}) {
        const CFileSpec source = Scan();
        std::unique_ptr<CImageSetting> setting = GetSetting(source);
        setting->GetCorrection()->SetMode(mode);
        unlike->AddFile(source, std::move(setting));
    }
    EXPECT_EQ(Finish(flow->StartTask(std::move(unlike), ":unlike")).GetResultCode(),
              TaskResult::kLayersDiffer);
}

TEST_F(SaveTaskTest, ExportsThePreview) {
    // 246 columns can be divided by two and by three: the preview is 123 pixels wide, and the crop
    // below takes exactly 82 columns of the scan.
    scanner->width = 246;
    const CFileSpec source = Scan();
    // A reference into the browser's own file object. What is set here reaches the export
    // directly, without being saved to disk first.
    CImageDescription& stored = *browser.FindImage(source)->GetCurrentSetting()->GetDescription();
    stored.SetRotation(90);
    // Without JPEG options the export writes a TIFF file, with them a JPEG file.
    ASSERT_TRUE(flow->ExportPreviewImage(source, File("Image 1_prv.tif"), std::nullopt));
    ASSERT_TRUE(flow->ExportPreviewImage(source, File("Image 1.jpg"), JpegOptions{JpegQuality::kLossless}));
    EXPECT_EQ(Describe("Image 1_prv.tif"), "80x123 B");
    EXPECT_EQ(Describe("Image 1.jpg"), "80x123 B");

    // The left third of the scan, without its upper quarter.
    const float pixel = 2.54f / static_cast<float>(stored.GetResolution());
    // The crop keeps columns 0 to 82 and rows 40 to 160, or 82x120 pixels. The preview has half of
    // that, 41x60, and the turn makes it 60x41, with the blue lower left corner now at the upper
    // left.
    stored.SetCrop(0, 40 * pixel, 82 * pixel, 160 * pixel);
    ASSERT_TRUE(flow->ExportPreviewImage(source, File("Image 1_prv.tif"), std::nullopt));
    EXPECT_EQ(Describe("Image 1_prv.tif"), "60x41 B");
}

TEST_F(SaveTaskTest, AnExportedPreviewLooksAsItsModeDoesAndHasTheTexts) {
    preferences.SetCopyright("(c) Ann");
    const CFileSpec source = Scan();
    // The same place each time, which is red.
    const auto getPixel = [&](const char* name) {
        CRasterImage image;
        EXPECT_TRUE(image.Load(folder.Program(name))) << image.GetLastError();
        const ImagePixels& pixels = image.GetPixels();
        // Three samples are taken from here on. If a file had only one channel, they would be
        // three neighbours in the same even quarter, and the checks would still hold.
        const std::size_t place = pixels.channels * (pixels.height / 4 * pixels.width + pixels.width / 4);
        return std::vector(pixels.samples.begin() + place, pixels.samples.begin() + place + 3);
    };
    // Exports anew on each call, so that it shows whatever mode and threshold the stored
    // correction has by then.
    const auto getPixels = [&] {
        EXPECT_TRUE(flow->ExportPreviewImage(source, File("Image 1_prv.tif"), std::nullopt));
        EXPECT_TRUE(
            flow->ExportPreviewImage(source, File("Image 1.jpg"), JpegOptions{JpegQuality::kLossless}));
        return std::pair(getPixel("Image 1_prv.tif"), getPixel("Image 1.jpg"));
    };
    CImageCorrection& stored = *browser.FindImage(source)->GetCurrentSetting()->GetCorrection();
    const std::vector<std::uint8_t> red = getPixels().first;
    // The usual luminance weights as whole numbers that add up to 10000, rounded down. A pixel of
    // 200, 40, 40 gives (425000 + 286160 + 28840) / 10000 = 74.
    const int gray = (2125 * red[0] + 7154 * red[1] + 721 * red[2]) / 10000;
    // The red must differ clearly from its gray, or the comparisons below would pass without any
    // conversion.
    ASSERT_GT(red[0], gray + 50);
    for (const OutputMode mode : {kModeGray, kModeGray16}) {
        stored.SetMode(mode);
        const auto [tiff, jpeg] = getPixels();
        EXPECT_THAT(tiff, testing::Each(gray));
        // JPEG may be off by one even at its best quality, while TIFF has to hit the value
        // exactly.
        EXPECT_THAT(jpeg, testing::Each(testing::AllOf(testing::Ge(gray - 1), testing::Le(gray + 1))));
    }
    stored.SetMode(kModeLineArt);
    // A pixel becomes white only if its gray is above the threshold. Equal to it gives black, one
    // below gives white, which pins down the edge from both sides.
    stored.SetThreshold(static_cast<std::uint16_t>(gray));
    EXPECT_THAT(getPixels().first, testing::Each(0));
    stored.SetThreshold(static_cast<std::uint16_t>(gray - 1));
    EXPECT_THAT(getPixels().first, testing::Each(255));

    for (const char* name : {"Image 1_prv.tif", "Image 1.jpg"})
        EXPECT_THAT(folder.Read(name), HasSubstr("(c) Ann")) << name;
}

TEST_F(SaveTaskTest, AFailedOrCancelledJobLeavesTheOlderFile) {
    const CFileSpec source = Scan();
    for (const char* name : {"old.tif", "old.jpg", "old.dng"}) {
        folder.Write(name, "older");
        // Lives for one pass only. The older file is written before the room gets scarce, and the
        // next pass can write its own again.
        const FullDisk full(300);
        EXPECT_EQ(Finish(flow->QueueSaveTask(source, File(name), GetSetting(source))).GetState(), kTaskFailed)
            << name;
        EXPECT_EQ(folder.Read(name), "older");
    }
    // A refused job has the number 0 and never enters the queue. That happens when the target is
    // the source itself and when the target's folder doesn't exist.
    EXPECT_EQ(flow->QueueSaveTask(source, source, nullptr), 0u);
    EXPECT_EQ(flow->QueueSaveTask(source, File("no folder\\a.tif"), nullptr), 0u);

    // Whenever the cancel comes, the file is the old one or the whole new one.
    CTaskManager& tasks = flow->GetTaskManager();
    for (const float moment : {0.0f, 0.01f, 0.3f, 0.9f}) {
        folder.Write("old.tif", "older");
        std::unique_ptr<CImageSetting> setting = GetSetting(source);
        // Four times the size makes the conversion long enough to be cancelled at different
        // stages.
        setting->GetDescription()->SetZoom(400);
        const CTask& task = *tasks.FindTask(flow->QueueSaveTask(source, File("old.tif"), std::move(setting)));
        // Polls at least once, so even a moment of 0 cancels a job that has had its turn. Progress
        // can leap past the wanted moment or the job can end, and the loop stops in both cases.
        do {
            flow->PollTasks();
        } while (!task.HasEnded() && task.GetProgress() < moment);
        tasks.CancelTask(task.GetId(), false);
        // The cancel may come too late. Then the new picture has to be complete, 960x640, and
        // otherwise the old content has to be untouched.
        if (Finish(task.GetId()).GetState() == kTaskSucceeded) {
            EXPECT_EQ(Describe("old.tif"), "960x640 R");
        } else {
            EXPECT_EQ(task.GetStatusText(), "Cancelled");
            EXPECT_EQ(folder.Read("old.tif"), "older");
        }
    }
}

TEST_F(SaveTaskTest, QuittingWithJobsLeavesNoHalfFile) {
    const CFileSpec source = Scan();
    for (const char* name : {"a.tif", "b.tif"}) {
        std::unique_ptr<CImageSetting> setting = GetSetting(source);
        // Ten times the size, 2400x1600, keeps the first job busy while the second one waits
        // behind it.
        setting->GetDescription()->SetZoom(1000);
        flow->QueueSaveTask(source, File(name), std::move(setting));
    }
    flow->PollTasks();
    SetAppQuitting();
    // Destroying the flow ends its tasks. The running job may still complete its file or leave
    // none, but the waiting one must not start any more.
    flow.reset();
    if (folder.Has("a.tif")) {
        EXPECT_EQ(Describe("a.tif"), "2400x1600 R");
    }
    EXPECT_FALSE(folder.Has("b.tif"));
}

TEST_F(SaveTaskTest, AnOrderListsAndDeletesOnlyWhatWasWritten) {
    const CFileSpec sources[] = {Scan(), Scan(), Scan(), Scan()};
    // Shared by all save jobs of the order. Its number 7 appears in job.inf with six digits, and
    // the list and the question about the raw files come when the last of its jobs has ended,
    // however it ended.
    const auto job = std::make_shared<CExportJob>(7, File(""), true, "customer", "code");
    std::vector<std::uint32_t> ids;
    for (const CFileSpec& source : sources) {
        const CFileSpec target = File((source.GetDisplayName(false) + ".tif").c_str());
        job->AddFile(source, target);
        ids.push_back(flow->QueueSaveTask(source, target, GetSetting(source), {.exportJob = job}));
    }
    // Damaged only after queueing, so the second job is accepted and fails when its turn comes.
    // Together with the cancelled fourth, the order has two successes and two files that were not
    // written.
    folder.Write("Image 2.qvx", "damaged");
    ASSERT_TRUE(flow->OpenImage(sources[0]));
    flow->GetTaskManager().CancelTask(ids[3], false);
    EXPECT_EQ(Finish(ids[2]).GetState(), kTaskSucceeded);
    // The first raw file was shown and has been deleted with its order, so no image may be current
    // any more.
    EXPECT_FALSE(flow->IsCurrentImageSet());

    EXPECT_EQ(flow->GetTaskManager().FindTask(ids[1])->GetResultCode(), TaskResult::kImageNotOpened);
    EXPECT_THAT(messages, ElementsAre(HasSubstr("delete associated Qvx files")));
    EXPECT_THAT(folder.Read("job.inf"),
                testing::EndsWith("000007\r\nImage 1.tif:1:X\r\nImage 3.tif:1:X\r\n"));
    // Only the raw files whose pictures were written are deleted. Those of the failed and the
    // cancelled job stay, since they are all that is left of these pictures.
    EXPECT_THAT((std::vector{folder.Has("Image 1.qvx"), folder.Has("Image 2.qvx"), folder.Has("Image 3.qvx"),
                             folder.Has("Image 4.qvx"), folder.Has("Image 2.tif")}),
                ElementsAre(false, true, false, true, false));
    // Of four images, two were deleted and a third was overwritten with something that is no
    // picture.
    EXPECT_EQ(browser.GetImageCount(), 1);
}

TEST_F(SaveTaskTest, AWaitingJobLeavesAloneWhatHasTakenOneOfItsNames) {
    const CFileSpec sources[] = {Scan(), Scan(), Scan()};
    const auto job = std::make_shared<CExportJob>(7, File(""), true, "customer", "code");
    std::vector<std::uint32_t> ids;
    for (const CFileSpec& source : sources) {
        const CFileSpec target = File((source.GetDisplayName(false) + ".tif").c_str());
        job->AddFile(source, target);
        ids.push_back(flow->QueueSaveTask(source, target, GetSetting(source), {.exportJob = job}));
    }
    // Puts a valid capture under the old name. The file can be opened, so only a comparison of the
    // pictures themselves tells that it is not the one that was queued.
    const auto putAnotherPicture = [](const CFileSpec& file) {
        gStreamFactory->RemoveFile(file);
        TestCapture().Write(file);
    };
    // The second job's target was free when it was queued and the third job's source was another
    // picture. Both have changed while the jobs were waiting.
    folder.Write("Image 2.tif", "newer");
    putAnotherPicture(sources[2]);
    EXPECT_EQ(Finish(ids[0]).GetState(), kTaskSucceeded);
    // The first picture is already written, but its raw file is exchanged before the order ends
    // and the question is asked. Agreeing to delete must not cost the user this newcomer.
    putAnotherPicture(sources[0]);
    EXPECT_EQ(Finish(ids[2]).GetResultCode(), TaskResult::kFileNotRead);

    EXPECT_EQ(folder.Read("Image 2.tif"), "newer");
    EXPECT_THAT(messages, ElementsAre(HasSubstr("delete associated Qvx files")));
    for (const CFileSpec& source : sources)
        EXPECT_TRUE(folder.Has(source.GetName())) << source.GetName();
}

// Another stick may be in the place of the one that the user was asked about.
TEST_F(SaveTaskTest, AWaitingJobReplacesOnlyTheFileThatWasThere) {
    const CFileSpec source = Scan();
    folder.Write("old.tif", "older");
    folder.Write("other.tif", "older");
    // The first and last job share a target. The last may replace what the first wrote, although
    // that file did not exist when both were queued.
    std::vector<std::uint32_t> ids;
    for (const auto& [name, rotation] :
         {std::pair{"twice.tif", 0}, {"old.tif", 0}, {"other.tif", 0}, {"twice.tif", 90}}) {
        std::unique_ptr<CImageSetting> setting = GetSetting(source);
        setting->GetDescription()->SetRotation(static_cast<std::int16_t>(rotation));
        ids.push_back(flow->QueueSaveTask(source, File(name), std::move(setting)));
    }
    // The file was there at queueing too, but with other content. Its job must fail and not write
    // over what nobody was asked about.
    folder.Write("other.tif", "another stick's");
    EXPECT_EQ(Finish(ids[3]).GetState(), kTaskSucceeded);
    EXPECT_EQ(flow->GetTaskManager().FindTask(ids[2])->GetState(), kTaskFailed);
    EXPECT_EQ(folder.Read("other.tif"), "another stick's");
    EXPECT_EQ(Describe("old.tif"), "240x160 R");
    EXPECT_EQ(Describe("twice.tif"), "160x240 B");
}

TEST_F(SaveTaskTest, NoFileGetsThePictureThatTookItsSourcesNameMeanwhile) {
    const CFileSpec source = Scan();
    TestCapture later;
    // The date sets this capture apart from the scan, so that the job can tell the two.
    later.source.SetDateTime(CDateTime(2006, 1, 2, 3, 4, 5));
    later.Write(File("later.qvx"));
    ReleaseStreamFactory();
    auto* const factory = new RenamingFactory;
    gStreamFactory = factory;
    const std::uint32_t id = flow->QueueSaveTask(source, File("one.tif"), GetSetting(source));
    // The rename replaces the source while its conversion is under way. The job must notice before
    // it gives the target its name.
    factory->rename = [&] {
        std::filesystem::rename(folder.Host("later.qvx"), folder.Host(source.GetName()));
    };
    EXPECT_EQ(Finish(id).GetState(), kTaskFailed);
    EXPECT_FALSE(folder.Has("one.tif"));
}

// By another program, which tells nobody.
TEST_F(SaveTaskTest, AJobFindsItsPictureUnderTheNameThatItGotMeanwhile) {
    const CFileSpec running = Scan();
    const CFileSpec waiting = Scan();
    {
        // Gives the second scan a date of its own, as both show the same picture. The block closes
        // the file before its job is queued.
        CRawImageFile file(waiting);
        ASSERT_TRUE(file.Open(CRawImageFile::kReadWrite));
        CSourceInfo source = *file.ReadSourceInfo();
        source.SetDateTime(CDateTime(2006, 1, 2, 3, 4, 5));
        ASSERT_EQ(file.WriteSourceInfo(source), RawFileStatus::kOK);
    }
    ReleaseStreamFactory();
    auto* const factory = new RenamingFactory;
    gStreamFactory = factory;
    std::vector<std::uint32_t> ids;
    for (const auto& [source, name] : {std::pair(running, "one.tif"), {waiting, "two.tif"}}) {
        ids.push_back(
            flow->QueueSaveTask(source, File(name), GetSetting(source), {.addSettingToFile = true}));
    }
    // The names are exchanged by way of a third one.
    factory->rename = [&] {
        const auto move = [&](const std::string& from, const std::string& to) {
            std::filesystem::rename(folder.Host(from.c_str()), folder.Host(to.c_str()));
        };
        // Renaming straight to a name in use would replace that file and lose one of the two
        // pictures.
        move(running.GetName(), "third");
        move(waiting.GetName(), running.GetName());
        move("third", waiting.GetName());
    };
    for (const std::uint32_t id : ids)
        EXPECT_EQ(Finish(id).GetState(), kTaskSucceeded);
    EXPECT_EQ(Describe("one.tif"), "240x160 R");
    EXPECT_EQ(Describe("two.tif"), "240x160 R");
    // After the exchange each picture lies under the other's name. The setting "one" belongs to
    // the picture of the first job, wherever that is now, and follows the scan's own setting at
    // index 1.
    EXPECT_EQ(CRawImageFile(waiting).GetSetting(1)->GetName(), "one");
    EXPECT_EQ(CRawImageFile(running).GetSetting(1)->GetName(), "two");
}

TEST_F(SaveTaskTest, ARunningJobLeavesAloneWhatTakesItsName) {
    // Each format makes one of these calls when its conversion is under way.
    struct IntrudingFactory : CStreamFactoryPC {
        std::unique_ptr<CNewFile> MakeNewFile(const CFileSpec& spec) override {
            if (intrude) intrude();
            return CStreamFactoryPC::MakeNewFile(spec);
        }
        double GetFreeSpace(const CFileSpec& spec) override {
            if (intrude) intrude();
            return CStreamFactoryPC::GetFreeSpace(spec);
        }
        // Unlike a callback that is used up, this one runs at every call until the test clears it.
        std::function<void()> intrude;
    };
    // The DNG case converts a capture, the other two a scan.
    const CFileSpec source = File("a.qvx");
    TestCapture().Write(source);
    const CFileSpec scan = Scan();
    ReleaseStreamFactory();
    auto* const factory = new IntrudingFactory;
    gStreamFactory = factory;
    for (const auto& [file, name] : {std::pair(scan, "new.tif"), {scan, "new.jpg"}, {source, "new.dng"}}) {
        const std::uint32_t id = flow->QueueSaveTask(file, File(name), GetSetting(file));
        // The name is free when the job is queued and gets taken only during the conversion. The
        // job has to fail and leave the other file as it is.
        factory->intrude = [&] { folder.Write(name, "theirs"); };
        EXPECT_EQ(Finish(id).GetState(), kTaskFailed) << name;
        // The callback refers to the name of this pass and must not outlive it.
        factory->intrude = nullptr;
        EXPECT_EQ(folder.Read(name), "theirs");
    }
    // A job that gave up must also have removed its temporary file.
    for (const auto& entry : std::filesystem::directory_iterator(folder.Host("")))
        EXPECT_NE(entry.path().extension(), ".tmp");
}

TEST_F(SaveTaskTest, ACaptureIsNotUnprocessedUnderItsConversion) {
    TestCapture().Write(File("a.qvx"));
    CRawImageFile file(File("a.qvx"));
    ASSERT_TRUE(file.Open(CRawImageFile::kReadWrite));
    // Turns the capture into a processed file of 1000x6 pixels. With three channels that makes
    // 18,000 samples of two bytes, or 36,000 bytes.
    file.SetImageSize(1000, 6);
    file.PrepareImageData()->WriteInt16Array(MakeSamples(18000).data(), 18000);
    file.Close();
    const std::uint32_t id = flow->QueueSaveTask(File("a.qvx"), File("a.tif"), GetSetting(File("a.qvx")));
    // One poll sets the conversion going, and from then on it needs the processed pixels. Removing
    // them is refused until the job has ended.
    flow->PollTasks();
    EXPECT_FALSE(flow->UnprocessFile(file));
    Finish(id);

    // What is changed along with it stands or falls with it.
    const auto sign = [&file] {
        file.SetIPTCTag(CTagIPTC::kApplicationRecord, CTagIPTC::kByline, "Ann");
        return file.SaveChanges() == RawFileStatus::kOK;
    };
    const auto describe = [&] {
        const CRawImageFile stored(File("a.qvx"));
        return std::pair(stored.GetWidth() == 1000, stored.GetIPTCTag(CTagIPTC::kByline).GetText() == "Ann");
    };
    // The byline is saved successfully, but the callback reports failure. Both the pixels and the
    // old byline have to come back.
    EXPECT_FALSE(flow->UnprocessFile(file, [&] { return !sign(); }));
    EXPECT_EQ(describe(), std::pair(true, false));
    const std::size_t size = folder.Read("a.qvx").size();
    EXPECT_TRUE(flow->UnprocessFile(file, sign));
    EXPECT_EQ(describe(), std::pair(false, true));
    // The file must really shrink by most of the 36,000 bytes and not just stop using them.
    EXPECT_LT(folder.Read("a.qvx").size(), size - 30000);
}

}  // namespace
