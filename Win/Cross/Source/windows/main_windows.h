#pragma once

#include <functional>

#include "platform/window/input_block.h"

// Keeps the user out of the program's main windows while a modal dialog or a long operation runs. Floating
// tool windows stay as they are; CBusyLock keeps the user out of those. For the main thread.

// The application tells which of them exist now.
struct MainWindows {
    CWnd* previewForm = nullptr;
    CWnd* mainFrame = nullptr;
    CWnd* thumbnails = nullptr;
    CWnd* importThumbnails = nullptr;
};
void SetMainWindowsSource(MainWindows (*source)());

// For long operations that show their progress. All but the preview form, which follows the main frame. They
// stay disabled as long as a modal dialog runs. Nothing changes any more while the application quits.
void EnableApplicationWindows(bool enable);

// Disables the main windows for a scope.
class CEnableWindows {
public:
    CEnableWindows();
    ~CEnableWindows();
    CEnableWindows(const CEnableWindows&) = delete;
    CEnableWindows& operator=(const CEnableWindows&) = delete;

private:
    explicit CEnableWindows(const MainWindows& windows);

    const CInputBlock m_blocks[4];
};

// Inside such a scope, and while any other dialog or message box waits for the user.
bool IsModalDialogOpen();

// -1 when an exception ended the dialog.
int RunWithAppDisabled(const std::function<int()>& run);

// Runs a modal dialog with the main windows disabled. -1 without a dialog, and when an exception ended it.
template <class Dialog>
int DoModalWithAppDisabled(Dialog* dialog) {
    return dialog ? RunWithAppDisabled([dialog] { return static_cast<int>(dialog->DoModal()); }) : -1;
}
