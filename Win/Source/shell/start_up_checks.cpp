/*
 * Looks at the screen and the memory at the start, and asks or warns the user. The colour check
 * returns the user's answer to its caller, while the memory check only shows a message and logs
 * it. Both let the program go on without a word when the system gives them no figures.
 */
#include "Win/Source/shell/start_up_checks.h"

#include "Win/Cross/Source/debug_log.h"
#include "Win/Cross/Source/message_boxes.h"
#include "engine/foundation/application_services.h"
#include "platform/base/system_info.h"
#include "platform/window/window_constants.h"
#include "platform/window/window_dc.h"

namespace {

constexpr int kTrueColorBits = 32;
// In the same unit as the sum in CheckMemory: 230 * 1024 = 235520 KB, or 230 MB.
constexpr std::uint64_t kLeastKilobytes = 230 * 1024;

CString DescribeMemory(const MemoryStatus& status) {
    const struct {
        std::uint64_t bytes;
        const char* kind;
    } lines[] = {
        {status.totalPhysical, "total %sbytes of physical memory"},
        {status.availablePhysical, "free %sbytes of physical memory"},
        {status.totalPageFile, "total %sbytes of paging file"},
        {status.availablePageFile, "free %sbytes of paging file"},
        {status.totalVirtual, "total %sbytes of virtual memory"},
        {status.availableVirtual, "free %sbytes of virtual memory"},
        {status.availableExtendedVirtual, "free %sbytes of extended memory"},
    };
    CString text;
    text.Format("%u percent of memory is in use.\n", status.percentInUse);
    for (const auto& line : lines) {
        CString number;
        // Kilobytes, padded to seven places: 2147483648 bytes print as 2097152. A longer number
        // widens the line and is not cut.
        number.Format("There are %7llu ", static_cast<unsigned long long>(line.bytes / 1024));
        CString kind;
        // Puts the unit into the text, so "total %sbytes" becomes "total Kbytes".
        kind.Format(line.kind, "K");
        text += number + kind + ".\n";
    }
    return text;
}

}  // namespace

bool CheckColorDepth() {
    const CWindowDC screen(nullptr);
    // A screen of 24 bits already brings up the question.
    if (!screen || screen.GetDeviceCaps(BITSPIXEL) >= kTrueColorBits) return true;
    const char* question = GetLocalizedString(
        "LumiVista requires true colors (32 bits) to work properly. Proceed anyway?.", 41750);
    return ShowMessageBox(question, MB_OKCANCEL, 16) == IDOK;
}

void CheckMemory(const CString& version) {
    MemoryStatus status;
    if (!GetMemoryStatus(status)) return;
    // Free physical and free virtual memory count together: 100 MB and 130 MB give 102400 + 133120
    // = 235520, which just passes.
    if (status.availablePhysical / 1024 + status.availableVirtual / 1024 >= kLeastKilobytes) return;
    CString advice;
    advice.Format(GetLocalizedString(
                      "For further information - please see the Read me - LumiVista %s.txt file.\n\n", 41776),
                  version);
    const CString warning = GetLocalizedString(
        "WARNING!\n\nThe current memory configuration does'nt meet the the minimum requirement for "
        "LumiVista.",
        41775);
    const CString text =
        warning + "\n" + advice + GetLocalizedString("System info:\n\n", 41777) + DescribeMemory(status);
    ShowMessageBox(text, MB_ICONINFORMATION);
    WriteLogFile("Memory problem! footPrint:\n %s", text);
}
