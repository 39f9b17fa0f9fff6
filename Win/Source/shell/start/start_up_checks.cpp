#include "Win/Source/shell/start/start_up_checks.h"

#include "Win/Cross/Source/diagnostics/debug_log.h"
#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Cross/Source/system/system_version.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Source/framework/diagnostics/dll_version.h"
#include "Win/Source/framework/diagnostics/system_reports.h"
#include "engine/foundation/application/application_services.h"
#include "platform/base/path.h"
#include "platform/base/system_info.h"
#include "platform/window/drawing/window_dc.h"
#include "platform/window/window_constants.h"

namespace {

constexpr FileVersion kRequiredDriver{5, 0, 2134};
constexpr int kTrueColorBits = 32;
constexpr std::uint64_t kLeastKilobytes = 230 * 1024;

CString FindScannerDriver(const CString& driversFolder) {
    CString path = driversFolder + "scsiscan.sys";
    path.MakeUpper();
    if (const CString found = StoredPath(path); PathExists(found)) return found;
    path.Replace("\\SYSTEM\\", "\\SYSTEM32\\");
    const CString found = StoredPath(path);
    return PathExists(found) ? found : CString();
}

CString DescribeVersion(const FileVersion& version) {
    CString text;
    text.Format("v.%d.%d.%d", version.major, version.minor, version.build);
    return text;
}

CString DescribeOldDriver(const FileVersion& found) {
    const CString advice = GetLocalizedString(
        "LumiVista requires a newer version of the scsiscan.sys driver to run properly. Please install the "
        "scsiscan.sys driver that comes with the LumiVista installer",
        41813);
    return advice + "\n\n" + GetLocalizedString("Found version: ", 44030) + DescribeVersion(found) + "\n\n" +
           GetLocalizedString("Required version: ", 44031) + DescribeVersion(kRequiredDriver);
}

}  // namespace

bool CheckScannerDriver(const CString& driversFolder) {
    if (!IsWindows9x() || driversFolder.IsEmpty()) return true;
    const CString driver = FindScannerDriver(driversFolder);
    CString problem;
    if (driver.IsEmpty()) {
        problem = GetLocalizedString(
            "LumiVista requires the scsiscan.sys driver to run properly. Please install the scsiscan.sys "
            "driver that comes with the LumiVista installer. The driver is found in the INF subdirectory "
            "under your LumiVista installation.",
            44033);
    } else {
        const auto version = CDLLVersion().ReadFileVersionInfo(CDLLVersion::Folder::None, driver);
        if (!version || *version >= kRequiredDriver) return true;
        problem = DescribeOldDriver(*version);
    }
    const CString place = GetLocalizedString(
        "The scsiscan.sys driver should be placed into the following system directory: ", 44032);
    const CString text = problem + "\n\n" + place + driversFolder;
    ShowMessageBox(text);
    DebugLog(kDebugLogApplication, "%s", static_cast<const char*>(text));
    return false;
}

bool CheckColorDepth() {
    const CWindowDC screen(nullptr);
    if (!screen || screen.GetDeviceCaps(BITSPIXEL) >= kTrueColorBits) return true;
    const char* question = GetLocalizedString(
        "LumiVista requires true colors (32 bits) to work properly. Proceed anyway?", 41750);
    return ShowMessageBox(question, MB_OKCANCEL, 16) == IDOK;
}

void CheckMemory(const CString& version) {
    MemoryStatus status;
    if (!GetMemoryStatus(status)) return;
    if (status.availablePhysical / 1024 + status.availableVirtual / 1024 >= kLeastKilobytes) return;
    CString advice;
    advice.Format(
        GetLocalizedString(
            "For further information - please see the \"Read me - LumiVista %s.txt\" file.\n\n", 41776),
        version);
    const CString warning = GetLocalizedString(
        "WARNING!\n\nThe current memory configuration doesn't meet the minimum requirement for "
        "LumiVista.",
        41775);
    const CString text =
        warning + "\n" + advice + GetLocalizedString("System info:\n\n", 41777) + DescribeMemory(status);
    ShowMessageBox(text, MB_ICONINFORMATION);
    WriteLogFile("Memory problem! footPrint:\n %s", text);
}
