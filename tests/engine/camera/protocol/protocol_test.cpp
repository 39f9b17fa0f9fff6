#include <gmock/gmock.h>

#include "engine/camera/capture/image_download.h"
#include "engine/camera/protocol/back_file_header.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/camera/protocol/inquiry.h"
#include "engine/pipeline/live_video/live_video_params.h"
#include "tests/support/engine/memory_stream_factory.h"
#include "tests/support/engine/scripted_back.h"
#include "tests/support/test_clock.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;
using enum BackResult;

Bytes ToBytes(std::string_view text) {
    return {text.begin(), text.end()};
}

template <class Back>
class ProtocolTest : public testing::Test {
protected:
    void Attach() {
        protocol.SetInterface(&back);
        ASSERT_EQ(protocol.InitializeBack(0), kOK);
        back.sent.clear();
    }

    // About to wrap around.
    TestClock clock{0xFFFFFF00};
    MemoryStreamFactory files;
    Back back;
    CCameraBackProtocol protocol;
};
using OldBack = ProtocolTest<ScriptedOldBack>;
using BankBack = ProtocolTest<ScriptedBankBack>;

TEST(Inquiry, TellsTheTypeOfBack) {
    const std::pair<std::string, std::optional<BackType>> cases[] = {
        {"Brant ekVardelle 6190CPU", BackType::kOld},
        {"BrantvekVardelle Family.", BackType::kOldBoot},
        {"BrantvekVardelle 6190CP", std::nullopt},
        {"Tavrin  Solvane         0099", BackType::kBankBoot},
        {"Tavrin  Solvane         R135", BackType::kBank},
        {"Tavrin  Solvane         ", BackType::kBankBoot},
        {"Tavrin  DIGITAL-RUKBACK 0135", BackType::kEdition},
        {"MARLO   DIGITAL-RUKBACK 013", std::nullopt}};
    for (const auto& [text, type] : cases)
        EXPECT_EQ(GetBackTypeOfInquiry(ToBytes("--------" + text)), type) << text;
}

TEST(AdcCodes, EncodeGainAndOffset) {
    using Protocol = CCameraBackProtocol;
    for (const auto& [gain, code] : {std::pair{1.0, 0}, {5.5, 512}, {12.0, 1023}})
        EXPECT_EQ(Protocol::EncodeGain(gain), code);
    for (const auto& [offset, code] :
         {std::pair{0.0, 0}, {-300.0, 0x2AA}, {260.0, 0x119}, {-900.0, 0x3FF}, {900.0, 0x17F}}) {
        EXPECT_EQ(Protocol::EncodeOffset(offset), code);
    }
}

TEST_F(OldBack, ReadsItsRecords) {
    WriteLittleEndian(back.replies[back.kInfoBlock], 112, 4, 64 << 16 | 0x1C0);
    back.replies[back.kInfoBlock][88] = 4;
    Attach();
    EXPECT_EQ(protocol.GetControllerSerial(), 0x0102u);
    EXPECT_EQ(protocol.GetControllerFirmware(), 6050u);
    EXPECT_EQ(protocol.GetSerialNumber(), 20123u);
    EXPECT_EQ(protocol.GetFirmwareVersion(), 3);
    EXPECT_EQ(protocol.GetFirmwareClass(), 662);
    EXPECT_EQ(protocol.GetBackModel(), 4);
    EXPECT_EQ(protocol.GetOrientationAngle(), 180);
    EXPECT_EQ(protocol.DecodeOffset(), 50);
    EXPECT_EQ(protocol.GetLevelFactor(), 1.5625);
    EXPECT_EQ(protocol.GetImageByteCount(), 12'854'400u);

    back.replies[back.kInfoBlock][82] ^= 1;
    EXPECT_EQ(protocol.ReadBackInfo(), kFailed);
    EXPECT_EQ(protocol.GetSerialNumber(), 0u);
}

