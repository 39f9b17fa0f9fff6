/*
 * Checks how the camera identifies backs, sizes its raw buffer, keeps local copies of calibration
 * files, follows a back's status and reads live video. The tests change the scripted back's
 * replies or fail chosen commands, then look at the camera's state, the commands sent and the
 * files in memory. Start-up comes first in most of them, because the files are fetched there and
 * polling depends on it. Two tests need no camera: they check the byte layout of the black file's
 * header and the cutting of a dark frame.
 */
#include "engine/camera/calibration/back_dark_frame.h"
#include "engine/camera/calibration/black_file.h"
#include "engine/camera/live_video/back_live_video.h"
#include "engine/camera/protocol/back_file_header.h"
#include "tests/engine/camera/device/camera_fixture.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

// Reads from the start wherever the stream stood, and leaves it at its end.
Bytes ReadAll(CStream& stream) {
    Bytes bytes(stream.GetSize());
    stream.Seek(0);
    stream.Read(bytes.data(), static_cast<std::int32_t>(bytes.size()));
    return bytes;
}

TEST_F(CameraTest, NamesADeviceAndGoesBackToItsOwn) {
    camera.AttachInterface(&back, false);
    ScriptedBankBack other;
    other.SetDeviceID({0, 3});
    InquiryData inquiry{};
    // An inquiry that is all zeros identifies nothing. CheckDevice has to fill it first.
    EXPECT_FALSE(camera.IdentifyDevice(inquiry, other));
    other.CheckDevice(inquiry);
    const BackName name = camera.IdentifyDevice(inquiry, other).value();
    EXPECT_EQ(name.serial + " " + name.family, "SV00012345 Solvane");
    // Asking about another device must not make it the camera's own.
    EXPECT_EQ(camera.GetTransport(), &back);
    EXPECT_EQ(camera.GetSerialName().serial, "20123_3");
    EXPECT_EQ(camera.ComposeBackName(false, "Name", "Model"), "CcName Model");
    EXPECT_EQ(camera.ComposeBackName(true, "In Boot Mode 1", "Model"), "");
}

TEST_F(CameraTest, TheFirstRawSizeIsTheLargest) {
    bool recreated = false;
    // The limit set here is the number of samples, 100 * 80 = 8000, not either side. 101 by 80 is
    // 8080 and refused, leaving the old size in place, while 80 by 90 is 7200 and fits although it
    // has more rows.
    ASSERT_TRUE(camera.SetRawSize(100, 80, recreated));
    camera.SetColorTemperature(-4);
    EXPECT_FALSE(camera.SetRawSize(101, 80, recreated));
    EXPECT_EQ(camera.GetRawProcessor()->GetWidth(), 100);
    EXPECT_TRUE(camera.SetRawSize(80, 90, recreated));
    EXPECT_TRUE(recreated);
    EXPECT_EQ(camera.GetColorTemperature(), 3200);
    // Gains out of range are replaced by 1 rather than cut to the nearest limit: 0.005 and 150
    // both become 1, while 0.01 is still accepted.
    camera.SetPreviewGains(planes, 0.005f, 0.01f, 150);
    EXPECT_THAT(*camera.GetPreviewGains(), ElementsAre(1.0f, 0.01f, 1.0f));
    // The scale is kept in the processor's gains, where 200 shows as 4.4 in the middle one, and it
    // is read back with a little rounding.
    camera.SetExposureScale(200);
    EXPECT_NEAR(camera.GetRawProcessor()->GetGains()[1], 4.4, 1e-6);
    EXPECT_NEAR(camera.GetExposureScale(), 200, 1e-3);
}

