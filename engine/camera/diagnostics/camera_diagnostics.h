// Writes down all that a bank back can tell about itself, and tests its memories. It lives for one report and
// owns nothing of what it is given. A step that fails says so in the report, which goes on.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "engine/camera/protocol/back_codes.h"

class CBackPage;
class CCameraBackProtocol;
class CProgress;
class CStream;

enum class DiagnosticsResult {
    kDone,
    // The report tells which test has failed.
    kFaultFound,
    // By the user.
    kStopped,
    // Another kind of back, live video is on, or the report cannot be written.
    kUnavailable,
    // A part of the back's disk still holds the test's pattern.
    kDiskNotRestored,
    // It was unplugged or switched off.
    kBackGone
};

enum class SelfTest : std::uint8_t {
    kGigaCopy = 2,
    kNeutralPosition = 3,
    kBackPower = 4,
    kFlashRam = 7,
    kEeprom = 8
};

// Lines of 32 bytes, 300 at most, in hexadecimal and as characters.
std::string FormatHexDump(std::span<const std::uint8_t> data, bool swapPairs = false);

class CCameraDiagnostics {
public:
    // Output and progress may be null.
    CCameraDiagnostics(CCameraBackProtocol& protocol, CStream* output, CProgress* progress);

    // --- The report (camera_diagnostics.cpp) ---

    // Restarts the back and overwrites its image memory.
    DiagnosticsResult WriteFullReport();
    void Print(const char* format, ...) __attribute__((format(printf, 2, 3)));
    // Empty when there is none.
    std::string ReadText(MemoryKind kind, std::size_t length);

    // --- Mode pages (page_dumps.cpp) ---

    void ListModePages();
    void DumpStatus();

    // --- Tests (back_tests.cpp); true when passed ---

    bool VerifyCalibrationData();
    bool TestSdram();
    bool TestGigaDataFlow();
    // Puts back what the tested part of the disk held, one block after the other.
    bool TestDiskDataFlow();
    bool RunSelfTest(SelfTest test, std::uint32_t timeOut);

private:
    using Bytes = std::vector<std::uint8_t>;
    // These two are addressed in bytes and in sectors; the third is the file of the data-selection page.
    static constexpr std::uint8_t kImageMemory = 72;
    static constexpr std::uint8_t kDisk = 73;
    static constexpr std::uint8_t kSelectedFile = 8;
    struct TestArea;

    // Updates the progress. False once the user has cancelled.
    bool GoesOn();
    void Restart();
    void Reconnect();
    bool WriteTexts();
    bool WriteEeproms();
    void DumpEeprom(const char* name, std::uint8_t device, std::size_t size, std::size_t bytesPerCommand);
    bool WriteFlashSectors();
    bool WriteFatAreas();
    void WriteLaterTests();
    bool WriteSelfTest(const char* name, SelfTest test, std::uint32_t timeOut);

    // Prints the page's heading. False when the page wasn't read.
    bool ReadPage(const char* name, CBackPage& page);
    void DumpDeviceId();
    void DumpMemory();
    void DumpCapture();
    void DumpEepromPage();
    void DumpCameraBody();
    void DumpLiveVideo();
    void DumpDisk();
    void DumpFat();
    void DumpDataSelection();
    void DumpLcd();
    void DumpDisplaySetup();
    void PrintValues(std::initializer_list<std::pair<const char*, std::uint32_t>> values);

    bool VerifyFlashCopies(std::span<Bytes, 2> copies);
    std::optional<std::uint32_t> ReadSerialNumber();
    bool VerifyDiskCopies(std::span<const Bytes, 2> copies, bool flashIsGood);
    bool ExpectSame(const Bytes& earlier, const Bytes& later);
    bool ReadBlock(const TestArea& area, std::uint32_t block, std::span<std::uint8_t> data);
    bool WriteBlock(const TestArea& area, std::uint32_t block, std::span<const std::uint8_t> data);
    bool WritePattern(const TestArea& area, std::uint32_t firstBlock, std::uint32_t endBlock);
    std::optional<std::uint32_t> VerifyPattern(const TestArea& area, std::uint32_t firstBlock,
                                               std::uint32_t endBlock);
    // Writes one area and looks at another after the transfer between them.
    bool TestWhole(const TestArea& area, const TestArea& copy, const std::function<bool()>& transfer);
    std::optional<std::uint32_t> TestBlockOfDisk(const TestArea& area, std::uint32_t block);
    bool RestoreBlock(const TestArea& area, std::uint32_t block, std::span<const std::uint8_t> data);
    // Null when it could not be tested to its end.
    bool Conclude(const TestArea& area, std::optional<std::uint32_t> mismatches);

    CCameraBackProtocol& m_protocol;
    CStream* m_output;
    CProgress* m_progress;
    std::uint32_t m_start;
    std::uint32_t m_expectedDuration = 140000;
    bool m_cancelled = false;
    bool m_hasFoundFault = false;
    bool m_isDiskRestored = true;
    // Whose disk is tested, by its serial number.
    std::optional<std::uint32_t> m_testedBack;
};