TEST_F(OldBack, PacesRetriesAndResendsCommands) {
    Attach();
    EXPECT_EQ(protocol.SendNumberedCommand(66), kNotInFirmware);
    EXPECT_EQ(protocol.SendNumberedCommand(33), kOutOfRange);
    int failures = 0;
    ScsiStatus failure{0xE10A};
    back.onCommand = [&](auto&, auto) { return failures-- > 0 ? failure : ScsiStatus::Good; };
    failures = 9;
    const std::uint64_t start = clock.GetMilliseconds();
    EXPECT_EQ(protocol.SendNumberedCommand(kOldReset), kOK);
    EXPECT_EQ(clock.GetMilliseconds() - start, 10 * 17u);
    failures = 10;
    EXPECT_EQ(protocol.SendNumberedCommand(kOldReset), kFailed);

    failure = ScsiStatus::CheckCondition;
    failures = 1;
    EXPECT_EQ(protocol.SendNumberedCommand(kOldReset), kFailed);
    failure = ScsiStatus::Busy;
    failures = 3;
    EXPECT_EQ(protocol.SendNumberedCommand(kOldReset), kBusy);
    EXPECT_EQ(protocol.SendNumberedCommand(kOldReset, {}, false, true), kRunning);
    EXPECT_TRUE(protocol.IsBusy());
    EXPECT_FALSE(protocol.IsBusy());
    EXPECT_EQ(protocol.GetAsyncResult(), kOK);
}

TEST_F(OldBack, TraceGoesToItsFileWhenTheRingIsFull) {
    Attach();
    const auto readTrace = [&] {
        const auto file = files.OpenFirmwareFile("CameraHW");
        return file->ReadString();
    };
    protocol.SetTraceEnabled(true);
    Bytes data{0xAB, 0xCD};
    for (int i = 0; i < 512; ++i)
        (void)protocol.SendNumberedCommand(kOldAperture, data);
    EXPECT_EQ(readTrace(), "Start\r");
    (void)protocol.SendNumberedCommand(kOldReset);
    EXPECT_EQ(readTrace().size(), 6 + 512 * 11u);
    protocol.SetTraceEnabled(false);
    EXPECT_THAT(readTrace(), testing::EndsWith("0x0eabcd00\r0x01000000\rStop\r"));
}

TEST_F(OldBack, DecodesItsStatus) {
    Attach();
    const std::tuple<Bytes, int, int, int> cases[] = {{{3, 0, 40, 0, 2, 1}, 0x008, 40, 0},
                                                      {{0, 1, 5, 0, 2, 4}, 0x306, 100, 2},
                                                      {{0x45, 2, 0, 0, 0, 0}, 0x1A0, 0, 0},
                                                      {{2, 0, 0, 0, 0, 0}, 0x080, 0, 0}};
    BackStatusReport report;
    for (const auto& [bytes, flags, progress, ready] : cases) {
        clock.Advance(100);
        back.replies[back.kStatus] = bytes;
        ASSERT_EQ(protocol.GetStatus(100, report), kOK);
        EXPECT_EQ(std::tuple(report.flags, report.progress, report.ready),
                  std::tuple(flags, progress, ready));
    }
    back.sent.clear();
    back.replies[back.kStatus] = {0x10};
    clock.Advance(2499);
    (void)protocol.GetStatus(100, report);
    EXPECT_THAT(back.sent, IsEmpty());
    clock.Advance(1);
    (void)protocol.GetStatus(100, report);
    EXPECT_TRUE(report.Has(kBackRebooted));
    EXPECT_THAT(back.Find(0xE6AC), SizeIs(1));
}

