/*
 * A simulated camera writes even grey levels into the raw plane, and a real capture controller
 * turns them into files in a temporary folder, so that shots, gains, processing and queued tasks
 * are tried on true files. Tests steer it through the camera's public fields, the browser's free
 * space and the shared crop and correction, then call the controller and look at its results,
 * messages and files. The camera's hook runs inside a capture, which lets a test interfere in
 * mid-shot. The global camera preferences have to be in place before the camera is made, and the
 * controller has to go before the camera it points to.
 */
#include "Win/Cross/Source/camera/camera_pc.h"
#include "Win/Cross/Source/files/stream_pc.h"
#include "common/scoped_value.h"
#include "engine/camera/device/planes_lease.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/capture/browser/thumbnail_job_options.h"
#include "engine/foundation/threads/progress.h"
#include "engine/imagemodel/preferences/camera_preferences.h"
#include "engine/pipeline/image/image_buffer.h"
#include "engine/rawprocessing/raw_processor.h"
#include "platform/image/raster_image.h"
#include "tests/Win/Source/framework/capture/flow_fixture.h"
#include "tests/support/full_disk.h"

namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// A camera without a back that sees a plain grey surface.
struct PlainCamera : CCameraPC {
    explicit PlainCamera(CImageData& imageData) : CCameraPC(&imageData, nullptr, 0) {
        // The lease is a temporary, so the planes are lent for this one statement and free again
        // before any capture.
        SetSensorVariant(CPlanesLease(*this), kSensor6M, true);
        SetCameraBodyCode(kBodyGeneric);
    }
    bool CanCapture(CaptureType) override { return true; }
    // A single shot is a series of one, so both kinds run through the same code, hook and result.
    SimulationResult LoadSimulatedShot(CRawProcessor& processor, CProgressRange& progress) override {
        return LoadSimulatedMultiShot(processor, progress, 1);
    }
    // The hook runs once for the whole series, before any shot has started and also when the
    // result is set to a failure. With such a result the loop is skipped, no plane is written and
    // the result goes straight back to the caller.
    SimulationResult LoadSimulatedMultiShot(CRawProcessor& processor, CProgressRange&,
                                            std::int32_t count) override {
        if (onShot) onShot();
        for (std::int32_t shot = 0; shot < count && result == SimulationResult::kOK; ++shot) {
            processor.StartShot(shot, RawShotKind::kImage);
            // The plane and the frame are fetched only after the analysis has reported that it is
            // done.
            while (!processor.AnalyzeImage()) {
            }
            const std::span<std::uint16_t> plane = processor.GetRawPlane();
            const RawFrame& frame = processor.GetFrame();
            // The margins stay at zero. Only the active area of each row is filled below.
            std::ranges::fill(plane, 0);
            // Rows are taken in bands of 64. In shots 0 and 1 the even bands get the extra level,
            // in shots 2 and 3 the odd ones, so with 8000 added row 10 goes from 16000 to 8000
            // halfway through the series, and row 70 the other way. With nothing added all the
            // shots are alike.
            for (std::int32_t row = frame.topMargin; row < frame.EndRow(); ++row) {
                std::ranges::fill(plane.subspan(frame.RowStart(row) + frame.leftMargin, frame.ActiveWidth()),
                                  level + (row / 64 % 2 == shot / 2 ? movingStripes : 0));
            }
            // The amount is given in bytes, which is twice the number of samples.
            processor.ProcessReceivedData(plane.size_bytes(), true);
            processor.FinishShot();
        }
        return result;
    }

    std::uint16_t level = 8000;
    // They change places after the second shot.
    int movingStripes = 0;
    // Anything but kOK makes the next shot fail before it delivers data.
    SimulationResult result = SimulationResult::kOK;
    // Runs within the controller's capture call. It stays set for later captures of the same test,
    // so what it refers to has to live as long as those.
    std::function<void()> onShot;
};

