/*
 * Checks how commands are built, how the transport base class handles errors, addresses and size
 * limits, and how mode and log pages turn bytes into values. Two kinds of transport serve the
 * tests. The scripted one pins down exact command bytes and replies, while the simulated one
 * carries the same page calls to a simulated scanner, so that written values can be read back and
 * faults injected. Replies are consumed in order, so a script has to be filled before the read
 * that uses it.
 */
#include <gmock/gmock.h>

#include <deque>

#include "engine/devices/pages/log_page.h"
#include "engine/devices/pages/scanner_pages.h"
#include "simulators/scanner/simulated_scanner.h"
#include "tests/support/engine/simulated_transport.h"

namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;

// Answers reads from a list, and remembers what was sent.
struct ScriptedTransport : CHWInterface {
    ScsiStatus Execute(const Cdb& cdb, std::span<std::uint8_t> data, Completion) override {
        cdbs.push_back(cdb);
        // Copied before the reply overwrites the buffer. Each command replaces the previous copy,
        // so only the last payload can be inspected.
        sent.assign(data.begin(), data.end());
        // A write never uses up an answer. A read without an answer leaves the caller's buffer as
        // it was and still returns the set status.
        if (IsDataOut(cdb[0]) || answers.empty()) return status;
        // Fits the answer to the transfer, so the copy cannot overrun: a short script such as {21}
        // is padded with zeros, a long one is cut.
        answers.front().resize(data.size());
        std::ranges::copy(answers.front(), data.begin());
        answers.pop_front();
        return status;
    }
    // Both limits are inclusive: (1, 1) allows buses 0 and 1 with units 0 and 1.
    void SetLimits(std::int16_t maxBus, std::int16_t maxUnit) {
        m_maxBus = maxBus;
        m_maxUnit = maxUnit;
    }

    std::vector<Cdb> cdbs;
    Bytes sent;
    std::deque<Bytes> answers;
    ScsiStatus status = ScsiStatus::Good;
};

TEST(Cdb, FormFollowsTheOpcodeGroup) {
    EXPECT_THAT(MakeCdb(0x12, 0, 96), ElementsAre(0x12, 0, 0, 0, 0x60, 0, 0, 0, 0, 0));
    // The six-byte form keeps one byte of length, so 0x1FE becomes 0xFE, and the last argument, 9,
    // does not appear. The array stays ten bytes long, with a zero tail.
    EXPECT_THAT(MakeCdb(0xDF, 0x123456, 0x1FE, 9), ElementsAre(0xDF, 0x12, 0x34, 0x56, 0xFE, 0, 0, 0, 0, 0));
    // The ten-byte form puts the last argument in byte 1, then four address bytes and three length
    // bytes, high byte first.
    EXPECT_THAT(MakeCdb(0x28, 0xA1B2C3D4, 0x012345, 6),
                ElementsAre(0x28, 6, 0xA1, 0xB2, 0xC3, 0xD4, 1, 0x23, 0x45, 0));
    // These values and those below sit on the edges of the ranges: 0x1F and 0x20, 0xBF and 0xC0,
    // 0xDF and 0xE0.
    for (const int opcode : {0x1F, 0xC0, 0xDF})
        EXPECT_EQ(GetCdbLength(opcode), 6u);
    for (const int opcode : {0x20, 0xBF, 0xE0, 0xFF})
        EXPECT_EQ(GetCdbLength(opcode), 10u);
    EXPECT_STREQ(GetCommandName(0xD1), "kHwiIShutDown");
    EXPECT_EQ(GetStatusText(ScsiStatus::Busy), "StatusCode:STATUS_BUSY [0x8 Busy]");
    EXPECT_EQ(GetStatusText(ScsiStatus::Tolerated), "Unknown! StatusCode:0xe112");
}