TEST_F(OldBack, SendsTheExposureTimeAsItsFirmwareWantsIt) {
    const std::tuple<std::uint32_t, std::uint8_t, Bytes> cases[] = {
        {6050, 0x02, {0x40, 0x9C, 0, 0, 0}}, {5020, 0xD5, {0x40, 0x9C, 0, 0}}, {5030, 0x02, {0x75, 0x30}}};
    for (const auto& [firmware, code, data] : cases) {
        ScriptedOldBack other(firmware);
        CCameraBackProtocol otherProtocol;
        otherProtocol.SetInterface(&other);
        (void)otherProtocol.InitializeBack(0);
        otherProtocol.SetExposureTime(40000);
        other.sent.clear();
        EXPECT_EQ(otherProtocol.WriteShotSettings(BackShot::kSingle), kRunning);
        ASSERT_THAT(other.sent, SizeIs(2));
        EXPECT_EQ(other.sent[0].cdb, (Cdb{0x0A, 0xE6, 0, 0, static_cast<std::uint8_t>(data.size()), code}));
        EXPECT_EQ(other.sent[0].data, data);
        EXPECT_EQ(other.sent[1].cdb, (Cdb{0x08, 0xE6, 0, 0, 0, 0x90}));
    }
}

TEST_F(OldBack, ReadsCurvesAfterTheDefectListUnlessTheirSizeIsAbsurd) {
    const BackFileHeader header = MakeCalibrationFileHeader(BackFile::kDefectList, 5, 1, 6);
    Bytes& file = back.files[1] = {header.begin(), header.end()};
    file.resize(38);
    const Bytes curves{'C', 'u', 'r', 'v', 'e', 's', 0, 0,    0,    0,    0,    5, 0,
                       3,   0,   2,   0,   0,   0,   0, 0x12, 0x34, 0x56, 0x78, 9};
    file.insert(file.end(), curves.begin(), curves.end());
    Attach();
    EXPECT_EQ(protocol.GetInfo().files[1].year, 2000);
    EXPECT_THAT(protocol.GetInfo().curves.words, ElementsAre(3, 2));
    EXPECT_THAT(protocol.GetInfo().curves.values, ElementsAre(0x1234, 0x5678));

    file[38 + 8] = 0x7F;
    EXPECT_EQ(protocol.ReadBackInfo(), kOK);
    EXPECT_THAT(protocol.GetInfo().curves.values, IsEmpty());
}

TEST_F(OldBack, FileReadStopsAtItsFirstFailure) {
    Attach();
    back.maxBlockSize = 10;
    back.onCommand = [&](const Cdb& cdb, auto) {
        const bool fails = back.GetOldCode(cdb) == back.kFileData && back.Find(back.kFileData).size() == 2;
        return fails ? ScsiStatus::Failed : ScsiStatus::Good;
    };
    Bytes buffer(40);
    EXPECT_EQ(protocol.ReadBackFile(BackFile::kDefectList, buffer, 0x1020300), kFailed);
    EXPECT_THAT(back.Find(back.kSelectFile)[0].data, ElementsAre(0x11, 0x02, 0x03, 0x28));
    EXPECT_THAT(back.Find(back.kFileData), SizeIs(2));
    EXPECT_EQ(protocol.ReadBackFile(BackFile::kGainMap, {}, 100), kOK);
}

TEST_F(OldBack, SendsFirmwareInPaddedBlocks) {
    Attach();
    FirmwareDownload state;
    Bytes image = ToBytes("Stamp,code,6102");
    EXPECT_EQ(protocol.DownloadFirmwareImage(state, image, false, true, true), kOK);
    EXPECT_EQ(state.lastResult, kOutOfRange);
    EXPECT_THAT(back.sent, IsEmpty());

    image.resize(64 + 0x8000 + 2, 7);
    EXPECT_EQ(protocol.DownloadFirmwareImage(state, image, false, true, true), kRunning);
    EXPECT_EQ(protocol.DownloadFirmwareImage(state, {}, false, false, true), kOK);
    EXPECT_EQ(protocol.Finish(state.lastResult, 1000), kOK);
    ASSERT_THAT(back.sent, SizeIs(3));
    EXPECT_EQ(back.sent[0].cdb[5], 0x1A);
    EXPECT_EQ(back.sent[1].data[0], 7);
    EXPECT_EQ(back.sent[2].length, 0x8000u);
    EXPECT_THAT(std::span(back.sent[2].data).first(3), ElementsAre(7, 7, 0));
}

