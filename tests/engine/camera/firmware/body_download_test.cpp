#include "engine/camera/firmware/body_firmware_download.h"
#include "engine/camera/firmware/kvp_lib.h"
#include "tests/engine/camera/firmware/firmware_fixture.h"
#include "tests/support/engine/back_with_body.h"
#include "tests/support/engine/kvp_builder.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

using Memory = BackWithBody::Memory;

// Four writes of data, the guard, and two writes into the EEPROM.
const std::vector<KvpBuilder::Block> kProgram{{0x1000, BytesOf("a", 30)}, {0x20000, BytesOf("b", 14)}};
const std::vector<KvpBuilder::Block> kSettings{{0x010203, BytesOf("c", 11)}};

Memory ToMemory(const std::vector<KvpBuilder::Block>& blocks) {
    Memory memory;
    for (auto [address, data] : blocks) {
        for (const std::uint8_t byte : data)
            memory[address++] = byte;
    }
    return memory;
}

KvpBuilder WithImages(KvpBuilder builder = {}) {
    return builder.AddFile(0x86, 2, {{0x41, {7, 8, 9}}})
        .AddFile(0x84, 0, kProgram)
        .AddFile(0x86, 1, kSettings);
}

struct BodyRig : FirmwareRig {
    BodyRig() {
        PutFile("BodyFirmwareKeys.txt", BytesOf(BackWithBody::kKeys));
        Attach(body);
        camera.SetCameraBodyCode(kBodyZ7);
    }
    bool Download(const Bytes& package) {
        PutFile("body.kvp", package);
        const bool result = DownloadBodyFirmware([&](const std::string& line) { log.push_back(line); },
                                                 camera, &progress, SpecOf("body.kvp"));
        EXPECT_FALSE(camera.IsBusy());
        EXPECT_FALSE(progress.IsActive());
        return result;
    }
    BackWithBody body;
    std::vector<std::string> log;
};

TEST(BodyDownload, InstallsAPackage) {
    BodyRig rig;
    EXPECT_TRUE(rig.Download(
        WithImages(KvpBuilder().TestValue(5, 0x3400, 0xFF00, 0, 0).TestAttached(0x0A, 0x0F, 0)).Build()));
    EXPECT_EQ(rig.body.flash, ToMemory(kProgram));
    EXPECT_EQ(rig.body.eeprom, ToMemory(kSettings));
    EXPECT_TRUE(rig.body.finalized);
    EXPECT_EQ(rig.body.resets, 2);
    rig.body.moduleTests.resize(4);
    EXPECT_THAT(rig.body.moduleTests, ElementsAre(Bytes{0x32, 0, 0, 0}, Bytes{0x77, 1, 2, 3},
                                                  Bytes{5, 1, 2, 3}, Bytes{0x41, 7, 8, 9}));
    EXPECT_THAT(rig.catalogue.asked,
                ElementsAre("7913/42",
                            "7913/34: 2004-03-09, @ 14:05\n7913/35 Spring\n7913/36 100%s faster\n\n7913/37"));
    EXPECT_THAT(rig.catalogue.shown, IsEmpty()) << "No error";
    EXPECT_THAT(GetApplicationStandIn().messages, testing::Contains("7913/10"));
    EXPECT_THAT(rig.log, testing::IsSupersetOf({"Description: 100%s faster", "Value after filtering: 003400",
                                                "Service mode after download entry 2",
                                                "Camera rebooted successfully!"}));
    EXPECT_EQ(rig.body.Get(0x25, 6, 1), 128u);
    EXPECT_EQ(rig.body.Get(0x2D, 4, 1), 0u);
    EXPECT_EQ(rig.body.sent.back().cdb, (Cdb{0xD0, 0, 0, 4}));
}

TEST(BodyDownload, TestsDecideWhetherAnythingIsWritten) {
    const auto passes = [](const KvpBuilder& tests, std::size_t refusedQuestion = 0,
                           BodyMode mode = BodyMode::kNormal) {
        BodyRig rig;
        rig.catalogue.refusedQuestion = refusedQuestion;
        rig.body.mode = mode;
        const bool result = rig.Download(WithImages(tests).Build());
        EXPECT_EQ(rig.body.flash.empty(), !result);
        return result;
    };
    // For values below, at and above the body's.
    const char* const outcomes[] = {"nyn", "yny", "nny", "nyy", "ynn", "yyn", "nnn"};
    for (std::uint8_t comparator = 0; comparator < 7; ++comparator) {
        for (std::uint32_t i = 0; i < 3; ++i) {
            EXPECT_EQ(passes(KvpBuilder().TestValue(5, 0x120055 + i, 0xFF00FF, comparator, 0)),
                      outcomes[comparator][i] == 'y')
                << int{comparator} << " " << i;
        }
    }
    EXPECT_TRUE(passes(KvpBuilder().TestAttached(0x5A, 0x0F, 1)));
    EXPECT_FALSE(passes(KvpBuilder().TestAttached(0x5A, 0x0F, 1), 3));
    EXPECT_FALSE(passes(KvpBuilder().TestAttached(0x5A, 0x0F, 2)));
    EXPECT_TRUE(passes(KvpBuilder().TestAttached(0x5A, 0x0F, 0), 0, BodyMode::kService));
    EXPECT_FALSE(passes(KvpBuilder().AddTest(1, {})));
}

