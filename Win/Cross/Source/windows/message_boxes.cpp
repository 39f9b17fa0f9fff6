/*
 * Sends the program's message boxes through RunBox, which shows a box now, keeps it for later or
 * drops it as a repeat. Boxes are kept while the innermost CNoticesForLater applies; when the
 * outermost one ends, its callback announces that some are waiting, and Show passes them to RunBox
 * again. Questions, and boxes of worker threads, are neither kept nor checked for repeats.
 */
#include "Win/Cross/Source/windows/message_boxes.h"
#include "common/scope_exit.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "platform/base/error.h"
#include "platform/base/thread.h"
#include "platform/window/dialogs/dialog_window.h"
#include "platform/window/resources/resources.h"
#include "platform/window/window.h"

namespace {

constexpr int kProgramIcon = 110;
// MB_OK is 0, so icon bits don't matter: MB_ICONINFORMATION, 0x40, gives 0 under this mask and
// counts as a notice, while MB_OKCANCEL gives 1 and is shown as a question.
constexpr UINT kButtonsMask = 0x0F;

struct Notice {
    MessageBoxRequest request;
    int iconId;
};
// There is no lock: RunBox asks IsWorkerThread() before it touches this state, and a
// CNoticesForLater has to live on the main thread.
const CNoticesForLater* keeper = nullptr;
std::vector<Notice> notices;
CString lastText;
// What stands on the screen and only has to be read.
std::vector<CString> shownNotices;

// Workers may show boxes, but windows are the main thread's.
bool IsWorkerThread() {
    return static_cast<bool>(CThread::GetCurrent());
}

CWnd* GetVisibleActiveWindow() {
    CWnd* active = IsWorkerThread() ? nullptr : CWnd::GetActiveWindow();
    return active && active->IsWindowVisible() ? active : nullptr;
}

int RunBox(MessageBoxRequest request, int iconId) {
    if (!IsWorkerThread() && keeper && keeper->Keeps() && (request.type & kButtonsMask) == MB_OK) {
        lastText = request.text;
        const auto isSame = [&](const Notice& notice) { return notice.request.text == request.text; };
        // The text alone decides what is the same. A repeat isn't stored again but has still set
        // lastText, so the work learns of each failure.
        if (std::ranges::none_of(notices, isSame)) notices.push_back({std::move(request), iconId});
        return IDOK;
    }
    // The same once more would lie exactly over it, and its OK would seem to do nothing.
    const bool isNotice = !IsWorkerThread() && (request.type & kButtonsMask) == MB_OK;
    if (isNotice && std::ranges::count(shownNotices, request.text) > 0) return IDOK;
    if (isNotice) shownNotices.push_back(request.text);
    // Runs even when the box ends with an exception; a text left in the list would suppress that
    // notice from then on.
    const ScopeExit hasGone([&, text = request.text] {
        if (isNotice) shownNotices.erase(std::ranges::find(shownNotices, text));
    });
    const CKeepForegroundWindow foreground;
    if (!IsWorkerThread()) {
        if (iconId != -1) request.icon = LoadIcon(iconId);
        request.captionIcon = LoadIcon(kProgramIcon);
    }
    return RunMessageBox(request);
}

}  // namespace

CNoticesForLater::CNoticesForLater(std::function<void()> announce)
    : m_announce(std::move(announce)), m_dialog(GetModalDialog()), m_outer(std::exchange(keeper, this)) {}

CNoticesForLater::~CNoticesForLater() {
    keeper = m_outer;
    // An inner keeper leaves its notices to the outer one. The callback must be set and must not
    // throw, because an exception that leaves a destructor ends the program.
    if (!keeper && !notices.empty()) m_announce();
}

// A dialog that the user has opened beside the work says at once what is wrong in it.
bool CNoticesForLater::Keeps() const {
    return GetModalDialog() == m_dialog;
}

CString CNoticesForLater::TakeLastText() {
    return std::exchange(lastText, {});
}

void CNoticesForLater::Show() {
    // The work's own message loop may get here; they are announced once more at its end.
    if (keeper) return;
    // The list is emptied before the first box opens: work started from a box's message loop may
    // keep new notices, and adding to the list being walked could invalidate the loop.
    for (Notice& notice : std::exchange(notices, {})) {
        // Their windows may be gone by now.
        notice.request.owner = GetVisibleActiveWindow();
        RunBox(std::move(notice.request), notice.iconId);
    }
}

CKeepForegroundWindow::CKeepForegroundWindow() : m_window(nullptr) {
    if (IsWorkerThread()) return;
    if (const CWnd* window = CWnd::GetForegroundWindow()) m_window = window->m_hWnd;
}

CKeepForegroundWindow::~CKeepForegroundWindow() {
    if (CWnd* window = m_window ? CWnd::FromHandle(m_window) : nullptr) window->BringWindowToTop();
}

int ShowMessageBox(const char* text, UINT type, UINT, int iconId) {
    return RunBox({.text = text, .caption = {}, .type = type, .owner = GetVisibleActiveWindow()}, iconId);
}

int ShowMessageBoxUntil(const char* text, UINT type, const std::function<int()>& findAnswer) {
    return RunBox({.text = text,
                   .caption = {},
                   .type = type,
                   .owner = GetVisibleActiveWindow(),
                   .findAnswer = findAnswer},
                  -1);
}

int ShowMessageBoxID(UINT textId, UINT type, UINT helpContext, int iconId) {
    return ShowMessageBox(GetResourceString(static_cast<std::int32_t>(textId)), type, helpContext, iconId);
}

int ShowMessageBoxEx(const char* text, int iconId, const char* caption, UINT type, CWnd* owner) {
    return RunBox({.text = text, .caption = caption, .type = type, .owner = owner}, iconId);
}

void ShowSystemErrorMessage(const char* prefix, const char* context) {
    // The error is read before the window calls below, which may replace it.
    const CString errorText = GetLastErrorText();
    CString text = SystemErrorText(GetLastError());
    if (prefix && *prefix) text = CString(prefix) + "\n" + text;
    CWnd* owner = GetVisibleActiveWindow();
    if (!owner) {
        ShowMessageBox(text, MB_ICONINFORMATION);
        return;
    }
    CString caption = "Tavrin System Error Message";
    // With the context "Scan" and error 5 the caption ends in "Scan LastErr:5"; without a context
    // the number is left out.
    if (context && *context) caption += CString(" ") + context + " " + errorText;
    ShowMessageBoxEx(text, -1, caption, MB_ICONINFORMATION, owner);
}

CString GetLastErrorText() {
    const std::uint32_t error = GetLastError();
    CString text;
    if (error != ERROR_SUCCESS) text.Format("LastErr:%u", error);
    return text;
}