// The back sends 14-bit values packed without gaps, so four of them take 7 bytes. The local copy
// spreads them to 16 bits each, moved up by two: 0x2000 becomes 0x8000, 0x0001 becomes 0x0004,
// 0x3FFF becomes 0xFFFC and 0x1234 becomes 0x48D0.
TEST_F(CameraTest, CopiesAndUnpacksAGainMapOnceAndNeverKeepsHalfOfOne) {
    BackFileHeader header = MakeCalibrationFileHeader(BackFile::kGainMap, 6, 0, 7);
    header[24] = 3;
    back.files[0] = {header.begin(), header.end()};
    // 0x2000, 0x0001, 0x3FFF and 0x1234.
    back.files[0].insert(back.files[0].end(), {0x80, 0x00, 0x00, 0x1F, 0xFF, 0xD2, 0x34});
    Start(back);
    Bytes copy = ReadAll(GetFile(CalibrationFile::kOldGainMap));
    // The copied header has to describe the unpacked data, so its length is now 8 instead of 7 and
    // byte 24 is 1 instead of 3. The data starts after 32 header bytes.
    EXPECT_EQ(copy.at(19), 8);
    EXPECT_EQ(copy.at(24), 1);
    EXPECT_THAT(std::span(copy).subspan(32), ElementsAre(0x80, 0x00, 0x00, 0x04, 0xFF, 0xFC, 0x48, 0xD0));

    // Repeats the two initialization calls of Start for a camera that has forgotten its start-up,
    // but still has its files.
    const auto startAgain = [&] {
        back.sent.clear();
        camera.ForgetStartUp();
        camera.InitializeBack(planes, nullptr);
        camera.InitializeBack(planes, nullptr);
    };
    startAgain();
    // The header on the back is unchanged, so the copy is still valid and nothing is fetched
    // again.
    EXPECT_THAT(back.Find(back.kSelectFile), IsEmpty());

    // One changed header byte makes the copy out of date. The camera has to read the back's
    // information again to notice it.
    ++back.files[0][14];
    ASSERT_EQ(camera.GetProtocol()->ReadBackInfo(), BackResult::kOK);
    onCommand = [&](const Cdb& cdb) {
        // Only a read of the 7 packed bytes fails, so the header still arrives. Afterwards neither
        // a partial file nor the outdated copy may be opened.
        return back.GetOldCode(cdb) == back.kFileData && cdb[4] == 7 ? ScsiStatus::Failed : ScsiStatus::Good;
    };
    startAgain();
    EXPECT_FALSE(camera.OpenCalibrationFile(CCamera::kConnectedBack, CalibrationFile::kOldGainMap,
                                            CalibrationFileUse::kFetch));
}

TEST_F(CameraTest, TakesTheBlackReferenceOnceAndThenReadsItsFile) {
    Start(back);
    ASSERT_EQ(camera.PollBackStatus(), BackStatus::kNeedsBlackReference);
    onCommand = [&](const Cdb& cdb) {
        return back.GetOldCode(cdb) == back.kImageData ? ScsiStatus::Failed : ScsiStatus::Good;
    };
    camera.PrepareBlackCalibration(planes, nullptr);
    // A failed shot must not count as a reference, and the normal exposure time has to be back in
    // place.
    EXPECT_FALSE(camera.HasBlackReference());
    EXPECT_EQ(camera.GetProtocol()->GetExposureTime(), 125u);

    onCommand = {};
    back.sent.clear();
    camera.PrepareBlackCalibration(planes, nullptr);
    EXPECT_TRUE(camera.HasBlackReference());
    ASSERT_THAT(back.Find(0xE602), SizeIs(3));
    // 0x3A98 with its low byte first is 15000.
    EXPECT_THAT(back.Find(0xE602)[0].data, ElementsAre(0x98, 0x3A, 0, 0, 1));
    // 3120 * 2060 samples of two bytes and a header of 256 bytes, 12854656 in all.
    EXPECT_EQ(GetFile(CalibrationFile::kBlackReference).GetSize(), 3120 * 2060 * 2 + 256);

    // This clears the mark but not the file. Preparing again must find the file and make no
    // exposure.
    camera.RecordBlackReference(false);
    back.sent.clear();
    camera.PrepareBlackCalibration(planes, nullptr);
    EXPECT_THAT(back.Find(back.kExpose), IsEmpty());
    EXPECT_EQ(camera.PollBackStatus(), BackStatus::kReady);

    // While another back's capture is developed, the poll leaves the planes alone.
    bool recreated = false;
    ASSERT_TRUE(camera.SetRawSize(100, 80, recreated));
    clock.Advance(100);
    EXPECT_EQ(camera.PollBackStatus(), BackStatus::kReady);
    EXPECT_EQ(camera.GetRawProcessor()->GetWidth(), 100);
    ASSERT_TRUE(camera.PrepareCapture(planes, CaptureType::kSingleShot));
    EXPECT_TRUE(camera.HasBlackReference());

    // A single missing byte is enough for the file to be refused.
    GetFile(CalibrationFile::kBlackReference).SetLength(3120 * 2060 * 2 + 255);
    EXPECT_FALSE(camera.OpenCalibrationFile(CCamera::kConnectedBack, CalibrationFile::kBlackReference,
                                            CalibrationFileUse::kFetch));
}

