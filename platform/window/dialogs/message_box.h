// Message boxes. Worker threads may ask too: the box shows on the main thread and the worker waits for the
// answer.
#pragma once

#include <functional>
#include <optional>

#include "platform/base/string.h"
#include "platform/window/drawing/icons.h"
#include "platform/window/messages/message.h"
#include "platform/window/window_constants.h"

constexpr UINT MB_OK = 0x0;
constexpr UINT MB_OKCANCEL = 0x1;
constexpr UINT MB_ABORTRETRYIGNORE = 0x2;
constexpr UINT MB_YESNOCANCEL = 0x3;
constexpr UINT MB_YESNO = 0x4;
constexpr UINT MB_RETRYCANCEL = 0x5;
constexpr UINT MB_TYPEMASK = 0xF;
constexpr UINT MB_ICONERROR = 0x10;
constexpr UINT MB_ICONSTOP = 0x10;
constexpr UINT MB_ICONHAND = 0x10;
constexpr UINT MB_ICONQUESTION = 0x20;
constexpr UINT MB_ICONWARNING = 0x30;
constexpr UINT MB_ICONEXCLAMATION = 0x30;
constexpr UINT MB_ICONINFORMATION = 0x40;
constexpr UINT MB_ICONASTERISK = 0x40;
constexpr UINT MB_ICONMASK = 0xF0;
constexpr UINT MB_DEFBUTTON1 = 0x000;
constexpr UINT MB_DEFBUTTON2 = 0x100;
constexpr UINT MB_DEFBUTTON3 = 0x200;
constexpr UINT MB_DEFMASK = 0xF00;
constexpr UINT MB_APPLMODAL = 0x0000;
constexpr UINT MB_SYSTEMMODAL = 0x1000;  // stays above all windows
constexpr UINT MB_SETFOREGROUND = 0x10000;
constexpr UINT MB_TOPMOST = 0x40000;
// Escape and the close box don't mean No.
constexpr UINT MB_NEEDSANSWER = 0x1000000;

struct MessageBoxRequest {
    CString text;
    CString caption;  // the application's name when empty
    UINT type = MB_OK;
    CWnd* owner = nullptr;        // disabled meanwhile
    HICON icon = nullptr;         // in place of the type's icon, when the type has one
    HICON captionIcon = nullptr;  // the main window's when null
    // Asked while the box is open, whose question may settle itself: any answer but 0 closes it.
    std::function<int()> findAnswer = {};
};
// The pressed button: IDOK, IDCANCEL, IDYES, ...
int RunMessageBox(const MessageBoxRequest& request);
// The box that the user is to answer next; null when another dialog or none is open.
CWnd* GetWaitingMessageBox();
// Closes that box if it only tells something. Returns its text then.
std::optional<CString> CloseWaitingNotice();

// With the application's name, owned by the active window.
int AfxMessageBox(const char* text, UINT type = MB_OK, UINT helpContext = 0);
// The text of that number in the resources.
int AfxMessageBox(UINT textId, UINT type = MB_OK, UINT helpContext = 0);

// Answers message boxes while it lives, in place of the user.
class MessageBoxAnswers {
public:
    using Answer = std::function<int(const MessageBoxRequest&)>;
    explicit MessageBoxAnswers(Answer answer);
    ~MessageBoxAnswers();
    MessageBoxAnswers(const MessageBoxAnswers&) = delete;
    MessageBoxAnswers& operator=(const MessageBoxAnswers&) = delete;

private:
    Answer m_former;
};