TEST_F(OldBack, ComparesFirmwareFilesWithoutReadingPastThem) {
    Attach();
    bool update = false;
    EXPECT_TRUE(protocol.CheckFirmwareFile(0, ToBytes("Stamp,code,6050"), update));
    EXPECT_FALSE(protocol.CheckFirmwareFile(0, ToBytes("Stamp,code,605"), update));
    EXPECT_TRUE(protocol.CheckFirmwareFile(0, {}, update));
    Bytes fpga = ToBytes("QuibFpga");
    EXPECT_FALSE(protocol.CheckFpgaFile(fpga));
    fpga.resize(18);
    fpga.insert(fpga.end(), {4, 5});
    EXPECT_TRUE(protocol.CheckFpgaFile(fpga));
}

TEST_F(OldBack, AsksAgainForABlockWithAWrongLength) {
    ScriptedOldBack verifying(6103);
    verifying.maxBlockSize = 8;
    protocol.SetInterface(&verifying);
    ASSERT_EQ(protocol.InitializeBack(0), kOK);
    std::uint32_t next = 0;
    int blocks = 0;
    verifying.onCommand = [&](const Cdb& cdb, std::span<std::uint8_t> data) {
        const bool isVerified = cdb[5] == 0x5A;
        if (cdb[5] == 0x59) next = ReadLittleEndian(data, 0, 4) / 2;
        if (!isVerified && cdb[5] != 0x92) return ScsiStatus::Good;
        const std::size_t end = data.size() - (isVerified ? 2 : 0);
        for (std::size_t i = 0; i < end; i += 2)
            WriteBigEndian(data, i, 2, 0x100 + next++);
        if (isVerified) WriteBigEndian(data, end, 2, ++blocks == 2 ? 0 : data.size());
        return ScsiStatus::Good;
    };
    ASSERT_EQ(protocol.Finish(protocol.WriteShotSettings(BackShot::kSingle), 100), kOK);
    std::vector<std::uint16_t> image(9);
    EXPECT_EQ(ReceiveImage(protocol, image, nullptr, [](std::size_t) {}), kOK);
    EXPECT_THAT(image, ElementsAre(0x100, 0x101, 0x102, 0x103, 0x104, 0x105, 0x106, 0x107, 0x108));
    EXPECT_THAT(verifying.Find(0xE659), SizeIs(1));
    EXPECT_EQ(verifying.sent.back().cdb[5], 0x93);
}

TEST_F(BankBack, AsksAgainForTheDiskThatItDidNotTellOfAtFirst) {
    Attach();
    ASSERT_EQ(protocol.GetIdentification().diskSectors, 0u);
    back.Put(0x27, 73, 4, 40000);
    protocol.ExtractImageDirectory();
    EXPECT_EQ(protocol.GetIdentification().diskSectors, 40000u);
}

TEST_F(BankBack, ReadsItsRecordsAndSurvivesABlockSizeOfZero) {
    back.Put(0x24, 115, 2, 1);
    Attach();
    EXPECT_EQ(protocol.GetSerialNumber(), 12345u);
    EXPECT_EQ(protocol.GetBackModel(), 8);
    EXPECT_EQ(protocol.GetImageByteCount(), 2048u * 16693);
    EXPECT_EQ(protocol.GetInfo().adcGain, 27);
    EXPECT_TRUE(protocol.CanTakePictures());
    EXPECT_TRUE(protocol.GetRemoteMode());

    back.Put(0x24, 111, 2, 5491);
    ASSERT_EQ(protocol.ReadBackInfo(), kOK);
    EXPECT_EQ(protocol.GetImageByteCount(), 2048u * 22189);
    back.Put(0x22, 4, 4, 0);
    ASSERT_EQ(protocol.ReadIdentification(), kOK);
    ASSERT_EQ(protocol.ReadBackInfo(), kOK);
    EXPECT_EQ(protocol.GetImageByteCount(), 0x2082800u);

    bool update = false;
    EXPECT_TRUE(protocol.CheckFirmwareFile(3, ToBytes("..Tavrin......Solvane............. R170   "), update));
    EXPECT_FALSE(protocol.CheckFirmwareFile(3, ToBytes("..Tavrin......Solvane............. R170"), update));
}

