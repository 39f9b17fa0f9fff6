/*
 * Takes captures from the scripted back, stores them in files, loads and develops them, and
 * compares samples with values known in advance. Since the back sends flat images, an expected
 * pixel is simply the level times its gain. Failures, cancels and nested calls are provoked
 * through the command hook and the progress object, and the camera has to report them without
 * staying busy or keeping a bad picture. Later tests write made-up captures straight to a file, to
 * check development, file replacement and matching of regions. The last ones check size estimates,
 * thumbnails and names without taking a picture.
 */
#include <cmath>

#include "engine/backstorage/records/sensor_variant.h"
#include "engine/camera/capture/debug_files.h"
#include "engine/camera/files/capture_file_writer.h"
#include "engine/foundation/geometry/xrect.h"
#include "engine/foundation/pixels/bitmap32_buffer.h"
#include "tests/engine/camera/device/camera_fixture.h"
#include "tests/support/engine/capture_file_fixture.h"

namespace {

using testing::ElementsAre;
using testing::SizeIs;
using enum CaptureResult;
constexpr CaptureType kSingle = CaptureType::kSingleShot;
// Column 1560 of row 1030, which is the first row of the second 1030-row block.
constexpr std::size_t kCentre = 3120 * 1030 + 1560;

// Counts first in samples from the start of the image data, hence the factor of two. The file is
// open just for the length of this call.
std::vector<std::uint16_t> ReadMainImage(CRawImageFile& file, std::size_t first, std::size_t count) {
    const CRawImageFile::CTempOpen open(file, CRawImageFile::kReadOnly);
    CStream& stream = *file.SeekImageData();
    stream.Seek(stream.Tell() + 2 * first);
    std::vector<std::uint16_t> samples(count);
    stream.ReadInt16Array(samples.data(), static_cast<std::int32_t>(count));
    return samples;
}

TEST_F(CameraTest, ACaptureGoesIntoItsFileAndComesBack) {
    StartForCapture();
    camera.SetNeutralGains(2, 1, 1.25f);
    camera.SetApertureCode(11);
    // The second camera below never gets this gain itself, yet reads 2 * 4660 = 9320 in its plane.
    // So the effect has to travel with the file.
    camera.GetRawProcessor()->SetGains({2, 2, 2});
    CRawImageFile file(NamedFile("capture.qvx"));
    ASSERT_EQ(camera.Capture(planes, kSingle, &file, 30, nullptr), kOK);
    // 0xE8, 3 is 1000 with its low byte first.
    EXPECT_THAT(back.Find(0xE602).at(0).data, ElementsAre(0xE8, 3, 0, 0, 0));
    EXPECT_EQ(camera.GetCaptureInfo().GetState(), CaptureState::kImageReady);

    CRawImageFile stored(NamedFile("capture.qvx"));
    // Until the capture is developed, the file's own image is a small one, a quarter of 3072 by
    // 2048 on each side.
    EXPECT_EQ(std::pair(stored.GetWidth(), stored.GetHeight()), std::pair(768, 512));
    const CSourceInfo source = stored.ReadSourceInfo().value();
    const CRawCaptureInfo& record = *source.GetCaptureInfo();
    EXPECT_EQ(source.GetSoftware(), "Test 1.0");
    EXPECT_EQ(std::tuple(record.m_nBackSerial, record.m_nShutterCode, record.m_nApertureCode,
                         record.m_nSensorTemperature),
              std::tuple(20123, 30, 11, 27));

    TestCamera other;
    const CPlanesLease otherPlanes(other);
    ASSERT_EQ(other.LoadCaptureFromFile(otherPlanes, &stored), kOK);
    EXPECT_EQ(other.GetRawProcessor()->GetRawPlane()[kCentre], 2 * 0x1234);
    EXPECT_THAT(*other.GetPreviewGains(), ElementsAre(2, 1, 1.25f));

    other.SetPreviewGains(otherPlanes, 1.5f, 1, 3);
    // Writing back changes the levels to the new preview gains, but must keep the rest of the
    // record, such as the serial number.
    ASSERT_EQ(other.WriteCaptureToFile(otherPlanes, &stored, nullptr), kOK);
    EXPECT_THAT(stored.ReadSourceInfo()->GetCaptureInfo()->m_BufferInfo.m_fLevel, ElementsAre(1.5f, 1, 3));
    EXPECT_EQ(stored.ReadSourceInfo()->GetCaptureInfo()->m_nBackSerial, 20123);
}

// Records the commands of one good capture, then repeats it with the failure starting at a
// different command each time. Any failure has to end in an error within a limited simulated time,
// and the camera has to work again afterwards.
TEST_F(CameraTest, NoFailingCommandGivesABadCaptureForGood) {
    preferences.m_bBypassCorrections = true;
    StartForCapture();
    const auto capture = [&] {
        clock.Advance(5000);
        back.sent.clear();
        const CaptureResult result = camera.Capture(planes, kSingle, nullptr, 12, nullptr);
        const auto plane = camera.GetRawProcessor()->GetRawPlane();
        // One row above and one below the centre, 1029 and 1031, belong to different blocks, so a
        // capture that lacks either block is noticed.
        EXPECT_TRUE(result != kOK || (plane[kCentre - 3120] == level && plane[kCentre + 3120] == level));
        EXPECT_FALSE(camera.IsBusy());
        // Each capture has its own level, so samples left from the one before can't pass for new
        // ones.
        ++level;
        return result;
    };
    ASSERT_EQ(capture(), kOK);
    // A copy, because each further capture clears the list of sent commands.
    const std::vector<ScriptedBack::Command> commands = back.sent;
    for (const ScsiStatus failure : {ScsiStatus::Failed, ScsiStatus::Busy}) {
        // The last two commands only end the sequence, unless a picture waits.
        for (std::size_t first = 0; first + 2 < commands.size(); ++first) {
            onCommand = [&](const Cdb&) { return back.sent.size() > first ? failure : ScsiStatus::Good; };
            const std::uint64_t start = clock.GetMilliseconds();
            EXPECT_THAT(capture(), testing::AnyOf(kFailed, kBackBusy)) << first;
            EXPECT_LT(clock.GetMilliseconds() - start, 60000u);
        }
    }
    onCommand = [&](const Cdb& cdb) {
        // The command itself succeeds but two bytes are missing, which must count as a failure
        // too.
        if (back.GetOldCode(cdb) == back.kImageData) back.missingBytes = 2;
        return ScsiStatus::Good;
    };
    EXPECT_EQ(capture(), kFailed);
    onCommand = [&](const Cdb&) {
        back.replies[back.kStatus][4] = 0;
        return ScsiStatus::Good;
    };
    EXPECT_EQ(capture(), kFailed);
    onCommand = {};
    EXPECT_EQ(capture(), kOK);
}

TEST_F(CameraTest, ACancelIsNoSuccessAndASecondCaptureLeavesTheFirstAlone) {
    StartForCapture();
    HookedProgress progress;
    progress.onCheck = [&] {
        // The hook runs inside the first capture. A second one started here must be turned away
        // before it sends a command, and must leave the first one busy.
        const std::size_t before = back.sent.size();
        EXPECT_EQ(camera.Capture(planes, kSingle, nullptr, 12, nullptr), kFailed);
        EXPECT_EQ(back.sent.size(), before);
        EXPECT_TRUE(camera.IsBusy());
        // Cancels once image data has been requested, so the transfer is interrupted halfway. The
        // back still has to be told once that the image is over, and the picture must not be
        // usable.
        return !back.Find(back.kImageData).empty();
    };
    EXPECT_EQ(camera.Capture(planes, kSingle, nullptr, 12, &progress), kCancelled);
    EXPECT_THAT(back.Find(back.kEndImage), SizeIs(1));
    EXPECT_EQ(camera.CreateFull(nullptr, 0), CaptureState::kNoData);
}

TEST_F(CameraTest, ACaptureTellsTheBackWhatItNeedsAndWaitsForTheFlash) {
    StartForCapture();
    camera.SetCameraBodyCode(kBodyGeneric);
    camera.SetBodyTimingCode(300);
    camera.SetShotDurationSeconds(4);
    ASSERT_TRUE(camera.PrepareCapture(planes, CaptureType::kFourShot));
    EXPECT_THAT(back.Find(0xE650).at(0).data, ElementsAre(0, 0, 5, 0, 2));
    const std::uint64_t start = clock.GetMilliseconds();
    ASSERT_EQ(camera.Capture(planes, kSingle, nullptr, 12, nullptr), kOK);
    // 300 is 0x012C, here with its high byte first, unlike the exposure time.
    EXPECT_THAT(back.Find(0xE68E).at(0).data, ElementsAre(1, 0x2C));
    // With a shot lasting four seconds, the second capture has to wait, so both together take at
    // least 4000 ms of the test clock.
    ASSERT_EQ(camera.Capture(planes, kSingle, nullptr, 12, nullptr), kOK);
    EXPECT_GE(clock.GetMilliseconds() - start, 4000u);

    // The back cannot release this one.
    camera.SetCameraBodyCode(kBodyFlashSync);
    EXPECT_EQ(camera.Capture(planes, kSingle, nullptr, 12, nullptr), kNotPossible);

    // After a restart it has forgotten the body.
    camera.SetCameraBodyCode(110);
    back.sent.clear();
    // This status makes the back look restarted, so the next poll must send the body code again
    // without being asked.
    back.replies[back.kStatus][0] = 0x10;
    clock.Advance(100);
    (void)camera.PollBackStatus();
    EXPECT_THAT(back.Find(0xE617).at(0).data, ElementsAre(110, 0));
}

TEST_F(CameraTest, AFileThatCannotBeWrittenFailsTheCapture) {
    StartForCapture();
    files.lockedFile = NamedFile("locked.qvx").GetFullPath();
    CRawImageFile file(NamedFile("locked.qvx"));
    EXPECT_EQ(camera.Capture(planes, kSingle, &file, 12, nullptr), kNotWritten);

    // The same locked file now fails with an error that counts as a full disk. That alone changes
    // the result from not written to no disk space.
    struct FullFactory : MemoryStreamFactory {
        bool IsDiskFullError(const std::exception&) const override { return true; }
    } full;
    full.lockedFile = files.lockedFile;
    EXPECT_EQ(camera.Capture(planes, kSingle, &file, 12, nullptr), kNoDiskSpace);
}

TEST_F(CameraTest, AManualBlackReferenceHoldsForOneTimeAndTemperature) {
    StartForCapture();
    preferences.m_bSubtractBlack = true;
    // The reference marked at start-up still serves code 21 but not 22, so it covers a limited
    // range of exposure times.
    EXPECT_FALSE(camera.NeedsBlackReference(21));
    EXPECT_EQ(camera.Capture(planes, kSingle, nullptr, 22, nullptr), kBlackReferenceNeeded);
    // The record of a normal capture shows a sensor temperature of 27. At 29 the reference no
    // longer holds, even for a short exposure.
    back.replies[0xE694][3] = 29;
    EXPECT_TRUE(camera.NeedsBlackReference(12));

    // The camera now takes the missing reference itself. If that shot fails, the capture fails
    // with it instead of asking the user, and no reference is kept.
    camera.SetAutoBlackReference(true);
    onCommand = [&](const Cdb& cdb) {
        return back.GetOldCode(cdb) == back.kImageData ? ScsiStatus::Failed : ScsiStatus::Good;
    };
    EXPECT_EQ(camera.Capture(planes, kSingle, nullptr, 12, nullptr), kFailed);
    EXPECT_FALSE(camera.HasBlackReference());
}

TEST_F(CameraTest, AFourShotIsDevelopedAndHandedOverInChunks) {
    StartForCapture();
    preferences.m_bColorDebug = true;
    preferences.m_bSharpenMultiShot = preferences.m_bUseXYZMatrix = false;
    camera.SetNeutralGains(2, 1, 1.5f);
    CRawImageFile file(NamedFile("four.qvx"));
    ASSERT_EQ(camera.Capture(planes, CaptureType::kFourShot, &file, 12, nullptr), kOK);
    EXPECT_THAT(back.Find(back.kExpose), SizeIs(4));
    // The level 0x1234 is 4660, and the gains 2, 1 and 1.5 make it 9320, 4660 and 6990. Each may
    // be off by 20.
    const auto isBalanced = ElementsAre(testing::AllOf(testing::Ge(9300), testing::Le(9340)),
                                        testing::AllOf(testing::Ge(4640), testing::Le(4680)),
                                        testing::AllOf(testing::Ge(6970), testing::Le(7010)));
    std::vector<std::uint16_t> region(3 * 40 * 30);
    ASSERT_TRUE(camera.RenderRawRegion(region, file, {1001, 701, 1041, 731}));
    EXPECT_THAT(std::span(region).last(3), isBalanced);
    // The right edge of 3080 lies beyond the picture's 3072 columns, so the region is refused
    // rather than clipped.
    EXPECT_FALSE(camera.RenderRawRegion(region, file, {3040, 701, 3080, 731}));

    ASSERT_EQ(camera.LoadCaptureFromFile(planes, &file), kOK);
    ASSERT_EQ(camera.CreateFull(nullptr, 1), CaptureState::kDone);
    TransferImage image;
    int chunks = 0;
    // The picture has 3072 * 2048 * 6 bytes, which is 36 MiB, so pieces of at most 16 MiB make
    // three. The first call starts the handover, and the loop counts the calls after it.
    for (CaptureState state = camera.HandOverCapture(true, &file, image, 16 << 20);
         state != CaptureState::kDone; ++chunks) {
        ASSERT_EQ(state, CaptureState::kMoreToHandOver);
        state = camera.HandOverCapture(false, &file, image, 16 << 20);
    }
    file.Close();
    EXPECT_EQ(chunks, 3);
    EXPECT_EQ(std::pair(image.width, image.height), std::pair(3072, 2048));
    CRawImageFile stored(NamedFile("four.qvx"));
    EXPECT_FALSE(stored.IsUnprocessedCapture());
    EXPECT_TRUE(stored.ReadSourceInfo()->GetCaptureInfo()->m_nFlags & kProcessingDone);
    // A piece of 16 MiB ends after about 910 rows, so these rows come from the first, second and
    // third piece.
    for (const int row : {10, 1000, 2000})
        EXPECT_THAT(ReadMainImage(stored, 3 * (3072 * row + 100), 3), isBalanced);

    ASSERT_EQ(camera.LoadCaptureFromFile(planes, &stored), kOK);
    camera.SetPreviewGains(planes, 1, 1, 1);
    // Writing the raw capture back undoes the development, and the file counts as unprocessed
    // again.
    ASSERT_EQ(camera.WriteCaptureToFile(planes, &stored, nullptr), kOK);
    EXPECT_TRUE(stored.IsUnprocessedCapture());
    // The user goes on working with the file while it is developed.
    file.SetIPTCTag(CTagIPTC::kApplicationRecord, CTagIPTC::kCaption, "Meanwhile");
    ASSERT_EQ(file.SaveIPTC(), RawFileStatus::kOK);
    ASSERT_TRUE(camera.RenderRawFile({}, stored, nullptr, nullptr, nullptr));
    // The stored object was opened before the caption was saved. Development must therefore keep
    // what is in the file by now, not what that object read earlier.
    EXPECT_EQ(CRawImageFile(NamedFile("four.qvx")).GetIPTCTag(CTagIPTC::kCaption).GetText(), "Meanwhile");
    EXPECT_EQ(stored.GetWidth(), 3072);
    EXPECT_NEAR(ReadMainImage(stored, 3 * (3072 * 1000 + 100), 1)[0], 0x1234, 20);
}

TEST_F(CameraTest, ADevelopmentIsNotWrittenIntoAFileThatHoldsAnotherCaptureByThen) {
    // Replaces the file while it is being developed. The exchange empties the optional, so this
    // happens at the first check and not again.
    struct Intruder : CProgress {
        bool CheckCancel() override {
            if (const std::optional<TestCapture> capture = std::exchange(other, {})) {
                gStreamFactory->RemoveFile(NamedFile("a.qvx"));
                capture->Write(NamedFile("a.qvx"));
            }
            return false;
        }
        std::optional<TestCapture> other;
    };
    // The first replacement equals the original and has to be accepted. The others differ in their
    // samples, their time or one level, and each difference alone must stop the result from being
    // written.
    std::vector<TestCapture> others(4);
    others[1].samples = MakeSamples(others[1].samples.size(), 77);
    others[2].source.SetDateTime(CDateTime(2005, 11, 30, 14, 6, 30));
    others[3].GetCapture().m_BufferInfo.m_fLevel[0] = 1.5f;
    for (std::size_t i = 0; i < others.size(); ++i) {
        gStreamFactory->RemoveFile(NamedFile("a.qvx"));
        TestCapture().Write(NamedFile("a.qvx"));
        CRawImageFile file(NamedFile("a.qvx"));
        Intruder progress;
        progress.other = others[i];
        EXPECT_EQ(camera.RenderRawFile({}, file, &progress, nullptr, nullptr), i == 0) << i;
        // A developed file is 40 wide; the replaced one must keep its 8.
        EXPECT_EQ(CRawImageFile(NamedFile("a.qvx")).GetWidth(), i == 0 ? 40 : 8) << i;
    }
}

TEST_F(CameraTest, TheMaskedMarginsLeaveNoTraceInTheDevelopedPicture) {
    TestCapture capture;
    for (std::int32_t i = 0; i < std::ssize(capture.samples); ++i) {
        // Leaves an even area of 40 by 30 samples, columns 3 to 42 and rows 6 to 35, in rows of
        // 50. The black margin would darken the picture's edge if interpolation used it.
        const bool isMasked = i / 50 < 6 || i / 50 >= 36 || i % 50 < 3 || i % 50 >= 43;
        capture.samples[i] = isMasked ? 0 : 9000;
    }
    capture.Write(NamedFile("even.qvx"));
    CRawImageFile file(NamedFile("even.qvx"));
    std::vector<std::uint16_t> pixels(3 * 40 * 30);
    for (const std::uint8_t options : {7, 40, 64}) {
        preferences.m_nDemosaicOptions = options;
        ASSERT_TRUE(camera.RenderRawRegion(pixels, file, {0, 0, 40, 30}));
        // Compares each value with the same channel of the pixel at 20, 15, far from the edges.
        // The plus sign before options prints a number instead of a character.
        for (std::int32_t i = 0; i < std::ssize(pixels); ++i)
            ASSERT_NEAR(pixels[i], pixels[3 * (40 * 15 + 20) + i % 3], 20) << +options << ", pixel " << i / 3;
    }
}

// Colours change, samples are saturated, and blue's places are measured, all over the picture.
std::uint16_t MakeScene(std::int32_t x, std::int32_t y, std::int32_t channel) {
    // Saturates scattered patches of 7 by 5 pixels, the first at the origin, where the sum is 0.
    // Elsewhere the value is at most 56000 + 250, so it fits in 16 bits.
    if ((x / 7 * 31 + y / 5 * 17) % 211 == 0) return 65535;
    constexpr double colors[][3] = {{1, 1, 1}, {1, 0.3, 0.2}, {0.3, 0.8, 0.3}, {0.2, 0.3, 1}};
    const double light = std::sin((x * x + y * y) * 0.003) > 0 ? 56000 : 14000;
    return static_cast<std::uint16_t>(colors[(x / 90 + y / 70) % 4][channel] * light + x * y % 251);
}

// Whatever the interpolation and the filters see beside it, and measure in the whole.
TEST_F(CameraTest, ARegionHasThePixelsThatItHasInTheWholePicture) {
    constexpr std::int32_t sensorWidth = 430, sensorHeight = 410;
    const struct {
        std::int16_t shots;
        std::int32_t sensor;
        float rotation;
    } cases[] = {{1, kSensor6M, 0}, {1, kSensor22M, 90}, {1, kSensor16M, 180}, {1, kSensor22M, 270},
                 {4, kSensor6M, 0}, {4, kSensor22M, 90}, {16, kSensor6M, 0},   {16, kSensor22M, 270}};
    for (const auto& [shots, sensor, rotation] : cases) {
        SCOPED_TRACE(testing::Message() << shots << " shots, turned by " << rotation);
        TestCapture capture(sensorWidth, sensorHeight);
        CRawCaptureInfo& record = capture.GetCapture();
        record.m_BufferInfo.m_nShotKind = shots;
        record.m_nBackClass = sensor;
        record.m_fRotation = rotation;
        const std::int32_t width = record.RawBufferOutputWidth(), height = record.RawBufferOutputHeight();
        // A single shot has one sample for each place on the sensor, margins included. A series
        // has three samples for each pixel of the output and no margins.
        const std::int32_t columns = shots == 1 ? sensorWidth : 3 * width;
        capture.samples.resize(std::size_t(columns) * (shots == 1 ? sensorHeight : height));
        for (std::int32_t i = 0; i < std::ssize(capture.samples); ++i) {
            const std::int32_t x = i % columns, y = i / columns;
            // For a single shot the sum of the parities picks the channel, so 1 occurs twice in
            // each 2 by 2 cell. For a series x counts samples, so it is divided by three to get
            // the pixel.
            capture.samples[i] = shots == 1 ? MakeScene(x, y, x % 2 + y % 2) : MakeScene(x / 3, y, x % 3);
        }
        files.RemoveFile(NamedFile("a.qvx"));
        capture.Write(NamedFile("a.qvx"));
        CRawImageFile file(NamedFile("a.qvx"));
        CBitMap32Buffer clipped(width, height);
        // Marks every 31st pixel as clipped, so that the treatment of burnt-out places is compared
        // as well.
        for (std::int32_t i = 0; i < width * height; i += 31)
            clipped.SetBit(i % width, i / width);
        ASSERT_EQ(file.WriteBurnoutBuffer(clipped), RawFileStatus::kOK);

        std::vector<std::uint16_t> whole(std::size_t{3} * width * height);
        ASSERT_TRUE(camera.RenderRawFile(whole, file, nullptr, nullptr, nullptr));
        // One region inside the picture, one at its left and bottom edges, one at its top and
        // right edges, and one of a single pixel, where everything an interpolation needs lies
        // outside.
        for (const CXRect& region : {CXRect(101, 150, 252, 301), CXRect(0, 200, 133, height),
                                     CXRect(180, 0, width, 95), CXRect(77, 333, 78, 334)}) {
            std::vector<std::uint16_t> part(3 * region.Area());
            ASSERT_TRUE(camera.RenderRawFile(part, file, nullptr, nullptr, &region));
            for (std::int32_t row = 0; row < region.Height(); ++row) {
                const auto line = part.begin() + std::ptrdiff_t{3} * row * region.Width();
                const auto inWhole =
                    whole.begin() + std::ptrdiff_t{3} * ((region.m_top + row) * width + region.m_left);
                // The values must be identical, with no tolerance, or the seams between separately
                // rendered regions would show.
                ASSERT_TRUE(std::equal(line, line + 3 * region.Width(), inWhole))
                    << "row " << row << " of that from " << region.m_left << ", " << region.m_top;
            }
        }
    }
}

TEST_F(CameraTest, ThePixelsOfAVersion3CaptureAreNotSwappedLikeItsRawSamples) {
    TestCapture capture;
    capture.GetCapture().m_nFormatVersion = 3;
    capture.Write(NamedFile("old.qvx"));
    CRawImageFile file(NamedFile("old.qvx"));
    const std::vector<std::uint16_t> pixels = MakeSamples(8 * 6 * 3, 0x1234);
    std::int64_t copied = 0;
    file.Open(CRawImageFile::kReadWrite);
    // With no practical limit on the size, the pixels go in as one chunk. The counter starts at 0
    // for the beginning of the image.
    CopyImageChunkToRawFile(file, pixels, INT64_MAX, copied);
    file.Close();
    EXPECT_EQ(ReadMainImage(file, 0, pixels.size()), pixels);
}

TEST_F(CameraTest, ASeriesWhoseLightChangesIsKeptButNotDeveloped) {
    StartForCapture();
    preferences.m_fMotionThreshold = 1;
    onCommand = [&](const Cdb&) {
        // The third of the four exposures gets 3000 instead of 4000. The hook runs before the
        // fixture fills the block, so the new level already applies to it.
        level = back.Find(back.kExpose).size() == 3 ? 3000 : 4000;
        return ScsiStatus::Good;
    };
    // Taking the series still succeeds, and the changed light is reported through the capture's
    // own result and again when it is to be developed.
    EXPECT_EQ(camera.Capture(planes, CaptureType::kFourShot, nullptr, 12, nullptr), kOK);
    EXPECT_EQ(camera.GetCaptureInfo().GetResult(), CaptureState::kLightChanged);
    EXPECT_EQ(camera.CreateFull(nullptr, 1), CaptureState::kLightChanged);
}

TEST_F(CameraTest, AStoredCaptureMustFitThePlanesAndItsOwnSamples) {
    const auto load = [&](const char* name, std::int32_t height, std::int16_t shots, std::size_t missing) {
        TestCapture capture(50, height);
        capture.GetCapture().m_nBackClass = 4;
        capture.GetCapture().m_BufferInfo.m_nShotKind = shots;
        // A series stores three samples for each place. The count is therefore right for the 5
        // shots below, which fail because of their number alone.
        capture.samples.resize(capture.samples.size() * (shots > 1 ? 3 : 1) - missing);
        capture.Write(NamedFile(name));
        CRawImageFile file(NamedFile(name));
        return camera.LoadCaptureFromFile(planes, &file);
    };
    EXPECT_EQ(load("good", 40, 1, 0), kOK);
    EXPECT_EQ(camera.GetRawProcessor()->GetRawPlane()[1], 260);
    EXPECT_EQ(load("large", 41, 1, 0), kFailed);
    EXPECT_EQ(load("short", 40, 1, 1), kFailed);
    EXPECT_EQ(load("odd", 40, 5, 0), kFailed);
}

// A back may begin its numbers anew.
TEST_F(CameraTest, ACaptureIsNotTakenForAnotherOneWithItsNumber) {
    // Both captures differ in their samples and in the second of their time. If the second load
    // relied on the number alone, it could keep the samples already in the plane and return 260
    // instead of 900.
    const auto load = [&](std::uint16_t level, std::uint8_t second) {
        TestCapture capture;
        capture.GetCapture().m_nBackClass = 4;
        capture.source.SetDateTime(CDateTime(2005, 11, 30, 14, 5, second));
        capture.samples.assign(capture.samples.size(), level);
        capture.Write(NamedFile("a"));
        CRawImageFile file(NamedFile("a"));
        EXPECT_EQ(camera.LoadCaptureFromFile(planes, &file), kOK);
        return camera.GetRawProcessor()->GetRawPlane()[1];
    };
    EXPECT_EQ(load(260, 1), 260);
    EXPECT_EQ(load(900, 2), 900);
}

TEST_F(CameraTest, EstimatesTheFileSize) {
    ASSERT_TRUE(camera.SetSensorVariant(planes, 2, true));
    EXPECT_EQ(camera.EstimateCaptureFileSize(kSingle),
              180026 + 384 * 2048 + 12'854'400 + 3072 * 2048 * 6 + 1252);
    EXPECT_EQ(camera.EstimateCaptureFileSize(CaptureType::kSixteenShot),
              180026 + 768 * 4096 + 6144 * 4096 * 12 + 1252);
}

TEST(CaptureThumbnail, TakesTheCentreOfEachCell) {
    std::vector<std::uint16_t> samples(1200 * 8 * 3);
    // The width of 1200 is reduced by four to 300, so the last cell starts at column 1196 and row
    // 4, and its centre is at 1198, 6.
    std::ranges::copy(std::array{65535, 65534, 256}, &samples[(6 * 1200 + 1198) * 3]);
    const CaptureThumbnail thumbnail = MakeThumbnail({samples, 1200, 8});
    EXPECT_EQ(std::pair(thumbnail.width, thumbnail.height), std::pair(300, 2));
    // Each value keeps its low byte: 65534 gives 254 and 256 gives 0.
    EXPECT_THAT(std::span(thumbnail.rgb).last(3), ElementsAre(255, 254, 0));
    // One column more than 300 already forces a reduction, and a single row divided by it leaves
    // none. A picture of 20 by 10 is not enlarged.
    EXPECT_EQ(MakeThumbnail({samples, 301, 1}).height, 0);
    EXPECT_EQ(MakeThumbnail({samples, 20, 10}).width, 20);
}

TEST(DebugFiles, AreNamedAfterTheCapture) {
    // The prefix goes in front of the capture's name and the extension is replaced. A capture
    // named as temporary gets an empty name.
    EXPECT_EQ(MakeDebugFileSpec(NamedFile("Job 001.qvx"), "BLK", "raw").GetName(), "BLKJob 001.raw");
    EXPECT_EQ(MakeDebugFileSpec(NamedFile("*temp*"), "BLK", "raw").GetName(), "");
}

}  // namespace
