#include <bit>

#include "engine/camera/diagnostics/back_values_fix.h"
#include "engine/camera/diagnostics/camera_diagnostics.h"
#include "engine/camera/pages/bank_pages.h"
#include "engine/rawprocessing/records/ccd_calibration.h"
#include "tests/engine/camera/firmware/firmware_fixture.h"

namespace {

using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::IsEmpty;

// A bank back with memories that hold what is written to them.
class ExaminedBack : public ScriptedBankBack {
public:
    // The header slots end there.
    static constexpr std::uint32_t kFirstImageBlock = 3000 + 4 * 201;

    ExaminedBack() {
        Put(0x2A, 68, 4, 200);
        Put(0x2A, 76, 4, 4);
        Put(0x2A, 84, 4, 3000);
        Put(0x2A, 92, 4, 2);
        Put(0x27, 73, 4, 0x4A85300);
        onCommand = [this](const Cdb& cdb, std::span<std::uint8_t> data) {
            if (cdb[0] == 0xEE) data[0] = cdb[4] << 4 | (cdb[5] & 15);
            if (cdb[0] == kHwiSendDiagnostic && cdb[2] == 2) {
                for (const auto& [place, block] : std::map(blocks)) {
                    if (place.first == 72 && place.second < 32 << 20)
                        blocks[{72, place.second + (32 << 20)}] = block;
                }
            }
            if (cdb[0] == kHwiReadExt || cdb[0] == kHwiWriteExt) Transfer(cdb, data);
            return after ? after(cdb, data) : ScsiStatus::Good;
        };
    }

    // By kind and address.
    std::map<std::pair<int, std::uint32_t>, Bytes> blocks;
    std::function<ScsiStatus(const Cdb&, std::span<std::uint8_t>)> after;

private:
    void Transfer(const Cdb& cdb, std::span<std::uint8_t> data) {
        Bytes& block = blocks[{cdb[2], cdb[1] << 24 | ReadBigEndian(cdb, 3, 3)}];
        if (cdb[0] == kHwiWriteExt) return block.assign(data.begin(), data.end());
        std::ranges::fill(data, 0);
        std::copy_n(block.begin(), std::min(block.size(), data.size()), data.begin());
    }
};

struct DiagnosticsRig : FirmwareRig {
    DiagnosticsRig() { Attach(back); }
    std::string GetText() { return {output.GetBytes().begin(), output.GetBytes().end()}; }

