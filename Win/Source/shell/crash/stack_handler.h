#pragma once

#include "platform/base/string.h"

class CCrashReport;

constexpr const char* kCrashLogName = "qzbomblog.txt";

// Appends a report to the crash log when the program crashes, and then lets the process end. There is one,
// which lasts as long as the process. The report is written inside a signal handler, so everything that needs
// the heap is prepared by the setters, which are for the main thread.
class CStackHandler {
public:
    static CStackHandler& GetInstance();

    // Without a log path no report is written.
    bool Install();
    bool Uninstall();
    void SetLogPath(const CString& path);
    const CString& GetLogPath() const { return m_logPath; }
    void SetApplicationVersion(const CString& version);
    void SetDeviceInformation(const CString& text);

    // Whether an earlier run has left a report.
    bool FileExist() const;
    // Both append to the log.
    void WriteString(const CString& text) const;
    void WriteReportInformation(const CString& text) const;

private:
    CStackHandler() = default;
    static void CrashHandlerFilter(CCrashReport& report);

    CString m_logPath;
    // Fixed buffers, so that a crash on another thread never reads freed memory.
    char m_hostLogPath[4096] = "";
    char m_system[256] = "";
    char m_version[64] = "";
    char m_deviceInformation[512] = "";
    long m_secondsEastOfGreenwich = 0;
};
