/*
 * Runs the window of the remote-control server and connects the server to the rest of the program.
 * Network wake-ups arrive as a posted message and time limits through a timer; both end in
 * ServeClients, which polls the server and passes complete requests to the main frame. The
 * settings are edited here, stored, and handed to the server at its start, and ShowState then
 * brings the controls into line with it. Message, timer and log all need the window, so it has to
 * exist before the server starts, and its destruction stops the server.
 */
#include "Win/Source/remote/server_dialog.h"

#include <algorithm>

#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/framework/texts/text_functions.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/frame/main_frame.h"
#include "common/clock.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/texts/text_helpers.h"
#include "platform/network/password_hash.h"
#include "platform/window/controls/edit.h"
#include "platform/window/dialogs/data_exchange.h"

namespace {

constexpr UINT kTemplate = 6110;
// The numbers run on from 1000 to 1007 for kClearLog and have to match the dialog template, so a
// new entry in the middle would shift those after it.
enum Item : UINT {
    kPort = 1000,
    kOtherComputers,
    kPassword,
    kPasswordNote,
    kState,
    kLog,
    kLogContents,
    kClearLog
};

constexpr UINT kMessageNetworkActivity = 8939;
constexpr std::uintptr_t kPollTimer = 1;
constexpr UINT kPollMilliseconds = 250;
constexpr std::size_t kLongestLine = 1000;
// In bytes. It is tested before a line is added, so the log may exceed it by one line until the
// next call.
constexpr std::size_t kLargestLog = 200'000;

CQZRPServerDlg* g_pServerDialog = nullptr;

}  // namespace

CQZRPServerDlg::CQZRPServerDlg(CWnd* parent)
    : CThemeDialog(kTemplate, parent),
      m_settings(ServerSettings::Load()),
      m_server(
          [this] {
              // One posted message stands for all wake-ups until ServeClients clears the flag. The
              // flag takes the result of PostMessage, so after a failed post the next wake-up
              // tries again.
              if (!m_isWakeUpPosted) m_isWakeUpPosted = PostMessage(kMessageNetworkActivity);
          },
          [this](const std::string& text) { AppendToLog(text); }) {}

const MessageMap& CQZRPServerDlg::GetMessageMap() const {
    static const MessageMap map(CThemeDialog::GetMessageMap(),
                                {
                                    On::Message(kMessageNetworkActivity, &CQZRPServerDlg::ServeClients),
                                    On::Clicked(kLogContents, &CQZRPServerDlg::OnLogContents),
                                    On::Clicked(kClearLog, &CQZRPServerDlg::OnClearLog),
                                });
    return map;
}

// --- The window ---

void CQZRPServerDlg::Show(bool show) {
    // Only a call that shows makes the window; hiding one that was not made does nothing. The main
    // window steps in as parent, since GetRemoteServerDialog passes null.
    if (show && !m_hWnd && Create(kTemplate, m_pParentWnd ? m_pParentWnd : AfxGetMainWnd())) CenterWindow();
    // A minimized window does not count as shown, so Show(true) restores it.
    if (!m_hWnd || show == (IsWindowVisible() && !IsIconic())) return;
    EnableWindow(show);
    ShowWindow(show ? SW_SHOWNORMAL : SW_HIDE);
    if (show) BringWindowToTop();
}

void CQZRPServerDlg::ShowAndRemember(bool show) {
    Show(show);
    // The file is written only when the choice differs from the stored one.
    if (std::exchange(m_settings.isWindowOpen, show) != show) m_settings.Save();
}

bool CQZRPServerDlg::OnInitDialog() {
    CThemeDialog::OnInitDialog();
    ShowState();
    return true;
}

void CQZRPServerDlg::DoDataExchange(CDataExchange* exchange) {
    CThemeDialog::DoDataExchange(exchange);
    // The exchange goes through an int, and the check for 1 to 65535 keeps the value within the 16
    // bits of the setting. The password is left out here, because TakePassword reads it by itself.
    int port = m_settings.port;
    DDX_Text(exchange, kPort, port);
    DDV_MinMaxInt(exchange, port, 1, UINT16_MAX);
    m_settings.port = static_cast<std::uint16_t>(port);
    DDX_Check(exchange, kOtherComputers, m_settings.acceptsOtherComputers);
    DDX_Check(exchange, kLogContents, m_settings.logsContents);
}

void CQZRPServerDlg::OnDestroy() {
    // Stops while the window still exists, because the server's callbacks post to it and write to
    // its log.
    m_server.Stop();
    CThemeDialog::OnDestroy();
}

void CQZRPServerDlg::ShowState() {
    const bool runs = m_server.IsRunning();
    const auto showText = [this](UINT id, const CString& text) {
        // This runs at each timer tick, so a text that has not changed is left alone instead of
        // being drawn again.
        if (GetDlgItemText(id) != text) SetDlgItemText(id, text);
    };
    // The server was given these values at its start, so they stay locked until it stops.
    for (const UINT id : {kPort, kOtherComputers, kPassword})
        DlgItemEnable(this, id, !runs);
    showText(IDOK,
             runs ? GetLocalizedString("&Stop Server", 61101) : GetLocalizedString("&Start Server", 61100));
    showText(kPasswordNote, m_settings.passwordHash.empty()
                                ? ""
                                : GetLocalizedString("Leave it empty to keep the last one.", 61102));
    showText(kState,
             runs ? FormatCString(GetLocalizedString("Listening on port %d. Users logged on: %d", 61104),
                                  m_server.GetPort(), m_server.CountUsers())
                  : CString(GetLocalizedString("The server is not running.", 61103)));
}