    ExaminedBack back;
    CCameraBackProtocol& protocol = *camera.GetProtocol();
    CStreamMemory output;
    CCameraDiagnostics diagnostics{protocol, &output, &progress};
};

TEST(Diagnostics, WritesTheWholeReport) {
    DiagnosticsRig rig;
    rig.back.blocks[{60, 0}] = BytesOf("lleH!%o ");
    rig.back.blocks[{63, 0}] = BytesOf("enif");
    rig.back.blocks[{73, 1000}] = BytesOf("AF T");
    rig.back.Put(0x21, 26, 2, 6750);
    rig.back.Put(0x21, 6, 2, 0x08);
    rig.back.Put(0x23, 20, 2, 5);
    const std::string name = ":QZLogs:CameraDiagnostics.txt";
    rig.PutFile(name, Bytes(200000, '#'));
    rig.back.after = [&](const Cdb&, std::span<std::uint8_t>) {
        EXPECT_TRUE(rig.camera.IsBusy());
        return ScsiStatus::Good;
    };
    EXPECT_EQ(rig.camera.RunDiagnostics(CPlanesLease(rig.camera)), DiagnosticsResult::kDone);

    const auto bytes = rig.files.files.at(rig.SpecOf(name).GetFullPath())->GetBytes();
    const std::string report(bytes.begin(), bytes.end());
    std::size_t position = 0;
    for (const char* part : {"CameraDiagnostics\nHost Date: 2000/11/27 12:13:14\n",
                             "Debug Info\nHell o%!\n\n\nLog Info\n\n\nReboot...\n\n\nDebug Info\nHell",
                             ("List Mode Pages:\nStatus (0x21) 0:\n Version: 0\n Bank state: 1\n Back state: "
                              "3\n Status bits: 0x8\n"),
                             " ADCVoltage: 6.750000 - Range >= 6.5\n Saved:\n",
                             "   ButtonWasDown: 1\n",
                             " ControllerSerialNumber: 777\n",
                             " SlotCount: 3\n  0: Free 0 0\n",
                             " Crop: 0 0 5 0\n",
                             " CCDType: Kodak KAF 16802C\n",
                             "DisplaySetup (0x2c) 0:\n",
                             "\n\nSDRAM EEPROM\n00000000: 40 41 42",
                             "\n\nBack EEPROM\n00000000: 50 00 52 00",
                             "000001E0:",
                             "Flash sector 19\nError: ReadFlashSector failed\n",
                             "NOT found on disk\nCalibration data verification passed\n",
                             "Read FAT 1\n00000000: 46 41 54 20",
                             "SDRAM: Passed\n",
                             "DiskDataflow: Passed\n",
                             "GigaDataflow: Passed\n",
                             "EEPromDiagnostics\nfine\n\nStatusModePage\nStatus"}) {
        position = report.find(part, position);
        ASSERT_NE(position, report.npos) << part;
    }
    EXPECT_THAT(report, EndsWith("\n\nReboot...\n"));
    EXPECT_THAT(rig.back.Find(0xD8), IsEmpty());
    EXPECT_EQ(rig.back.Find(0xD0).size(), 2u);

    rig.back.after = [](const Cdb& cdb, std::span<std::uint8_t>) {
        const bool isFlashTest = cdb[0] == kHwiSendDiagnostic && cdb[2] == 7;
        return isFlashTest ? ScsiStatus::CheckCondition : ScsiStatus::Good;
    };
    EXPECT_EQ(rig.camera.RunDiagnostics(CPlanesLease(rig.camera)), DiagnosticsResult::kFaultFound);
    rig.back.after = [](auto&&...) { return ScsiStatus::Failed; };
    EXPECT_EQ(rig.camera.RunDiagnostics(CPlanesLease(rig.camera)), DiagnosticsResult::kBackGone);
}

TEST(Diagnostics, FormatsAHexDump) {
    EXPECT_EQ(FormatHexDump(BytesOf("ab \x7F!"), true),
              "00000000: 62 61 7F 20 21" + std::string(81, ' ') + "   'ba  !'\n");
    EXPECT_EQ(std::ranges::count(FormatHexDump(Bytes(20000)), '\n'), 300);
}

TEST(Diagnostics, TheDiskKeepsItsImagesWhateverHappens) {
    enum Trouble { kNone, kGoesAway, kIsExchanged, kCancel, kUnreadable, kWriteFails, kBadWords };
    const std::pair<Trouble, const char*> cases[] = {
        {kNone, "DiskDataflow: Passed\n"},
        {kGoesAway, "DiskDataflow: Passed\n"},
        {kIsExchanged, "DiskDataflow: Passed\n"},
        {kCancel, "DiskDataflow: Stopped\n"},
        {kUnreadable, "Error: DiskDataflow: failed to read 2\nError: DiskDataflow: Failed\n"},
        {kWriteFails, "Error: DiskDataflow: failed to write 2\nError: DiskDataflow: Failed\n"},
        {kBadWords,
         "Verify 1 0x0 != 0x40003\nError: DiskDataflow: 6 verification errors\nError: DiskDataflow: "
         "Failed\n"}};
    for (const auto& each : cases) {
        DiagnosticsRig rig;
        for (std::uint8_t i = 0; i < 32; ++i) {
            // Three transfers make a mebibyte.
            for (const auto& [sector, size] : {std::pair{0, 512'000}, {1000, 512'000}, {2000, 24'576}})
                rig.back.blocks[{73, rig.back.kFirstImageBlock + i * 2048 + sector}] = Bytes(size, i + 1);
        }
        const auto images = rig.back.blocks;
        int transfers = 0;
        constexpr std::uint8_t eeprom = 0x24;
        constexpr std::size_t serialNumber = 88;
        const std::uint32_t ownNumber = rig.back.Get(eeprom, serialNumber, 4);
        int looksAtOther = 0;
        const Trouble trouble = each.first;
        rig.progress.onCheck = [&] { return trouble == kCancel && transfers > 40; };
        rig.back.after = [&](const Cdb& cdb, std::span<std::uint8_t> data) {
            const std::uint32_t sector = ReadBigEndian(cdb, 3, 3) - rig.back.kFirstImageBlock;
            // The third look finds the back itself again.
            if (looksAtOther > 0 && cdb[0] == kHwiModeSense && (cdb[2] & 0x3F) == eeprom &&
                ++looksAtOther == 3)
                rig.back.Put(eeprom, serialNumber, 4, ownNumber);
            if (data.size() != 512'000 || sector % 2048 != 0) return ScsiStatus::Good;
            EXPECT_EQ(rig.back.Get(eeprom, serialNumber, 4), ownNumber);
            ++transfers;
            if (trouble == kIsExchanged && transfers == 8) {
                looksAtOther = 1;
                rig.back.Put(eeprom, serialNumber, 4, ownNumber + 1);
                return ScsiStatus::Failed;
            }
            if (trouble == kBadWords && transfers == 7) std::fill_n(data.begin(), 24, 0);
            // Each block is read, written, read and written.
            if (trouble == kGoesAway && transfers >= 8 && transfers < 20) {
                std::ranges::fill(rig.back.blocks[{73, sector + rig.back.kFirstImageBlock}], 0);
                return ScsiStatus::Failed;
            }
            const bool fails =
                (trouble == kUnreadable && transfers == 9) || (trouble == kWriteFails && transfers == 10);
            return fails ? ScsiStatus::CheckCondition : ScsiStatus::Good;
        };
        EXPECT_EQ(rig.diagnostics.TestDiskDataFlow(), trouble <= kIsExchanged);
        EXPECT_THAT(rig.GetText(), EndsWith(each.second));
        EXPECT_TRUE(rig.back.blocks == images) << trouble;
        // The request to connect the back again is gone with its reason.
        const auto& titles = rig.progress.titles;
        EXPECT_EQ(std::ranges::count(titles, "") < std::ssize(titles),
                  trouble == kGoesAway || trouble == kIsExchanged);
        EXPECT_EQ(titles.back(), "");
    }
}

TEST(Diagnostics, ComparesTheCalibrationCopies) {
    // Six reads of the flash memories, then two of the disk.
    for (const bool readFails : {false, true}) {
        for (int spoiled = 3; spoiled <= 9; ++spoiled) {
            DiagnosticsRig rig;
            rig.protocol.SetCalibrationKeys({{12345, 0xFFFF0001, 0xFFFF0002}});
            int reads = 0;
            rig.back.after = [&](const Cdb& cdb, std::span<std::uint8_t> data) {
                if (cdb[0] != kHwiReadExt) return ScsiStatus::Good;
                data[67583] = cdb[2] == 8 ? rig.back.Get(0x2B, 8, 1) : cdb[2] - 9;
                if (++reads != spoiled) return ScsiStatus::Good;
                data[100] = 0xAB;
                return readFails ? ScsiStatus::Failed : ScsiStatus::Good;
            };
            EXPECT_EQ(rig.diagnostics.VerifyCalibrationData(), spoiled == 9) << spoiled;
            EXPECT_EQ(rig.GetText().find("failed at 100  0x0 != 0xab\n") != std::string::npos,
                      spoiled < 9 && !readFails);
        }
    }
}

TEST(Diagnostics, ASelfTestSurvivesOneSenseErrorButNotTwoNorABackThatStaysBusy) {
    for (int errors : {1, 2, -1}) {
        DiagnosticsRig rig;
        const bool passes = errors == 1;
        rig.back.after = [&](const Cdb& cdb, std::span<std::uint8_t> data) {
            if (cdb[0] == 0xDF && errors < 0) data[0] = 8;
            if (cdb[0] != 0xDF || errors <= 0) return ScsiStatus::Good;
            rig.back.PushError(0x0440 + errors--);
            return ScsiStatus::CheckCondition;
        };
        EXPECT_EQ(rig.diagnostics.RunSelfTest(SelfTest::kFlashRam, 40000), passes);
        EXPECT_EQ(rig.GetText().ends_with("Error: HWDiagnostics sense 0x0441\n"), errors == 0);
    }
}

Bytes MakeBackValues(std::uint32_t serial, std::uint32_t flags = 0) {
    Bytes file = BytesOf("EEPROMFIX");
    file.resize(205);
    std::size_t offset = 9;
    for (const std::uint32_t value :
         {205u, 1u, serial, 4242u, 3u, 2003u, 11u, 28u, 0u, 0x41424344u, 6u, 29u, 19u, flags})
        WriteLittleEndian(file, std::exchange(offset, offset + 4), 4, value);
    WriteLittleEndian(file, 65 + 2, 2, 111);
    WriteLittleEndian(file, 65 + 32 + 2, 2, 222);
    WriteLittleEndian(file, 65 + 64 + 4, 4, std::bit_cast<std::uint32_t>(-0.5f));
    WriteLittleEndian(file, 65 + 132, 4, std::bit_cast<std::uint32_t>(0.25f));
    file[65 + 137] = 1;
    return file;
}

struct ValuesRig : DiagnosticsRig {
    ValuesRig() {
        Bytes& directory = back.blocks[{61, 0}];
        // In use, serial number, file number.
        const std::uint32_t entries[][3] = {
            {1, 555, 0xFFFF0001}, {1, 777, 40}, {0, 888, 0xFFFF0001}, {0xFFFFFFFF, 555, 90}};
        for (const auto& entry : entries) {
            directory.resize(directory.size() + 32);
            for (std::size_t i = 0; i < 3; ++i)
                WriteLittleEndian(directory, directory.size() - 32 + (i == 0 ? 0 : 4 + 4 * i), 4, entry[i]);
        }
        protocol.ExtractImageDirectory();
    }
};

TEST(BackValuesFix, RewritesTheEepromAtStartUp) {
    ValuesRig rig;
    rig.PutFile("BackValuesFix", MakeBackValues(555));
    rig.camera.InitializeBack(CPlanesLease(rig.camera), nullptr);
    EXPECT_THAT(GetApplicationStandIn().messages, ElementsAre("Back values fixed"));
    rig.diagnostics.ListModePages();
    for (const char* part :
         {" PiezoStuff: 0.000000 0.250000 0 1\n", "  1: 111 222 -0.500000\n", " SerialNumber: 555\n",
          " ProductionSignature: ABCD 2003/11/28\n HWType: 3\n CCDSerialNumber: 4242\n",
          " CCDHeight: 5491\n ADCOffset: 19\n ADCGain: 29\n", " Statistics: 0 40 0 0 0\n ImageID: 41\n"})
        EXPECT_THAT(rig.GetText(), HasSubstr(part));
}

TEST(BackValuesFix, ChangesNothingForAnotherBackOrAnInvalidFile) {
    ValuesRig rig;
    const auto fix = [&](const Bytes& file) { return FixBackValues(rig.protocol, file).text; };
    for (const auto& [offset, value] : {std::pair{0, 0}, {9, 203}, {9, 206}, {13, 2}, {129, -1}}) {
        Bytes file = MakeBackValues(555);
        WriteLittleEndian(file, offset, 4, value);
        EXPECT_EQ(fix(file), "Invalid back values file") << offset;
    }
    EXPECT_EQ(fix(MakeBackValues(777)), "Failed to validate Back ID");
    EXPECT_EQ(fix(MakeBackValues(888)), "Failed to validate Back ID");
    EXPECT_EQ(fix(MakeBackValues(0, 1)), "");
    EXPECT_EQ(rig.back.Find(kHwiSendDiagnostic).at(0).cdb[2], 3);

    // The calibration in the flash memory counts for more than the disk.
    std::vector<std::uint16_t> gains(4, 0x8000);
    CY58_CCDCalibration calibration;
    calibration.SetGeometry(2, 2, 0, 999, gains);
    ASSERT_TRUE(calibration.Pack(rig.back.blocks[{10, 0}] = Bytes(100)));
    EXPECT_EQ(fix(MakeBackValues(555)), "Failed to validate Back ID");
    EXPECT_THAT(rig.back.Find(kHwiModeSelect), IsEmpty());
    EXPECT_EQ(fix(MakeBackValues(999)), "Back values fixed");
}

}  // namespace
