/*
 * Walks the modules of the running process, keeps those based between two fixed addresses, logs a
 * table of them and enters their paths in an ini section. CheckDllFragmentation drives the work:
 * ListModulesInRange fills two vectors, one with report lines and one with paths. The lines go to
 * the log first, so the report appears even where the ini file can't be loaded.
 */
#include "Win/Source/framework/diagnostics/module_check.h"

#include "Win/Cross/Source/diagnostics/debug_log.h"
#include "Win/Cross/Source/settings/ini_file.h"
#include "Win/Source/framework/application_state.h"
#include "Win/Source/framework/texts/text_functions.h"
#include "platform/base/path.h"
#include "platform/base/system_info.h"
#include "platform/window/desktop.h"

namespace {

// In hexadecimal the limits are 0x00400000 and 0x07000000. Both are exclusive, so an image at
// exactly 0x00400000, the customary base of a 32-bit executable, is left out.
constexpr std::uint64_t kLowestAddress = 4 << 20;
constexpr std::uint64_t kHighestAddress = 112 << 20;
constexpr char kSection[] = "PreloadDLLS";

// Modules have no usage count on this host.
CString DescribeModule(const ModuleInfo& module, std::uint64_t preferredBase) {
    const std::string path = HostPath(module.path);
    // Eight blanks take the place of the second address here, so the sizes line up: both formats
    // use 20 characters from the first address to the size column.
    if (preferredBase == module.baseAddress)
        return FormatCString("  Fixed  %08X %8s   %8u  %s\r\n", module.baseAddress, "", module.size, path);
    return FormatCString("  Fixed  %08X(%08X)  %8u  %s\r\n", module.baseAddress, preferredBase, module.size,
                         path);
}

}  // namespace

void ListModulesInRange(std::uint32_t processId, std::vector<CString>& paths, std::uint64_t low,
                        std::uint64_t high, std::vector<CString>& lines) {
    CString header = "\r\nModules Information:\r\n  Usage  BaseAddr(ImagAddr)      Size  Module\r\n";
    for (const ModuleInfo& module : ListModules(processId)) {
        if (module.baseAddress <= low || module.baseAddress >= high) continue;
        lines.push_back(header +
                        DescribeModule(module, GetModulePreferredBase(module.baseAddress, processId)));
        paths.push_back(module.path);
        // The heading is part of the first line only. With no module in the range there is no
        // heading either.
        header.Empty();
    }
}

void RecordLibrariesToPreload(const CString& iniPath, std::span<const CString> paths) {
    LTCIniFile file(iniPath.String());
    if (!file.Load()) return;
    // Keys are found in any letter case, but the loader needs the path as it is written.
    for (const CString& path : paths)
        if (file.GetString(kSection, path, "").empty()) file.SetString(kSection, path, "1");
}

void CheckDllFragmentation() {
    const CWaitCursor waitCursor;
    std::vector<CString> paths;
    std::vector<CString> lines;
    ListModulesInRange(GetCurrentProcessId(), paths, kLowestAddress, kHighestAddress, lines);
    for (const CString& line : lines)
        DebugLogAlways("%s", line.String().c_str());
    if (!paths.empty()) RecordLibrariesToPreload(GetApplicationFolder() + "Misc\\qzvm.ini", paths);
}