// Takes the place of the base class's setup, which makes a controller without a camera.
class CameraRoadTest : public FlowFixture {
protected:
    // The global pointer and the camera type are set first, as the camera and the controller are
    // made under these preferences.
    void SetUp() override {
        cameraPreferences.m_bSimulateBack = true;
        cameraPreferences.m_bSubtractBlack = false;
        gCameraPreferences = &cameraPreferences;
        preferences.SetCameraType(kBodyGeneric);
        MakeFlow(&camera.emplace(imageData));
    }
    // The controller holds a pointer to the camera and goes first. The global pointer is cleared
    // last, before the preferences it points to are destroyed with the fixture.
    void TearDown() override {
        flow.reset();
        camera.reset();
        gCameraPreferences = nullptr;
    }
    // Leaves the capture type at four shots, so later captures of the test are series too. A
    // failed capture is reported but doesn't end the test, since a function that returns a value
    // can't use ASSERT.
    CFileSpec TakeFourShots() {
        description.SetCaptureType(CaptureType::kFourShot);
        EXPECT_EQ(flow->Capture(false), CaptureResult::kOK);
        return flow->GetCurrentImageSpec();
    }
    CRGBPixel GetPreviewCentre() { return imageData.GetPreviewBuffer()->GetPixelAt(0.5, 0.5); }

    CCameraPreferences cameraPreferences;
    // Optional, so that it can be made after the preferences are set and destroyed before they are
    // cleared.
    std::optional<PlainCamera> camera;
};

// Goes through the reasons for a refusal one after the other, each with its own result and
// message, and looks for leftovers at the end.
TEST_F(CameraRoadTest, ARefusedOrFailedShotLeavesNoFile) {
    preferences.SetCameraType(kBodyNone);
    EXPECT_EQ(flow->Capture(false), CaptureResult::kNoCameraBody);
    preferences.SetCameraType(kBodyGeneric);
    // The controller wants 100 KB more than the estimated file size. With 99 it refuses, and one
    // more KB lets the next capture get as far as the camera, whose own failure then shows as
    // kFailed.
    browser.freeKB = (camera->EstimateCaptureFileSize(CaptureType::kSingleShot) >> 10) + 99;
    EXPECT_EQ(flow->Capture(false), CaptureResult::kNoDiskSpace);
    ++browser.freeKB;
    camera->result = SimulationResult::kNotAvailable;
    EXPECT_EQ(flow->Capture(false), CaptureResult::kFailed);
    camera->result = SimulationResult::kOK;
    {
        // The browser still reports enough room, so the check before the shot passes and the lack
        // of space is met while the file is written.
        const FullDisk full(2000000);
        EXPECT_EQ(flow->Capture(false), CaptureResult::kNoDiskSpace);
    }
    EXPECT_THAT(messages, ElementsAre(HasSubstr("camera body"), HasSubstr("disk space"), HasSubstr("failed"),
                                      HasSubstr("disk space")));
    EXPECT_FALSE(folder.Has("Image 1.qvx"));
    EXPECT_FALSE(flow->IsCurrentImageSet());

    // The folder goes after the controller's first checks, so the shot itself succeeds and its
    // file can't be written. The hook stays set for the second capture, where removing a missing
    // folder does nothing.
    camera->onShot = [this] { std::filesystem::remove_all(folder.Host("")); };
    EXPECT_EQ(flow->Capture(false), CaptureResult::kNotWritten);
    // Now it is missing before the shot.
    EXPECT_EQ(flow->Capture(false), CaptureResult::kNotWritten);
    EXPECT_THAT(messages, Contains(HasSubstr("folder")).Times(2));
}

