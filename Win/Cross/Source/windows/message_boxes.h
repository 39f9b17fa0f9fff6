#pragma once

#include "platform/window/dialogs/message_box.h"

// The program's message boxes. Each returns the pressed button, carries the program's icon in its caption,
// and brings the window that was in front back to the top afterwards. An icon number replaces the icon of the
// box's type; -1 keeps it.

// With the program's name as caption, owned by the active window.
int ShowMessageBox(const char* text, UINT type = MB_OK, UINT helpContext = 0, int iconId = -1);
// The same for a question that may settle itself: `findAnswer` is asked while the box is open, and any answer
// but 0 closes it.
int ShowMessageBoxUntil(const char* text, UINT type, const std::function<int()>& findAnswer);
// The text comes from the string table.
int ShowMessageBoxID(UINT textId, UINT type = MB_OK, UINT helpContext = 0, int iconId = -1);
// Null as caption means the program's name.
int ShowMessageBoxEx(const char* text, int iconId, const char* caption, UINT type, CWnd* owner = nullptr);

// The system's sentence for the thread's last error, below the prefix. The context and the error's number go
// into the caption.
void ShowSystemErrorMessage(const char* prefix = nullptr, const char* context = nullptr);
// "LastErr:5", empty when there was none.
CString GetLastErrorText();

// While one lives, the main thread's boxes that need no answer are kept. For work that must go on whether or
// not somebody sits at the computer.
class CNoticesForLater {
public:
    // Called at the end when there are some, to have them shown once that work is over.
    explicit CNoticesForLater(std::function<void()> announce);
    ~CNoticesForLater();
    CNoticesForLater(const CNoticesForLater&) = delete;
    CNoticesForLater& operator=(const CNoticesForLater&) = delete;

    bool Keeps() const;
    static void Show();
    // The last text that was kept since this was asked; empty for none. So the work tells a failure from the
    // user's Stop.
    static CString TakeLastText();

private:
    const std::function<void()> m_announce;
    const HWND m_dialog;
    const CNoticesForLater* const m_outer;
};

// Remembers the window in front, and brings it back to the top when the scope ends.
class CKeepForegroundWindow {
public:
    CKeepForegroundWindow();
    ~CKeepForegroundWindow();
    CKeepForegroundWindow(const CKeepForegroundWindow&) = delete;
    CKeepForegroundWindow& operator=(const CKeepForegroundWindow&) = delete;

private:
    HWND m_window;
};