TEST_F(BankBack, VendorCommandsHaveTheirBytes) {
    Attach();
    Bytes data(0x012345);
    std::uint16_t value = 0x5A;
    const StoredImageId ids[] = {{0x01020304, 5}, {6, 7}};
    const std::pair<std::function<BackResult()>, Cdb> cases[] = {
        {[&] { return protocol.ReadMemory(0xFFABCDEF, 9, data); },
         {0x28, 0x1F, 9, 0xAB, 0xCD, 0xEF, 0x01, 0x23, 0x45}},
        {[&] { return protocol.WriteMemory(1, 10, data); }, {0x2A, 0, 10, 0, 0, 1, 0x01, 0x23, 0x45}},
        {[&] { return protocol.RestartBack(2); }, {0xD0, 0, 0, 2}},
        {[&] { return protocol.SetRemoteMode(true); }, {0xD1, 0, 0, 1}},
        {[&] { return protocol.SendBlock(4, data); }, {0xD8, 0, 1, 4}},
        {[&] { return protocol.SetArmImage(0x02082800, false, true, 0); },
         {0xE1, 2, 2, 0x08, 0x28, 0, 0, 0, 4}},
        {[&] { return protocol.DeleteImageId(ids[0], true); }, {0xE2, 0, 1, 0, 0, 0, 0, 0, 8}},
        {[&] { return protocol.DeleteImageIds(ids); }, {0xE2, 0, 0, 0, 0, 0, 0, 0, 16}},
        {[&] { return protocol.UpdateStatusFlags(true); }, {0xE6}},
        {[&] { return protocol.SetLiveVideoMode(true); }, {0xE7, 0, 1}},
        {[&] { return protocol.RelayI2C(true, 3, 8, value); }, {0xEE, 0, 0x5A, 1, 3, 8}},
        {[&] { return protocol.RelayI2C(false, 5, 8, value); }, {0xEE, 0, 0, 0, 5, 8, 0, 0, 2}},
        {[&] { return protocol.SendDiagnostic(7); }, {0x1D, 0, 7}}};
    for (const auto& [send, cdb] : cases) {
        back.sent.clear();
        EXPECT_EQ(send(), kOK);
        EXPECT_EQ(back.sent.at(0).cdb, cdb);
    }
    (void)protocol.DeleteImageId(ids[0], false);
    EXPECT_THAT(back.Find(0xE2).back().data, ElementsAre(4, 3, 2, 1, 5, 0, 0, 0));
}

TEST_F(BankBack, KeepsEventsThatAnotherReadSawAndGivesUpOnABusyBack) {
    Attach();
    back.Put(0x21, 6, 2, 0x02);
    protocol.GetAdapter();
    back.Put(0x21, 6, 2, 0);
    clock.Advance(100);
    BackStatusReport report;
    ASSERT_EQ(protocol.GetStatus(100, report), kOK);
    EXPECT_EQ(report.ready, 1);

    back.onCommand = [](const Cdb& cdb, std::span<std::uint8_t> data) {
        if (cdb[0] == 0xDF) data[0] = 8;
        return ScsiStatus::Good;
    };
    EXPECT_EQ(protocol.WriteDataSelection(1, 2), kTimeOut);
    EXPECT_NEAR(back.Find(0xDF).size(), 5000 / 35, 2);
}

