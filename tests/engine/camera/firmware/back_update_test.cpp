#include <numeric>

#include "engine/camera/firmware/firmware_transfer.h"
#include "tests/engine/camera/firmware/firmware_fixture.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

Bytes MakeBitStream(std::uint8_t version) {
    Bytes file = BytesOf("", 100);
    WriteLittleEndian(file, 0, 2, version);
    WriteLittleEndian(file, 20, 4, 0xFFFFFFFF);
    return file;
}

// Notes the modules that arrive and the moments when the host lets go. Then it starts anew, which takes time.
class UpdatedBack : public ScriptedBankBack {
public:
    explicit UpdatedBack(std::uint32_t firmware) {
        Put(0x20, 6, 2, firmware);
        Put(0x27, 73, 4, 0x4A85300);
        onCommand = [this](const Cdb& cdb, std::span<std::uint8_t> data) {
            if (GetTickCount() < m_startedAt) {
                EXPECT_TRUE(cdb[0] == kHwiModeSense && cdb[2] == 0x21) << "0x" << std::hex << int{cdb[0]};
                return ScsiStatus::Failed;
            }
            if (cdb[0] == 0xEE && cdb[4] == 4) data[0] = memoryModule[cdb[5]];
            if (cdb[0] == 0xD8) events += "erase" + std::to_string(cdb[3]) + " ";
            if (cdb[0] != kHwiWriteExt || cdb[2] < 0x80) return ScsiStatus::Good;
            EXPECT_EQ(GetTimeout(), expectedTimeOut);
            events += cdb[2] == 0xC4 ? "os " : cdb[2] == 0xC0 ? "ccd " : cdb[2] == 0xC2 ? "link " : "bank ";
            return cdb[2] == failingCode && failures-- > 0 ? failure : ScsiStatus::Good;
        };
    }
    bool Disconnect() override {
        events += "off ";
        m_startedAt = GetTickCount() + 9500;
        Put(0x21, 6, 2, 1);
        return ScriptedBankBack::Disconnect();
    }

    std::string events;
    std::uint8_t failingCode = 0;
    int failures = 3;
    ScsiStatus failure = ScsiStatus::CheckCondition;
    std::uint32_t expectedTimeOut = 60000;
    Bytes memoryModule = Bytes(128);

private:
    std::uint32_t m_startedAt = 0;
};

struct BankRig : FirmwareRig {
    BankRig(std::uint32_t backFirmware, const std::string& fileFirmware = "0180") : back(backFirmware) {
        PutFile("OSCodeCC.bin", BytesOf("....Tavrin      Solvane             " + fileFirmware + " ", 300));
        PutFile("Bank.bit", MakeBitStream(31));
        PutFile("Link.bit", MakeBitStream(32));
        PutFile("CCD.bit", MakeBitStream(33));
    }
    bool Update() {
        Attach(back);
        return camera.UpdateBackFirmware(&progress);
    }
    UpdatedBack back;
};

TEST(BankBackUpdate, SendsTheModulesInTheOrderThatTheRunningFirmwareNeeds) {
    const struct {
        std::uint32_t back;
        const char* file;
        const char* events;
        std::uint32_t diskSectors = 0x4A85300;
    } cases[] = {{170, "0180", "bank link ccd os off "},
                 {170, "0170", "bank link ccd off "},
                 {161, "0180", "os off bank link ccd off "},
                 {143, "0180", "erase13 off os bank link ccd off "},
                 {169, "0180", "erase13 off os bank link ccd off ", 0x4A85301},
                 {99, "0099", "bank os off link ccd off "}};
    for (const auto& each : cases) {
        BankRig rig(each.back, each.file);
        rig.back.Put(0x27, 73, 4, each.diskSectors);
        rig.Attach(rig.back);
        const Bytes inBootMode = BytesOf("........Tavrin  Solvane         0099");
        if (each.back < 100) rig.camera.GetProtocol()->Identify(inBootMode, false);
        EXPECT_TRUE(rig.camera.UpdateBackFirmware(&rig.progress)) << each.back;
        EXPECT_EQ(rig.back.events, each.events);
        EXPECT_TRUE(rig.back.IsConnected());
        EXPECT_EQ(rig.back.GetTimeout(), CHWInterface::kDefaultTimeout);
        EXPECT_FALSE(rig.progress.IsActive());
        EXPECT_EQ(rig.camera.GetProtocol()->GetRemoteMode(), each.back >= 100);
    }
}