// As the desktop's folders on other machines do.
TEST_F(CameraRoadTest, NothingIsShotForAPlaceThatOpensNoFileAgain) {
    // A file that doesn't exist yet is created as usual, but one that exists and is writable
    // yields a stream without a file behind it. Creating the file thus works and only opening it
    // again fails.
    struct NetworkPlace : CStreamFactoryPC {
        std::unique_ptr<CStream> OpenFileStream(const CFileSpec& spec) override {
            if (!FileExists(spec) || spec.IsReadOnly()) return CStreamFactoryPC::OpenFileStream(spec);
            return std::make_unique<CStreamPC>(std::unique_ptr<CFile>());
        }
    } place;
    // Declared after the factory, so it is destroyed before the object its pointer leads to.
    const ScopedValue<CStreamFactory*> inUse(gStreamFactory, &place);
    int shots = 0;
    camera->onShot = [&shots] { ++shots; };
    EXPECT_EQ(flow->Capture(false), CaptureResult::kNotWritten);
    // The place has to be tried before the camera is asked, or a picture would be taken that can't
    // be kept. The file made for the trial must be gone as well.
    EXPECT_EQ(shots, 0);
    EXPECT_FALSE(folder.Has("Image 1.qvx"));
}

// Its picture has twice the pixels on each side.
TEST_F(CameraRoadTest, ASixteenShotHasTheCropAndTheSizeOfTheOtherTypes) {
    // The expected values for one type. The loop below binds the last one under another name,
    // because zoom is already the outer loop's variable.
    struct Framing {
        CaptureType type;
        float left;
        float width;
        float zoom;
    };
    for (const float zoom : {46.0f, 100.0f}) {
        // From 1 to 3.5 the crop is 2.5 wide. For sixteen shots at a chosen zoom of 46 it has to
        // become left 2, width 5 and zoom 23, which is the same part of the scene at the same
        // size. A zoom of 100 that wasn't chosen stays 100.
        description.SetCrop(1, 1, 3.5f, 2);
        description.ChooseZoom(zoom);
        // All pixels, whatever size that is.
        if (zoom == 100) description.ForgetZoomWasChosen();
        const float half = zoom == 100 ? 100 : zoom / 2;
        // Each type starts from the crop that the one before it left, so the last step also shows
        // that the doubling is undone.
        for (const auto& [type, left, width, expected] : {Framing{CaptureType::kFourShot, 1, 2.5f, zoom},
                                                          {CaptureType::kSixteenShot, 2, 5, half},
                                                          {CaptureType::kSingleShot, 1, 2.5f, zoom}}) {
            description.SetCaptureType(type);
            // Without free space the capture ends before a shot, yet the crop must fit the type.
            // Fitting it once more afterwards must not double it again: left stays 2 and doesn't
            // become 4.
            browser.freeKB = 0;
            EXPECT_EQ(flow->Capture(false), CaptureResult::kNoDiskSpace);
            flow->FitCropToNextCapture();
            EXPECT_EQ(description.GetCropLeft(), left);
            EXPECT_EQ(description.GetCropWidth(), width);
            EXPECT_EQ(description.GetZoom(), expected);
        }
    }
}

