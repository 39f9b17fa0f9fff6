/*
 * Appends a report to the log when the program crashes, and lets other code add text to that log
 * later. Install and the setters run while the program is healthy and store the texts in fixed
 * buffers. CrashHandlerFilter takes them from there, because after a crash the heap may be damaged
 * and a lock may be held for good. The log path must be set before a crash, since the filter gives
 * up when the file does not open.
 */
#include "Win/Source/shell/crash/stack_handler.h"

#include <fcntl.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <ctime>

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Source/shell/app.h"
#include "platform/base/crash_handler.h"
#include "platform/base/path.h"
#include "platform/base/system_info.h"

namespace {

// Appends to a file without the heap and without locks.
class ReportFile {
public:
    // O_APPEND keeps the reports of earlier crashes, and mode 0600 lets only the user's own
    // account read a newly created log.
    explicit ReportFile(const char* hostPath)
        : m_file(open(hostPath, O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0600)) {}
    ~ReportFile() {
        if (IsOpen()) close(m_file);
    }
    // A copy would close the same descriptor a second time.
    ReportFile(const ReportFile&) = delete;
    ReportFile& operator=(const ReportFile&) = delete;

    bool IsOpen() const { return m_file >= 0; }

    void WriteLine(const char* text) const {
        // If the file did not open, write just fails on the descriptor -1, so WriteString and
        // WriteReportInformation need no test of their own.
        if (write(m_file, text, std::strlen(text)) >= 0) std::ignore = write(m_file, "\n", 1);
    }

    // The hidden this counts as the first argument, so the format is the second and its values
    // start at the third.
    [[gnu::format(printf, 2, 3)]] void FormatLine(const char* format, ...) const {
        // On the stack, as the heap is out of bounds here. vsnprintf cuts a longer line to 511
        // characters.
        char line[512];
        std::va_list arguments;
        va_start(arguments, format);
        std::vsnprintf(line, sizeof line, format, arguments);
        va_end(arguments);
        WriteLine(line);
    }

    void WriteSection(const char* heading, const char* text) const {
        WriteLine(heading);
        // The heading stands even when the text is null or empty.
        if (text && *text) WriteLine(text);
    }

private:
    const int m_file;
};

// The size comes from the array type, so a plain pointer does not compile. Longer text is cut, and
// the buffer always ends in a null.
template <std::size_t size>
void Store(char (&buffer)[size], const char* text) {
    std::snprintf(buffer, size, "%s", text);
}

void WriteHardware(const ReportFile& file) {
    const HardwareInfo hardware = GetHardwareInfo();
    file.WriteLine("Hardware information:");
    file.FormatLine("OEM ID: %u Number of Processors: %u", hardware.oemId, hardware.processorCount);
    file.FormatLine("Page size: %u Processor Type: %u", hardware.pageSize, hardware.processorType);
    file.FormatLine("Minimum app address: %lx Maximum app address: %lx", hardware.minimumApplicationAddress,
                    hardware.maximumApplicationAddress);
    file.FormatLine("Active processor mask: %lu\n", hardware.activeProcessorMask);
}

void WriteMemory(const ReportFile& file) {
    MemoryStatus memory;
    if (!GetMemoryStatus(memory)) return;
    file.FormatLine("Memory footprint info:\n\n%u percent of memory is in use.", memory.percentInUse);
    const auto writeSize = [&](std::uint64_t bytes, const char* share, const char* kind) {
        // For 8589934592 bytes this prints 8388608, which just fills the seven places.
        file.FormatLine("There are %7lu %s Kbytes of %s.", bytes / 1024, share, kind);
    };
    writeSize(memory.totalPhysical, "total", "physical memory");
    writeSize(memory.availablePhysical, "free", "physical memory");
    writeSize(memory.totalPageFile, "total", "paging file");
    writeSize(memory.availablePageFile, "free", "paging file");
    writeSize(memory.totalVirtual, "total", "virtual memory");
    writeSize(memory.availableVirtual, "free", "virtual memory");
    writeSize(memory.availableExtendedVirtual, "free", "extended memory");
    file.WriteLine("");
}

}  // namespace

// The first call allocates, so it has to come before any crash.
CStackHandler& CStackHandler::GetInstance() {
    // Never destroyed: the program may crash while its global objects go.
    static CStackHandler* const instance = new CStackHandler;
    return *instance;
}

bool CStackHandler::Install() {
    utsname system{};
    uname(&system);
    std::snprintf(m_system, sizeof m_system, "%s %s %s", system.sysname, system.release, system.version);
    // Converting to local time takes a lock.
    const std::time_t now = std::time(nullptr);
    std::tm local{};
    if (localtime_r(&now, &local)) m_secondsEastOfGreenwich = local.tm_gmtoff;
    return SetCrashHandlerFilter(CrashHandlerFilter);
}

bool CStackHandler::Uninstall() {
    return SetCrashHandlerFilter(nullptr);
}

void CStackHandler::SetLogPath(const CString& path) {
    // The path is kept twice and both must change together: FileExist and the dialog use this one,
    // while the filter needs the host's form as plain characters.
    m_logPath = path;
    Store(m_hostLogPath, HostPath(path).c_str());
}

void CStackHandler::SetApplicationVersion(const CString& version) {
    Store(m_version, version);
}

void CStackHandler::SetDeviceInformation(const CString& text) {
    Store(m_deviceInformation, text);
}

void CApp::SetCrashDeviceInfo(const CString& identification) {
    CStackHandler::GetInstance().SetDeviceInformation(identification);
}

bool CStackHandler::FileExist() const {
    return ExistsPath(m_logPath);
}

void CStackHandler::WriteString(const CString& text) const {
    // The temporary opens the log, appends and closes it again within this statement, creating the
    // file if it is missing.
    ReportFile(m_hostLogPath).WriteLine(text);
}

void CStackHandler::WriteReportInformation(const CString& text) const {
    ReportFile(m_hostLogPath).WriteSection("\nReport Information:\n", text);
}

void CStackHandler::CrashHandlerFilter(CCrashReport& report) {
    const CStackHandler& self = GetInstance();
    const ReportFile file(self.m_hostLogPath);
    if (!file.IsOpen()) return;
    // Plain arithmetic stands in for localtime_r. With 7200 seconds east, the time 1700000000
    // becomes 1700007200, and the divisions below give 00:13:20.
    const long seconds = std::time(nullptr) + self.m_secondsEastOfGreenwich;
    file.WriteLine("\n**************************************************");
    file.FormatLine("Time: %02ld:%02ld:%02ld", seconds / 3600 % 24, seconds / 60 % 60, seconds % 60);
    file.FormatLine("OS Platform: %s\nApplication version: %s\n", self.m_system, self.m_version);
    WriteHardware(file);
    WriteMemory(file);
    if (*self.m_deviceInformation) file.WriteSection("Device information:", self.m_deviceInformation);
    file.WriteSection("\nFault reason:\n", report.GetFaultReason());
    file.WriteSection("\nRegister Information:\n", report.GetRegisterString());
    file.WriteLine("\nStack trace:\n");
    // Each frame goes to the file before the next is fetched, so if the walk itself fails, the
    // frames so far are kept.
    for (const char* frame = report.GetFirstStackTraceString(); frame;
         frame = report.GetNextStackTraceString())
        file.WriteLine(frame);
}
