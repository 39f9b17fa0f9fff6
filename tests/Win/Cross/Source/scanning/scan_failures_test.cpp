// A scanner that fails at any command of a scan or of a firmware update, or that answers nonsense.
#include <random>

#include "simulators/scene/drawing.h"
#include "tests/Win/Cross/Source/scanning/scan_fixture.h"

namespace {

using enum ScannerProfile;
using testing::IsEmpty;

// By the program's clock.
constexpr std::uint64_t kPatience = 10 * 60 * 1000;
constexpr std::uint8_t kRead = 0x28;

class FailingScannerFixture : public ScanFixture {
protected:
    void ConnectForSmallScans(ScannerProfile profile) {
        Connect({.profile = profile, .busyMarkerInterval = 11});
        m_description.SetResolution(200);
        CropToChart();
    }

    bool IsImageFolderEmpty() const { return std::filesystem::is_empty(m_folder.Host("images")); }
    void RemoveImage() const { std::filesystem::remove(m_folder.Host("images/scan.tif")); }

    // A power cycle, so that the next scan calibrates again and sends the same commands.
    void Recover() {
        m_device->Unplug();
        m_device->ClearFaults();
        Messages().clear();
        // The sweep takes an empty folder as proof that a failed scan left no file, so the image
        // of the scan before must go.
        RemoveImage();
    }