TEST_F(CameraRoadTest, AShotBecomesTheCurrentImageAndTakesOtherGains) {
    correction.SetContrast(12);
    // A capture started from within a shot has to fail quietly. The outer one still succeeds, and
    // the list of messages is empty afterwards.
    camera->onShot = [this] { EXPECT_EQ(flow->Capture(false), CaptureResult::kFailed); };
    ASSERT_EQ(flow->Capture(false), CaptureResult::kOK);
    EXPECT_THAT(messages, IsEmpty());
    const CFileSpec file = File("Image 1.qvx");
    EXPECT_TRUE(browser.highlighted.IsEqual(file));
    EXPECT_TRUE(browser.IsUnprocessedCapture(file));
    EXPECT_EQ(flow->GetCurrentImageSetting(-1)->GetCorrection()->GetContrast(), 12);
    EXPECT_EQ(std::pair(flow->GetPreviewWidth(), flow->GetPreviewHeight()), std::pair(768, 512));
    // The second byte of the pixel at row 256, column 384, the middle of a view of 768 x 512
    // pixels with four bytes each. The view starts out as zeros, so this shows that something was
    // drawn.
    EXPECT_GT(view[4 * (768 * 256 + 384) + 1], 30);
    EXPECT_GE(CRawImageFile(file).GetIPTCHandler().GetCount(), 4);
    const CRGBPixel grey = GetPreviewCentre();

    NeutralGains gains{1.5f, 1, 1};
    // Starts as zeros, so the ones expected below must have been written by the call.
    NeutralGains previous{};
    ASSERT_EQ(flow->SetCameraGain(gains, previous, false, -1, -1), NeutralizeResult::kOK);
    EXPECT_THAT(previous, ElementsAre(1, 1, 1));
    EXPECT_EQ(flow->GetCurrentNeutralGains(), gains);
    const CRGBPixel reddish = GetPreviewCentre();
    EXPECT_GT(reddish.m_red, grey.m_red * 1.1);

    CProgress progress;
    // This changes the file alone, and the preview follows once the image is reloaded. Red has to
    // fall back while blue rises, for the new gains replace the earlier ones and are not
    // multiplied with them.
    ASSERT_EQ(flow->ApplyNeutralGainsToFile(*browser.FindImage(file), {1, 1, 1.5f}, progress),
              NeutralizeResult::kOK);
    flow->ReloadCurrentImage();
    EXPECT_GT(GetPreviewCentre().m_blue, grey.m_blue * 1.1);
    EXPECT_LT(GetPreviewCentre().m_red, reddish.m_red * 0.9);
}

// The run changes the gains, the byline and the settings of one file. If it breaks off between
// them, none may remain.
TEST_F(CameraRoadTest, AModifyRunChangesAllOfAFileOrNothingWheneverTheDiskFills) {
    // Lets the disk fill when the run has come that far with the file.
    struct FillingProgress : CProgress {
        void SetPosition(std::uint32_t position) override {
            // The disk is filled once and stays full until the progress object is destroyed, so
            // the file is examined after the block has ended.
            if (position >= moment && !full) full.emplace(1000);
        }
        std::uint32_t moment = 0;
        std::optional<FullDisk> full;
    };
    const CFileSpec file = TakeFourShots();
    // Opens the file afresh each time, so it sees what is stored and not what an object still
    // holds: whether the preview is bluish, the number of settings, the byline and the ratio of
    // the blue to the red gain.
    const auto describe = [&] {
        CRawImageFile image(file);
        std::vector<std::uint16_t> preview(3 * 768 * 512);
        std::int32_t width = 768, height = 512;
        EXPECT_EQ(image.ReadPreviewImage(preview, PreviewDepth::k16Bit, width, height), RawFileStatus::kOK);
        const std::uint16_t* centre = &preview[3 * (768 * 256 + 384)];
        const auto gains = image.ReadSourceInfo()->GetCaptureInfo()->m_BufferInfo.m_fLevel;
        return std::tuple(centre[2] > 1.1 * centre[0], image.GetSettingCount(),
                          image.GetIPTCTag(CTagIPTC::kByline).GetText(), gains[2] / gains[0]);
    };
    CThumbnailJobOptions& options = browser.GetJobOptions();
    options.m_JobScope = JobScope::kAll;
    options.m_pNeutralisation = std::make_unique<CNeutralization>("Blue", false, 1, 1, 1.5);
    options.m_bApplySetting = options.m_bApplyIPTC = true;
    options.m_Byline = "Ann";
    const auto before = describe();
    for (const std::uint32_t moment : {500, 800}) {
        {
            FillingProgress progress;
            progress.moment = moment;
            EXPECT_EQ(browser.ModifyImages(progress), ModifyResult::kDiskFull);
        }
        EXPECT_EQ(describe(), before) << moment;
    }
    CProgress progress;
    EXPECT_EQ(browser.ModifyImages(progress), ModifyResult::kOK);
    // One setting more than before, not three: the two failed runs have added none. The gains of
    // 1.5 and 1 give the ratio.
    EXPECT_EQ(describe(), std::tuple(true, std::get<1>(before) + 1, "Ann", 1.5f));
}

