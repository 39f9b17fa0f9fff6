/*
 * Writes a text report on a connected bank back while running tests that restart it and overwrite
 * its memory. CCamera::RunDiagnostics opens the report and the progress window, then hands both to
 * a CCameraDiagnostics, whose WriteFullReport takes the steps from harmless reading to the
 * destructive tests. The steps share a few flags: GoesOn and a failed write set m_cancelled, which
 * ends the chain, while failed tests set m_hasFoundFault and let it continue. Once the image
 * memory has been tested, the back is restarted even after a cancel.
 */
#include "engine/camera/diagnostics/camera_diagnostics.h"

#include <algorithm>

#include "common/clock.h"
#include "engine/camera/camera.h"
#include "engine/camera/device/camera_texts.h"
#include "engine/camera/pages/bank_pages.h"
#include "engine/camera/protocol/byte_order.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/devices/transport/hw_interface.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/foundation/texts/message_factory.h"
#include "engine/foundation/texts/string_printf.h"
#include "engine/foundation/threads/progress.h"

namespace {

// Among the program's logs: its own folder may be read-only.
CFileSpec GetReportFile() {
    CFileSpec file = GetSettingsFolderSpec();
    file.AppendToName("QZLogs");
    file.AppendToName("CameraDiagnostics.txt");
    return file;
}

}  // namespace

DiagnosticsResult CCamera::RunDiagnostics(const CPlanesLease&) {
    if (GetBackType() != BackType::kBank || !m_pProtocol->IsConnected() || IsLiveVideoOn() || !gStreamFactory)
        return DiagnosticsResult::kUnavailable;
    const std::unique_ptr<CStream> file = gStreamFactory->OpenFileStream(GetReportFile());
    if (!file || !file->IsOK()) return DiagnosticsResult::kUnavailable;
    // Without this, the end of an earlier, longer report could remain behind the new text.
    file->SetLength(0);

    // The progress window lets the status poll run.
    const BusyScope busy(*this);
    const std::unique_ptr<CProgress> progress = gMessageFactory ? gMessageFactory->CreateProgress() : nullptr;
    // The diagnostics object keeps plain pointers to both, so the file and the progress are
    // declared before it and destroyed after it.
    CCameraDiagnostics diagnostics(*m_pProtocol, file.get(), progress.get());
    const CDateTime now = GetHostDateTime();
    diagnostics.Print("CameraDiagnostics\nHost Date: %d/%d/%d %d:%02d:%02d\n", now.GetYear(), now.GetMonth(),
                      now.GetDay(), now.GetHour(), now.GetMinute(), now.GetSecond());
    StartProgress(progress.get(), CameraText::kDiagnostics);
    const DiagnosticsResult result = diagnostics.WriteFullReport();
    EndProgress(progress.get());
    return result;
}

std::string FormatHexDump(std::span<const std::uint8_t> data, bool swapPairs) {
    constexpr std::size_t lineLength = 32;
    constexpr std::size_t mostLines = 300;
    std::string dump;
    for (std::size_t start = 0; start < std::min(data.size(), mostLines * lineLength); start += lineLength) {
        std::string characters;
        dump += StringPrintf("%08zX:", start);
        for (std::size_t i = start; i < std::min(start + lineLength, data.size()); ++i) {
            // Swapping shows each pair of bytes in reverse, so 41 42 43 is printed as 42 41 43:
            // the last byte of an odd count has no partner and stays where it is.
            const std::uint8_t byte = data[swapPairs && (i ^ 1) < data.size() ? i ^ 1 : i];
            dump += StringPrintf(" %02X", byte);
            characters += byte >= 0x21 && byte <= 0x7E ? static_cast<char>(byte) : ' ';
        }
        // Each byte took three characters, so a short last line is padded to keep the text column
        // aligned. With 3 bytes in it, 29 * 3 = 87 spaces are added.
        dump += std::string(3 * (lineLength - characters.size()), ' ') + "   '" + characters + "'\n";
    }
    return dump;
}

CCameraDiagnostics::CCameraDiagnostics(CCameraBackProtocol& protocol, CStream* output, CProgress* progress)
    : m_protocol(protocol), m_output(output), m_progress(progress), m_start(GetTickCount()) {}