    // Every command of a scan, but of a run of reads only the first two, one in the middle and the last two.
    std::vector<std::size_t> ListCommandsToFail() {
        // Makes one complete scan and returns positions in its trace. They fit a later scan only
        // if that one sends the same commands, so Recover comes before both.
        m_device->StartTrace();
        EXPECT_PRED1(Succeeded, Save());
        const std::vector<TracedCommand> trace = m_device->GetTrace();
        const auto isRead = [&trace](std::size_t index) {
            // For the first two commands i - 2 wraps round to a huge number, which the bound turns
            // into "no read".
            return index < trace.size() && trace[index].cdb[0] == kRead;
        };
        std::vector<std::size_t> indices;
        for (std::size_t i = 0; i < trace.size(); ++i) {
            // In a run of reads from 10 to 19, those from 12 to 17 are inside.
            const bool insideRun =
                isRead(i - 2) && isRead(i - 1) && isRead(i) && isRead(i + 1) && isRead(i + 2);
            // From within the runs, the positions divisible by 37 are kept as samples.
            if (!insideRun || i % 37 == 0) indices.push_back(i);
        }
        return indices;
    }
};

struct SweepCase {
    ScannerProfile profile;
    Fault::Kind kind;
    // How many times the fault strikes, up to Fault::kForever.
    std::size_t count;
};

class FailureSweepTest : public FailingScannerFixture, public testing::WithParamInterface<SweepCase> {};

// Lets the fault strike at one command after another, with a scan for each. A scan that succeeds
// in spite of it must give the right picture; one that fails must leave no file. A second scan
// without the fault then has to succeed, too.
TEST_P(FailureSweepTest, AScanGivesTheRightFileOrNoneAndAMessage) {
    const auto [profile, kind, count] = GetParam();
    // An ASSERT within the helper ends only the helper; this wrapper ends the test as well.
    ASSERT_NO_FATAL_FAILURE(ConnectForSmallScans(profile));
    // A narrow crop and few lines: the sweep scans some hundred times.
    const ScenePatch patch = GetChartPatch(15);
    CropTo({patch.centre.x - 0.02f, patch.centre.y - 0.02f},
           {patch.centre.x + 0.02f, patch.centre.y + 0.02f});
    const SceneColour expected = m_device->GetHolder().Develop(patch.colour);
    const auto expectRightFile = [&] {
        const ScannedPicture picture = Load();
        ASSERT_FALSE(picture.samples.empty());
        // Leaves out two rows at each edge of the narrow crop. The sum on the left avoids a
        // subtraction that would wrap round for a very low picture.
        for (std::uint32_t y = 2; y + 2 < picture.height; ++y) {
            // The tolerance grows with the value: 0.025 at a transmittance of 0.5.
            for (int channel = 0; channel < 3; ++channel)
                ASSERT_NEAR(picture.GetTransmittance(picture.width / 2, y, channel), expected[channel],
                            0.005 + 0.04 * expected[channel])
                    << "row " << y;
        }
    };

    // Only the scans after a Recover are alike, so this first one is not traced.
    ASSERT_PRED1(Succeeded, Save());
    Recover();
    const std::vector<std::size_t> commands = ListCommandsToFail();
    // Shows at the end whether the faults had an effect; without it a sweep whose faults never
    // strike would pass.
    std::size_t failedScans = 0;
    for (const std::size_t index : commands) {
        Recover();
        m_device->StartTrace();
        // Trace and fault start at the same point, so trace[index] below is the command that was
        // struck.
        m_device->Inject({.kind = kind, .after = index, .count = count});
        const std::uint64_t start = GetTickCount64();
        const ScanStatus status = Save();
        const std::vector<TracedCommand> trace = m_device->GetTrace();
        SCOPED_TRACE(testing::Message() << "command " << index << ", opcode " << std::hex
                                        << (index < trace.size() ? trace[index].cdb[0] : -1));
        EXPECT_LT(GetTickCount64() - start, kPatience);
        if (Succeeded(status)) {
            expectRightFile();
        } else {
            ++failedScans;
            EXPECT_TRUE(IsImageFolderEmpty());
            // Other results have a text of their own, which the caller shows.
            EXPECT_TRUE(status != ScanStatus::kCancelled || !Messages().empty());
            // A fault that lasts must not bring up a message box for each command.
            EXPECT_LE(Messages().size(), 3u);
            // Each text contains the empty string, so the other kinds make no demand on the
            // wording.
            const char* reason = kind == Fault::Kind::Busy ? "scanner is busy" : "";
            EXPECT_THAT(Messages(), testing::Each(testing::HasSubstr(reason)));
        }

        // With whatever calibration the failure has left behind.
        m_device->ClearFaults();
        Messages().clear();
        // There is no Recover in between, so this scan starts from the state that the failure
        // left.
        ASSERT_PRED1(Succeeded, Save());
        expectRightFile();
        EXPECT_THAT(Messages(), IsEmpty());
    }
    // Being busy for a moment is no failure, nor is a single short answer.
    if ((kind == Fault::Kind::Busy || kind == Fault::Kind::ShortAnswer) && count == 1)
        EXPECT_EQ(failedScans, 0u);
    else
        EXPECT_GT(failedScans, commands.size() / 3);
}

// Eight faults for each of two scanners, 16 sweeps in all. A kind is listed with several counts
// where a short fault has to be overcome and a longer one reported.
std::vector<SweepCase> MakeSweepCases() {
    using enum Fault::Kind;
    std::vector<SweepCase> cases;
    for (const ScannerProfile profile : {T50, BirchIII}) {
        for (const auto& [kind, count] : {std::pair<Fault::Kind, std::size_t>{Unplug, 1},
                                          {Busy, 1},
                                          {Busy, Fault::kForever},
                                          {ShortAnswer, 1},
                                          {ShortAnswer, 2},
                                          {SenseError, 1},
                                          {Hang, 1},
                                          {Hang, Fault::kForever}})
            cases.push_back({profile, kind, count});
    }
    return cases;
}

std::string NameSweep(const testing::TestParamInfo<SweepCase>& info) {
    // Indexed with the value of Fault::Kind, so the order has to follow that enumeration.
    constexpr const char* kKinds[] = {"Unplugged", "Busy", "Short", "SenseError", "Hanging"};
    // Names must be unique within the suite: a short answer that comes once gives T50Short, and
    // one that comes twice T50ShortForever.
    return std::string(info.param.profile == T50 ? "T50" : "Birch") +
           kKinds[static_cast<int>(info.param.kind)] + (info.param.count == 1 ? "" : "Forever");
}

INSTANTIATE_TEST_SUITE_P(Scanners, FailureSweepTest, testing::ValuesIn(MakeSweepCases()), NameSweep);

class FailingScannerTest : public FailingScannerFixture,
                           public testing::WithParamInterface<ScannerProfile> {};

// A small fuzzer with fixed seeds; FUZZ_ROUNDS asks for a longer run, best under the sanitizers.
TEST_P(FailingScannerTest, NonsenseAnswersNeitherCrashNorHang) {
    ASSERT_NO_FATAL_FAILURE(ConnectForSmallScans(GetParam()));
    const char* asked = std::getenv("FUZZ_ROUNDS");
    const std::uint32_t rounds = asked ? std::atoi(asked) : 40;
    for (std::uint32_t seed = 0; seed < rounds; ++seed) {
        SCOPED_TRACE(seed);
        // Each seed has its own generator and rate. Seed 0 spoils about one answer in 2 but only
        // one read in 10, so that scans also get as far as the image data.
        m_device->SetAnswerFilter([random = std::mt19937(Hash(seed)), rate = 2 + seed % 12](
                                      std::uint8_t opcode, std::span<std::uint8_t> answer) mutable {
            if (answer.empty() || random() % (opcode == kRead ? 5 * rate : rate) != 0) return;
            constexpr std::uint8_t kExtremes[] = {0, 0xFF, 0x7F, 0x80};
            const std::size_t first = random() % answer.size();
            // Spoils 1, 4, 16 or 64 bytes, as the shift is 0, 2, 4 or 6, but not beyond the end of
            // the answer.
            for (std::uint8_t& byte :
                 answer.subspan(first, std::min<std::size_t>(answer.size() - first, 1u << random() % 4 * 2)))
                byte = random() % 2 ? kExtremes[random() % 4] : static_cast<std::uint8_t>(random());
        });
        const std::uint64_t start = GetTickCount64();
        // The filter is already set, so the search for devices gets nonsense as well.
        m_manager->Rescan(false);
        m_manager->SelectFirstScanner();
        m_description.SetAutoFocus(seed % 4 == 0);
        m_description.SetFrame(kFrame60x60);
        // Any other kind of exception fails the test.
        try {
            if (!Succeeded(Save())) {
                EXPECT_TRUE(IsImageFolderEmpty());
            }
        } catch (const std::runtime_error&) {
            // A window that cannot be: the caller shows the text.
        }
        EXPECT_LT(GetTickCount64() - start, kPatience);
        // The filter stays; the next round replaces it before it sends a command.
        Recover();
    }
}

TEST_P(FailingScannerTest, ADeadLampDividesNothingByZero) {
    ASSERT_NO_FATAL_FAILURE(Connect({.profile = GetParam(), .lampBrightness = 0}));
    CropToChart();
    // Success is not required here. What counts is that both calls return and the device does not
    // go on scanning.
    static_cast<void>(Save());
    FrameId frame = kFrame60x60;
    static_cast<void>(m_scanner->DetectFrame(frame, true, nullptr));
    EXPECT_FALSE(m_device->IsScanning());
}

INSTANTIATE_TEST_SUITE_P(Scanners, FailingScannerTest, testing::Values(T50, BirchIII));

struct FirmwareCase {
    ScannerProfile profile;
    // What the scanner reports as its version. Two T50 of different revisions take the same file
    // by different commands.
    const char* revision;
    const char* file;
    // The command that carries the firmware.
    std::uint8_t opcode;
};

class FirmwareTest : public ScanFixture, public testing::WithParamInterface<FirmwareCase> {};

// Breaks the upload at its first command, then at its second and so on, for three kinds of fault.
// After a failure the scanner must not restart; after a complete upload it must restart once.
TEST_P(FirmwareTest, NoFailureRestartsTheScannerOnHalfAnImage) {
    const FirmwareCase& update = GetParam();
    std::string firmware(10'000, 0);
    for (std::uint32_t i = 0; i < firmware.size(); ++i)
        firmware[i] = static_cast<char>(Hash(i));
    // The text has 21 characters like the part it replaces, so the size stays at 10,000 bytes. Its
    // version 170 is above the T50 revisions in the cases below.
    firmware.replace(100, 21, "Rolvenfax T50 vers170");
    m_folder.Write(std::string("program/Firmware/") + update.file, firmware);
    m_folder.Write("program/Firmware/osloader2.bin", "loader");

    for (const auto kind : {Fault::Kind::SenseError, Fault::Kind::Busy, Fault::Kind::Hang}) {
        // Has no upper bound: the loop ends in the first round whose fault comes too late to
        // strike, since the update then runs through.
        for (std::size_t index = 0;; ++index) {
            SCOPED_TRACE(testing::Message() << "fault " << static_cast<int>(kind) << " at " << index);
            SimulatedDevices devices;
            auto& device = devices.Attach<CSimulatedScanner>(
                ScannerSetup{.profile = update.profile, .revision = update.revision});
            device.Inject({.kind = kind, .after = index, .count = Fault::kForever, .opcode = update.opcode});
            // The scanner of the round before is destroyed, so its selection is dropped before the
            // search.
            m_manager->Select(CDeviceManager::kNoDevice);
            m_manager->Rescan(false);
            ASSERT_TRUE(m_manager->SelectFirstScanner());
            EXPECT_FALSE(device.IsBricked());
            if (device.HasFaultStruck()) {
                EXPECT_EQ(device.GetRestartCount(), 0);
                continue;
            }
            // At least three rounds were struck, so the upload was broken in its course and not
            // just at its start.
            EXPECT_GT(index, 2u);
            EXPECT_EQ(device.GetRestartCount(), 1);
            const Bytes arrived = device.GetUpload(6);
            // More bytes than the file has may arrive, so only the beginning is compared.
            EXPECT_TRUE(std::string(arrived.begin(), arrived.end()).starts_with(firmware));
            break;
        }
    }
}

INSTANTIATE_TEST_SUITE_P(Scanners, FirmwareTest,
                         testing::Values(FirmwareCase{T50, "R162", "OSCode.BIN", 0x2A},
                                         FirmwareCase{T50, "R120", "OSCode.BIN", 0xD8},
                                         FirmwareCase{BirchIII, "13.4", "MICROCOD.3XX", 0x3B}));

}  // namespace
