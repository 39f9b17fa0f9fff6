// The driver transport and the device search over simulated devices, and the ASPI transport over a stand-in
// for its library.
#include <gmock/gmock.h>

#include "Win/Cross/Source/devices/hw_interface_ioctl_pc.h"
#include "Win/Cross/Source/devices/scsi_access.h"
#include "Win/Cross/Source/devices/still_image_manager.h"
#include "Win/Cross/Source/system/system_version.h"
#include "platform/base/error.h"
#include "platform/base/library.h"
#include "platform/base/sync.h"
#include "tests/Win/Cross/Source/catalogue_fixture.h"
#include "tests/support/engine/application_stand_in.h"
#include "tests/support/simulated_devices.h"
#include "tests/support/test_clock.h"

namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// Reads deliver `fill`, which then counts up.
class PlainDevice : public CSimulatedDevice {
public:
    // Keeps the pointer and not a copy, so the name has to outlive the device. The tests pass
    // string literals.
    explicit PlainDevice(const char* vendor = "Tavrin") : m_vendor(vendor) {}

    std::uint8_t fill = 1;
    Bytes received;

private:
    std::array<std::uint8_t, 96> GetInquiry() const override {
        return MakeInquiry(6, m_vendor, "Thing", "1.00");
    }
    void Answer(Exchange& exchange) override {
        // Everything but a write is answered with data, so each answered command moves `fill` on,
        // those of a search included. That is why the tests set it right before the command they
        // check. Being one byte, it goes from 0xFF to 0.
        if (exchange.GetOpcode() != kHwiWriteExt)
            return void(std::ranges::fill(exchange.BeginSend(exchange.GetLength()), fill++));
        // The length of the data is taken from the command itself, three bytes from offset 6.
        const auto data = exchange.Receive(exchange.GetField(6, 3));
        received.assign(data.begin(), data.end());
    }

    const char* m_vendor;
};

class TransportTest : public CatalogueFixture {
protected:
    // Undoes what the tests change for the whole process. It runs before the members are
    // destroyed, so the devices are released while the simulated ones still exist, and ASPI is
    // freed before its library is withdrawn.
    ~TransportTest() override {
        CDriverDevices::Get().ReleaseAllDevices();
        CStillImageManager::DestroyInstance();
        FreeASPI();
        CLibrary::Supply("wnaspi32.dll", {});
        InitAccessModesFor(kSystemWindowsXP);
    }

    // Searches afresh and returns each device as its ID and vendor, SCSI devices first and
    // FireWire devices after them. The vendor is the first eight characters of the name without
    // padding.
    static std::vector<std::string> Search() {
        CDriverDevices::Get().FindDevices(65536);
        std::vector<std::string> found;
        for (const bool fireWire : {false, true}) {
            for (const auto& record : CDriverDevices::Get().GetList(fireWire))
                found.push_back(record->GetID().GetText() + " " + record->devName.Left(8).Trim().String());
        }
        return found;
    }
    // Polls until an asynchronous command is done and returns its final status, since SendCDB
    // itself could only say that it was pending.
    static ScsiStatus Finish(CHWInterface& transport) {
        while (!transport.DataReady())
            Sleep(100);
        return transport.GetLastStatus();
    }
    static const std::vector<std::string>& Messages() { return GetApplicationStandIn().messages; }

    TestClock m_clock;
    // Declared after the clock and therefore destroyed before it.
    SimulatedDevices m_devices;
};

