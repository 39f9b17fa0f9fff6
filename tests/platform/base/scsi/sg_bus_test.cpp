// The border to the kernel, with a folder in place of sysfs and a stand-in for ioctl.
#include "platform/base/scsi/sg_bus.h"

#include <gmock/gmock.h>
#include <scsi/sg.h>

#include <cstring>
#include <semaphore>

#include "platform/base/error.h"
#include "platform/base/scsi/scsi_port.h"
#include "platform/base/scsi/still_image.h"
#include "tests/platform/base/temporary_folder.h"
#include "tests/support/test_clock.h"

namespace {

using enum ScsiResult::Outcome;
using testing::ElementsAre;

// One temporary folder serves as both trees: class/sgN/device links to a folder named after the
// SCSI address, as in sysfs, and an empty file sgN takes the place of the device node. Each test
// sets m_kernel to answer SG_IO; it must do so before a command is sent, as an empty function
// can't be called.
class SgBusTest : public testing::Test {
protected:
    SgBusTest() {
        AddNode(0, "0:0:0:0", 0, "ATA");
        AddNode(2, "11:0:5:1", 6, "Tavrin  ");
        CScsiBus::Replace(&m_bus);
    }
    // Takes the bus out of use before the members, m_bus among them, are destroyed.
    ~SgBusTest() override { CScsiBus::Replace(nullptr); }

    // The address reads host:channel:target:lun. Line ends and the padding of vendor and model are
    // written as well, so the code under test has to trim them.
    void AddNode(int number, const std::string& address, int type, const std::string& vendor) {
        const std::string node = "sg" + std::to_string(number);
        std::filesystem::create_directories(m_folder.Host("class/" + node));
        std::filesystem::create_directories(m_folder.Host(address));
        std::filesystem::create_directory_symlink(m_folder.Host(address),
                                                  m_folder.Host("class/" + node + "/device"));
        m_folder.Write(address + "/type", std::to_string(type) + "\n");
        m_folder.Write(address + "/vendor", vendor + "\n");
        m_folder.Write(address + "/model", "Rolvenfax T50   \n");
        m_folder.Write(node, "");
    }