void CCameraDiagnostics::Print(const char* format, ...) {
    if (!m_output) return;
    std::va_list arguments;
    va_start(arguments, format);
    const std::string text = StringVPrintf(format, arguments);
    va_end(arguments);
    try {
        m_output->Write(text.data(), static_cast<std::int32_t>(text.size()));
    } catch (...) {
        // A full disk ends the report like a cancel, so that the back is left in order.
        m_output = nullptr;
        m_cancelled = true;
    }
}

bool CCameraDiagnostics::GoesOn() {
    // The fraction is the time passed over the time expected, so 35000 of 140000 gives 0.25. It
    // stays at 1 when the report takes longer, and the lower bound of 1 avoids a division by zero.
    SetProgressFraction(m_progress,
                        std::min(double(GetTickCount() - m_start) / std::max(m_expectedDuration, 1u), 1.0));
    m_cancelled |= IsCancelled(m_progress);
    return !m_cancelled;
}

DiagnosticsResult CCameraDiagnostics::WriteFullReport() {
    if (WriteTexts() && WriteEeproms() && WriteFlashSectors()) {
        Print("\n\nChecking calibration data\n");
        // The verification runs before m_cancelled is read, so a check that the user broke off is
        // not taken for a fault.
        m_hasFoundFault |= !VerifyCalibrationData() && !m_cancelled;
    }
    if (GoesOn() && WriteFatAreas()) {
        Print("\n\nSDRAM Data Flow\n");
        TestSdram();
        // The time used so far is taken as 60% of the whole. After 90000 the expected duration
        // becomes 150000, and the progress continues from 0.6.
        m_expectedDuration = (GetTickCount() - m_start) * 100 / 60;
        if (GoesOn()) WriteLaterTests();
        // The back's own data in its memory is gone.
        Restart();
    }
    Reconnect();
    // The order ranks the outcomes: a disk that still holds test data outweighs a lost back, that
    // outweighs a fault, and a fault found before a cancel is still reported.
    if (!m_isDiskRestored) return DiagnosticsResult::kDiskNotRestored;
    if (!m_protocol.InquireAndIdentify(false)) return DiagnosticsResult::kBackGone;
    if (m_hasFoundFault) return DiagnosticsResult::kFaultFound;
    return m_cancelled ? DiagnosticsResult::kStopped : DiagnosticsResult::kDone;
}

void CCameraDiagnostics::Restart() {
    Print("\n\nReboot...\n");
    (void)m_protocol.RestartBack(0);
    // The wait lasts its full time even after a cancel, because the back needs it to start; GoesOn
    // is called just to keep the progress moving.
    for (const std::uint32_t start = GetTickCount(); GetTickCount() - start < 5000; Sleep(10))
        GoesOn();
}

void CCameraDiagnostics::Reconnect() {
    if (CHWInterface* const transport = m_protocol.GetInterface()) {
        transport->Disconnect();
        transport->Connect();
    }
}

// The back delivers 32-bit words with the first character in the last byte.
std::string CCameraDiagnostics::ReadText(MemoryKind kind, std::size_t length) {
    Bytes text(length);
    if (m_protocol.ReadMemory(0, kind, text) != BackResult::kOK) {
        Print("Error: ReadDebugText failed\n");
        return {};
    }
    for (auto word = text.begin(); text.end() - word >= 4; word += 4)
        std::reverse(word, word + 4);
    // Text ends at the first zero, or at the end of the buffer if there is none. The bytes "lleH",
    // 0, 0, 0, "o" have become "Hello" by now; fewer than four characters count as no text.
    const auto end = std::ranges::find(text, 0);
    return end - text.begin() >= 4 ? std::string(text.begin(), end) : std::string();
}

