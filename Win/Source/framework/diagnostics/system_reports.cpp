/*
 * Turns figures from the system into plain text reports and logs them on request. Each report
 * function gathers its data, formats it and passes the text through Finish, which returns it
 * unchanged whether or not it was logged. The restart functions at the end touch no system state.
 */
#include "Win/Source/framework/diagnostics/system_reports.h"

#include "Win/Cross/Source/diagnostics/debug_log.h"
#include "Win/Cross/Source/system/system_version.h"
#include "platform/base/system_info.h"

namespace {

CString Finish(const CString& report, bool log) {
    if (log) DebugLogAlways("%s", report);
    return report;
}

}  // namespace

CString DescribeMemory(const MemoryStatus& status) {
    // Decides two things: whether the figures are padded to seven places, and whether the line for
    // extended memory appears at all.
    const bool isExtended = IsWindows2000OrLater();
    CString report;
    report.Format("%ld percent of memory is in use.\n", status.percentInUse);
    // The division drops any part of a Kbyte: 1,048,576 bytes give 1024, and 1,535 bytes give 1.
    const auto addLine = [&](std::uint64_t bytes, const char* state, const char* kind) {
        report.AppendFormat(
            isExtended ? "There are %7u %s Kbytes of %s.\n" : "There are %u %s Kbytes of %s.\n", bytes / 1024,
            state, kind);
    };
    addLine(status.totalPhysical, "total", "physical memory");
    addLine(status.availablePhysical, "free", "physical memory");
    addLine(status.totalPageFile, "total", "paging file");
    addLine(status.availablePageFile, "free", "paging file");
    addLine(status.totalVirtual, "total", "virtual memory");
    addLine(status.availableVirtual, "free", "virtual memory");
    if (isExtended) addLine(status.availableExtendedVirtual, "free", "extended memory");
    return report;
}

// Where the status can't be read, Finish is skipped, so nothing is logged and the caller gets an
// empty text.
CString GetMemoryReport(bool log) {
    MemoryStatus status;
    return GetMemoryStatus(status) ? Finish("Memory footprint info:\n" + DescribeMemory(status), log)
                                   : CString();
}

CString GetHardwareReport(bool log) {
    const HardwareInfo info = GetHardwareInfo();
    CString report = "Hardware information:";
    report.AppendFormat("\nOEM ID: %u Number of Processors: %u", info.oemId, info.processorCount);
    report.AppendFormat("\nPage size: %u Processor Type: %u", info.pageSize, info.processorType);
    report.AppendFormat("\nMinimum app address: %lx Maximum app address: %lx", info.minimumApplicationAddress,
                        info.maximumApplicationAddress);
    report.AppendFormat("\nActive processor mask: %u\n", info.activeProcessorMask);
    return Finish(report, log);
}

bool EnableShutdownPrivilege() {
    return false;
}

// Passes on the answer about the privilege and starts no restart itself.
bool RebootWindows() {
    return EnableShutdownPrivilege();
}
