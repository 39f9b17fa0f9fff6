#pragma once

#include <atomic>
#include <cstdint>
#include <string>

// Switches and values for diagnosis, and a few choices of the device access. Some are read from the file
// "QZ.ini" when somebody first asks for the options; the debug pages of the preferences change the others
// while the program runs. Nothing is written back.
struct DebugOptions {
    // What the connected device says it is, and how it is reached: "ASPI", "IOCtl" or "FireWire".
    std::string deviceText;
    std::string protocolName;
    // The largest transfers, in bytes.
    std::uint32_t scannerMaxBlockSize = 65536;
    std::uint32_t cameraMaxBlockSize = 65536;
    // The levels of the debug log that are shown.
    std::uint32_t DebugMessageLevels = 0;
    // 1 for ASPI, 2 for the system's scanner driver.
    std::int32_t scsiProtocol = 0;
    bool aspiAvailable = false;
    bool ioctlAvailable = false;
    // LoopFlag bits: what is repeated without end.
    std::uint32_t loopFlags = 0;
    // The preview's working bitmap in scanner mode; 0 or less means 1536.
    std::int32_t BitmapX = 0;
    std::int32_t BitmapY = 0;
    bool ShowSplashDialog = true;
    bool HardCoreDebugging = false;
    bool ShowNetworkActivityWindow = false;
    bool ShowDebugWindow = false;
    bool ShowLogMessageDialog = false;
    bool allowStretching = true;
    bool loadedFromFile = false;
    // One for the process: every log line asks for it, on any thread and also when the program ends.
    static inline std::atomic<bool> LogEvent = false;
    bool TraceEvent = false;
    bool ReportEvent = false;
    bool dynamicBufferAllocation = false;
    bool smallStretchBuffers = false;
    bool multimediaStretchBuffering = false;
    // Off: memory blocks come from the system instead of the run time.
    bool useCppAllocation = true;
    bool UseSTIManager = true;
    bool SimulateWin98SE = false;
};

enum LoopFlag : std::uint32_t { kLoopCapture = 1, kLoopPreview = 2, kLoopFinalScan = 4 };

// To be set before anybody asks for the options.
void SetDebugIniPath(const std::string& path);

// Never null. Made on first use, which is the main thread's at the program's start.
DebugOptions* GetDebugOptions();
void ResetDebugOptions();
void ReadDebugOptions();
// The next call of GetDebugOptions makes them anew.
void FreeDebugOptions();

// What the two debug pages of the preferences have in common.
class CDebugable {
public:
    virtual ~CDebugable() = default;
};
