// What goes over the bus, checked byte by byte against a transport that only records.

#include "engine/devices/scanner/protocol/scanner_firmware.h"
#include "engine/devices/transport/hw_interface.h"
#include "simulators/scanner/simulated_scanner.h"
#include "tests/engine/devices/scanner/scanner_fixture.h"
#include "tests/support/engine/simulated_transport.h"

using testing::ElementsAre;
using Bytes = std::vector<std::uint8_t>;

namespace {

// Takes the bus's place: a command is kept with a copy of its data, and a run of them can be made
// to fail. firstRefused is an index into the recorded list and refusals the number of failures
// from there on. A refused command is recorded too, so it still counts for the indexes after it.
class RecordingTransport : public CHWInterface {
public:
    struct Command {
        Cdb cdb;
        Bytes data;
    };

    ScsiStatus Execute(const Cdb& cdb, std::span<std::uint8_t> data, Completion) override {
        // The ready poll is answered without being recorded, so that neither the counts nor the
        // index of a refusal depend on how often the link polls. It cannot be refused either.
        if (cdb[0] == kHwiScannerReady) return m_lastStatus = ScsiStatus::Good;
        // The size before the push is this command's own index. The second condition runs only
        // once that index is reached, so earlier commands use up no refusals; below zero the
        // counter still means none.
        const bool isRefused = std::ssize(commands) >= firstRefused && refusals-- > 0;
        commands.push_back({cdb, {data.begin(), data.end()}});
        if (isRefused) PushError(0x0400);
        return m_lastStatus = isRefused ? ScsiStatus::CheckCondition : ScsiStatus::Good;
    }

    std::vector<Command> commands;
    int firstRefused = 0;
    int refusals = 0;
};

class Protocol : public ScannerSurroundings {
protected:
    // The link keeps the transport's address. As transport is declared before link, it is
    // destroyed after it.
    Protocol() { link.SetTransport(&transport); }