// --- Starting and stopping ---

void CQZRPServerDlg::OnOK() {
    // The default button does both. The base class is not called, so the window stays open, and
    // the state is shown after a failed start too.
    m_server.IsRunning() ? StopServer() : StartServer();
    ShowState();
}

void CQZRPServerDlg::StartServer() {
    // The order matters: the fields are checked first, and a password is taken over only when they
    // are valid.
    if (!UpdateData() || !TakePassword()) return;
    // A failed save is only logged; the server starts with the values in memory.
    if (!m_settings.Save()) AppendToLog(GetLocalizedString("The settings could not be saved.", 61107));
    std::string errorText;
    if (!m_server.Start(m_settings, errorText)) {
        const CString text = GetLocalizedString("The server could not be started.", 61106);
        ShowMessageBoxEx(text + "\n" + errorText.c_str(), -1, nullptr, MB_ICONERROR, this);
        return;
    }
    // At 250 ms the time limits are looked at about four times a second, even when no client sends
    // anything.
    SetTimer(kPollTimer, kPollMilliseconds);
    AppendToLog(GetLocalizedString("Server started.", 61108));
}

// False when there is none, neither typed nor stored.
bool CQZRPServerDlg::TakePassword() {
    // An empty field means "keep the stored one". A typed password is kept only as its hash, and
    // the field is emptied at once.
    if (const CString typed = GetDlgItemText(kPassword); !typed.IsEmpty()) {
        m_settings.passwordHash = HashPassword(typed.String());
        SetDlgItemText(kPassword, "");
    }
    if (!m_settings.passwordHash.empty()) return true;
    ShowMessageBoxEx(GetLocalizedString("Please enter the password with which clients must log on.", 61105),
                     -1, nullptr, MB_ICONINFORMATION, this);
    DlgItemSetFocus(this, kPassword);
    return false;
}

void CQZRPServerDlg::StopServer() {
    KillTimer(kPollTimer);
    m_server.Stop();
    AppendToLog(GetLocalizedString("Server stopped.", 61109));
}

// --- Serving ---

// The requests only go into the main frame's queue: one that captures keeps the message loop alive, and so
// comes back here for the next ones.
void CQZRPServerDlg::ServeClients() {
    // Cleared before Poll, so that a wake-up during the polling posts a new message. If it were
    // cleared afterwards, that one would be lost.
    m_isWakeUpPosted = false;
    m_server.Poll();
    ShowState();
    // One wake-up can stand for several requests, so the queue is emptied here.
    while (std::unique_ptr<CEventHeader> request = m_server.TakeRequest()) {
        if (CMainFrame* frame = GetApp()->GetMainFrame()) frame->DispatchRemoteEvent(std::move(request));
    }
}

void CQZRPServerDlg::OnTimer(std::uintptr_t id) {
    if (id != kPollTimer) return CThemeDialog::OnTimer(id);
    ServeClients();
    // Commands say when they end, but a dialog that closes does not.
    ResumeRemoteEvents();
}

// --- The log ---

void CQZRPServerDlg::AppendToLog(std::string text) {
    // There is no log before the window is made or after it is destroyed; the text is then
    // dropped.
    auto* log = m_hWnd ? DlgItemGetAs<CEdit>(this, kLog) : nullptr;
    if (!log) return;
    // A client must not be able to forge lines.
    std::ranges::replace_if(
        text, [](unsigned char character) { return character < ' '; }, ' ');
    const LocalTime now = GetLocalTime();
    // The line break is added after control characters have become spaces, so one call gives one
    // line: "a", line feed, "b" is logged as "a b".
    const std::string line = FormatStdString("%02d:%02d:%02d  ", now.hour, now.minute, now.second) +
                             CutText(text, kLongestLine) + "\r\n";
    if (m_logBytes > kLargestLog) {
        const std::string former = log->GetWindowText().String();
        // Drops the older half up to the end of a line. With 200,100 bytes the search begins at
        // 100,050; a line feed at 100,090 leaves the 100,009 bytes after it. If none is found,
        // npos + 1 wraps to 0 and the whole text is kept.
        const std::string kept = former.substr(former.find('\n', former.size() / 2) + 1);
        log->SetWindowText(kept.c_str());
        m_logBytes = kept.size();
    }
    log->AppendText(line.c_str());
    log->ScrollCaret();
    m_logBytes += line.size();
}

void CQZRPServerDlg::OnLogContents() {
    // Takes effect and is saved at once, also while the server runs, unlike the fields that wait
    // for a start.
    m_settings.logsContents = DlgItemGetCheck(this, kLogContents);
    m_settings.Save();
}

void CQZRPServerDlg::OnClearLog() {
    SetDlgItemText(kLog, "");
    // Must follow the emptied control, or the next lines would cause a cut too early.
    m_logBytes = 0;
}

// --- The one object ---

CQZRPServerDlg* GetRemoteServerDialog() {
    try {
        // If the construction throws, the pointer stays null and the next call tries again.
        if (!g_pServerDialog) g_pServerDialog = new CQZRPServerDlg(nullptr);
    } catch (...) {
        DebugLog(kDebugLogAlways, "The remote-control server window could not be made");
    }
    return g_pServerDialog;
}

void ShowRemoteServerDialog(bool show) {
    if (CQZRPServerDlg* dialog = GetRemoteServerDialog()) dialog->ShowAndRemember(show);
}

void DestroyServerWindow() {
    // Looks at the pointer itself, because GetRemoteServerDialog would make the object just to end
    // it. The object remains after its window.
    if (g_pServerDialog && g_pServerDialog->m_hWnd) g_pServerDialog->DestroyWindow();
}