TEST(BlackFile, HeaderHoldsItsRecordForOneBackAndMode) {
    const BlackFileKey key{DarkCorrection::kScaledBlackShot, 20123, 3};
    const BlackHeaderBytes header = MakeBlackHeader(
        key, {2005, 11, 30, 14, 5, 59}, {3120, 2060, 26, 22, 6, 5}, {17, -2, 300, {{1047, 2, 3, 4, 5}}});
    // Fields are little endian. The negative value -2 is stored as 0xFFFE, and at 92 comes the
    // number of ramps, followed by five 16-bit values for each from 94 on. The last four numbers
    // of the frame description are stored in another order than they are passed: 6, 26, 5, 22.
    for (const auto& [offset, value] : {std::pair{8, 12u},
                                        {12, 2005u},
                                        {28, 6u},
                                        {32, 26u},
                                        {36, 5u},
                                        {40, 22u},
                                        {44, 20123u},
                                        {56, 17u},
                                        {60, 15000u},
                                        {62, 0xFFFEu},
                                        {64, 300u},
                                        {92, 1u},
                                        {94, 1047u},
                                        {102, 5u}}) {
        EXPECT_EQ(ReadLittleEndian(header, offset, 2), value) << offset;
    }
    BlackShotRecord record;
    ASSERT_TRUE(ParseBlackHeader(header, key, record));
    EXPECT_THAT(record.ramps, ElementsAre(ColumnRamp{1047, 2, 3, 4, 5}));
    // The header is valid, but belongs to another mode here and to another last key value in the
    // next line. Either difference must reject it.
    EXPECT_FALSE(ParseBlackHeader(header, {DarkCorrection::kBlackShotWithSmear, 20123, 3}, record));
    EXPECT_FALSE(ParseBlackHeader(header, {key.mode, 20123, 4}, record));
}

// The frame has two rows of three samples, while a band row has 4090. The frame's second row, 4 5
// 6, lands in the band's third row from column 2 on, with zeros around it. A band that lies wholly
// outside the frame is empty instead of all zeros.
TEST(BackDarkFrame, BandIsClippedToTheFrame) {
    const std::vector<std::uint16_t> frame{1, 2, 3, 4, 5, 6};
    const auto band =
        CBackDarkFrame::CutBand(frame, {.stride = 3, .firstColumn = 0, .firstRow = 5, .lastRow = 30000});
    ASSERT_THAT(band, SizeIs(3 * 4090));
    EXPECT_THAT(std::span(band).subspan(2 * 4090, 6), ElementsAre(0, 0, 4, 5, 6, 0));
    EXPECT_THAT(CBackDarkFrame::CutBand(frame, {.stride = 3, .firstRow = 500, .lastRow = 600}), IsEmpty());
}

TEST_F(CameraTest, PollFollowsABankBack) {
    preferences.m_bBlackShotAtStart = false;
    ScriptedBankBack bank;
    Start(bank);
    EXPECT_EQ(bank.Get(0x21, 8, 2), 2000u);
    // The status word has the states in its lower half and the bits in its upper one, so a poll
    // with 0x0301 and 2 puts 0x00020301. Without 0x0200 the back is not idle, and without 0x0100
    // as well it is not ready.
    const auto poll = [&](std::uint32_t states, std::uint32_t bits) {
        clock.Advance(100);
        bank.Put(0x21, 4, 4, bits << 16 | states);
        return camera.PollBackStatus();
    };
    // Body code and exposure scale are set on the back itself. The next poll takes them over and
    // reports that once, before it reports ready.
    bank.Put(0x2C, 4, 1, 131);
    bank.Put(0x2C, 9, 2, 200);
    // This back has no calibration to copy, so its first restart has been dealt with already.
    EXPECT_EQ(poll(0x0301, 0), BackStatus::kSettingsTakenOver);
    EXPECT_EQ(poll(0x0301, 0), BackStatus::kReady);
    EXPECT_EQ(camera.GetCameraBody(), 131);
    EXPECT_NEAR(camera.GetExposureScale(), 200, 1e-3);
    EXPECT_EQ(camera.GetBackStatus(), BackStatus::kReady);
    EXPECT_EQ(poll(0x0301, 2), BackStatus::kImageWaiting);
    EXPECT_EQ(poll(0x0101, 0), BackStatus::kNotIdle);
    EXPECT_EQ(poll(0x0001, 0), BackStatus::kNotReady);
    camera.GetProtocol()->DiscardStoredImages();
    // A change in this bank makes the camera treat the back as one that has to be initialized
    // again.
    bank.Put(0x24, 88, 4, 54321);
    EXPECT_EQ(poll(0x0301, 0), BackStatus::kNeedsInitialization);
    camera.InitializeBack(planes, nullptr);
    bank.onCommand = [](auto&, auto) { return ScsiStatus::Failed; };
    EXPECT_EQ(poll(0x0301, 0), BackStatus::kNoBack);
}

