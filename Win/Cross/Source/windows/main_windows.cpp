/*
 * Shuts the main windows to input in two ways that draw on one source of window pointers.
 * EnableApplicationWindows switches them directly, while CEnableWindows holds a CInputBlock for
 * each during a scope and counts itself for IsModalDialogOpen. Until SetMainWindowsSource has been
 * called, both find no windows.
 */
#include "Win/Cross/Source/windows/main_windows.h"

#include <exception>

#include "engine/foundation/application/application_services.h"
#include "platform/window/dialogs/dialog.h"

namespace {

MainWindows (*mainWindowsSource)() = nullptr;
int modalNesting = 0;

MainWindows GetMainWindows() {
    return mainWindowsSource ? mainWindowsSource() : MainWindows();
}

}  // namespace

void SetMainWindowsSource(MainWindows (*source)()) {
    mainWindowsSource = source;
}

void EnableApplicationWindows(bool enable) {
    if (IsAppQuitting()) return;
    const MainWindows windows = GetMainWindows();
    for (CWnd* window : {windows.mainFrame, windows.thumbnails, windows.importThumbnails})
        if (window) window->EnableWindow(enable);
}

CEnableWindows::CEnableWindows() : CEnableWindows(GetMainWindows()) {}

CEnableWindows::CEnableWindows(const MainWindows& windows)
    : m_blocks{CInputBlock(windows.previewForm), CInputBlock(windows.mainFrame),
               CInputBlock(windows.thumbnails), CInputBlock(windows.importThumbnails)} {
    ++modalNesting;
}

CEnableWindows::~CEnableWindows() {
    // The count falls before the blocks are released, since members are destroyed after the
    // destructor's body.
    --modalNesting;
}

bool IsModalDialogOpen() {
    return modalNesting > 0 || IsModalDialogRunning();
}

int RunWithAppDisabled(const std::function<int()>& run) {
    // Stands outside the try block, so the main windows stay blocked until a failure has been
    // logged.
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
