#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

#include "Win/Cross/Source/diagnostics/debug_options.h"
#include "engine/foundation/geometry/xrect.h"
#include "platform/base/string.h"

// The program's diagnostic log, "QZLog.txt", and its other text logs. Any thread may write; nothing here
// throws or reports a failure. Records have the form "12.14:03:55 text"; the number runs through all files. A
// file above 4 MiB begins anew. Texts are cut to 999 bytes.
//
// What most of the program calls is the levelled DebugLog() of
// engine/foundation/application/application_services.h.

// The debug option LogEvent. Without it DebugLog() and DebugLogAlways() write nothing; logs that are written
// to by path are kept all the same.
inline bool IsDebugLogEnabled() {
    return DebugOptions::LogEvent.load(std::memory_order_relaxed);
}

// What DebugLog() lets through, a bit for each level.
void SetDebugLevelMask(std::uint32_t mask);
std::uint32_t GetDebugLevelMask();
bool IsDebugLevelShown(std::uint32_t levelMask);
// Whether its lines go to the log file too.
void SetFileLogging(bool on);
bool IsFileLoggingOn();

// The window that shows the lines while the program runs; it is called from any thread. Null for none.
using DebugConsole = void (*)(const CString& line);
void SetDebugConsole(DebugConsole console);
// As it is, whatever the levels; dropped while there is no console.
void PostToDebugConsole(const CString& line);

// These take a finished text.
void WriteDebugLine(const CString& text);
void WriteDebugLineAlways(const CString& text);
void WriteDebugMessage(const CString& text);
void WriteLogRecord(const CString& path, const CString& text);

// To the log file and the console, whatever the levels.
template <typename... Arguments>
void DebugLogAlways(const char* format, const Arguments&... arguments) {
    if (IsDebugLogEnabled()) WriteDebugLineAlways(FormatText(format, {FormatArgument(arguments)...}));
}

// A message box, when the debug option ReportEvent is on.
template <typename... Arguments>
void ShowDebugMessage(const char* format, const Arguments&... arguments) {
    if (GetDebugOptions()->ReportEvent) WriteDebugMessage(FormatText(format, {FormatArgument(arguments)...}));
}

// The edges of a rectangle as a line of text; nothing is written.
std::string TraceXRect(const CXRect& rect, const char* label);

void TraceSourceLine(const char* text, const char* sourceFile, int line);

// "QZLog.txt" in the log folder.
CString GetLogFilePath();
template <typename... Arguments>
void WriteLogFile(const char* format, const Arguments&... arguments) {
    if (format) WriteLogRecord(GetLogFilePath(), FormatText(format, {FormatArgument(arguments)...}));
}

template <typename... Arguments>
void AppendToLogFile(const CString& path, const char* format, const Arguments&... arguments) {
    if (format) WriteLogRecord(path, FormatText(format, {FormatArgument(arguments)...}));
}

// The file holds nothing but this block afterwards, under the time.
void WriteDataBlockToFile(const CString& path, const void* data, std::size_t length);
// The same after what the file holds.
void AppendDataBlockToFile(const CString& path, const void* data, std::size_t length);

// Ends in a backslash; empty when the user has no folder for settings.
CString GetLogFolder(bool create);
