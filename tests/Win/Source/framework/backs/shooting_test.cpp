// What a photographer does with a back besides a plain capture.
#include <malloc.h>

#include <numeric>
#include <random>

#include "engine/camera/live_video/back_live_video.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/camera/storage/image_directory.h"
#include "engine/capture/export/back_image_exporter.h"
#include "engine/pipeline/live_video/live_video_params.h"
#include "engine/rawprocessing/raw_processor.h"
#include "engine/rawprocessing/records/ccd_calibration.h"
#include "tests/Win/Source/framework/backs/back_fixture.h"

namespace {

using testing::IsEmpty;

// Each TEST_P of this suite runs once per Family that the instantiation near its end lists, and
// reads the one at hand with GetParam().
class Shooting : public BackFixture, public testing::WithParamInterface<Family> {};

// Adds the helpers that run the live video and hand back its frames. The suite is instantiated for
// fewer families than Shooting, so a test that needs neither video nor these settings belongs in
// Shooting.
class ShootingWithControls : public Shooting {
protected:
    // Configures the video anew and then reads from it. Call WatchOn alone where the running video
    // and what was set on it must stay as they are.
    ImagePixels Watch(const LiveVideoRequest& request) {
        EXPECT_TRUE(camera->ConfigureLiveVideo(request));
        return WatchOn(request.detail);
    }
    // The fourth frame, when the exposure has settled.
    ImagePixels WatchOn(bool detail) {
        // The frame's size comes from the settings that the camera worked out, not from the
        // request, which asks for 1 by 1 in several tests. The buffer can therefore only be sized
        // after ConfigureLiveVideo.
        const CLiveVideoParams& settings = camera->GetLiveVideoSettings(detail);
        ImagePixels frame;
        frame.width = settings.columns;
        frame.height = settings.rows;
        frame.channels = 4;
        frame.samples.resize(4 * frame.width * frame.height);
        int frames = 0;
        // A turn need not yield a frame, so only converted ones count. The 200 turns keep a video
        // that has stopped from hanging the test; it then fails at the count below.
        for (int turn = 0; turn < 200 && frames < 4; ++turn, clock.Advance(20)) {
            // The stride of 4 * width matches the four channels set above. ScenePicture::At steps
            // by the channel count, so GetMean reads the first three bytes of each pixel and
            // passes over the fourth.
            frames += camera->ReadLiveFrame(CPlanesLease(*camera), detail, frame.samples.data(),
                                            4 * frame.width, nullptr) == LiveFrame::kConverted;
        }
        EXPECT_EQ(frames, 4);
        return frame;
    }
    // The chart's lower half, in full resolution.
    ScenePicture WatchChart() {
        const ImageSize sensor = camera->GetImageSize();
        // Starts without pixels and takes the size of the whole sensor, because Locate scales by
        // width and height. With left and top still 0 it gives positions in the whole picture.
        ScenePicture whole({});
        whole.width = sensor.width;
        whole.height = sensor.height;
        const auto [left, top] = whole.Locate({0.32f, 0.845f});
        const auto [right, bottom] = whole.Locate({0.64f, 0.965f});
        // The request takes top before left and rows before columns. Both lengths are rounded down
        // to multiples of 4. On a sensor of 4080 by 4080 the corners are (285, 3447) and (1591,
        // 3937), so 1306 by 490 becomes 1304 by 488.
        whole.pixels = Watch({true, 1, top, left, (bottom - top) & ~3, (right - left) & ~3});
        // Set only after the corners were located: from here on Locate subtracts them and gives
        // positions within the part, while width and height stay those of the whole sensor.
        whole.left = left;
        whole.top = top;
        return whole;
    }
};

TEST_P(Shooting, ARegionPreviewShowsTheScene) {
    Attach(GetParam());
    ASSERT_TRUE(Connect());
    const ImageSize size = camera->GetImageSize();
    ImagePixels preview;
    // Gathers the strips of rows as the camera hands them out. A call without pixels carries
    // nothing to keep.
    const auto collect = [&](int firstRow, int rowCount, int width, const std::uint16_t* pixels) {
        if (!pixels) return;
        preview.width = width;
        preview.height = firstRow + rowCount;
        // Cuts the picture off at the strip's first row, so a strip that comes twice replaces the
        // earlier one and whatever followed it. The loop then appends the strip, reduced from 16
        // to 8 bits.
        preview.samples.resize(3 * width * firstRow);
        for (int i = 0; i < 3 * width * rowCount; ++i)
            preview.samples.push_back(pixels[i] >> 8);
    };
    // The 4 is the reduction that the size check below expects: each side of the preview is a
    // quarter of the camera's image.
    camera->SetCaptureRect({collect, 4, camera->GetRawProcessor()->GetActiveRect()});
    ASSERT_EQ(camera->Capture(CPlanesLease(*camera), CaptureType::kRegionPreview, nullptr, 12, nullptr),
              CaptureResult::kOK);
    EXPECT_EQ((ImageSize{preview.width, preview.height}), (ImageSize{size.width / 4, size.height / 4}));
    // An old back's gets no channel gains.
    if (GetParam() != Family::Old) ExpectChart(preview);
}

TEST_P(Shooting, APictureThatWasTakenAtTheCameraIsFetched) {
    Attach(GetParam());
    ASSERT_TRUE(Connect());
    // The shutter time is in microseconds and the aperture in tenths: 4167 is 1/240 s and 40 is
    // f/4.
    back->SetShutterAndAperture(4167, 40);
    back->PressShutter();
    ASSERT_TRUE(PollUntil(BackStatus::kImageWaiting));
    ASSERT_EQ(Capture(), CaptureResult::kOK);
    // Still one exposure after the fetch, so Capture took the waiting picture instead of releasing
    // the shutter again.
    EXPECT_EQ(back->GetExposureCount(), 1);
    // 1/240 s at f/4, which only the record of a bank back's shot tells.
    if (GetParam() == Family::Bank) {
        EXPECT_EQ(std::pair(camera->GetShutterIndex(), camera->GetAperture()), std::pair(6, 6));
    }
    // Against the 1/60 s at f/5.6 that gives an exposure of 1, the time is a quarter and the
    // aperture lets in twice the light, hence 0.5.
    ExpectChart(SaveCards(File("Image 1.qvx"), "cards.tif"), 0.5);
    EXPECT_TRUE(PollUntil(BackStatus::kReady));
    EXPECT_THAT(messages, IsEmpty());
}

TEST_P(Shooting, ADeviceSearchLosesNoPictureThatWaits) {
    Attach(GetParam());
    ASSERT_TRUE(Connect());
    // The search strikes once before the host has polled for the picture, when only the clock has
    // moved on, and once after the host has seen it waiting.
    for (const bool isKnown : {false, true}) {
        SCOPED_TRACE(isKnown);
        back->PressShutter();
        // Both branches of the conditional must have the same type, so the result of PollUntil is
        // cast to void.
        isKnown ? (void)PollUntil(BackStatus::kImageWaiting) : clock.Advance(5000);
        manager->Rescan(true);
        EXPECT_TRUE(PollUntil(BackStatus::kImageWaiting));
        EXPECT_EQ(Capture(), CaptureResult::kOK);
    }
    // Two presses and two captures make two exposures only if each Capture fetched the picture
    // that waited.
    EXPECT_EQ(back->GetExposureCount(), 2);
}

// Long enough for the dark signal and the hot pixels to show.
TEST_P(ShootingWithControls, ExposureFollowsShutterApertureAndSpeed) {
    Attach(GetParam());
    ASSERT_TRUE(Connect());
    // The long exposure needs a dim scene, or the chart would be overexposed.
    back->SetLight(1.0f / 240);
    // 8 s at f/16 and ISO 200.
    description.SetExposure(39);
    description.SetAperture(18);
    description.SetISO(200);
    ApplyExposure();
    ASSERT_EQ(Capture(), CaptureResult::kOK);
    const ScenePicture picture = SaveCards(File("Image 1.qvx"), "cards.tif");
    // 8 s is 480 times 1/60 s, the light is 1/240 of the usual, f/16 passes an eighth of what
    // f/5.6 does, and the speed counts four times. The product is 1, so the chart must look as it
    // does in an ordinary capture.
    ExpectChart(picture, 480.0 / 240 / 8 * 4);
    ExpectNoDefects(picture, *back, 0);
}

TEST_P(ShootingWithControls, LiveVideoShowsTheSceneAndACaptureFollows) {
    Attach(GetParam());
    ASSERT_TRUE(Connect());
    // Binning 1 is watched as a part in full resolution, the others as the whole picture. Binning
    // 6 is tried on the bank back only.
    for (const int binning : {7, 1, 6}) {
        if (binning == 6 && GetParam() != Family::Bank) continue;
        SCOPED_TRACE(binning);
        const ScenePicture picture =
            binning == 1 ? WatchChart() : Watch({.binning = binning, .rows = 1, .columns = 1});
        // The frame's bytes are blue, green and red, and so are the chart's primaries.
        for (int primary = 0; primary < 3; ++primary) {
            // Patches 12, 13 and 14 are the primaries in the order of the frame's channels, so the
            // strongest channel of patch 12 + n must be channel n.
            const std::array<double, 3> mean = picture.GetMean(GetChartPatch(12 + primary));
            EXPECT_EQ(std::ranges::max_element(mean) - mean.begin(), primary);
        }
        // Guards against a frame that has the right hues but hardly any contrast: the first grey
        // must be over 100 levels brighter than the last one in green.
        EXPECT_GT(picture.GetMean(GetChartPatch(18))[1], 100 + picture.GetMean(GetChartPatch(23))[1]);
    }
    // While the video runs, a capture is refused and does not end the video by itself.
    EXPECT_EQ(camera->Capture(CPlanesLease(*camera), CaptureType::kSingleShot, nullptr, 12, nullptr),
              CaptureResult::kNotPossible);
    // That of the captures, here f/11, waits until the video ends.
    const std::int32_t aperture = camera->GetAperture();
    camera->SetAperture(15);
    // The body still stands at f/5.6, given in tenths, although f/11 has just been chosen. Only
    // SwitchLiveVideoOff brings the body to 110.
    EXPECT_NEAR(back->GetBody().aperture, 56, 2);
    camera->SwitchLiveVideoOff();
    EXPECT_NEAR(back->GetBody().aperture, 110, 3);
    // Puts back the aperture from before the video, since the chart below is compared at the usual
    // exposure of 1.
    camera->SetAperture(aperture);
    ASSERT_TRUE(PollUntil(BackStatus::kReady));
    ASSERT_EQ(Capture(), CaptureResult::kOK);
    ExpectChart(SaveCards(File("Image 1.qvx"), "cards.tif"));
    EXPECT_EQ(back->GetMalformedCommands().size(), 0u);
}

TEST_P(ShootingWithControls, ANeutralPointOfTheLivePictureIsThatOfItsDetailToo) {
    Attach(GetParam());
    ASSERT_TRUE(Connect());
    const ScenePatch cyan = GetChartPatch(17);
    // The spread between the strongest and the weakest channel: 0 for a neutral grey, large for a
    // strong colour. On a range, minmax returns copies of the values, so they outlive the
    // temporary array.
    const auto getColourfulness = [&](const ScenePicture& picture) {
        const auto [least, most] = std::ranges::minmax(picture.GetMean(cyan));
        return most - least;
    };
    // Shows that the patch is clearly coloured before the neutral point is set. Without this, the
    // low value at the end would prove nothing.
    EXPECT_GT(getColourfulness(WatchChart()), 50);
    const ScenePicture overview = Watch({.binning = 7, .rows = 1, .columns = 1});
    const auto [x, y] = overview.Locate(cyan.centre);
    // The point is given in pixels of the overview, so it is located in that frame and not in the
    // detail.
    camera->GetLiveVideo().SetLiveNeutralPoint(x, y);
    // Lets the overview run on for four frames with the point set, without configuring it anew.
    // WatchChart then switches to the detail, which has to take the new balance over.
    WatchOn(false);
    EXPECT_LT(getColourfulness(WatchChart()), 35);
}

// The fault strikes each of the commands that a frame takes, the reads among them.
TEST_P(ShootingWithControls, LiveVideoGoesOnAfterAFailedCommand) {
    Attach(GetParam());
    ASSERT_TRUE(Connect());
    Watch({.binning = 15, .rows = 1, .columns = 1});
    // The fault comes one command later in each round, so it wanders through the commands of a
    // frame. The loop ends at the first failure, since the later rounds would only repeat it.
    for (std::size_t command = 0; command < 16 && !HasFailure(); ++command) {
        SCOPED_TRACE(command);
        back->Inject({.kind = Fault::Kind::SenseError, .after = command});
        // WatchOn itself expects four converted frames, so it fails if the video does not recover.
        WatchOn(false);
        // Without this check a round could pass because its fault was never reached.
        EXPECT_TRUE(back->HasFaultStruck());
    }
    EXPECT_EQ(back->GetMalformedCommands().size(), 0u);
}

TEST_P(ShootingWithControls, TheCalibrationIsFetchedOnlyOnce) {
    Attach(GetParam(), {.firmware = GetParam() == Family::Old ? 6100u : 0});
    // Sums the lengths of the commands that a connection takes, with the trace started just before
    // it.
    const auto countBytes = [&] {
        back->StartTrace();
        EXPECT_TRUE(Connect());
        std::size_t bytes = 0;
        for (const TracedCommand& command : back->GetTrace())
            bytes += command.length;
        return bytes;
    };
    const std::size_t atFirst = countBytes();
    // GoogleTest calls this pair around the test as a whole. Calling them here starts the fixture
    // afresh within one test, and leaves it set up for the final TearDown.
    TearDown();
    SetUp();
    // A bank back sends a dark frame at each start.
    EXPECT_LT(countBytes(), atFirst / (GetParam() == Family::Bank ? 2 : 100));
    // The second start must have a complete calibration without fetching it, so the tones and the
    // defects of a picture are checked as well.
    ASSERT_EQ(Capture(), CaptureResult::kOK);
    const ScenePicture picture = SaveCards(File("Image 1.qvx"), "cards.tif");
    ExpectChart(picture);
    ExpectNoDefects(picture, *back, 0);
}

// A white wall behind a lens that takes more red away the further right it is.
class TintedWall : public CScene {
public:
    float GetWidth() const override { return 1.5f; }
    // Fills a run of pixels along one row. Red falls from 0.6 at the left edge to 0.6 - 0.25 * 1.5
    // = 0.225 at the right one, while green and blue stay at 0.4. The point is a copy, so moving
    // it on does not reach the caller.
    void Render(ScenePoint point, ScenePoint step, std::span<SceneColour> pixels) const override {
        for (SceneColour& pixel : pixels) {
            pixel = {0.6f - 0.25f * point.x, 0.4f, 0.4f};
            point.x += step.x;
        }
    }
};

TEST_P(ShootingWithControls, AFlatFieldEvensOutAColourCastUntilItIsReset) {
    Attach(GetParam());
    ASSERT_TRUE(Connect());
    back->SetScene(std::make_shared<TintedWall>());
    // Red over green at the left, divided by the same at the right.
    const auto shootAndMeasureCast = [&] {
        EXPECT_EQ(Capture(), CaptureResult::kOK);
        CRawProcessor& processor = *camera->GetRawProcessor();
        // Walks down a diagonal in steps of 2 rows and 2 columns, which keeps to the same place in
        // the sensor's colour pattern: each sample read is a red one and its right neighbour a
        // green one.
        const auto redness = [&](int left) {
            double red = 0, green = 0;
            for (int i = 0; i < 100; i += 2) {
                const std::size_t at = processor.GetFrame().RowStart(1000 + i) + left + i;
                red += processor.GetRawPlane()[at];
                green += processor.GetRawPlane()[at + 1];
            }
            return red / green;
        };
        // A picture without a cast gives 1. The wall, which loses red towards the right, gives
        // more.
        return redness(400) / redness(2600);
    };
    // It was taken with another lens.
    const auto loadOlder = [&](const char* name) {
        std::vector<std::uint16_t> samples;
        if (GetParam() != Family::Bank) return samples;
        CY58_ImageDirectory& directory = *camera->GetProtocol()->GetImageDirectory();
        EXPECT_TRUE(directory.Read());
        CBackImageExporter exporter(&*camera);
        CY58_ImageData image;
        EXPECT_TRUE(exporter.ReadNextHeader(directory, image, 0));
        CRawImageFile file(File(name));
        EXPECT_EQ(exporter.ExportImage(file, image, nullptr), ExportResult::kOK);
        samples.resize(file.GetRawSampleCount());
        file.ReadRawData(samples);
        return samples;
    };
    // Read before any custom white is set, as the state to compare with.
    const std::vector<std::uint16_t> older = loadOlder("before.qvx");
    if (GetParam() == Family::Bank) {
        EXPECT_EQ(camera->SetBackClock({2007, 3, 1, 9, 0, 0}), BackResult::kOK);
    }
    const double cast = shootAndMeasureCast();
    // The cast must be plain to begin with, or a value near 1 later on would say nothing about the
    // flat field.
    ASSERT_GT(cast, 1.1);
    ASSERT_EQ(Develop(File("Image 1.qvx")), ProcessResult::kOK);
    // Defects have the lowest gains.
    const auto countDefects = [&] {
        return std::ranges::count_if(camera->GetRawProcessor()->GetGainPlane(),
                                     [](int gain) { return gain < CY58_CCDCalibration::kLowestGain; });
    };
    // Counted before the first custom white. Setting and removing one changes gains, but must
    // neither add a defect nor lose one.
    const auto defects = countDefects();
    // As the capture of another back does, which takes the planes that held the calibration.
    const auto replacePlanes = [&] {
        EXPECT_TRUE(camera->SetSensorVariant(CPlanesLease(*camera), kSensor22M, true));
    };
    replacePlanes();
    CProgress progress;
    ASSERT_EQ(flow->UseAsCustomWhite(progress), WhiteResult::kOK);
    EXPECT_EQ(countDefects(), defects);
    // The white belongs to the pictures taken from now on. The older one must come out sample for
    // sample as before.
    EXPECT_TRUE(loadOlder("after.qvx") == older);
    const auto openRenamed = [&](const char* from, const char* to) {
        EXPECT_TRUE(gStreamFactory->RenameFile(File(from), File(to)));
        EXPECT_TRUE(flow->OpenImage(File(to)));
    };
    // Its cast isn't evened out once more.
    openRenamed("Image 1.qvx", "board.qvx");
    // The same picture is used as the white a second time, while its own white is in force. A
    // correction applied twice would push the ratio below 1 by as much as it was above.
    EXPECT_EQ(flow->UseAsCustomWhite(progress), WhiteResult::kOK);
    EXPECT_NEAR(shootAndMeasureCast(), 1, 0.015);
    // With the planes taken away again, the next capture has to rebuild the gains with the white
    // included.
    replacePlanes();
    EXPECT_NEAR(shootAndMeasureCast(), 1, 0.015);
    camera->PrepareBlackCalibration(CPlanesLease(*camera), nullptr);
    EXPECT_NEAR(shootAndMeasureCast(), 1, 0.015) << "after a new black reference";
    EXPECT_EQ(camera->RemoveCustomWhite(CPlanesLease(*camera)), WhiteResult::kOK);
    EXPECT_EQ(countDefects(), defects);
    // The white is in the picture for good.
    openRenamed("Image 2.qvx", "noon.qvx");
    // This picture was taken with a white in force, so its samples are evened out already and it
    // can't serve as a new one. The next line shows that the refusal leaves no white behind: the
    // full cast is back.
    EXPECT_EQ(flow->UseAsCustomWhite(progress), WhiteResult::kOtherWhite);
    EXPECT_NEAR(shootAndMeasureCast(), cast, 0.015);

    CRawProcessor& processor = *camera->GetRawProcessor();
    // A copy, because GetGainPlane gives a view of the plane that the call below works on.
    const std::vector gains(processor.GetGainPlane().begin(), processor.GetGainPlane().end());
    struct : CProgress {
        int polls = 0;
        // Lets the first 20 polls pass and cancels at the 21st, when the work is under way and not
        // before it starts.
        bool CheckCancel() override { return ++polls > 20; }
    } cancelling;
    EXPECT_EQ(camera->ApplyCustomWhite(CPlanesLease(*camera), {}, &cancelling), WhiteResult::kNotDone);
    // A cancelled white must leave the gains as they were, not a mixture of old and new.
    EXPECT_TRUE(std::ranges::equal(processor.GetGainPlane(), gains));
    // Makes sure that the comparison above was worth something: over half of the gains differ from
    // 0x8000, so the plane was not just filled with that value.
    EXPECT_GT(std::ranges::count_if(gains, [](int gain) { return gain != 0x8000; }), std::ssize(gains) / 2);
}

INSTANTIATE_TEST_SUITE_P(Backs, Shooting, testing::Values(Family::Old, Family::Bank, Family::Edition),
                         testing::PrintToStringParamName());
INSTANTIATE_TEST_SUITE_P(Backs, ShootingWithControls, testing::Values(Family::Old, Family::Bank),
                         testing::PrintToStringParamName());

class BlackModes : public BackFixture, public testing::WithParamInterface<int> {};

TEST_P(BlackModes, AnOldBackGetsItsBlackRight) {
    // Set before the back is attached and connected, so that the mode already holds when the
    // connection is made.
    cameraPreferences.m_nDarkCorrectionMode = static_cast<std::uint8_t>(GetParam());
    Attach(Family::Old);
    ASSERT_TRUE(Connect());
    ASSERT_EQ(Capture(), CaptureResult::kOK);
    ExpectChart(SaveCards(File("Image 1.qvx"), "cards.tif"));
}

// Range leaves out its end, so the modes are 0, 1, 2 and 3.
INSTANTIATE_TEST_SUITE_P(Backs, BlackModes, testing::Range(0, 4));

using OldBackShooting = BackFixture;

TEST_F(OldBackShooting, DevelopingAnEarlierPictureLeavesTheSpeedAsItWasChosen) {
    Attach(Family::Old);
    ASSERT_TRUE(Connect());
    ASSERT_EQ(Capture(), CaptureResult::kOK);
    camera->SetExposureScale(100);
    // The picture was taken before the scale was changed. Developing it must not bring its own
    // scale back for the next capture.
    ASSERT_EQ(Develop(File("Image 1.qvx")), ProcessResult::kOK);
    // Half the light makes up for the doubled scale, so the chart comes out at an exposure of 1.
    // If the earlier scale had returned, it would be half as bright.
    back->SetLight(0.5f);
    ASSERT_EQ(Capture(), CaptureResult::kOK);
    ExpectChart(SaveCards(File("Image 2.qvx"), "cards.tif"));
}

TEST_F(OldBackShooting, ACaptureThatEndsLiveVideoHasTheSameBlackReference) {
    Attach(Family::Old);
    ASSERT_TRUE(Connect());
    // Copies the plane, since a view would show the later contents and compare equal to itself.
    const auto copyDarkPlane = [&] {
        const auto plane = camera->GetRawProcessor()->GetDarkPlane();
        return std::vector(plane.begin(), plane.end());
    };
    const auto before = copyDarkPlane();
    ASSERT_TRUE(camera->SwitchLiveVideoOn(CPlanesLease(*camera)));
    camera->SwitchLiveVideoOff();
    ASSERT_EQ(Capture(), CaptureResult::kOK);
    EXPECT_TRUE(copyDarkPlane() == before);
}

TEST_F(OldBackShooting, ASensorThatIsMountedUpsideDownMovesTheOtherWay) {
    Attach(Family::Old);
    back->SetAnswerFilter([&](std::uint8_t, std::span<std::uint8_t> block) {
        constexpr std::size_t serial = 82, orientation = 88;
        // The serial number lies in two bytes, the lower one first: 6418 would be 18 and then 25,
        // as 25 * 256 + 18. Comparing it as well as the length picks out the one block to change.
        if (block.size() == 126 && block[serial] + 256u * block[serial + 1] == back->GetSerial())
            block[orientation] = 4;
    });
    // Mirrors each shift about (1, -1): (0, 0) becomes (2, -2), while (1, -1) stays. The steps
    // between the shots thus have the opposite sign, as they do on a sensor that is upside down.
    back->SetShotFilter([](Shot& shot, auto&&...) { shot.shift = {2 - shot.shift.x, -2 - shot.shift.y}; });
    // Four shots have to be laid on each other in the right direction. If the host moves them the
    // wrong way, the colours part at the fine spokes of the star and the fringe grows.
    const auto shootAndMeasureFringe = [&](const char* name) {
        EXPECT_TRUE(Connect());
        EXPECT_EQ(Capture(CaptureType::kFourShot), CaptureResult::kOK);
        return SaveCards(File(name), "cards.tif").GetFringeInStar();
    };
    const double turned = shootAndMeasureFringe("Image 1.qvx");

    // The next back is upright, and must inherit nothing.
    back->Unplug();
    // Lets the host notice that the first back is gone before the next one is attached.
    manager->Rescan(false);
    Attach(Family::Old, {.serial = 6418});
    const double upright = shootAndMeasureFringe("Image 2.qvx");
    EXPECT_LT(turned, 6);
    EXPECT_LT(upright, 6);
    // The calibration file is looked up by the second back's serial number, which shows that this
    // back got a gain map of its own.
    const CFileSpec gainMap = camera->GetCalibrationFileSpec(6418, CalibrationFile::kOldGainMap);
    EXPECT_TRUE(FileOrFolderExists(gainMap.GetFullPath()));
}

TEST_F(OldBackShooting, TwoHundredCapturesLeaveNothingBehind) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "The sanitizers have a heap of their own.";
#endif
    Attach(Family::Old);
    ASSERT_TRUE(Connect());
    // Every twentieth is developed, and followed by a trial shot that the next capture interrupts.
    const auto shoot = [&](int count) {
        for (int i = 0; i < count; ++i) {
            ASSERT_EQ(Capture(), CaptureResult::kOK);
            if (i % 20 == 0) {
                ASSERT_EQ(Develop(File("Image 1.qvx")), ProcessResult::kOK);
                ASSERT_EQ(flow->Capture(true), CaptureResult::kOK);
            }
            // With the file gone, the next capture can be found under the same name, and the
            // pictures don't pile up.
            flow->RemoveFile(File("Image 1.qvx"));
        }
    };
    const auto getHeapBytes = [] {
        // glibc serves large blocks by mmap and counts them in hblkhd, apart from the uordblks of
        // the ordinary heap. Image planes may land in either, so both are added. The sum is signed
        // because the heap may also shrink.
        return static_cast<std::int64_t>(mallinfo2().uordblks + mallinfo2().hblkhd);
    };
    const auto count = [](const char* path) {
        // The descriptor that the iterator itself opens is part of each count, so it cancels out
        // in the comparison.
        return std::ranges::distance(std::filesystem::directory_iterator(path));
    };
    // A first round lets whatever is set up once and then kept come into being before the
    // measurement.
    ASSERT_NO_FATAL_FAILURE(shoot(20));
    const std::int64_t bytes = getHeapBytes();
    const auto files = count("/proc/self/fd");
    const auto threads = count("/proc/self/task");
    ASSERT_NO_FATAL_FAILURE(shoot(180));
    // Spread over 180 captures this allows some 555 bytes each, far less than a single image
    // plane.
    EXPECT_LT(getHeapBytes() - bytes, 100'000);
    EXPECT_LE(count("/proc/self/fd"), files);
    EXPECT_LE(count("/proc/self/task"), threads);
}

using BankBackShooting = BackFixture;

TEST_F(BankBackShooting, ASeriesSubtractsItsBlackShot) {
    Attach(Family::Bank);
    ASSERT_TRUE(Connect());
    // A sensor that is much warmer than its calibration expects, in the dark.
    back->SetShotFilter([](Shot& shot, const SimulatedBody&, AdcCodes) {
        // Without an image the shot holds only the dark signal, and the time set here decides how
        // much of that there is.
        shot.image.reset();
        shot.milliseconds = CAreaSensor::kDarkReferenceMilliseconds;
    });
    cameraPreferences.m_nMultiShotFlags = 0;
    const auto measureDarkSignal = [&](bool useBlackShot) {
        cameraPreferences.m_bUseBlackShot = useBlackShot;
        EXPECT_EQ(Capture(CaptureType::kFourShot), CaptureResult::kOK);
        // Rows 2000 to 2099 of a plane that is 4090 samples wide, well away from the edges.
        const auto middle = camera->GetRawProcessor()->GetRawPlane().subspan(2000 * 4090, 100 * 4090);
        return std::accumulate(middle.begin(), middle.end(), 0.0) / middle.size();
    };
    const double without = measureDarkSignal(false);
    // The black shot has to take away more than 30 percent of the signal. The two series differ in
    // nothing but the preference.
    EXPECT_LT(measureDarkSignal(true), 0.7 * without);
}

// Some backs deliver the middle of the sensor only.
TEST_F(BankBackShooting, ASeriesHasRoomAfterThePictureOfABackWithFewerRows) {
    Attach(Family::Bank, {.serial = 2043016});
    ASSERT_TRUE(Connect());
    // The picture with 3060 rows must come first, so that the series afterwards meets memory that
    // was last used for a smaller one.
    ASSERT_EQ(Capture(), CaptureResult::kOK);
    ASSERT_EQ(camera->GetImageSize(), (ImageSize{4080, 3060}));
    back->Unplug();
    Attach(Family::Bank);
    ASSERT_TRUE(Connect());
    EXPECT_EQ(Capture(CaptureType::kSixteenShot), CaptureResult::kOK);
    EXPECT_EQ(camera->GetImageSize(), (ImageSize{4080, 4080}));
}

TEST_F(BankBackShooting, TheCropOfAWholePictureEndsWhenTheCameraIsTurned) {
    Attach(Family::Bank, {.largeSensor = true});
    ASSERT_TRUE(Connect());
    ASSERT_EQ(Capture(), CaptureResult::kOK);
    // A save leaves it behind.
    imageData.ResetCropToFullImage();
    // Makes sure that there is a crop to get rid of. It covers the whole picture, but in the
    // format before the turn.
    ASSERT_TRUE(description.HasCrop());
    back->SetRotation(90);
    ASSERT_EQ(Capture(), CaptureResult::kOK);
    const ScenePicture picture = Save(File("Image 2.qvx"), "turned.tif");
    EXPECT_FALSE(description.HasCrop());
    // After the turn the long side lies across. A crop kept from before would have its sides the
    // other way round.
    EXPECT_EQ((ImageSize{picture.width, picture.height}), (ImageSize{5440, 4080}));
    ExpectChart(picture);
}

TEST_F(BankBackShooting, TheStartOfABadColumnIsRepairedAsADefect) {
    Attach(Family::Bank);
    ASSERT_TRUE(Connect());
    ASSERT_EQ(Capture(), CaptureResult::kOK);
    CRawProcessor& processor = *camera->GetRawProcessor();
    // A dark frame with a charge trap in column 60, which is brightest where it begins.
    std::vector<std::uint16_t> dark(200 * 1000);
    // The generator has its default seed, so each run gets the same noise between 1000 and 1006.
    // The lambda is mutable because each call moves the generator on.
    std::ranges::generate(dark, [random = std::minstd_rand()]() mutable { return 1000 + random() % 7; });
    for (int row = 400; row < 1000; ++row)
        dark[200 * row + 60] += row == 400 ? 900 : 300;
    CColumnCorrection& columns = processor.GetColumnCorrection();
    // Puts the made-up frame in the place of a measured one. It is only 200 columns wide, but
    // column 60 and its rows keep their numbers in the real plane.
    columns.DetectColumns(dark, 200, CXRect(0, 0, 200, 1000));
    ASSERT_TRUE(columns.ContainsColumn(60));
    // The search relies on the assertion above: if column 60 were not in the list, this would read
    // past its end.
    const int start = std::ranges::find(columns.GetColumns(), 60, &CColumnInfo::m_column)->m_startCode;
    ASSERT_EQ(start, 400);

    // The second capture takes the detected column into the gain plane.
    ASSERT_EQ(Capture(), CaptureResult::kOK);
    // With a start at 400, rows 392 to 402 must have a gain below 4096. Rows 391 and 403, just
    // outside, must not, so the repair is neither too short nor too long.
    for (int row = start - 9; row <= start + 3; ++row)
        EXPECT_EQ(processor.GetGainPlane()[4090 * row + 60] < 4096, row >= start - 8 && row <= start + 2)
            << row;
}

TEST_F(BankBackShooting, ABlackReferenceLeavesItsCalibrationAlone) {
    Attach(Family::Bank);
    ASSERT_TRUE(Connect());
    // The planes are copied next, so the preparation must have finished with them first.
    camera->WaitForPreparation();
    CRawProcessor& processor = *camera->GetRawProcessor();
    const std::vector gains(processor.GetGainPlane().begin(), processor.GetGainPlane().end());
    const std::vector dark(processor.GetDarkPlane().begin(), processor.GetDarkPlane().end());
    ASSERT_TRUE(camera->IsAutoBlackReference());
    camera->PrepareBlackCalibration(CPlanesLease(*camera), nullptr);
    // The reference exists, yet the two planes are unchanged, so it has to be kept apart from
    // them.
    EXPECT_TRUE(camera->HasBlackReference());
    EXPECT_TRUE(std::ranges::equal(processor.GetGainPlane(), gains));
    EXPECT_TRUE(std::ranges::equal(processor.GetDarkPlane(), dark));
}

TEST_F(BankBackShooting, TheDarkCorrectionOfTheFirstBacksShowsTheScene) {
    cameraPreferences.m_nDarkCorrectionMode = 10;
    Attach(Family::Bank);
    ASSERT_TRUE(Connect());
    ASSERT_EQ(Capture(), CaptureResult::kOK);
    const ScenePicture picture = SaveCards(File("Image 1.qvx"), "cards.tif");
    ExpectChart(picture);
    ExpectNoDefects(picture, *back, 0);
}

TEST_F(BankBackShooting, ItsDisplayAndItsWaitingPicturesReachTheHost) {
    Attach(Family::Bank);
    ASSERT_TRUE(Connect());
    BankBack().SetIso(100);
    // The speed is set at the back, and the host hears of it only by polling.
    ASSERT_TRUE(PollUntil(BackStatus::kSettingsTakenOver));
    EXPECT_NEAR(description.GetISO(), 100, 0.01);

    // Both pictures are taken before the host fetches either, so the back has to hold two at once.
    for (const float light : {0.125f, 0.5f}) {
        back->SetLight(light);
        back->PressShutter();
    }
    for (int picture = 0; picture < 2; ++picture) {
        ASSERT_TRUE(PollUntil(BackStatus::kImageWaiting));
        ASSERT_EQ(Capture(), CaptureResult::kOK);
    }
    EXPECT_TRUE(PollUntil(BackStatus::kReady));
    EXPECT_EQ(BankBack().CountHeldImages(), 0);
    // Speed 100 counts double, so light of 0.125 gives 0.25 and light of 0.5 gives 1. The
    // different exposures also show that the pictures arrive in the order they were taken.
    ExpectChart(SaveCards(File("Image 1.qvx"), "first.tif"), 0.25);
    ExpectChart(SaveCards(File("Image 2.qvx"), "second.tif"), 1);
}

// The user goes on typing.
TEST_F(BankBackShooting, ThereIsTimeForTheUserWhileAPictureIsFetched) {
    Attach(Family::Bank);
    ASSERT_TRUE(Connect());
    back->PressShutter();
    ASSERT_TRUE(PollUntil(BackStatus::kImageWaiting));
    struct : CProgress {
        bool CheckCancel() override {
            const std::size_t now = back->GetCommandCount();
            // The number of commands since the previous poll. The exchange stores the present
            // count for the next one, and the largest gap is kept.
            most = std::max(most, now - std::exchange(commands, now));
            return false;
        }
        CSimulatedBack* back = nullptr;
        std::size_t commands = 0;
        std::size_t most = 0;
    } progress;
    progress.back = back;
    // The commands of the connection have been counted already. Without this start value they
    // would all fall into the first gap.
    progress.commands = back->GetCommandCount();
    const std::size_t first = progress.commands;
    ASSERT_EQ(camera->Capture(CPlanesLease(*camera), CaptureType::kSingleShot, nullptr,
                              description.GetExposure(), &progress),
              CaptureResult::kOK);
    // The fetch must take a good many commands, or a gap of less than 20 would be no achievement.
    EXPECT_GT(back->GetCommandCount() - first, 50);
    EXPECT_LT(progress.most, 20) << "commands without a look at the user";
}

TEST_F(BankBackShooting, ADigitalBodyGetsItsTimings) {
    Attach(Family::Bank);
    ASSERT_TRUE(Connect());
    // Five different values, so that a swapped or shifted one shows up in the ordered comparison
    // below. They are set before the body is chosen and before the capture.
    cameraPreferences.m_afShotParams = {3, 29, 91, 52, 47};
    ASSERT_EQ(camera->SetCameraBody(kBodyDigital, false), BackResult::kOK);
    ASSERT_EQ(Capture(), CaptureResult::kOK);
    EXPECT_THAT(back->GetBody().timings, testing::ElementsAre(3, 29, 91, 52, 47));
}

}  // namespace