    TemporaryFolder m_folder;
    std::function<int(sg_io_hdr&)> m_kernel;
    int m_reserved = 0;
    // Declared last because it is built from m_folder and its function reaches the members above.
    // Requests other than SG_IO succeed without doing anything, but the reserved size is noted.
    CSgBus m_bus{m_folder.Host("class/"), m_folder.Host(""),
                 [this](int, unsigned long request, void* argument) {
                     if (request == SG_SET_RESERVED_SIZE) m_reserved = *static_cast<int*>(argument);
                     return request == SG_IO ? m_kernel(*static_cast<sg_io_hdr*>(argument)) : 0;
                 }};
};

TEST_F(SgBusTest, ListsAndOpensAllButStorage) {
    AddNode(10, "14:0:0:0", 6, "Tavrin");
    m_folder.Write("14:0:0:0/ieee1394_id", "0001");
    // Node 0 has type 0 and is left out. Node 2 comes before 10, so the order is by number and not
    // by text, and the second device of the same vendor and model gets #2 in its internal name.
    const std::vector<StillImageDevice> devices = ListStillImageDevices();
    ASSERT_EQ(devices.size(), 2u);
    EXPECT_EQ(devices[0].vendor.String(), "Tavrin");
    EXPECT_EQ(devices[0].portName.String(), "\\\\.\\Scanner2");
    EXPECT_EQ(devices[1].internalName.String(), "Tavrin Rolvenfax T50 #2");

    // A storage device and a node that doesn't exist must look alike to the caller.
    for (const int number : {0, 1}) {
        EXPECT_FALSE(CScsiPort::Open(number, PortAccess::ReadWrite));
        EXPECT_EQ(GetLastError(), ERROR_FILE_NOT_FOUND);
    }
    // Host 11 would pass for FireWire.
    const ScsiAddress address = CScsiPort::Open(2, PortAccess::ReadWrite)->GetAddress().value();
    EXPECT_THAT((std::vector<int>{address.port, address.target, address.lun}), ElementsAre(0, 5, 1));
    // The ieee1394_id file marks the device as FireWire, for which no SCSI address is given.
    EXPECT_FALSE(CScsiPort::Open(10, PortAccess::ReadWrite)->GetAddress());
}

TEST_F(SgBusTest, HandsALargeTransferOverWhole) {
    std::vector<std::uint8_t> data(2'048'000);
    int calls = 0;
    m_kernel = [&](sg_io_hdr& header) {
        ++calls;
        EXPECT_EQ(header.interface_id, 'S');
        EXPECT_EQ(header.dxfer_direction, SG_DXFER_FROM_DEV);
        EXPECT_EQ(header.cmd_len, 10);
        EXPECT_EQ(header.cmdp[8], 0x77);
        EXPECT_EQ(header.dxfer_len, data.size());
        EXPECT_EQ(header.timeout, 60'000u);
        // The rest that was not transferred: 2,048,000 - 48,001 leaves the 1,999,999 bytes
        // expected below.
        header.resid = 48'001;
        return 0;
    };
    const ScsiResult result = CScsiPort::Open(2, PortAccess::ReadWrite)
                                  ->Execute({.cdb = {0x28, 0, 0, 0, 0, 0, 0, 0, 0x77},
                                             .cdbLength = 10,
                                             .direction = ScsiDirection::In,
                                             .data = data,
                                             .timeout = 60'000});
    EXPECT_EQ(result.outcome, Good);
    EXPECT_EQ(result.transferred, 1'999'999u);
    // The reserve has to cover the whole transfer, which must reach the kernel in a single call
    // and not in pieces.
    EXPECT_EQ(m_reserved, 2'048'000);
    EXPECT_EQ(calls, 1);
}

TEST_F(SgBusTest, TellsFailuresApart) {
    // Each row gives errno, then SCSI, host and driver status, then the expected outcome.
    // Different sources can mean the same: Busy comes from status 8 or host 2, TimedOut from host
    // 3 or driver 6, Gone from host 1 or ENODEV. What fits none of these is Failed.
    const struct {
        int error, status, host, driver;
        ScsiResult::Outcome outcome;
    } cases[] = {{0, 2, 0, 8, CheckCondition}, {0, 8, 0, 0, Busy},       {0, 0, 2, 0, Busy},
                 {0, 0, 3, 0, TimedOut},       {0, 0, 0, 6, TimedOut},   {0, 0, 1, 0, Gone},
                 {ENODEV, 0, 0, 0, Gone},      {EINTR, 0, 0, 0, Failed}, {0, 0x18, 0, 0, Failed},
                 {0, 0, 7, 0, Failed}};
    const auto port = CScsiPort::Open(2, PortAccess::ReadWrite);
    for (const auto& answer : cases) {
        m_kernel = [&](sg_io_hdr& header) {
            header.status = static_cast<unsigned char>(answer.status);
            header.host_status = static_cast<unsigned short>(answer.host);
            header.driver_status = static_cast<unsigned short>(answer.driver);
            header.sbp[12] = 0x24;
            errno = answer.error;
            // errno counts only together with -1, so rows without an error return 0.
            return answer.error ? -1 : 0;
        };
        const ScsiResult result = port->Execute({});
        // The pointer difference prints the index of the row that failed.
        EXPECT_EQ(result.outcome, answer.outcome) << &answer - cases;
        // Sense data must be handed on whatever the outcome, even when the call itself failed.
        EXPECT_EQ(result.sense[12], 0x24);
    }
}

TEST_F(SgBusTest, AStartedCommandRunsInTheBackgroundOnItsOwnBuffer) {
    // Holds the kernel function back until the test releases a permit, one for each command, so
    // the test decides when the device answers.
    std::counting_semaphore<> mayAnswer(0);
    std::vector<int> order;
    m_kernel = [&](sg_io_hdr& header) {
        mayAnswer.acquire();
        order.push_back(header.cmdp[0]);
        // Fills the buffer with the command's own number, which shows whose answer it holds. The
        // third command has no data and skips this.
        if (header.dxfer_len) std::memset(header.dxferp, header.cmdp[0], header.dxfer_len);
        return 0;
    };
    const auto port = CScsiPort::Open(2, PortAccess::ReadWrite);
    {
        // Its caller gives up on this one.
        std::vector<std::uint8_t> gone(5000);
        // The vector is gone before the kernel writes its 5000 bytes, so the transfer must go to a
        // buffer that the port owns.
        port->Start({.cdb = {1}, .direction = ScsiDirection::In, .data = gone});
        EXPECT_FALSE(port->Poll(gone));
    }
    mayAnswer.release(3);
    std::vector<std::uint8_t> data(3);
    port->Start({.cdb = {2}, .direction = ScsiDirection::In, .data = data});
    // Commands run in the order sent, so when the third returns, the second has ended too. Its
    // data still stays zero until Poll copies it.
    EXPECT_EQ(port->Execute({.cdb = {3}, .data = {}}).outcome, Good);
    EXPECT_THAT(data, ElementsAre(0, 0, 0));
    EXPECT_TRUE(port->Poll(data));
    EXPECT_THAT(data, ElementsAre(2, 2, 2));
    EXPECT_THAT(order, ElementsAre(1, 2, 3));
}

TEST_F(SgBusTest, NobodyWaitsForADeviceThatDoesNotAnswer) {
    TestClock clock;
    std::counting_semaphore<> mayAnswer(0);
    // Atomic because the kernel function runs on another thread while the test goes on.
    std::atomic<int> calls = 0;
    m_kernel = [&](sg_io_hdr& header) {
        ++calls;
        mayAnswer.acquire();
        if (header.cmdp[0] == 1) header.host_status = 3;
        return 0;
    };
    const auto port = CScsiPort::Open(2, PortAccess::ReadWrite);
    int turns = 0;
    // Says yes twice and no on the third call, which makes the port give up. The count goes on, so
    // the later use again gets three turns.
    const auto waitThreeTurns = [&turns] { return ++turns % 3 != 0; };
    EXPECT_EQ(port->Execute({}, waitThreeTurns).outcome, GivenUp);
    // What is sent to tidy up isn't worth another wait.
    EXPECT_EQ(port->Execute({}).outcome, GivenUp);

    // Once this time has passed, Execute is willing to wait again; a mere Glance still returns at
    // once.
    clock.Advance(5000);
    EXPECT_EQ(port->Glance({}, {}).outcome, GivenUp);
    const std::uint64_t start = GetTickCount64();
    EXPECT_EQ(port->Execute({.timeout = 2000}).outcome, TimedOut);
    // The command never reaches the device, and its sender gets TimedOut about one second after
    // its own limit of 2000 ms.
    EXPECT_NEAR(static_cast<double>(GetTickCount64() - start), 3000, 200);
    EXPECT_EQ(calls, 1) << "none may reach the device after its sender has given up";

    // One permit ends the command that has hung since the start, the other serves the next
    // Execute. Two calls in total show that those given up in between were dropped.
    mayAnswer.release(2);
    clock.Advance(5000);
    EXPECT_EQ(port->Execute({}).outcome, Good);
    EXPECT_EQ(calls, 2);

    // A later glance tells how the last one has ended after all.
    EXPECT_EQ(port->Glance({.cdb = {1}}, waitThreeTurns).outcome, GivenUp);
    mayAnswer.release();
    ScsiResult::Outcome outcome = GivenUp;
    // GivenUp here means that the earlier command is still running; its end is seen on the other
    // thread, so the loop asks until then.
    while (outcome == GivenUp)
        outcome = port->Glance({}, {}).outcome;
    EXPECT_EQ(outcome, TimedOut);
}

TEST_F(SgBusTest, ADeviceThatWasTooBusyForAnEarlierCommandIsNotCalledSilent) {
    TestClock clock;
    std::counting_semaphore<> mayAnswer(0);
    m_kernel = [&](sg_io_hdr& header) {
        mayAnswer.acquire();
        header.status = 8;
        return 0;
    };
    const auto port = CScsiPort::Open(2, PortAccess::ReadWrite);
    // Gives up at the first question and leaves the command hanging in the kernel function.
    EXPECT_EQ(port->Execute({}, [] { return false; }).outcome, GivenUp);
    clock.Advance(5000);
    int turns = 0;
    const auto answerTheEarlierOne = [&] {
        // Releases one permit, which the earlier command takes. The new one gets none and would
        // time out, but the device has just answered Busy, so that is the outcome expected.
        if (++turns == 3) mayAnswer.release();
        return true;
    };
    EXPECT_EQ(port->Execute({.timeout = 2000}, answerTheEarlierOne).outcome, Busy);
    // One permit for the command still hanging and one for the next, which gets Busy as its own
    // answer.
    mayAnswer.release(2);
    clock.Advance(5000);
    EXPECT_EQ(port->Execute({}).outcome, Busy);
}

}  // namespace