    RecordingTransport transport;
    CScannerLink link{[](ScannerCondition) { return false; }};
};

// Fills a zeroed inquiry answer with the product text from byte 16 and the revision from byte 32,
// then sets one further byte. With the defaults that byte is zero already. A product of more than
// 16 characters would be overwritten by the revision.
CScannerInquiry MakeInquiry(std::string_view product, std::string_view revision, std::size_t offset = 48,
                            std::uint8_t value = 0) {
    InquiryData data{};
    std::ranges::copy(product, &data[16]);
    std::ranges::copy(revision, &data[32]);
    data[offset] = value;
    return CScannerInquiry(data);
}

TEST(Inquiry, TellsModelAndVersion) {
    // The same revision can mean several models: with "L3", byte 59 decides between 2, 6 and 7,
    // and with "83.4" it is byte 48 or the product text. The result is 0 where byte 59 or the
    // number after the T matches none.
    const std::pair<CScannerInquiry, int> cases[] = {
        {MakeInquiry("", "L2", 59, ' '), 1},
        {MakeInquiry("", "L3"), 2},
        {MakeInquiry("", "L3", 59, 1), 6},
        {MakeInquiry("", "L3", 59, 2), 7},
        {MakeInquiry("", "L3", 59, 3), 0},
        {MakeInquiry("", "83.4"), 2},
        {MakeInquiry("", "83.4", 48, 1), 3},
        {MakeInquiry("RolvenFax III", "83.4"), 4},
        {MakeInquiry("", "A4.0"), 6},
        {MakeInquiry("Cedar III", "B5.0"), 8},
        {MakeInquiry("Rolvenfax T25", "R100"), 11},
        {MakeInquiry("Rolvenfax TQ", "R100"), 13},
        {MakeInquiry("Rolvenfax T55", "R100"), 9},
        {MakeInquiry("Rolvenfax T99", "R100"), 0},
    };
    for (const auto& [inquiry, model] : cases) {
        EXPECT_EQ(inquiry.DetectModel(), model);
    }
    EXPECT_EQ(MakeInquiry("", "R123").GetFirmwareVersion(), 123);
    // The letter and the dot are skipped and the digits read as one number, so "x3.4" is 34.
    EXPECT_EQ(MakeInquiry("", "x3.4").GetFirmwareVersion(), 34);
    EXPECT_FALSE(MakeInquiry("", "L3").RunsFirmware());
}

// Without the second half it would have another sensor, and a scan another shape.
TEST(Inquiry, HalfAnAnswerMakesNoOtherScanner) {
    CSimulatedScanner scanner({.profile = ScannerProfile::BirchIII});
    SimulatedTransport transport(scanner);
    CScannerLink link([](ScannerCondition) { return false; });
    link.SetTransport(&transport);
    InquiryData answer;
    ASSERT_TRUE(link.Inquire(answer));
    // Both short answers must be used up within the one failing call, since the next is expected
    // to succeed.
    scanner.Inject({.kind = Fault::Kind::ShortAnswer, .count = 2});
    EXPECT_FALSE(link.Inquire(answer));
    EXPECT_TRUE(link.Inquire(answer));
    EXPECT_EQ(CScannerInquiry(answer).GetSensorKind(), 1);
}

// The same window is built for two protocols. For kScannerTQ numbers have their low byte first,
// for kScannerBirchIII their high byte first. Resolution factor 0.5 goes out as 5000 (0x1388), and
// top 200 as 100 because of line factor 2.
TEST_F(Protocol, WindowListsOfBothProtocols) {
    ScanWindow window{.left = 0x11,
                      .top = 200,
                      .width = 0x0133,
                      .length = 0x44,
                      .take = 2,
                      .modeBits = 2,
                      .integration = 1,
                      .startPosition = 1300 + 0x55,
                      .zoomPosition = 0x66,
                      .focusPosition = 0x77,
                      .opticResolution = 1};
    WindowContext context{.model = kScannerTQ,
                          .resolutionFactor = 0.5,
                          .lineFactor = 2,
                          .colourLineOffset = 6,
                          .ringDepth = 13,
                          .whiteLines = 50,
                          .darkLines = 180,
                          .adaptiveLight = 80};
    // Cuts a piece out of a freshly built list, so it follows each change to window and context. A
    // size of 0 means up to the end of the list.
    const auto part = [&](std::size_t offset, std::size_t size) {
        const Bytes list = BuildWindowList(window, context);
        return Bytes(list.begin() + offset, size ? list.begin() + offset + size : list.end());
    };
    // Byte 7 counts what follows the first eight bytes: this list has 48 + 20 = 68 bytes, hence
    // 60. The other protocol's has 48 + 36 = 84, hence 76.
    EXPECT_THAT(part(7, 23), ElementsAre(60, 0, 0, 0x88, 0x13, 0, 0, 0x11, 0, 0, 0, 100, 0, 0, 0, 0x33, 1, 0,
                                         0, 0x52, 0, 0, 0));
    // The start position is sent whole here: 1300 + 0x55 = 1385 = 0x0569, as 0x69, 5. The list for
    // kScannerBirchIII below has 0x55, with the 1300 taken off.
    EXPECT_THAT(part(48, 0),
                ElementsAre(1, 2, 0x9F, 0x09, 0, 0, 0x77, 0, 0, 0, 0x66, 0, 0, 0, 0x69, 5, 0, 0, 0, 0));

    context.model = kScannerBirchIII;
    EXPECT_THAT(part(7, 23), ElementsAre(76, 0, 0, 0, 0, 0x13, 0x88, 0, 0, 0, 0x11, 0, 0, 0, 100, 0, 0, 1,
                                         0x33, 0, 0, 0, 0x44));
    // 230 is the sum of the 50 white and 180 dark lines, which also appear singly in the last
    // twelve bytes. The 6 after it is the colour line offset.
    EXPECT_THAT(part(48, 0), ElementsAre(0, 0, 0, 2, 0, 230, 0, 6, 0, 0, 0, 0x77, 0, 0, 0, 0x66, 0, 0, 0,
                                         0x55, 0, 0, 0, 2, 50, 0, 0, 0, 1, 1, 0, 0, 0, 0, 0, 180));
    // Without mode bits the last twelve bytes are left out. On the flatbed fixed values replace
    // focus and zoom, and the start position keeps its 1300.
    window.modeBits = 0;
    window.onFlatbed = true;
    EXPECT_THAT(part(56, 0), ElementsAre(0, 0, 0x43, 0x21, 0, 0, 0x43, 0x10, 0, 0, 5, 0x69, 0, 0, 0, 0));

    context.model = kScannerT50;
    window.opticResolution = 0;
    // An optic resolution of 0 is refused for this model. The message has been shown by the time
    // the exception arrives, so the caller need not show it again.
    EXPECT_THROW(BuildWindowList(window, context), std::runtime_error);
    EXPECT_THAT(catalogue.shown, ElementsAre("SetWindow - dpi too low"));

    // A higher index means a shorter time here: 1001 gives 340718 and 1500 gives 500. The round
    // trip below requires the two functions to be inverse to each other at 321.
    EXPECT_EQ(IntegrationIndexToTime(kScannerT50, 1001, 3), 340718);
    EXPECT_EQ(IntegrationIndexToTime(kScannerT50, 1500, 3), 500);
    EXPECT_EQ(IntegrationTimeToIndex(kScannerT70, IntegrationIndexToTime(kScannerT70, 321, 4), 4), 321);
}

TEST_F(Protocol, SenseErrorsBecomeMessages) {
    // With no error waiting there is nothing to tell, and the result is false.
    EXPECT_FALSE(link.ReportTransportErrors());
    for (const int code : {2544, 1024, 1024, 2352, -300}) {
        transport.PushError(code);
    }
    EXPECT_TRUE(link.ReportTransportErrors());
    // Five errors give three messages, and the repeated 1024 does not show a text twice. -300
    // comes out in the general message, split by 256: -1 * 256 - 44.
    EXPECT_THAT(catalogue.shown, ElementsAre("2016/1", "2016/15", "2007/9 -1 -44"));
    EXPECT_EQ(CScanner::GetScanErrorText(ScanStatus{-5}), "2007/10 -5");
    EXPECT_EQ(CScanner::GetScanErrorText(ScanStatus::kCancelled), "");
}

// Sends lines full of their number. Half of the second one is missing.
class CutLineTransport : public CHWInterface {
public:
    // With repeatsLine the read after the cut one brings the same line again; without it the
    // scanner has moved on to the next.
    explicit CutLineTransport(bool repeatsLine) : m_repeatsLine(repeatsLine) {}