TEST_F(TransportTest, SearchSortsScsiFireWireGhostsAndStrangers) {
    m_devices.Attach<PlainDevice>();
    // A second unit at a target, which the search must leave out.
    m_devices.Attach<PlainDevice>().SetAddress(ScsiAddress{.target = 1, .lun = 1});
    // A device without a SCSI address is listed as FireWire. These get IDs from 9-0 upwards,
    // whereas SCSI IDs follow the order of attachment from 0-1.
    m_devices.Attach<PlainDevice>("marlo").SetAddress(std::nullopt);
    m_devices.Attach<PlainDevice>("TAVRI");
    m_devices.Attach<PlainDevice>("Tavrin").SetAddress(std::nullopt);
    m_devices.Attach<PlainDevice>("TAVRINX");
    m_devices.Attach<PlainDevice>("Brantvek");
    const PlainDevice& beyond = m_devices.Attach<PlainDevice>("Other");

    // Case doesn't matter in a vendor name and more letters may follow it, so marlo and TAVRINX
    // are accepted. TAVRI is too short to match.
    EXPECT_THAT(Search(),
                ElementsAre("0-1 Tavrin", "0-6 TAVRINX", "0-7 Brantvek", "9-0 marlo", "9-1 Tavrin"));
    // The device from a foreign vendor wasn't sent a single command, not even an inquiry.
    EXPECT_EQ(beyond.GetCommandCount(), 0u);
    EXPECT_THAT(Messages(), IsEmpty());
    // The names that colour profiles are associated with.
    EXPECT_EQ(CDriverDevices::Get().FindDeviceRecord({9, 0})->GUID.String(), "marlo Thing");
    EXPECT_EQ(CDriverDevices::Get().FindDeviceRecord({0, 7})->GUID.String(), "Brantvek Thing");

    CHWInterfaceIOCTLPC transport({0, 0});
    std::vector<std::string> walk;
    // Starting from 0-0, this visits the SCSI devices that were found and skips both the gaps in
    // the numbering and the FireWire devices.
    while (transport.NextDevice())
        walk.push_back(transport.GetDeviceID().GetText());
    EXPECT_THAT(walk, ElementsAre("0-1", "0-6", "0-7"));
}

TEST_F(TransportTest, SearchNamesADeviceThatDoesNotAnswer) {
    m_devices.Attach<PlainDevice>();
    m_devices.Attach<PlainDevice>().Inject({.kind = Fault::Kind::Hang});
    EXPECT_THAT(Search(), ElementsAre("0-1 Tavrin"));
    // Port names count from 0 and IDs from 1, so the second device, 0-2, is Scanner1.
    EXPECT_THAT(Messages(),
                ElementsAre(AllOf(HasSubstr("doesn't respond"), HasSubstr("Port:\\\\.\\Scanner1"))));
}

