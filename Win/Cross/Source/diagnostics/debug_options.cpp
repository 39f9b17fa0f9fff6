#include "Win/Cross/Source/diagnostics/debug_options.h"

#include <memory>

#include "Win/Cross/Source/settings/ini_file.h"
#include "Win/Cross/Source/system/system_version.h"

namespace {

std::string debugIniPath;
std::unique_ptr<DebugOptions> debugOptions;

}  // namespace

void SetDebugIniPath(const std::string& path) {
    debugIniPath = path;
}

DebugOptions* GetDebugOptions() {
    if (!debugOptions) {
        debugOptions = std::make_unique<DebugOptions>();
        ResetDebugOptions();
        ReadDebugOptions();
    }
    return debugOptions.get();
}

void ResetDebugOptions() {
    DebugOptions& options = *GetDebugOptions();
    options = DebugOptions();
    DebugOptions::LogEvent = false;
    options.useCppAllocation = !IsWindows9x();
    CString systemName;
    std::int32_t systemKind = 0;
    if (GetOSVersion(systemName, systemKind)) options.UseSTIManager = HasStillImageService(systemKind);
}

void ReadDebugOptions() {
    LTCIniFile file(debugIniPath);
    if (!file.Load()) return;

    DebugOptions& options = *GetDebugOptions();
    const auto flag = [&file](const char* key, bool defaultValue = false) {
        return file.GetInt("Debug", key, defaultValue) != 0;
    };
    options.loadedFromFile = true;
    options.ShowLogMessageDialog = flag("ShowLogMessageDialog");
    // A file that doesn't ask for the splash window turns it off.
    options.ShowSplashDialog = flag("ShowSplashDialog");
    options.HardCoreDebugging = flag("HardCoreDebugging");
    options.ShowNetworkActivityWindow = flag("ShowNetworkActivityWindow");
    options.ShowDebugWindow = flag("ShowDebugWindow");
    options.DebugMessageLevels = static_cast<std::uint32_t>(file.GetInt("Debug", "DebugMessageLevels", 0));
    options.LogEvent = flag("LogEvent");
    options.TraceEvent = flag("TraceEvent");
    options.ReportEvent = flag("ReportEvent");
    options.UseSTIManager = flag("UseSTIManager", options.UseSTIManager);
    options.SimulateWin98SE = flag("SimulateWin98SE");
    if (flag("LoopPreview")) options.loopFlags |= kLoopPreview;
    if (flag("LoopFinalScan")) options.loopFlags |= kLoopFinalScan;
    options.BitmapX = file.GetInt("Memory", "BitmapX", 0);
    options.BitmapY = file.GetInt("Memory", "BitmapY", 0);
}

void FreeDebugOptions() {
    debugOptions.reset();
}