TEST(HWInterface, QueuesErrorsAndWalksAddresses) {
    ScriptedTransport transport;
    for (const int code : {0x400, 0x900, 0x524, 0x900})
        transport.PushError(code);
    // Removes both entries of 0x900. The rest come out oldest first, and 0 means the queue is
    // empty.
    transport.RemoveError(0x900);
    EXPECT_EQ(transport.PopError(), 0x400);
    EXPECT_EQ(transport.PopError(), 0x524);
    EXPECT_EQ(transport.PopError(), 0);

    EXPECT_FALSE(transport.NextDevice());
    transport.SetLimits(1, 1);
    std::vector<std::string> ids;
    // The walk starts after 0-0, so that address is not listed. Units advance first, then the bus.
    while (transport.NextDevice())
        ids.push_back(transport.GetDeviceID().GetText());
    EXPECT_THAT(ids, ElementsAre("0-1", "1-0", "1-1"));
    transport.SetLimits(1, 15);
    // Unit 7 counts as absent although the limits admit it and the scripted status is Good.
    EXPECT_FALSE(transport.IsDevicePresent({0, 7}));
}

TEST(HWInterface, SendsNoTransferThatAFireWireHostRefuses) {
    ScriptedTransport transport;
    Bytes data(512'001);
    // Exactly 512,000 bytes still pass; one more is refused before Execute, so a single command is
    // recorded and the whole length remains as residue.
    EXPECT_EQ(transport.SendCDB(kHwiReadExt, 0, std::span(data).first(512'000)), ScsiStatus::Good);
    EXPECT_EQ(transport.SendCDB(kHwiReadExt, 0, data), ScsiStatus::Failed);
    EXPECT_EQ(transport.GetResidue(), data.size());
    EXPECT_EQ(transport.cdbs.size(), 1u);
    // The devices refuse it by themselves.
    CSimulatedScanner scanner;
    const ScsiCommand command{.cdb = {kHwiUnitReady}, .direction = ScsiDirection::In, .data = data};
    EXPECT_EQ(scanner.Execute(command).outcome, ScsiResult::Outcome::CheckCondition);
}

TEST(ModePage, LearnsItsLengthAndReadsAnEvenCount) {
    ScriptedTransport transport;
    // The first answer only gives the length. Its 21 plus 8 makes 29 used bytes, and the second
    // command asks for 30, the next even number.
    transport.answers = {{21}, {21, 0, 0, 0, 0, 0, 0, 0, 0x23, 18, 0, 200, 1, 2, 3, 4}};
    CModePageFocus page;
    EXPECT_EQ(page.Read(&transport, PageSet::Stored), ScsiStatus::Good);
    EXPECT_THAT(transport.cdbs,
                ElementsAre(Cdb{0x5A, 0, 0x23, 2, 0, 0, 0, 0, 12}, Cdb{0x5A, 0, 0x23, 2, 0, 0, 0, 0, 30}));
    EXPECT_EQ(page.GetUsedLength(), 29u);
    // It claims 200 records and holds one.
    EXPECT_EQ(page.GetCount(), 1u);
    EXPECT_EQ(page.GetRecord(0)[0], 0x04030201);

    // The length is read low byte first: 0xFFFF plus 8 is 65543, which no longer fits in 16 bits.
    transport.answers = {{0xFF, 0xFF}, {0xFF, 0xFF}};
    EXPECT_EQ(page.Read(&transport), ScsiStatus::Good);
    EXPECT_EQ(page.GetUsedLength(), 65543u);
}

TEST(ModePage, AnEmptyPageFallsBackToStoredValuesAndThenToDefaults) {
    ScriptedTransport transport;
    CModePageDrum page;
    EXPECT_EQ(page.Read(&transport), ScsiStatus::Good);
    // One command per page set: with no length learned, there is no second, longer read. Byte 3
    // shows the working set, 1, tried before the stored set, 2.
    ASSERT_EQ(transport.cdbs.size(), 2u);
    EXPECT_EQ(transport.cdbs[0][3], 1);
    EXPECT_EQ(transport.cdbs[1][3], 2);
    // Defaults differ by position, so zero-filling the page would not be enough.
    EXPECT_EQ(page.GetPosition(DrumPosition::Fhom), -1);
    EXPECT_EQ(page.GetPosition(DrumPosition::Slbc), 0);
}

TEST(ModePage, WritesItsHeader) {
    ScriptedTransport transport;
    CModePageDrum page;
    page.SetPosition(DrumPosition::Home, -2);
    EXPECT_EQ(page.Write(&transport, PageSet::Working, true), ScsiStatus::Good);
    // The write sends 99 bytes, 91 plus 8, without rounding up to an even count as a read does.
    EXPECT_THAT(transport.cdbs, ElementsAre(Cdb{0x55, 1, 0, 0x11, 0, 0, 0, 0, 99}));
    // Keeps the header and the first position, where -2 is stored as FE FF FF FF, low byte first.
    transport.sent.resize(15);
    EXPECT_THAT(transport.sent,
                ElementsAreArray<int>({91, 0, 0, 0, 0, 1, 0, 0, 0x22, 88, 0, 0xFE, 0xFF, 0xFF, 0xFF}));
    // This page fails before anything is sent, so the command count stays at 1.
    EXPECT_NE(CModePage(0x30, 3).Write(&transport), ScsiStatus::Good);
    EXPECT_EQ(transport.cdbs.size(), 1u);
}

TEST(ModePage, FaultyPixelsSurviveTheScannerAndFalseCounts) {
    CSimulatedScanner scanner;
    SimulatedTransport transport(scanner);
    const FaultyPixelTable table = {{{{70, 12, {{100, -40}, {4711, 70}}}, {}, {33, 33, {{8000, 33}}}}}, 1};
    // Separate objects make the comparison depend on what the scanner stored, not on values left
    // in the written page. The empty middle entry has to survive too.
    CModePageCCD written, read;
    written.SetTable(table);
    EXPECT_EQ(written.GetUsedLength(), 47u);
    EXPECT_EQ(written.Write(&transport, PageSet::Stored), ScsiStatus::Good);
    EXPECT_EQ(read.Read(&transport, PageSet::Stored), ScsiStatus::Good);
    EXPECT_EQ(read.GetTable(), table);
    EXPECT_EQ(read.GetCentre(), 4000);

    // Overwrites a count with 65535; the total comes out as 5 instead of following the false
    // number.
    read.SetUInt16(15, 0xFFFF);
    EXPECT_EQ(read.GetTotalCount(), 5u);
}

TEST(ModePage, AShortOrFailedAnswerIsAFailureAndKeepsTheValues) {
    CSimulatedScanner scanner;
    SimulatedTransport transport(scanner);
    CModePageConf page;
    // A good read has to come first, as the loop checks that its values outlive each failed one.
    ASSERT_EQ(page.Read(&transport), ScsiStatus::Good);
    for (const auto kind : {Fault::Kind::ShortAnswer, Fault::Kind::SenseError}) {
        scanner.Inject({.kind = kind});
        EXPECT_NE(page.Read(&transport), ScsiStatus::Good);
        EXPECT_EQ(page.GetField(1), "RT50001234");
        EXPECT_EQ(page.GetField(3), "CC00000815");
    }
}

TEST(ScannerPages, ReadWhatTheScannerHas) {
    CSimulatedScanner scanner({.holder = Holder::BatchFeeder});
    SimulatedTransport transport(scanner);
    CModePageScannerStatus status;
    CModePageMotorConv motors;
    CModePageExtConf hardware;
    CModePageMainboard mainboard;
    // The pages share one base class, so a single loop reads them all through the same transport.
    for (CModePage* page : std::initializer_list<CModePage*>{&status, &motors, &hardware, &mainboard})
        EXPECT_EQ(page->Read(&transport), ScsiStatus::Good);
    EXPECT_EQ(status.GetHolderType(), 2);
    EXPECT_EQ(motors.GetMotorRatio(false), 1130);
    EXPECT_EQ(motors.GetMotorRatio(true), 260);
    EXPECT_EQ(hardware.GetCcdFpgaSoftware(), 12);
    EXPECT_EQ(mainboard.GetIntegrationTime(), 24000);
    EXPECT_EQ(mainboard.GetOffset(2), 0x800);

    CLogPageInfo log;
    EXPECT_EQ(log.Read(&transport), ScsiStatus::Good);
    EXPECT_EQ(log.GetReflectiveLightTime(), 600);
    EXPECT_EQ(log.GetPowerOnTime(), 9000);

    CModePageRegistry options;
    // 0xFD has bit 2 set, yet flag 2 reads as false. Clearing flag 0 leaves 4 rather than 0xFC, so
    // bits 3 to 7 go as well, and flag 2 then reads as true.
    options.SetByte(11, 0xFD);
    EXPECT_FALSE(options.GetFlag(2));
    options.SetFlag(0, false);
    EXPECT_EQ(options.GetByte(11), 4);
    EXPECT_TRUE(options.GetFlag(2));
}

}  // namespace