// New gains change a file that a running job still reads, so setting them has to let the job
// finish first.
TEST_F(CameraRoadTest, OtherGainsWaitForTheJobThatReadsTheFile) {
    ASSERT_EQ(flow->Capture(false), CaptureResult::kOK);
    const CFileSpec file = File("Image 1.qvx");
    CTaskManager& tasks = flow->GetTaskManager();
    for (const bool saves : {true, false}) {
        const CTask& job = *tasks.FindTask(saves ? flow->QueueSaveTask(file, File("before.tif"), nullptr)
                                                 : flow->QueuePreprocessTask(file, "it"));
        // One poll starts the job. From here on the test doesn't poll, so the job's end below is
        // brought about by setting the gains.
        flow->PollTasks();
        ASSERT_EQ(job.GetState(), kTaskActive);
        // The second round takes another value, or its gains would equal those already set.
        NeutralGains gains{saves ? 1.5f : 1.25f, 1, 1};
        NeutralGains previous{};
        ASSERT_EQ(flow->SetCameraGain(gains, previous, false, -1, -1), NeutralizeResult::kOK);
        EXPECT_EQ(job.GetState(), kTaskSucceeded);
        EXPECT_EQ(flow->GetCurrentNeutralGains(), gains);
        // This matters most after the preprocessing job, which stores a developed picture that no
        // longer suits the new gains.
        EXPECT_TRUE(CRawImageFile(file).IsUnprocessedCapture());
        flow->DeleteActiveCapture();
    }
}

TEST_F(CameraRoadTest, ProcessingFillsTheFileOrLeavesItAsItWas) {
    const CFileSpec file = TakeFourShots();
    CProgress progress;
    {
        // Room for 5 MB more, while the developed picture adds over 30 MB, so the writing starts
        // and breaks off. The failure must also reach the pending status, and the capture must
        // still count as unprocessed.
        const FullDisk full(std::filesystem::file_size(folder.Host(file.GetName())) + 5000000);
        EXPECT_EQ(flow->ProcessFileNow(progress, file), ProcessResult::kFailed);
    }
    EXPECT_EQ(flow->ProcessPending(), PendingStatus::kNotWritten);
    EXPECT_TRUE(CRawImageFile(file).IsUnprocessedCapture());

    bool stoppedInTime = false;
    // Called when the controller asks for the drawing to stop. The image loaded at that moment has
    // to be the unprocessed one still, which proves that the stop comes before the exchange.
    onStopRendering = [&] { stoppedInTime = !flow->IsLoadedProcessed(); };
    ASSERT_EQ(flow->ProcessFileNow(progress, file), ProcessResult::kOK);
    EXPECT_TRUE(stoppedInTime) << "The large copy was replaced while it may be drawn.";
    EXPECT_EQ(flow->ProcessPending(), PendingStatus::kImageReady);
    EXPECT_EQ(browser.FindImage(file)->GetWidth(), 3072);
    EXPECT_TRUE(flow->IsLoadedProcessed());
    // Compares the green sample at row 1000, column 1500 of the large copy, near its middle, with
    // that of the preview. The large copy's samples are four times as high.
    EXPECT_NEAR(flow->GetLargeCopy()[3 * (3072 * 1000 + 1500) + 1] / 4, GetPreviewCentre().m_green, 300);
}

