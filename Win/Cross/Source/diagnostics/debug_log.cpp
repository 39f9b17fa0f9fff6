/*
 * Writes the diagnostic lines to the console callback and to text files. Each line or block opens
 * its file, appends or replaces, and closes it again, all under one lock, so that threads don't
 * mix their records. The level mask, the switches and the console pointer are atomics and are read
 * without that lock. Failures to open or write a file end the call quietly. The levels are only
 * tested by IsDebugLevelShown(); the writing functions here don't consult them.
 */
#include "Win/Cross/Source/diagnostics/debug_log.h"

#include <atomic>

#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Cross/Source/files/special_folders.h"
#include "common/clock.h"
#include "engine/foundation/application/application_services.h"
#include "platform/base/file.h"
#include "platform/base/file_system.h"
#include "platform/base/sync.h"

namespace {

constexpr int kMaximumTextLength = 999;
constexpr std::uint64_t kMaximumLogSize = 4 * 1024 * 1024;

std::atomic<std::uint32_t> debugLevelMask;
// Numbers the console's lines and is separate from recordNumber, so the same text usually has
// different numbers in the console and in the file.
std::atomic<std::uint32_t> consoleLineNumber;
std::atomic<bool> fileLogging;
std::atomic<DebugConsole> debugConsole;

// Held around everything that is done with a log file.
CCriticalSection logLock;
// Changed only under logLock, hence no atomic. As all files share it, the numbers within one file
// can have gaps.
std::uint32_t recordNumber = 0;

CString GetTimeText() {
    const LocalTime now = GetLocalTime();
    CString text;
    text.Format("%02d:%02d:%02d", now.hour, now.minute, now.second);
    return text;
}

// The caller must hold logLock, since the file may be deleted and created anew between the two
// openings.
bool OpenForAppending(CFile& file, const CString& path) {
    if (!file.Open(path, CFile::modeCreate | CFile::modeNoTruncate | CFile::modeWrite)) return false;
    // The size is checked before writing: a file of exactly 4194304 bytes is still extended, and
    // only the next call starts it afresh.
    if (file.SeekToEnd() > kMaximumLogSize) {
        // Closed first, because Windows may refuse to delete a file that is still open.
        file.Close();
        DeleteFile(path);
        return file.Open(path, CFile::modeCreate | CFile::modeWrite);
    }
    return true;
}

void WriteText(CFile& file, const CString& text) {
    // Writes the text's bytes without the terminating zero.
    file.Write(static_cast<const char*>(text), static_cast<std::size_t>(text.GetLength()));
}

}  // namespace

void SetDebugLevelMask(std::uint32_t mask) {
    debugLevelMask = mask;
}

std::uint32_t GetDebugLevelMask() {
    return debugLevelMask;
}

bool IsDebugLevelShown(std::uint32_t levelMask) {
    // kDebugLogAlways is compared as a whole value and passes whatever the mask; other levels need
    // one bit in common with it.
    return IsDebugLogEnabled() && (levelMask == kDebugLogAlways || (levelMask & debugLevelMask) != 0);
}

void SetFileLogging(bool on) {
    fileLogging = on;
}

bool IsFileLoggingOn() {
    return fileLogging;
}

void SetDebugConsole(DebugConsole console) {
    debugConsole = console;
}

void PostToDebugConsole(const CString& line) {
    // The pointer is read once into a local, so that another thread setting it to null between the
    // test and the call does no harm.
    if (const DebugConsole console = debugConsole) console(line);
}

void WriteDebugLine(const CString& text) {
    CString line;
    line.Format("%u. %s %s", consoleLineNumber++, GetTimeText(), text.Left(kMaximumTextLength));
    PostToDebugConsole(line);
    // Passes on the bare text rather than line, because WriteLogRecord() puts its own number and
    // time in front.
    if (fileLogging) WriteLogRecord(GetLogFilePath(), text);
}

void WriteDebugLineAlways(const CString& text) {
    if (!IsDebugLogEnabled()) return;
    // Goes to the file even when file logging is off; the console gets the text without number or
    // time.
    WriteLogRecord(GetLogFilePath(), text);
    PostToDebugConsole(text.Left(kMaximumTextLength));
}

void WriteDebugMessage(const CString& text) {
    if (!GetDebugOptions()->ReportEvent) return;
    ShowInfoMessage(text.Left(kMaximumTextLength), "LumiVista Message");
}

std::string TraceXRect(const CXRect& rect, const char* label) {
    CString line;
    line.Format("%s r{l,t,r,b} = { %d, %d, %d, %d}\n", label, rect.m_left, rect.m_top, rect.m_right,
                rect.m_bottom);
    return line.String();
}

void TraceSourceLine(const char* text, const char* sourceFile, int line) {
    DebugLogAlways("%s File:%s LineNo:%d", text, sourceFile, line);
}

void WriteLogRecord(const CString& path, const CString& text) {
    if (path.IsEmpty()) return;
    // Taken before the file is opened, so that the size check, a possible restart, the numbering
    // and the writing form one step for other threads.
    const CSingleLock lock(&logLock, true);
    CFile file;
    if (!OpenForAppending(file, path)) return;
    CString record;
    // The number is used up here, even if the writing below fails.
    record.Format("%u.%s ", recordNumber++, GetTimeText());
    // The record of an empty text has no end: the next one goes on in its line.
    if (!text.IsEmpty()) record += text.Left(kMaximumTextLength) + "\n";
    try {
        WriteText(file, record);
    } catch (const CFileException&) {
        // A full disk must not stop who only wanted to leave a note.
    }
}

static void WriteBlock(const CString& path, const void* data, std::size_t length, bool append) {
    if (path.IsEmpty() || !data || length == 0) return;
    const CSingleLock lock(&logLock, true);
    CFile file;
    // Without append the file is opened without modeNoTruncate, which empties it; the size limit
    // matters only when appending.
    if (!(append ? OpenForAppending(file, path) : file.Open(path, CFile::modeCreate | CFile::modeWrite)))
        return;
    try {
        WriteText(file, GetTimeText() + " \n");
        // The data go out as they are, between a line with the time and a line break. If a write
        // fails, what was written before it stays in the file.
        file.Write(data, length);
        WriteText(file, "\n");
    } catch (const CFileException&) {
    }
}

void WriteDataBlockToFile(const CString& path, const void* data, std::size_t length) {
    WriteBlock(path, data, length, false);
}

void AppendDataBlockToFile(const CString& path, const void* data, std::size_t length) {
    WriteBlock(path, data, length, true);
}

CString GetLogFolder(bool create) {
    const CString folder = JoinFolder(JoinFolder(GetApplicationDataFolder(), GetProductName()), "QZLogs");
    if (create && !folder.IsEmpty()) CreateFolderTree(folder);
    return folder;
}

CString GetLogFilePath() {
    // Worked out at the first call and kept for the process, so the folder is created once. The
    // language makes this initialisation safe when several threads arrive together.
    static const CString path = GetLogFolder(true) + "QZLog.txt";
    return path;
}