bool CCameraDiagnostics::WriteTexts() {
    const auto write = [&](const char* heading, MemoryKind kind, std::size_t length) {
        Print("%s", heading);
        // The text comes from the back and may contain percent signs, so it must not be the format
        // itself.
        Print("%s", ReadText(kind, length).c_str());
        return GoesOn();
    };
    if (!write("Debug Info\n", kMemoryDebugText, 30720) || !write("\n\n\nLog Info\n", kMemoryLogText, 16384))
        return false;
    // The debug text is read on both sides of the restart, so the report shows the back as it was
    // found and as it starts afresh.
    Restart();
    Reconnect();
    if (!write("\n\nDebug Info\n", kMemoryDebugText, 30720)) return false;
    Print("\n\n");
    ListModePages();
    return GoesOn();
}

bool CCameraDiagnostics::WriteEeproms() {
    DumpEeprom("SDRAM", 4, 128, 1);
    if (GoesOn()) DumpEeprom("Bank", 1, 128, 1);
    if (GoesOn()) DumpEeprom("Back", 5, 512, 2);
    return GoesOn();
}

void CCameraDiagnostics::DumpEeprom(const char* name, std::uint8_t device, std::size_t size,
                                    std::size_t bytesPerCommand) {
    Print("\n\n%s EEPROM\n", name);
    Bytes contents(size);
    for (std::size_t offset = 0; offset < size; offset += bytesPerCommand) {
        std::uint16_t value = 0;
        // One failed command drops the whole dump, since the contents are printed only after the
        // last read.
        if (m_protocol.RelayI2C(false, device, ByteOf(offset, 0), value) != BackResult::kOK)
            return Print("Error: Read%sEEPROM failed\n", name);
        WriteLittleEndian(contents, offset, bytesPerCommand, value);
    }
    Print("%s", FormatHexDump(contents).c_str());
}

// The only command that names a sector sends data to the back, and could overwrite its program.
bool CCameraDiagnostics::WriteFlashSectors() {
    for (int sector = 1; sector <= 19 && GoesOn(); ++sector)
        Print("\n\nFlash sector %d\nError: ReadFlashSector failed\n", sector);
    return GoesOn();
}

bool CCameraDiagnostics::WriteFatAreas() {
    CModePageFAT fat;
    if (m_protocol.ReadModePage(fat) != BackResult::kOK) return GoesOn();
    for (int area = 0; area < 3 && GoesOn(); ++area) {
        Print("\n\nRead FAT %d\n", area);
        Bytes contents(area == 0 ? 20480 : 38912);
        if (m_protocol.ReadMemory(area * 1000, kDisk, contents) != BackResult::kOK) {
            Print("Error: ReadFAT failed\n");
            continue;
        }
        const std::size_t entrySize = area == 0 ? 16 : 32;
        // Only the part that can hold entries is shown, plus 128 bytes. For 100 files that is 1728
        // bytes of the first area and 3328 of the others; a large count is held to what was read.
        contents.resize(std::min(contents.size(), entrySize * fat.Get(fat.kMaximumFileCount) + 128));
        Print("%s", FormatHexDump(contents, true).c_str());
    }
    return GoesOn();
}

void CCameraDiagnostics::WriteLaterTests() {
    Print("\n\nDisk Data Flow\n");
    TestDiskDataFlow();
    if (!GoesOn()) return;
    Print("\n\nGiga Data Flow\n");
    TestGigaDataFlow();
    // WriteSelfTest returns whether the user lets it go on, not whether the test passed, so a
    // failed test doesn't keep the next one from running.
    if (GoesOn() && WriteSelfTest("BackPowerDiagnostics", SelfTest::kBackPower, 15000) &&
        WriteSelfTest("FlashRAMDiagnostics", SelfTest::kFlashRam, 40000) &&
        WriteSelfTest("EEPromDiagnostics", SelfTest::kEeprom, 30000)) {
        Print("\n\nStatusModePage\n");
        DumpStatus();
    }
}

bool CCameraDiagnostics::WriteSelfTest(const char* name, SelfTest test, std::uint32_t timeOut) {
    Print("\n\n%s\n", name);
    if (RunSelfTest(test, timeOut)) {
        Print("%s", ReadText(kMemorySelfTestText, 4096).c_str());
    } else {
        Print("Error: %s failed\n", name);
        m_hasFoundFault = true;
    }
    return GoesOn();
}