TEST_F(CameraRoadTest, OtherGainsGiveBackTheRoomOfTheProcessedPicture) {
    const CFileSpec file = TakeFourShots();
    const auto getSize = [&] { return std::filesystem::file_size(folder.Host(file.GetName())); };
    const std::uintmax_t unprocessedSize = getSize();
    // 2,359,296 bytes, far less than the developed picture. A file that stays below this growth
    // has really given back the room and not just marked the picture as outdated.
    constexpr std::uintmax_t previewBytes = 3 * 768 * 512 * 2;
    CProgress progress;
    // The gains are set once through the current image and once directly in the file. Both ways
    // have to shrink it.
    for (const bool isPicked : {true, false}) {
        ASSERT_EQ(flow->ProcessFileNow(progress, file), ProcessResult::kOK);
        ASSERT_EQ(flow->ProcessPending(), PendingStatus::kImageReady);
        ASSERT_GT(getSize(), unprocessedSize + 30000000);
        NeutralGains gains{1.5f, 1, 1};
        NeutralGains previous{};
        ASSERT_EQ(isPicked ? flow->SetCameraGain(gains, previous, false, -1, -1)
                           : flow->ApplyNeutralGainsToFile(*browser.FindImage(file), {1, 1, 1.5f}, progress),
                  NeutralizeResult::kOK);
        EXPECT_TRUE(CRawImageFile(file).IsUnprocessedCapture());
        EXPECT_LT(getSize(), unprocessedSize + previewBytes) << isPicked;
        browser.RefreshFile(file, false, true);
        flow->ReloadCurrentImage();
    }
}

TEST_F(CameraRoadTest, ACaptureThatCannotBeLoadedDoesNotGetThePixelsOfAnother) {
    const CFileSpec first = TakeFourShots();
    // The camera refuses to load while it takes a shot.
    camera->onShot = [&] {
        CRawImageFile file(first);
        EXPECT_EQ(camera->LoadCaptureFromFile(CPlanesLease(*camera), &file), CaptureResult::kFailed);
    };
    // Now the camera holds the pixels of the second capture, which is what a failed load of the
    // first could wrongly pick up.
    TakeFourShots();
    CRawImageFile file(first);
    std::optional<CSourceInfo> info = file.ReadSourceInfo();
    // The height no longer agrees with the stored data, so the first capture can't be loaded. Its
    // processing has to fail instead of going on with the planes at hand.
    info->GetCaptureInfo()->m_BufferInfo.m_nHeight += 2;
    ASSERT_EQ(file.WriteSourceInfo(*info), RawFileStatus::kOK);
    ASSERT_EQ(file.SaveChanges(), RawFileStatus::kOK);
    CProgress progress;
    EXPECT_EQ(flow->ProcessFileNow(progress, first), ProcessResult::kFailed);
    EXPECT_TRUE(CRawImageFile(first).IsUnprocessedCapture());
    // No worker was started.
    EXPECT_EQ(flow->ProcessPending(), PendingStatus::kNothing);
}

TEST_F(CameraRoadTest, ASeriesOfAMovingSceneIsMarkedAsSuch) {
    TakeFourShots();
    // The still scene comes first, to show that the mark isn't set for every series.
    EXPECT_EQ(camera->GetCaptureInfo().GetState(), CaptureState::kImageReady);
    camera->movingStripes = 8000;
    TakeFourShots();
    EXPECT_EQ(camera->GetCaptureInfo().GetState(), CaptureState::kMoved);
}

TEST_F(CameraRoadTest, TheCropIsStoredOnlyWhereItFitsTheNewPicture) {
    // The crop is given in centimetres at 300 pixels per inch and spans columns 2100 to 3000. That
    // fits a width of 3072 but not the 2048 of a turned picture. The answer is read from the
    // stored file.
    const auto storesCrop = [&](double rotation) {
        // The picture is 3072 x 2048 pixels, or 2048 x 3072.
        description.SetCrop(2100 * 2.54f / 300, 2.54f, 3000 * 2.54f / 300, 5.08f);
        // The rotation is set during the shot, after the crop was chosen. It is captured by value
        // because the hook outlives this call.
        camera->onShot = [&, rotation] { camera->GetRawProcessor()->SetRotation(rotation); };
        EXPECT_EQ(flow->Capture(false), CaptureResult::kOK);
        return CRawImageFile(flow->GetCurrentImageSpec()).GetCurrentSetting()->GetDescription()->HasCrop();
    };
    EXPECT_TRUE(storesCrop(0));
    EXPECT_FALSE(storesCrop(90));
}