TEST_F(BankBack, WritesTheCapturePageOnceForASeriesAndReportsShotErrors) {
    Attach();
    protocol.SetExposureTime(1000);
    ASSERT_EQ(protocol.WriteShotSettings(BackShot::kSeries, {.sixteenShots = true}), kOK);
    EXPECT_THAT(std::span(back.pages[0x23]).subspan(4, 22),
                ElementsAre(0xE8, 3, 0, 0, 4, 0, 80, 0, 200, 0, 0xB8, 0x0B, 0, 0, 37, 0, 28, 0, 0x15, 0x10,
                            0x0C, 0x10));
    back.sent.clear();
    back.onCommand = [](const Cdb& cdb, std::span<std::uint8_t> data) {
        if (cdb[0] == 0xE1) data[1] = 1;
        return ScsiStatus::Good;
    };
    ASSERT_EQ(protocol.WriteShotSettings(BackShot::kSeries, {.index = 3}), kOK);
    EXPECT_THAT(back.sent, SizeIs(1));
    EXPECT_EQ(protocol.GetImageId(3), 256u);

    back.Put(0x23, 38, 4, 3);
    clock.Advance(1080);
    BackResult result = kOK;
    std::int32_t percent = 0;
    EXPECT_TRUE(protocol.PollShotProgress(result, percent));
    EXPECT_EQ(result, kShotError1);
}

TEST_F(BankBack, ClampsTheBodysSettingsToItsLimits) {
    back.Put(0x25, 3, 1, 2);
    back.Put(0x25, 15, 4, 28 << 16 | 160);
    back.Put(0x25, 19, 1, 3);
    back.Put(0x25, 24, 4, 4000);
    back.Put(0x25, 28, 4, 1'024'000);
    back.Put(0x25, 32, 1, 3);
    Attach();
    protocol.ClearRemoteSetupChanged();
    ASSERT_EQ(protocol.SetCameraBody(108, true), kOK);
    EXPECT_EQ(back.Get(0x25, 6, 1), 114u);
    EXPECT_EQ(protocol.SetAperture(33, false), kOK);
    EXPECT_EQ(protocol.SetShutterIndex(0), kOK);
    EXPECT_EQ(back.Get(0x25, 7, 2), 160u);
    EXPECT_EQ(back.Get(0x25, 9, 4), 4000u);
    EXPECT_EQ(back.Get(0x2C, 4, 3), 30u << 16 | 130 << 8 | 114);
    const BodySettings settings = *protocol.GetBodySettings();
    EXPECT_EQ(
        std::tuple(settings.code, settings.highestAperture, settings.lowestAperture, settings.fastestShutter),
        std::tuple(108, 18, 3, 39));

    (void)protocol.SetCameraBody(111, true);
    EXPECT_EQ(protocol.GetCameraBody(), 127);
    back.Put(0x21, 3, 1, 1);
    back.Put(0x21, 23, 1, 10);
    (void)protocol.SetCameraBody(120, true);
    EXPECT_EQ(protocol.GetCameraBody(), 135);
}

TEST_F(BankBack, TalksToTheDigitalBody) {
    Attach();
    protocol.ClearRemoteSetupChanged();
    std::vector<std::string> lines;
    std::string reply;
    bool isDeaf = false;
    back.onCommand = [&](const Cdb& cdb, std::span<std::uint8_t> data) {
        if (cdb[0] == 0x28) std::ranges::copy(std::exchange(reply, ""), data.begin());
        if (cdb[0] != 0x2A) return ScsiStatus::Good;
        lines.emplace_back(reinterpret_cast<char*>(data.data()));
        reply = isDeaf ? "?" : lines.back().substr(0, 1) + " V1.3-\r\n";
        return ScsiStatus::Good;
    };
    ASSERT_EQ(protocol.SetCameraBody(250, true), kOK);
    const std::array<float, 5> timings{2, 28.9f, 0, 0, 1};
    EXPECT_EQ(protocol.WriteBodyTimings(timings, true), kOK);
    EXPECT_EQ(protocol.WriteBodyTimings(timings, true), kOK);
    EXPECT_THAT(lines,
                ElementsAre("v\n", "f=921\n", "t0=2\n", "t1=28\n", "t2=0\n", "t3=0\n", "t4=1\n", "G\n"));
    isDeaf = true;
    lines.clear();
    EXPECT_EQ(protocol.WriteBodyTimings(timings, false), kNoAnswerFromBody);
    EXPECT_THAT(lines, SizeIs(8));
}