TEST_F(TransportTest, SearchCallsABusyDeviceBusyAndGoesOnAfterSeconds) {
    m_devices.Attach<PlainDevice>().Inject({.kind = Fault::Kind::Busy, .count = Fault::kForever});
    m_devices.Attach<PlainDevice>("Marlo").Inject({.kind = Fault::Kind::Hang, .count = Fault::kForever});
    m_devices.Attach<PlainDevice>("Brantvek");
    const std::uint64_t start = GetTickCount64();
    EXPECT_THAT(Search(), ElementsAre("0-3 Brantvek"));
    // Both faults last for ever, so only the search's own limits can end the waiting. It has to
    // give up on the two devices within 15 seconds altogether and still reach the third.
    EXPECT_LT(GetTickCount64() - start, 15'000u);
    EXPECT_THAT(Messages(), ElementsAre(AllOf(HasSubstr("Tavrin Thing"), HasSubstr("busy")),
                                        AllOf(HasSubstr("doesn't respond"), HasSubstr("Marlo Thing"))));
}

TEST_F(TransportTest, SearchNamesTheRemedyForANodeWithoutPermission) {
    struct LockedBus : CScsiBus {
        std::vector<ScsiPortInfo> ListPorts() override {
            return {{1, {"Other", "Printer"}, "/dev/sg1"}, {3, {"Brantvek", "Back"}, "/dev/sg3"}};
        }
        std::shared_ptr<CScsiDevice> Open(std::uint32_t number, PortAccess) override {
            // Open reports failure by a null pointer, with the reason in the last error. Both
            // listed ports are denied and the other numbers don't exist.
            SetLastError(number == 1 || number == 3 ? ERROR_ACCESS_DENIED : ERROR_FILE_NOT_FOUND);
            return nullptr;
        }
    } bus;
    CScsiBus::Replace(&bus);
    EXPECT_THAT(Search(), IsEmpty());
    // Only the port of a known vendor is worth a message, so the printer on /dev/sg1 isn't
    // mentioned although it is denied as well.
    EXPECT_THAT(Messages(),
                ElementsAre(AllOf(HasSubstr("permission"), HasSubstr("/dev/sg3"), HasSubstr("udev"))));
}

TEST_F(TransportTest, TheSimulatorsLibraryIsLoadedByName) {
    CSimulatedBus good, bad;
    good.AttachNamed("scanner,scanner-birch");
    CScsiBus::Replace(&good);
    EXPECT_THAT(Search(), ElementsAre("0-1 Tavrin", "0-2 Tavrin"));
    bad.AttachNamed("scanner,toaster");
    CScsiBus::Replace(&bad);
    // A single unknown name leaves the whole list empty, even the valid scanner before it, and the
    // message tells which names are possible.
    EXPECT_THAT(Search(), IsEmpty());
    EXPECT_THAT(Messages(), ElementsAre(AllOf(HasSubstr("toaster"), HasSubstr("scanner-birch"))));
}

TEST_F(TransportTest, EveryFaultHasItsStatusWaitingOrNot) {
    PlainDevice& device = m_devices.Attach<PlainDevice>();
    Search();
    CHWInterfaceIOCTLPC transport({0, 1});
    transport.SetTimeout(60'000);
    using enum Fault::Kind;
    const std::pair<Fault::Kind, ScsiStatus> cases[] = {{Busy, ScsiStatus::Busy},
                                                        {SenseError, ScsiStatus::CheckCondition},
                                                        {Hang, ScsiStatus::Failed},
                                                        {Unplug, ScsiStatus::Failed},
                                                        {ShortAnswer, ScsiStatus::Good}};
    for (const auto& [kind, expected] : cases) {
        for (const Completion completion : {Completion::Wait, Completion::Async}) {
            // The transport and device are used for all ten rounds, so the previous fault, a
            // removal included, has to be cleared first.
            device.ClearFaults();
            device.fill = 7;
            device.Inject({.kind = kind, .sense = 0x0524});
            // Filled with a pattern so that untouched bytes can be told from bytes that were set
            // to zero.
            Bytes data(4, 0xEE);
            const std::uint64_t start = GetTickCount64();
            const ScsiStatus status = transport.SendCDB(kHwiReadExt, 0, data, completion);
            // A waiting call returns the final status. An asynchronous one returns before the
            // fault shows, so its result has to be fetched.
            EXPECT_EQ(completion == Completion::Wait ? status : Finish(transport), expected);
            EXPECT_EQ(transport.PopError(), kind == SenseError ? 0x0524 : 0);
            // Only a hanging device uses up the timeout of 60 seconds. The tolerance leaves room
            // for the steps of 100 in which Finish polls.
            EXPECT_NEAR(GetTickCount64() - start, kind == Hang ? 60'000 : 0, 200);
            // A short answer delivers half of the four bytes and the rest is cleared. With the
            // other faults the caller's buffer stays as it was.
            EXPECT_EQ(data, kind == ShortAnswer ? (Bytes{7, 7, 0, 0}) : Bytes(4, 0xEE));
            // A port that has lost its device never works again.
            EXPECT_EQ(transport.GetSystemHandle() == nullptr, kind == Unplug);
        }
    }
    // Left from the last case, the short answer: 4 bytes asked for, 2 delivered.
    EXPECT_EQ(transport.GetResidue(), 2u);
    EXPECT_EQ(CHWInterfaceIOCTLPC({0, 2}).SendCDB(kHwiUnitReady, 0), ScsiStatus::Failed);
}

TEST_F(TransportTest, ADeviceThatTellsOfAResetIsAskedOnceMore) {
    PlainDevice& device = m_devices.Attach<PlainDevice>();
    Search();
    CHWInterfaceIOCTLPC transport({0, 1});
    for (const Completion completion : {Completion::Wait, Completion::Async}) {
        for (const bool tellsTwice : {false, true}) {
            device.fill = 5;
            // The reset alone makes the device answer the next command with 0x0629 once, and the
            // transport hides that by sending the command again.
            device.ResetBus();
            // The count is 0 or 1, so this adds a second refusal only when tellsTwice is set. The
            // transport doesn't try a third time: the caller gets the error and an untouched
            // buffer.
            device.Inject({.kind = Fault::Kind::SenseError, .count = tellsTwice, .sense = 0x0629});
            Bytes data(2);
            const ScsiStatus status = transport.SendCDB(kHwiReadExt, 0, data, completion);
            EXPECT_EQ(completion == Completion::Wait ? status : Finish(transport),
                      tellsTwice ? ScsiStatus::CheckCondition : ScsiStatus::Good);
            // The first byte sent is still 5, so the refused attempt didn't use up a value of
            // `fill`.
            EXPECT_EQ(data, tellsTwice ? Bytes(2) : (Bytes{5, 5}));
            EXPECT_EQ(transport.PopError(), tellsTwice ? 0x0629 : 0);
        }
    }
}

TEST_F(TransportTest, BusyMarkerAndResend) {
    PlainDevice& device = m_devices.Attach<PlainDevice>();
    Search();
    CHWInterfaceIOCTLPC transport({0, 1});
    Bytes line(4), other(4);
    // An answer of 0xFF bytes is the busy marker. The read takes 0xFF, the mode sense in between
    // takes 0, and the read that is sent again takes 1, which is what `line` must hold at the end.
    device.fill = 0xFF;
    EXPECT_EQ(transport.SendCDB(kHwiReadExt, 0, line, Completion::Async), ScsiStatus::Pending);
    // A command in between neither takes the read's result nor is sent again in its place.
    EXPECT_EQ(transport.SendCDB(kHwiModeSense, 0, other), ScsiStatus::Good);
    EXPECT_EQ(Finish(transport), ScsiStatus::Busy);
    EXPECT_EQ(transport.Resend(), ScsiStatus::Good);
    EXPECT_EQ(Finish(transport), ScsiStatus::Good);
    EXPECT_EQ(line, Bytes(4, 1));

    // The marker counts only in the answer to kHwiReadExt and only while the check is switched on.
    // A waiting call returns Good even then, so the caller has to ask IsBusy or WasBusy.
    for (const auto& [opcode, check, busy] :
         {std::tuple{kHwiReadExt, true, true}, {kHwiReadBuffer, true, false}, {kHwiReadExt, false, false}}) {
        device.fill = 0xFF;
        transport.SetBusyMarkerCheck(check);
        EXPECT_EQ(transport.SendCDB(opcode, 0, line), ScsiStatus::Good);
        EXPECT_EQ(transport.IsBusy(), busy);
        EXPECT_EQ(transport.WasBusy(), busy);
    }
    transport.SetBusyMarkerCheck(true);
    device.fill = 0xFF;
    EXPECT_EQ(transport.SendCDB(kHwiReadExt, 0, line), ScsiStatus::Good);
    device.Inject({.kind = Fault::Kind::Hang});
    EXPECT_EQ(transport.SendCDB(kHwiReadExt, 0, line, Completion::Async), ScsiStatus::Pending);
    // The read before this one ended with the marker. Starting a new command must forget that, or
    // a device that hangs would pass for a busy one.
    EXPECT_FALSE(transport.WasBusy()) << "it is silent now";
    EXPECT_EQ(Finish(transport), ScsiStatus::Failed);
    // The failed read must not get in the way of the next command. The 3 is the length that the
    // device reads back from the command.
    EXPECT_EQ(transport.SendData(MakeCdb(kHwiWriteExt, 0, 3), Bytes{9, 8, 7}), ScsiStatus::Good);
    EXPECT_THAT(device.received, ElementsAre(9, 8, 7));
}

TEST_F(TransportTest, FindsItsDeviceAgainAfterSearchesAndRemoval) {
    PlainDevice& device = m_devices.Attach<PlainDevice>();
    m_devices.Attach<PlainDevice>();
    CHWInterfaceIOCTLPC transport({0, 1});
    // Connecting by ID works without an earlier search.
    EXPECT_TRUE(transport.Connect());
    EXPECT_EQ(transport.GetDeviceKindName().String(), "SCSI IOCtl device");
    // A search opens the devices anew, and a transport that was connected before it must still
    // reach its own.
    Search();
    EXPECT_EQ(transport.SendCDB(kHwiUnitReady, 0), ScsiStatus::Good);

    device.Unplug();
    // True only when the removed device is the transport's own.
    EXPECT_FALSE(transport.DeviceRemoved({0, 2}));
    EXPECT_TRUE(transport.DeviceRemoved({0, 1}));
    EXPECT_FALSE(transport.IsDevicePresent({0, 1}));
    // It must not take the other device in its place.
    EXPECT_FALSE(transport.Connect());
    device.Plug();
    EXPECT_TRUE(transport.Connect());
    EXPECT_THAT(transport.GetDeviceDescription().String(),
                HasSubstr("No:0 Cur:Yes Prot:SCSI IOCtl Maxblck:65536"));
}

// Keeps the latest request so that a test can finish it after SendASPI32Command has returned, as
// the real library does.
AspiRequestBlock* lastAspiRequest = nullptr;
// Global because the library functions below are plain function pointers and can't carry a
// capture.
std::function<void(AspiRequestBlock&)> answerAspi;

void SupplyAspi() {
    // The plus turns the lambda into a function pointer, which is what the cast to void* needs.
    const auto getInfo = +[]() -> std::uint32_t { return 0x0102; };
    const auto send = +[](AspiRequestBlock* block) -> std::uint32_t {
        lastAspiRequest = block;
        answerAspi(*block);
        return block->status;
    };
    CLibrary::Supply("wnaspi32.dll", {{"GetASPI32SupportInfo", reinterpret_cast<void*>(getInfo)},
                                      {"SendASPI32Command", reinterpret_cast<void*>(send)}});
}

TEST_F(TransportTest, AspiRequestsAndTheirResults) {
    // Comes before the transport is constructed, because the constructor already acts on the
    // access mode, as the last test shows.
    InitAccessModesFor(kSystemWindows98);
    SupplyAspi();
    CHWInterfaceSCSIPC transport;
    transport.SetDeviceID({1, 5});
    EXPECT_TRUE(IsASPITransport(&transport));
    EXPECT_TRUE(transport.IsDevicePresent({1, 6}));

    answerAspi = [](AspiRequestBlock& block) {
        EXPECT_THAT((std::vector<int>{block.hostAdapter, block.target, block.flags, block.cdbLength}),
                    ElementsAre(1, 5, 0x40, 10));
        block.status = kAspiError;
        // With a target status of 2 the error becomes a check condition and the sense data is
        // used. The next answer sets only the error status, which makes it a plain failure.
        block.targetStatus = 2;
        // Only the lower four bits of this byte count: 0xF5 gives 5, and with 0x24 from byte 12
        // the error is 0x0524.
        block.sense[2] = 0xF5;
        block.sense[12] = 0x24;
    };
    EXPECT_EQ(transport.SendCDB(kHwiWriteExt, 0), ScsiStatus::CheckCondition);
    EXPECT_EQ(transport.PopError(), 0x0524);
    answerAspi = [](AspiRequestBlock& block) { block.status = kAspiError; };
    EXPECT_EQ(transport.SendCDB(kHwiUnitReady, 0), ScsiStatus::Failed);

    // Plays the library finishing a request. The event is set last, so whoever it wakes finds the
    // data and the status in place.
    const auto complete = [](AspiRequestBlock& block) {
        block.buffer[1] = 42;
        block.status = kAspiCompleted;
        block.completionEvent->SetEvent();
    };
    // The request is never answered, so the waiting read has to give up by itself.
    answerAspi = [](AspiRequestBlock&) {};
    Bytes data(2);
    EXPECT_EQ(transport.SendCDB(kHwiReadExt, 0, data), ScsiStatus::Failed);
    // The library finishes the abandoned request after all.
    complete(*lastAspiRequest);
    EXPECT_EQ(data[1], 0);

    EXPECT_EQ(transport.SendCDB(kHwiReadExt, 0, data, Completion::Async), ScsiStatus::Pending);
    EXPECT_FALSE(transport.DataReady());
    // This time the transport is still waiting for the request, so the byte has to arrive in the
    // caller's data.
    complete(*lastAspiRequest);
    EXPECT_EQ(Finish(transport), ScsiStatus::Good);
    EXPECT_EQ(data[1], 42);
}

TEST_F(TransportTest, AMissingAspiLibraryMattersOnlyWhereItIsRequired) {
    // ASPI's own status code is passed on as a ScsiStatus. In the access mode that the fixture
    // restores after each test, a missing library isn't worth a message.
    EXPECT_EQ(CHWInterfaceSCSIPC().SendCDB(kHwiUnitReady, 0), static_cast<ScsiStatus>(kAspiInvalidAdapter));
    EXPECT_THAT(Messages(), IsEmpty());
    InitAccessModesFor(kSystemWindows98SE);
    // Constructing the transport is enough to bring up the message, with no command sent. Error
    // 126 is the Windows code for a module that can't be found.
    const CHWInterfaceSCSIPC transport;
    EXPECT_THAT(Messages(), ElementsAre(HasSubstr("Error 126 - loading WNASPI32.DLL")));
}

}  // namespace