TEST_F(CameraRoadTest, TasksDevelopTheCropOrTheWholeCapture) {
    const CFileSpec file = TakeFourShots();
    description.SetCrop(2.54f, 2.54f, 5.08f, 3.81f);
    const CTask& save = Finish(flow->QueueSaveTask(file, File("crop.tif"), nullptr));
    ASSERT_EQ(save.GetState(), kTaskSucceeded) << save.GetStatusText();
    CRasterImage saved;
    ASSERT_TRUE(saved.Load(folder.Program("crop.tif")));
    // The crop measures 2.54 x 1.27 cm, which is 300 x 150 pixels at 300 per inch.
    EXPECT_EQ(std::pair(saved.GetWidth(), saved.GetHeight()), std::pair(300, 150));
    EXPECT_NEAR(saved.GetPixels().samples.back(), view[4 * (768 * 256 + 384)], 6);
    EXPECT_TRUE(browser.IsUnprocessedCapture(file));

    // The capture's file is to keep the developed picture, and can't.
    preferences.SetSaveProcessedData(true);
    // First the file is protected, then it is writable but can't grow. Either way the TIFF has to
    // be saved and the capture left unprocessed. The unprotected round comes last, so the
    // preprocessing job below can write.
    for (const bool isProtected : {true, false}) {
        SetFileReadOnly(file.GetFullPath(), isProtected);
        const FullDisk full(std::filesystem::file_size(folder.Host(file.GetName())));
        EXPECT_EQ(Finish(flow->QueueSaveTask(file, File("crop.tif"), nullptr)).GetState(), kTaskSucceeded);
        EXPECT_TRUE(CRawImageFile(file).IsUnprocessedCapture());
    }

    EXPECT_EQ(Finish(flow->QueuePreprocessTask(file, "it")).GetState(), kTaskSucceeded);
    EXPECT_FALSE(browser.IsUnprocessedCapture(file));
    EXPECT_TRUE(flow->IsLoadedProcessed());
}

// While one job writes its file, the next one's capture is developed already.
TEST_F(CameraRoadTest, EachJobOfABatchSavesItsCaptureAsItIsWhenItsTurnComes) {
    // Three different levels, so that a picture saved under another job's name would show in the
    // comparison.
    for (const std::uint16_t level : {8000, 5000, 12000}) {
        camera->level = level;
        ASSERT_EQ(flow->Capture(false), CaptureResult::kOK);
    }
    const auto queue = [this](int number, const char* target) {
        const std::string source = "Image " + std::to_string(number) + ".qvx";
        return flow->QueueSaveTask(File(source.c_str()), File(target), nullptr);
    };
    CTaskManager& tasks = flow->GetTaskManager();
    // Polls until the job has come to 0.7 of its progress, or has ended. By then the following
    // job's capture may have been developed ahead.
    const auto waitForWriting = [&](const CTask& job) {
        do {
            flow->PollTasks();
        } while (!job.HasEnded() && job.GetProgress() < 0.7f);
    };
    const CTask& first = *tasks.FindTask(queue(1, "first.tif"));
    // Stands between the first and the third job and is cancelled while the first one writes. What
    // was developed for it must not end up in the third file.
    const std::uint32_t dropped = queue(2, "dropped.tif");
    const CTask& third = *tasks.FindTask(queue(3, "third.tif"));
    // Uses the second capture again, whose gains change while the third job writes. A picture
    // developed ahead with the old gains would be wrong here.
    const std::uint32_t changed = queue(2, "changed.tif");
    waitForWriting(first);
    tasks.CancelTask(dropped, false);
    waitForWriting(third);
    CProgress progress;
    EXPECT_EQ(flow->ApplyNeutralGainsToFile(*browser.FindImage(File("Image 2.qvx")), {1, 1, 1.5f}, progress),
              NeutralizeResult::kOK);
    EXPECT_EQ(Finish(changed).GetState(), kTaskSucceeded);
    EXPECT_FALSE(folder.Has("dropped.tif"));

    // The same, each on its own.
    for (const auto& [number, name] : {std::pair(1, "first"), {2, "changed"}, {3, "third"}}) {
        const std::string alone = std::string(name) + " alone.tif";
        Finish(queue(number, alone.c_str()));
        // Compared within EXPECT_TRUE, so that a failure doesn't print two whole files.
        EXPECT_TRUE(folder.Read(std::string(name) + ".tif") == folder.Read(alone)) << name;
    }
}