TEST_F(BankBack, SelectsTheOldestImageAndFreesSlotsOnlyWhenNoneIsFilling) {
    Attach();
    for (const auto& [slot, state, id] : {std::tuple{0, 2, 9}, {1, 1, 8}, {2, 3, 7}}) {
        back.Put(0x22, 17 + 9 * slot, 1, state);
        back.Put(0x22, 22 + 9 * slot, 4, id);
    }
    EXPECT_EQ(protocol.CountStoredImages(), 2);
    EXPECT_TRUE(protocol.SelectNextStoredImage(false));
    EXPECT_EQ(protocol.GetImageId(), 8u);

    back.Put(0x21, 6, 2, 4);
    for (const auto& [state, result, firstSlot] : {std::tuple{1, kRunning, 2u}, {2, kOK, 0u}}) {
        clock.Advance(500);
        back.Put(0x22, 26, 1, state);
        EXPECT_EQ(protocol.UpdateStatusFlags(false), result);
        EXPECT_EQ(back.Get(0x22, 17, 1), firstSlot);
    }
}

TEST_F(BankBack, DownloadOverlapsRepeatsBusyReadsAndFailsOnShortOnes) {
    Attach();
    ASSERT_EQ(protocol.WriteShotSettings(BackShot::kSingle), kOK);
    std::vector<std::string> steps;
    bool isShort = false;
    back.onCommand = [&](const Cdb& cdb, std::span<std::uint8_t> data) {
        if (cdb[0] != 0x28) return ScsiStatus::Good;
        steps.push_back("kind " + std::to_string(cdb[2]) + " " + std::to_string(data.size()));
        if (isShort) back.missingBytes = 2;
        return steps.size() == 2 ? ScsiStatus::Busy : ScsiStatus::Good;
    };
    const ImageDownload download{.byteCount = 2 * 512000 + 3000, .sink = [&](auto, std::size_t offset) {
                                     steps.push_back("at " + std::to_string(offset));
                                 }};
    EXPECT_EQ(DownloadBankImage(protocol, download), kOK);
    EXPECT_THAT(steps, ElementsAre("kind 2 512000", "kind 3 512000", "at 0", "kind 3 512000", "kind 4 4096",
                                   "at 512000", "at 1024000"));
    isShort = true;
    EXPECT_EQ(DownloadBankImage(protocol, download), kFailed);
}

TEST_F(BankBack, StopDuringALookAtTheBackEndsTheDownload) {
    Attach();
    ASSERT_EQ(protocol.WriteShotSettings(BackShot::kSingle), kOK);
    back.onCommand = [&](const Cdb& cdb, std::span<std::uint8_t>) {
        if (cdb[0] != kHwiModeSense || back.Find(0x28).empty()) return ScsiStatus::Good;
        back.GiveUp();
        return ScsiStatus::Failed;
    };
    const ImageDownload download{.byteCount = 3 * 512000, .sink = [](auto, std::size_t) {}};
    EXPECT_EQ(DownloadBankImage(protocol, download), kCancelled);
    EXPECT_THAT(back.Find(0x28), SizeIs(1));
}