TEST(BankBackUpdate, StoresTheVersionsSoThatTheNextStartSendsNothing) {
    BankRig rig(170, "0170");
    rig.Attach(rig.back);
    rig.camera.InitializeBack(CPlanesLease(rig.camera), &rig.progress);
    EXPECT_EQ(rig.back.Get(0x20, 13, 4), 32u << 16 | 31);
    EXPECT_EQ(rig.back.Get(0x20, 17, 2), 33u);
    const auto writes = rig.back.Find(kHwiWriteExt);
    ASSERT_EQ(writes.size(), 6u);
    const Bytes file = MakeBitStream(31);
    EXPECT_EQ(writes[0].cdb[2], 0x3D);
    EXPECT_EQ(ReadLittleEndian(writes[0].data, 0, 4), 80u);
    EXPECT_EQ(ReadLittleEndian(writes[0].data, 4, 4), std::accumulate(file.begin() + 20, file.end(), 0u));
    EXPECT_EQ(writes[1].data, Bytes(file.begin() + 20, file.end()));

    rig.back.sent.clear();
    EXPECT_TRUE(rig.camera.UpdateBackFirmware(&rig.progress));
    EXPECT_THAT(rig.back.sent, IsEmpty());
}

TEST(BankBackUpdate, AModuleGetsThreeAttempts) {
    for (const int failures : {2, 3}) {
        BankRig rig(170);
        rig.back.failingCode = 0xC2;
        rig.back.failures = failures;
        EXPECT_EQ(rig.Update(), failures == 2);
        EXPECT_EQ(rig.back.events, "bank link link link ccd os off ");
        EXPECT_EQ(rig.back.Get(0x20, 15, 2), failures == 2 ? 32u : 0u);
    }
}

TEST(BankBackUpdate, OnlyEarlyFirmwareMayReportAFailureOfTheSensorLogicThatItHasTaken) {
    const struct {
        std::uint32_t firmware;
        ScsiStatus failure;
        bool counts;
    } cases[] = {{135, ScsiStatus::CheckCondition, false},
                 {136, ScsiStatus::CheckCondition, true},
                 {135, ScsiStatus::Busy, true},
                 {135, ScsiStatus::Failed, true}};
    for (const auto& each : cases) {
        BankRig rig(each.firmware);
        rig.back.failingCode = 0xC0;
        rig.back.failure = each.failure;
        rig.back.expectedTimeOut = CHWInterface::kDefaultTimeout;
        rig.Attach(rig.back);
        EXPECT_EQ(WriteDataBlock(*rig.camera.GetProtocol(), MakeBitStream(1), 0xC0), !each.counts);
        EXPECT_EQ(rig.back.Get(0x20, 17, 2), each.counts ? 0u : 1u);
    }
}

