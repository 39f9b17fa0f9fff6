#include "Win/Cross/Source/windows/main_windows.h"

#include <exception>

#include "engine/foundation/application_services.h"
#include "platform/window/window.h"

namespace {

MainWindows (*mainWindowsSource)() = nullptr;
int modalNesting = 0;
bool operationRuns = false;

MainWindows GetMainWindows() {
    return mainWindowsSource ? mainWindowsSource() : MainWindows();
}

void Enable(CWnd* window, bool enable) {
    if (window && window->m_hWnd) window->EnableWindow(enable);
}

void EnableFrames(const MainWindows& windows, bool enable) {
    Enable(windows.mainFrame, enable);
    Enable(windows.thumbnails, enable);
    Enable(windows.importThumbnails, enable);
}

void EnableMainWindows(bool enable) {
    const MainWindows windows = GetMainWindows();
    if (windows.mainFrame) Enable(windows.previewForm, enable);
    EnableFrames(windows, enable);
}

}  // namespace

void SetMainWindowsSource(MainWindows (*source)()) {
    mainWindowsSource = source;
}

void EnableApplicationWindows(bool enable) {
    if (IsAppQuitting()) return;
    operationRuns = !enable;
    if (!enable || modalNesting == 0) EnableFrames(GetMainWindows(), enable);
}

CEnableWindows::CEnableWindows() {
    EnableMainWindows(false);
    ++modalNesting;
}

CEnableWindows::~CEnableWindows() {
    if (--modalNesting > 0) return;
    const MainWindows windows = GetMainWindows();
    if (windows.mainFrame) Enable(windows.previewForm, true);
    if (!operationRuns) EnableFrames(windows, true);
}

bool IsModalDialogOpen() {
    return modalNesting > 0;
}

int RunWithAppDisabled(const std::function<int()>& run) {
    const CEnableWindows disabled;
    try {
        return run();
    } catch (const std::exception& failure) {
        DebugLog(kDebugLogAlways, "A dialog ended with an exception: %s", failure.what());
    } catch (...) {
        DebugLog(kDebugLogAlways, "A dialog ended with an unknown exception");
    }
    return -1;
}