TEST_F(CameraRoadTest, AShotStopsTheProcessingOfATemporaryOneWhichIsTakenUpLater) {
    ASSERT_EQ(flow->Capture(true), CaptureResult::kOK);
    EXPECT_TRUE(flow->GetActiveCapture()->GetFileSpec().IsTempFile());
    EXPECT_FALSE(flow->IsCurrentImageReal());
    EXPECT_EQ(flow->GetNameToPropose(flow->GetCurrentImageSpec()), "Image 1");
    ASSERT_EQ(flow->Capture(false), CaptureResult::kOK);
    EXPECT_EQ(flow->GetNameToPropose(flow->GetCurrentImageSpec()), "Image 1");
    // The second shot has stopped the processing of the temporary capture, which stays unfinished
    // until a poll takes it up.
    EXPECT_EQ(flow->GetActiveCapture(), nullptr);

    // Too little room to go on. Two polls may give only one message, or the user would be told
    // again at each of them.
    browser.freeKB = 1000;
    flow->PollBackgroundCaptures();
    flow->PollBackgroundCaptures();
    EXPECT_THAT(messages, ElementsAre(HasSubstr("disk space")));
    browser.freeKB = 1 << 30;
    flow->PollBackgroundCaptures();
    // It is still at work when the controller goes.
    EXPECT_NE(flow->GetActiveCapture(), nullptr);
}

// They share one file.
TEST_F(CameraRoadTest, ATemporaryCaptureIsSavedAlsoWhenTheNextOneFollows) {
    std::vector<std::uint32_t> jobs;
    // Not in order of brightness, so that pictures which all came from the last shot, or were
    // swapped, fail the comparison below.
    for (const std::uint16_t level : {5000, 12000, 8000}) {
        camera->level = level;
        ASSERT_EQ(flow->Capture(true), CaptureResult::kOK);
        const std::string name = std::to_string(level) + ".tif";
        jobs.push_back(flow->QueueSaveTask(flow->GetCurrentImageSpec(), File(name.c_str()), nullptr));
        // The first job reads the file by now.
        if (level == 5000) flow->PollTasks();
    }
    for (const std::uint32_t job : jobs)
        EXPECT_EQ(Finish(job).GetState(), kTaskSucceeded);
    int darker = 0;
    // Ordered by level. Each picture must be brighter than the one before by more than 10, so each
    // job has kept the pixels of its own shot.
    for (const char* name : {"5000.tif", "8000.tif", "12000.tif"}) {
        CRasterImage saved;
        ASSERT_TRUE(saved.Load(folder.Program(name)));
        const int grey = saved.GetPixels().samples.back();
        EXPECT_GT(grey, darker + 10) << name;
        darker = grey;
    }
}

TEST_F(CameraRoadTest, NothingIsDevelopedWhileThePlanesAreLent) {
    ASSERT_EQ(flow->Capture(true), CaptureResult::kOK);
    ASSERT_NE(flow->GetActiveCapture(), nullptr);
    {
        const CPlanesLease planes(*camera);
        // Leases may overlap. Taking them ends the running development, and a poll doesn't start
        // it again before both are gone.
        const CPlanesLease another(*camera);
        EXPECT_EQ(flow->GetActiveCapture(), nullptr);
        flow->PollBackgroundCaptures();
        EXPECT_EQ(flow->GetActiveCapture(), nullptr);
    }
    flow->PollBackgroundCaptures();
    EXPECT_NE(flow->GetActiveCapture(), nullptr);
}

}  // namespace