TEST(BodyDownload, AFailureHalfWayIsNeverFinalizedResetOrCalledSuccess) {
    using enum BackWithBody::Fault;
    for (const auto fault : {kSilentOnce, kSilent, kRefusal, kShortReply, kCablePulled}) {
        for (int write = 1; write <= 7; ++write) {
            SCOPED_TRACE(testing::Message() << "fault " << static_cast<int>(fault) << " at write " << write);
            BodyRig rig;
            rig.body.fault = fault;
            rig.body.faultyWrite = write;
            EXPECT_EQ(rig.Download(WithImages().Build()), fault == kSilentOnce);
            if (fault == kSilentOnce) continue;
            EXPECT_EQ(rig.body.resets, 0);
            EXPECT_TRUE(write >= 5 || !rig.body.finalized);
            ASSERT_FALSE(rig.catalogue.shown.empty());
            EXPECT_EQ(rig.catalogue.shown[0].substr(0, 7), write < 5    ? "7913/19"
                                                           : write == 5 ? "7913/20"
                                                                        : "7913/24");
        }
    }
}

TEST(BodyDownload, ALateReplyDoesNotAnswerForTheNextPiece) {
    BodyRig rig;
    rig.body.fault = BackWithBody::Fault::kLateThenRefusal;
    rig.body.faultyWrite = 3;
    EXPECT_FALSE(rig.Download(WithImages().Build()));
    // The refused piece is the last one.
    EXPECT_EQ(rig.catalogue.shown[0].substr(0, 7), "7913/19");
}

TEST(BodyDownload, FollowsTheBodysMode) {
    using enum BodyMode;
    const struct {
        BodyMode before, after;
        bool hasProgram;
        const char* message;
    } cases[] = {{kBoot, kNormal, true, "7913/10"},  {kBoot, kNormal, false, "7913/32"},
                 {kAbsent, kNormal, true, "7913/3"}, {kService, kService, false, "7913/11"},
                 {kNormal, kBoot, true, "7913/12"},  {kNormal, kAbsent, true, "7913/6"}};
    for (const auto& each : cases) {
        ResetApplicationStandIn();
        BodyRig rig;
        rig.body.mode = each.before;
        rig.body.modeAfterReset = each.after;
        const bool succeeds = each.message == std::string("7913/10");
        EXPECT_EQ(rig.Download((each.hasProgram ? WithImages() : KvpBuilder()).Build()), succeeds);
        EXPECT_THAT(succeeds ? GetApplicationStandIn().messages : rig.catalogue.shown,
                    ElementsAre(each.message));
    }
    BodyRig rig;
    rig.body.relayWorks = false;
    EXPECT_FALSE(rig.Download(WithImages().Build()));
    EXPECT_THAT(rig.catalogue.shown, ElementsAre("7913/14", "7913/33\n7914/2", "7914/23"));
}

TEST(BodyDownload, RefusesBeforeAnythingIsSent) {
    const KvpBuilder builder = WithImages();
    const std::uint32_t block = builder.firstBlockOfLastFile;
    const auto change = [](std::size_t offset, std::uint32_t value) {
        return [=](BodyRig&, Bytes& file) { WriteLittleEndian(file, offset, 4, value); };
    };
    const std::pair<std::function<void(BodyRig&, Bytes&)>, const char*> cases[] = {
        {change(0, 0), "7913/1"},
        {change(4, 3), "7913/43"},
        {change(20, 0xFFFFFFFF), "7914/21"},
        {change(32, 0xFFFFFFFF), "7914/21"},
        {change(block, 0xFFFFF8), "7914/21"},
        {change(block + 4, 10), "7914/21"},
        {change(block + 4, 0xFFFFFFF0), "7914/21"},
        {change(block + 12, block), "7914/21"},
        {[](BodyRig&, Bytes& file) { file.clear(); }, "7914/21"},
        {[](BodyRig& rig, Bytes&) { rig.camera.SetCameraBodyCode(100); }, "7914/24"},
        {[](BodyRig& rig, Bytes&) { rig.PutFile("BodyFirmwareKeys.txt", BytesOf("FlashUnlock=1")); },
         "7913/39"},
        {[](BodyRig& rig, Bytes&) { rig.catalogue.refusedQuestion = 1; }, nullptr},
        {[](BodyRig& rig, Bytes&) { rig.catalogue.refusedQuestion = 2; }, nullptr}};
    for (const auto& [spoil, message] : cases) {
        BodyRig rig;
        Bytes file = builder.Build();
        spoil(rig, file);
        EXPECT_FALSE(rig.Download(file));
        EXPECT_EQ(rig.catalogue.shown,
                  message ? std::vector<std::string>{message} : std::vector<std::string>());
        EXPECT_THAT(rig.body.sent, IsEmpty());
    }
    const Bytes file = builder.Build();
    for (std::size_t size = 0; size < file.size(); ++size) {
        KvpPackage package;
        EXPECT_NE(ParseKvpPackage(Bytes(file.begin(), file.begin() + size), package), KvpParseResult::kOK)
            << size;
    }
}

}  // namespace
