/*
 * Implements the application's services for the engine's tests on top of one global
 * ApplicationStandIn. Queries answer from the fields a test has set, while logs and messages are
 * added to its lists for the test to read afterwards.
 */
#include "tests/support/engine/application_stand_in.h"

#include <cstdarg>
#include <cstdio>
#include <mutex>

namespace {

ApplicationStandIn standIn;
// Worker threads log too.
std::mutex lineMutex;

// The lock covers only the appending. A test should read or reset the lists when no worker is
// logging any more.
void Keep(std::vector<std::string>& lines, const char* text) {
    const std::lock_guard lock(lineMutex);
    lines.emplace_back(text);
}

}  // namespace

ApplicationStandIn& GetApplicationStandIn() {
    return standIn;
}

void ResetApplicationStandIn() {
    // The object is assigned to, not replaced, so references from GetApplicationStandIn stay
    // valid.
    standIn = ApplicationStandIn();
}

void DebugLog(std::uint32_t levelMask, const char* format, ...) {
    char line[1000];
    va_list arguments;
    va_start(arguments, format);
    // Longer text is cut to 999 characters and a terminating zero. The level mask is not looked
    // at, so messages of every level are kept.
    std::vsnprintf(line, sizeof line, format, arguments);
    va_end(arguments);
    Keep(standIn.logLines, line);
}

void AppendToNamedLog(const char* fileName, const char* text) {
    Keep(standIn.logLines, (std::string(fileName) + ": " + text).c_str());
}

std::uint16_t GetDebugValue(DebugValue which) {
    return standIn.debugValues.at(static_cast<std::size_t>(which));
}

void SetDebugValue(DebugValue which, std::uint16_t value) {
    standIn.debugValues.at(static_cast<std::size_t>(which)) = value;
}

bool IsAppQuitting() {
    return standIn.quitting;
}

bool IsExitPending() {
    return false;
}

bool IsServiceMode() {
    return standIn.serviceMode;
}

CFileSpec GetApplicationFolderSpec() {
    return standIn.applicationFolder;
}

CFileSpec GetSettingsFolderSpec() {
    return standIn.settingsFolder;
}

const char* GetLocalizedString(const char* defaultText, std::int32_t id) {
    // A text set by the test wins over the default, and the result is never null. The pointer
    // holds only until that entry is changed or reset.
    const auto text = standIn.texts.find(id);
    if (text != standIn.texts.end()) return text->second.c_str();
    return defaultText ? defaultText : "";
}

void ForwardBatchScanPosition(std::uint32_t position, std::uint32_t rangeStart, std::uint32_t rangeEnd) {
    standIn.batchScanPosition = position;
}

void ShowStartupStatus(const char* text) {
    Keep(standIn.messages, text);
}

void ShowInfoMessage(const char* text, const char* caption) {
    Keep(standIn.messages, text);
}

void ShowErrorMessage(const char* text) {
    Keep(standIn.messages, text);
}
