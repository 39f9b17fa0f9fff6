#pragma once

#include <cstdint>

class CFileSpec;

// What the engine asks of the application: a log line, a message to the user, the quitting flag, a text in
// the user's language. The application defines these functions; tests link a stand-in.

// What a line of the debug log is about. Developers choose in the debug console what it shows.
enum DebugLogLevel : std::uint32_t {
    kDebugLogDeviceCommands = 1 << 0,
    kDebugLogThreads = 1 << 1,
    kDebugLogApplication = 1 << 2,
    kDebugLogMainFrame = 1 << 3,
    kDebugLogPreview = 1 << 4,
    kDebugLogPreviewWindow = 1 << 5,
    kDebugLogIconViewer = 1 << 6,
    kDebugLogIconWindow = 1 << 7,
    kDebugLogMonitorWindow = 1 << 8,
    kDebugLogMessageFactory = 1 << 9,
    kDebugLogDeviceStatus = 1 << 10,
    kDebugLogColorManager = 1 << 11,
    kDebugLogMessageQueues = 1 << 12,
    kDebugLogAlways = 0xFFFFFFFF,
};

// Writes a line when the log is on and shows one of the levels.
void DebugLog(std::uint32_t levelMask, const char* format, ...) __attribute__((format(printf, 2, 3)));

// Appends a line to a file of its own, such as "xmllog.txt", in the folder of the log files.
void AppendToNamedLog(const char* fileName, const char* text);

// True from the moment when the application begins to exit. Loops of worker threads look at it and end.
bool IsAppQuitting();
// True when the program shall exit as soon as a command has ended that may take long, such as the scan of a
// magazine. It ends after its next whole picture.
bool IsExitPending();

// True while the application's hidden service mode is on.
bool IsServiceMode();

// The folder that the program lies in, and the one where it keeps this user's settings.
CFileSpec GetApplicationFolderSpec();
CFileSpec GetSettingsFolderSpec();

// The text with that number in the string table, or the default text when there is none. It stays valid as
// long as the program runs; the default text as long as the caller keeps it.
const char* GetLocalizedString(const char* defaultText, std::int32_t id);

// Tells the window of a batch scan, if there is one, how far the scan is.
void ForwardBatchScanPosition(std::uint32_t position, std::uint32_t rangeStart, std::uint32_t rangeEnd);

// A line in the window that is shown while the program starts; nothing at any other time.
void ShowStartupStatus(const char* text);

// Shows a text with an OK button and returns when the user has closed it. An empty text shows nothing.
void ShowInfoMessage(const char* text, const char* caption = nullptr);
void ShowErrorMessage(const char* text);