    ScsiStatus Execute(const Cdb&, std::span<std::uint8_t> data, Completion) override {
        // Kept because Resend gets no buffer of its own: it fills the one of the last Execute,
        // which must still exist then.
        m_data = data;
        return Resend();
    }
    ScsiStatus Resend() override {
        // Reads are counted over Execute and Resend together, so only the second of all is cut. Of
        // 4 bytes the last 2 are then reported as residue and zeroed.
        const bool isCut = ++m_reads == 2;
        m_residue = isCut ? m_data.size() / 2 : 0;
        std::ranges::fill(m_data, m_line);
        std::ranges::fill(m_data.last(m_residue), 0);
        if (!isCut || !m_repeatsLine) ++m_line;
        return ScsiStatus::Good;
    }

private:
    const bool m_repeatsLine;
    std::span<std::uint8_t> m_data;
    int m_reads = 0;
    std::uint8_t m_line = 1;
};

// Without a repeat, the second read gives 2, 2 and the one after it a whole line of 3. The mended
// line is 2, 2, 3, 3, and the third read must still deliver that line of 3, although the transport
// would send 4 next. Waiting reads and started ones must agree.
TEST_F(Protocol, ACutLineIsReadAgainAndNoneIsLost) {
    for (const bool repeatsLine : {true, false}) {
        for (const bool waits : {true, false}) {
            CutLineTransport scanner(repeatsLine);
            link.SetTransport(&scanner);
            std::vector<Bytes> lines(3, Bytes(4));
            for (Bytes& line : lines) {
                if (!waits) link.StartRead(0, line);
                EXPECT_TRUE(waits ? link.ReadData(0, line) : link.WaitForData());
            }
            const Bytes mended = repeatsLine ? Bytes{2, 2, 2, 2} : Bytes{2, 2, 3, 3};
            EXPECT_THAT(lines, ElementsAre(Bytes(4, 1), mended, Bytes(4, 3)));
        }
    }
    // The transports of the loop are gone, while the link lives until the end of the test.
    link.SetTransport(nullptr);
}

// The first command announces length and sum, low byte first: 10000 is 0x2710, and 10000 * 200 =
// 2000000 is 0x1E8480. The data follows in pieces of 4096, 4096 and 1808 bytes; the last length,
// 0x0710, has its high byte first in the command.
TEST_F(Protocol, TypedDataGoesInPiecesAfterItsChecksum) {
    EXPECT_TRUE(link.WriteTypedData(Bytes(10000, 200), 120));
    ASSERT_EQ(transport.commands.size(), 4u);
    EXPECT_EQ(transport.commands[0].cdb, (Cdb{0x2A, 0, 112, 0, 0, 1, 0, 0, 8, 0}));
    EXPECT_THAT(transport.commands[0].data, ElementsAre(0x10, 0x27, 0, 0, 0x80, 0x84, 0x1E, 0));
    EXPECT_EQ(transport.commands[3].cdb, (Cdb{0x2A, 0, 120, 0, 0, 1, 0, 0x07, 0x10, 0}));
}

TEST_F(Protocol, NoWayOfUpdatingRestartsOnHalfAnImage) {
    // These are 23 + 9000 bytes: three pieces of at most 4096 and the checksum before them make
    // the four commands expected of the first way.
    PutFile(GetFirmwareFileSpec("OSCode.BIN"), "..Rolvenfax T50    R170" + std::string(9000, 'x'));
    PutFile(GetFirmwareFileSpec("osloader2.bin"), "loader");
    PutFile(GetFirmwareFileSpec("MICROCOD.A3"), std::string(9000, 'y'));
    EXPECT_EQ(CScannerFirmware(link, kScannerT50).GetFileRevision(), 170);
    struct Way {
        int model, revision, commandsBeforeRestart, refusals;
        std::size_t largestTransfer;
    };
    // Areas of the loader are tried three times.
    for (const Way way : {Way{kScannerT50, 162, 4, 1, 4096}, Way{kScannerT50, 129, 8, 3, 0x10000},
                          Way{kScannerCedar, 0, 3, 1, 4106}}) {
        // Each round refuses one command further on. The last round, where refused equals the
        // number of commands before the restart, refuses none and is the one that must succeed.
        for (int refused = 0; refused <= way.commandsBeforeRestart; ++refused) {
            SCOPED_TRACE(testing::Message() << way.revision << " refused at " << refused);
            const bool isWhole = refused == way.commandsBeforeRestart;
            transport.commands.clear();
            transport.firstRefused = refused;
            transport.refusals = isWhole ? 0 : way.refusals;
            catalogue.shown.clear();
            EXPECT_EQ(CScannerFirmware(link, way.model).UpdateFirmware(way.revision), isWhole);
            // A restart is either the boot command or a write whose fifth data byte is 14. The
            // opcode is tested first, because other commands may carry no data to look at.
            const auto restarts = std::ranges::count_if(transport.commands, [](const auto& command) {
                return command.cdb[0] == kHwiBoot ||
                       (command.cdb[0] == kHwiWriteBuffer && command.data[4] == 14);
            });
            // As a number isWhole is 1 or 0: exactly one restart after a complete image, and none
            // after a broken one.
            EXPECT_EQ(restarts, isWhole);
            EXPECT_EQ(catalogue.shown.empty(), isWhole);
        }
        // The list is cleared at the start of each round, so these are the commands of the last,
        // complete one.
        EXPECT_EQ(
            std::ranges::max(transport.commands, {}, [](const auto& command) { return command.data.size(); })
                .data.size(),
            way.largestTransfer);
    }
}

TEST_F(Protocol, AnFpgaImageIsSentFromItsSynchronisationWord) {
    // The literal is split because "ab" would otherwise be read as more hexadecimal digits of the
    // last \xFF. The seven bytes before the first 0xFF must not be sent.
    PutFile(GetFirmwareFileSpec("T70Main.bit"),
            "\x07header\xFF\xFF\xFF\xFF"
            "ab");
    EXPECT_FALSE(CScannerFirmware(link, kScannerT50).UpdateFpga(FirmwareKind::kMainFpga, true));
    EXPECT_TRUE(CScannerFirmware(link, kScannerT70).UpdateFpga(FirmwareKind::kMainFpga, false));
    EXPECT_THAT(transport.commands.back().data, ElementsAre(0xFF, 0xFF, 0xFF, 0xFF, 'a', 'b'));
    EXPECT_EQ(transport.commands.back().cdb[2], 2);
    EXPECT_EQ(transport.GetTimeout(), 10000u);
}

TEST_F(Protocol, SingleCommands) {
    TestScanner scanner;
    scanner.AttachTransport(&transport);
    EXPECT_FALSE(scanner.IsConnected());
    // Attaching has sent commands of its own. As the transport leaves the answers empty no scanner
    // is recognised, and the next two calls must then send nothing.
    transport.commands.clear();
    scanner.SetScannerMode(kModeHome);
    scanner.EndScan();
    EXPECT_TRUE(transport.commands.empty());

    scanner.AssumeModel(kScannerT55);
    scanner.SetScannerMode(kModeWhiteCalibration, 3);
    scanner.SwitchLight(false);
    scanner.SendFeederCommand(3);
    scanner.SendFeederCommand(5);
    scanner.SendDebugValues(70, 2, 101, 7);
    scanner.WriteParameter(-2, MotorOperation::kSelectSlot, ScannerMotor::kFeeder, 4);
    std::vector<Cdb> sent;
    std::ranges::transform(transport.commands, std::back_inserter(sent), &RecordingTransport::Command::cdb);
    // Six calls give five commands, as one of the two feeder commands is not sent. The debug
    // values 70 and 101 go out as 64 and 100.
    EXPECT_THAT(sent, ElementsAre(Cdb{0xF0, 0, 1, 1, 1, 1, 0, 0, 2}, Cdb{0xD4, 0, 8, 1}, Cdb{0xCF, 0, 0, 8},
                                  Cdb{0xEF, 0, 64, 2, 100, 7}, Cdb{0xE0, 0, 7, 8, 4, 0, 0, 0, 4}));
    // -2 as four bytes in two's complement, low byte first.
    EXPECT_THAT(transport.commands.back().data, ElementsAre(0xFE, 0xFF, 0xFF, 0xFF));

    const CFileSpec counter = GetFileInFolder(scanner.GetFolder(), "VodazadiRidevir");
    PutFile(counter, "Pictures: 4\nReturn: 1");
    // The argument false counts a picture and leaves the returns alone. The file is read with
    // spaces after the colons and written back with tabs.
    scanner.CountStripEvent(false);
    EXPECT_EQ(ReadScannerFile(counter), "Pictures:\t5\nReturn:\t1\n");
}

TEST_F(Protocol, TakesFollowFromFrameResolutionAndResizeLevel) {
    // The scale is resolution * take / optical: 300 * 4 / 3200 = 0.375. At level 1 a take may be
    // enlarged a little, so 900 stays at take 4 with 1.125, while 1000 goes to take 3 with 0.9375.
    struct Case {
        int model, frame, resolution, level;
        int take;
        float optical, scale;
    };
    // The sensor covers a 60 x 60 frame at 3200 ppi and a 4 x 5 inch one at 2040.
    const Case cases[] = {
        {kScannerT50, 1, 300, 1, 4, 3200, 0.375f},
        {kScannerT50, 1, 900, 1, 4, 3200, 1.125f},
        {kScannerT50, 1, 1000, 1, 3, 3200, 0.9375f},
        {kScannerT50, 1, 1200, 2, 4, 3200, 1.5f},
        {kScannerT50, 1, 1000, 3, 3, 3000, 1},
        {kScannerT50, 1, 1600, 1, 2, 3200, 1},
        {kScannerT50, 1, 1605, 1, 2, 3200, 1605 / 1600.0f},
        {kScannerT70, 2, 300, 1, 2, 2040, 300 / 1020.0f},
        {kScannerT70, 1, 300, 3, 4, 3000, 0.4f},
        {kScannerBirchIII, 1, 300, 1, 12, 3200, 1.125f},
        {kScannerAlder, 1, 1000, 3, 3, 3200, 0.9375f},
    };
    TestScanner scanner;
    CImageDescription description;
    scanner.SetDescription(&description);
    for (const Case& test : cases) {
        SCOPED_TRACE(&test - cases);
        scanner.AssumeModel(test.model);
        description.SetFrame(FrameId{test.frame}, -1);
        description.SetResolution(static_cast<std::uint16_t>(test.resolution));
        description.SetResizeLevel(static_cast<ResizeLevel>(test.level));
        EXPECT_EQ(scanner.GetTakeFactor(false), test.take);
        EXPECT_EQ(scanner.GetFrameOpticalResolution(), test.optical);
        EXPECT_NEAR(scanner.GetScanScale(), test.scale, 1e-5);
    }
    description.SetCrop(1, 2, 4, 5);
    // The description still holds the last case, so the resolution is 1000: 2.344 / 2.54 * 1000 =
    // 922.8.
    EXPECT_EQ(scanner.GetLeftOffset(), 923) << "mirrored: 6.344 - 4 cm at 1000 ppi";
    EXPECT_FALSE(scanner.CanReachScale(1000));

    scanner.AssumeModel(kScannerT70);
    // A limit belongs to the higher index: 2039 gives 1 and 2040 gives 2. A resolution of 0 gives
    // the same index as 3000.
    for (const auto& [resolution, index] : {std::pair(2039, 1), {2040, 2}, {2400, 3}, {3000, 4}, {0, 4}}) {
        EXPECT_EQ(scanner.GetTakeIndex(static_cast<float>(resolution)), index);
    }
    description.SetZoom(200);
    EXPECT_EQ(scanner.GetMaxResolution(), 1600);
    EXPECT_TRUE(scanner.CanReachScale(1630));
    EXPECT_FALSE(scanner.CanReachScale(1640));
    description.SetResizeLevel(kResizeQuality);
    EXPECT_EQ(scanner.GetMaxScale(), 640);
    // 3200 is a whole multiple of 800, but not of 700.
    EXPECT_TRUE(scanner.IsTakeResolution(800));
    EXPECT_FALSE(scanner.IsTakeResolution(700));
    EXPECT_TRUE(scanner.ResizeLevelAffectsTake());
    description.SetFrame(kFrameMixed60x60, 2);
    // The zoom of 200 doubles the 1000 ppi: 8.5 / 2.54 * 2000 = 6692.9.
    EXPECT_EQ(scanner.GetTopOffset(), 6693) << "6.5 + 2 cm at 2000 ppi";
}

}  // namespace