TEST(BankBackUpdate, DamagedFilesAreNotSentAndACancelIsNoSuccess) {
    {
        BankRig rig(170);
        rig.PutFile("Bank.bit", BytesOf("ab", 64));
        rig.PutFile("Link.bit", BytesOf("ab", 65));
        EXPECT_FALSE(rig.Update());
        EXPECT_EQ(rig.back.events, "ccd os off ");
    }
    {
        // It would not fit into one transfer, and the others might need it.
        BankRig rig(143);
        rig.PutFile("OSCodeCC.bin", BytesOf("....Tavrin      Solvane             0180 ", 512'001));
        EXPECT_TRUE(rig.Update());
        EXPECT_EQ(rig.back.events, "");
    }
    BankRig rig(170);
    rig.progress.onCheck = [&] { return !rig.back.events.empty(); };
    EXPECT_FALSE(rig.Update());
    EXPECT_EQ(rig.back.events, "bank ");
}

TEST(BankBackUpdate, ABackPreparedForANewOperatingSystemGetsItInSpiteOfACancel) {
    BankRig rig(143);
    rig.progress.onCheck = [&] { return rig.back.events.ends_with("off "); };
    EXPECT_FALSE(rig.Update());
    EXPECT_EQ(rig.back.events, "erase13 off os ");
}

TEST(BankBackUpdate, NothingFollowsAnOperatingSystemThatTheOtherModulesNeedAndThatDidNotArrive) {
    for (const auto& [firmware, events] : {std::pair{161, "os os os "}, {143, "erase13 off os os os "}}) {
        BankRig rig(firmware);
        rig.back.failingCode = 0xC4;
        EXPECT_FALSE(rig.Update());
        EXPECT_EQ(rig.back.events, events);
    }
}

TEST(BankBackUpdate, ABackThatWasUnpluggedMeanwhileIsUpdatedAtItsReturn) {
    BankRig rig(180);
    rig.PutFile("Bank.bit", {});
    rig.PutFile("Link.bit", {});
    rig.Attach(rig.back);
    const auto answer = std::exchange(rig.back.onCommand, [](auto&&...) { return ScsiStatus::Failed; });
    const CPlanesLease planes(rig.camera);
    rig.camera.InitializeBack(planes, &rig.progress);
    EXPECT_THAT(std::exchange(rig.catalogue.shown, {}), testing::SizeIs(1));
    rig.clock.Advance(1000);
    EXPECT_NE(rig.camera.PollBackStatus(), BackStatus::kNeedsInitialization);

    rig.back.onCommand = answer;
    rig.back.Connect();
    rig.back.Put(0x21, 4, 4, 0x10301);
    rig.clock.Advance(60'000);
    ASSERT_EQ(rig.camera.PollBackStatus(), BackStatus::kNeedsInitialization);
    rig.back.events.clear();
    rig.camera.InitializeBack(planes, &rig.progress);
    EXPECT_EQ(rig.back.events, "ccd off ");
    EXPECT_THAT(rig.catalogue.shown, IsEmpty());
}

TEST(BankBackUpdate, SendsNothingToABackWithTheMemoryModuleThatCannotBeUpdated) {
    for (const std::size_t changed : {128, 0, 35, 127}) {
        BankRig rig(170);
        Bytes& module = rig.back.memoryModule;
        module = {128, 8, 4, 13, 10, 1,   64, 0, 1, 117, 84, 0,  130, 8,  0,  1, 143, 4,
                  6,   1, 1, 0,  14, 160, 96, 0, 0, 20,  15, 20, 45,  64, 21, 8, 21,  8};
        module.resize(129);
        module[62] = 18;
        module[63] = 210;
        module[126] = 100;
        module[127] = 175;
        ++module[changed];
        EXPECT_TRUE(rig.Update());
        EXPECT_EQ(rig.back.events.empty(), changed == 128);
        EXPECT_EQ(rig.catalogue.shown, std::vector<std::string>(changed == 128, "2012/4"));
    }
}

TEST(BankBackUpdate, LeavesTestBacksAndUnidentifiedBacksAlone) {
    {
        BankRig rig(170);
        rig.back.Put(0x20, 8, 4, 2009998);
        EXPECT_TRUE(rig.Update());
        EXPECT_EQ(rig.back.events, "");
    }
    BankRig rig(0);
    rig.Update();
    EXPECT_EQ(rig.back.events, "");
    EXPECT_THAT(rig.catalogue.shown, ElementsAre("2012/3"));
    EXPECT_FALSE(rig.camera.GetProtocol()->IsConnected());
}

struct OldRig : FirmwareRig {
    OldRig() {
        camera.firmware = BytesOf("Stamp,code,6100", 64 + 2 * 0x8000 + 5);
        camera.fpga = BytesOf("QuibFpga", 0x6000 + 9);
        Attach(back);
        back.onCommand = [this](const Cdb& cdb, std::span<std::uint8_t> data) {
            const std::uint16_t code = back.GetOldCode(cdb);
            if (code == 0x8200) return ScsiStatus::Good;
            // It stores each block of its firmware, and starts anew before it takes an FPGA image.
            EXPECT_TRUE(code == 0x82A0 || GetTickCount() >= m_readyAt);
            m_readyAt = GetTickCount() + (code == 0x82A0 ? 8000 : data.size() == 0x8000 ? 500 : 0);
            events += code == 0x821A ? 'B' : code == 0x821B ? 'd' : code == 0x82A0 ? 'R' : '?';
            received.insert(received.end(), data.begin(), data.end());
            return events.size() == failingCommand ? ScsiStatus::Failed : ScsiStatus::Good;
        };
    }
    ScriptedOldBack back;
    std::string events;
    Bytes received;
    std::size_t failingCommand = 0;

private:
    std::uint32_t m_readyAt = 0;
};

TEST(OldBackUpdate, SendsEachImageThatDiffersAndRestartsAfterIt) {
    OldRig rig;
    EXPECT_TRUE(rig.camera.UpdateBackFirmware(&rig.progress));
    EXPECT_EQ(rig.events, "BdddRBddR");
    Bytes expected(rig.camera.firmware.begin() + 64, rig.camera.firmware.end());
    expected.resize(3 * 0x8000);
    expected.insert(expected.end(), rig.camera.fpga.begin(), rig.camera.fpga.end());
    expected.resize(3 * 0x8000 + 2 * 0x6000);
    EXPECT_TRUE(rig.received == expected);

    rig.Attach(rig.back);
    rig.events.clear();
    rig.camera.firmware = BytesOf("Stamp,code,6050", 500);
    EXPECT_TRUE(rig.camera.UpdateBackFirmware(nullptr));
    EXPECT_EQ(rig.events, "BddR");

    rig.Attach(rig.back);
    rig.events.clear();
    rig.camera.fpga[18] = 4;
    rig.camera.fpga[19] = 5;
    EXPECT_TRUE(rig.camera.UpdateBackFirmware(nullptr));
    EXPECT_EQ(rig.events, "");
}

TEST(OldBackUpdate, NeverRestartsOnHalfAnImage) {
    const std::string whole = "BdddRBddR";
    for (const std::size_t command : {1, 2, 3, 4, 6, 7, 8}) {
        OldRig rig;
        rig.failingCommand = command;
        EXPECT_FALSE(rig.camera.UpdateBackFirmware(&rig.progress));
        EXPECT_EQ(rig.events, whole.substr(0, command));
    }
    for (const std::size_t command : {2, 3, 5, 7}) {
        OldRig rig;
        rig.progress.onCheck = [&] { return rig.events.size() >= command; };
        EXPECT_FALSE(rig.camera.UpdateBackFirmware(&rig.progress));
        EXPECT_EQ(rig.events, whole.substr(0, command));
    }
    for (const std::size_t excess : {0, 1}) {
        OldRig rig;
        rig.camera.GetProtocol()->Identify(BytesOf("........BrantvekVardelle Family."), false);
        rig.camera.firmware = BytesOf("Stamp,a,1", 64 + 12 * 0x8000 + excess);
        rig.camera.fpga = {};
        EXPECT_EQ(rig.camera.UpdateBackFirmware(&rig.progress), excess == 0);
        EXPECT_EQ(rig.received.empty(), excess == 1);
    }
    for (const Bytes& image : {BytesOf("Stamp,a,1", 63), BytesOf("Stamp,a,1", 64), BytesOf("Stump", 900)}) {
        OldRig rig;
        rig.camera.firmware = image;
        EXPECT_FALSE(rig.camera.UpdateBackFirmware(&rig.progress));
        EXPECT_EQ(rig.events, "");
    }
}

}  // namespace