TEST_F(CameraTest, LiveFramesComeInChunksAndFitThePlane) {
    StartForCapture();
    camera.GetLiveVideo().SetLiveEvenBinning(false, false);
    EXPECT_FALSE(camera.ConfigureLiveVideo({.binning = 2, .rows = 1, .columns = 1}));
    // Starting at row 1985 leaves only 63 of the 2048 rows.
    EXPECT_FALSE(camera.ConfigureLiveVideo({.firstRow = 2048 - 63, .rows = 1, .columns = 1}));
    ASSERT_TRUE(camera.ConfigureLiveVideo(
        {.detail = true, .firstRow = 103, .firstColumn = 261, .rows = 64, .columns = 80}));
    // After three leading bytes come first row, first column, end row and end column, low byte
    // first. 103 is rounded down to 100 and 261 to 260; adding 64 and 80 gives the ends 164 and
    // 340, the latter sent as 84, 1.
    EXPECT_THAT(std::span(back.sent.back().data).first(11),
                ElementsAre(2, 0, 2, 100, 0, 4, 1, 164, 0, 84, 1));

    ASSERT_TRUE(camera.SwitchLiveVideoOn(planes));
    EXPECT_EQ(camera.Capture(planes, CaptureType::kSingleShot, nullptr, 12, nullptr),
              CaptureResult::kNotPossible);
    // A frame of 64 * 80 samples has 10240 bytes, far more than a block now holds. Reading it is
    // spread over seven calls, and only the last one converts the picture.
    back.maxBlockSize = 1000;
    Bytes picture(64 * 80 * 4);
    std::string rate;
    for (int frame = 0; frame < 2; ++frame) {
        // A rate needs the time between two frames, so after the first one the text is still
        // empty.
        EXPECT_EQ(rate, "");
        clock.Advance(100);
        back.replies[back.kStatus] = {0, 0, 0, 1, 1, 3};
        for (int chunk = 0; chunk < 6; ++chunk)
            ASSERT_EQ(camera.ReadLiveFrame(planes, true, picture.data(), 320, &rate), LiveFrame::kNothingNew);
        ASSERT_EQ(camera.ReadLiveFrame(planes, true, picture.data(), 320, &rate), LiveFrame::kConverted);
    }
    EXPECT_THAT(rate, testing::MatchesRegex("[0-9]\\.[0-9] fps"));
    EXPECT_EQ(back.Find(back.kImageData).back().length, 120u);
    // The last byte of the frame is the second byte of 0x1234, so the plane is filled to its end
    // and keeps the order in which the back sent the bytes.
    EXPECT_EQ(AsBytes(camera.GetRawProcessor()->GetRawPlane())[2 * 64 * 80 - 1], 0x34);

    // 3000 by 3000 is 9000000 samples, more than the 6427200 of a full 3120 by 2060 frame. The
    // camera must not even ask for such a picture.
    ASSERT_TRUE(camera.ConfigureLiveVideo({.detail = true, .rows = 3000, .columns = 3000}));
    back.replies[back.kStatus] = {0, 0, 0, 1, 1, 3};
    back.sent.clear();
    EXPECT_EQ(camera.ReadLiveFrame(planes, true, nullptr, 0, nullptr), LiveFrame::kNothingNew);
    EXPECT_THAT(back.Find(back.kImageData), IsEmpty());
}

}  // namespace