TEST_F(BankBack, ReadsAHeldImageWhole) {
    back.Put(0x22, 12, 4, 1'200'000);
    Attach();
    back.Put(0x22, 17, 1, 2);
    ASSERT_TRUE(protocol.SelectNextStoredImage(false));
    std::vector<std::pair<std::size_t, std::size_t>> pieces;
    const auto note = [&](auto bytes, std::size_t offset) { pieces.emplace_back(offset, bytes.size()); };
    EXPECT_EQ(DownloadBankImage(protocol, {.byteCount = 1'200'000, .sink = note}), kOK);
    EXPECT_THAT(pieces, ElementsAre(std::pair(0, 1'200'000)));
    std::vector<int> kinds;
    for (const auto& command : back.Find(0x28))
        kinds.push_back(command.cdb[2]);
    EXPECT_THAT(kinds, ElementsAre(2, 1, 12, 12, 4));
}

TEST_F(BankBack, SetsUpLiveVideo) {
    Attach();
    back.Put(0x26, 18, 4, 409600);
    back.Put(0x26, 22, 4, 340 << 16 | 600);
    back.Put(0x26, 26, 2, 1);
    CLiveVideoParams params;
    params.rowOrigin = 8;
    params.columnOrigin = 4;
    params.rows = 10;
    params.columns = 20;
    params.subsampleFactor = 6;
    params.binned = true;
    ASSERT_EQ(protocol.SetupLiveVideo(params), kOK);
    EXPECT_THAT(std::span(back.pages[0x26]).subspan(4, 11),
                ElementsAre(7, 42, 0, 102, 0, 4, 0, 124, 0, 12, 100));
    EXPECT_EQ(std::tuple(params.frameBytes, params.rowStride, params.referenceRow),
              std::tuple(409600, 600, 340));
}

TEST(EditionBack, DeliversItsSamplesAndNeverMoreThanTheBufferHolds) {
    TestClock clock;
    ScriptedBack back("MARLO", "DIGITAL-RUKBACK", "0140");
    back.Put(0x20, 6, 2, 140);
    back.Put(0x21, 4, 1, 1);
    back.Put(0x23, 6, 4, 10 << 16 | 100);
    back.Put(0x23, 10, 4, 2148);
    CCameraBackProtocol protocol;
    protocol.SetInterface(&back);
    ASSERT_EQ(protocol.InitializeBack(0), kOK);
    EXPECT_EQ(protocol.GetCameraBody(), 133);
    EXPECT_EQ(protocol.SendDiagnostic(4), kNotSupported);
    BackResult result = protocol.WriteShotSettings(BackShot::kEditionSpecial);
    EXPECT_EQ(back.Get(0x23, 4, 2), 0x8001u);
    EXPECT_EQ(back.Get(0x23, 48, 4), 0xA001u);
    clock.Advance(1000);
    std::int32_t percent = 0;
    ASSERT_TRUE(protocol.PollShotProgress(result, percent));

    Bytes buffer(4096);
    std::uint32_t length = 0;
    EXPECT_EQ(protocol.ReadImageData(std::span(buffer).first(2200), {.first = true}, length), kOK);
    EXPECT_EQ(length, 2048u);
    EXPECT_EQ(protocol.ReadImageData(buffer, {}, length), kOK);
    EXPECT_EQ(length, 512u);

    back.sent.clear();
    back.onCommand = [](const Cdb&, std::span<std::uint8_t> data) {
        if (data.size() > 148) data[148] = 42;
        return ScsiStatus::Good;
    };
    Bytes samples;
    const auto keep = [&](auto bytes, std::size_t) {
        samples.insert(samples.end(), bytes.begin(), bytes.end());
    };
    EXPECT_EQ(DownloadEditionImage(protocol, {.sink = keep}), kOK);
    EXPECT_EQ(back.sent.at(0).length, 196608u);
    ASSERT_THAT(samples, SizeIs(2000));
    EXPECT_EQ(samples[0], 42);
}

}  // namespace
