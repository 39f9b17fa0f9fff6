/*
 * Tells the user of an earlier crash and lets them view, mail or delete its log.
 * ShowPostMortemDialog runs the dialog only when the log exists; the stack handler knows the log's
 * path and appends what the user typed. OnOK and OnSendLog both begin with AddUserTextToLog, so
 * the text is in the log before it is attached, and a flag keeps it from going in twice.
 */
#include "Win/Source/shell/crash/post_mortem_debug_dialog.h"

#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Cross/Source/files/special_folders.h"
#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/crash/stack_handler.h"
#include "Win/Source/shell/services.h"
#include "Win/Source/shell/splash/about_dlg.h"
#include "engine/foundation/application/application_services.h"
#include "platform/base/file_system.h"
#include "platform/base/mail.h"
#include "platform/base/path.h"
#include "platform/base/process.h"
#include "platform/base/system_info.h"
#include "platform/window/controls/edit.h"
#include "platform/window/desktop.h"

namespace {

constexpr UINT kTemplate = 332;
enum Control : UINT {
    kUserName = 1006,
    kInformation = 1485,
    kDeleteLog = 1486,
    kSendLog = 1487,
    kLogFolder = 2010,
    kCrashMessage = 2011,
    kAddressText = 2012,
    kViewLog = 2089,
};

}  // namespace

// The handler is held by reference and must outlive the dialog. Without the setting the address is
// empty, which disables the send button in OnInitDialog.
CPostMortemDebugDialog::CPostMortemDebugDialog(const CStackHandler& handler)
    : CThemeDialog(kTemplate),
      m_handler(handler),
      m_address(GetDiagnosticSetting("CrashReport", "Address", "")) {}

const MessageMap& CPostMortemDebugDialog::GetMessageMap() const {
    static const MessageMap map(CThemeDialog::GetMessageMap(),
                                {
                                    On::Clicked(kSendLog, &CPostMortemDebugDialog::OnSendLog),
                                    On::Clicked(kViewLog, &CPostMortemDebugDialog::OnViewLog),
                                    On::Clicked(kDeleteLog, &CPostMortemDebugDialog::OnDeleteLog),
                                });
    return map;
}

bool CPostMortemDebugDialog::OnInitDialog() {
    CThemeDialog::OnInitDialog();
    SetWindowText(GetProductName() + " " + GetLocalizedString("bomblog notification", 45022));
    CString message = GetLocalizedString(
        "Last time %1 was running it crashed causing it to exit abnormally. A crash log file called "
        "\"qzbomblog.txt\"  has been created under your login directory:",
        41932);
    // The name goes in after the translation, which may place %1 wherever its grammar needs it.
    message.Replace("%1", GetProductName());
    SetDlgItemText(kCrashMessage, message);
    SetDlgItemText(kLogFolder, GetPathFolder(m_handler.GetLogPath()));
    if (!m_address.IsEmpty()) SetDlgItemText(kAddressText, "Please send this file to " + m_address + ".");
    GetDlgItem(kSendLog)->EnableWindow(!m_address.IsEmpty() && HasMailProgram());

    auto& name = dynamic_cast<CEdit&>(*GetDlgItem(kUserName));
    name.SetWindowText(GetUserName());
    name.SetFocus();
    // Selects the whole suggested name, so that typing replaces it.
    name.SetSel(0, -1);
    MessageBeep();
    // False keeps the focus on the name; true would let the dialog give it to its first control.
    return false;
}

void CPostMortemDebugDialog::AddUserTextToLog() {
    const CString name = GetDlgItemText(kUserName);
    const CString information = GetDlgItemText(kInformation);
    // The flag is set only when there is some text, so a call with both fields empty does not use
    // up the one chance. Once written, later changes to the fields no longer reach the log.
    if ((name.IsEmpty() && information.IsEmpty()) || std::exchange(m_userTextAdded, true)) return;
    m_handler.WriteString("\nUser: " + name);
    m_handler.WriteReportInformation(information);
}

void CPostMortemDebugDialog::OnOK() {
    AddUserTextToLog();
    CThemeDialog::OnOK();
}

void CPostMortemDebugDialog::OnSendLog() {
    AddUserTextToLog();
    Mail mail;
    mail.to = {m_address};
    mail.subject = GetProductName() + " PC crashlog send by " + GetDlgItemText(kUserName);
    mail.text =
        GetProductName() + " " + GetApp()->GetVersionText() + " has crashed.\nIts report is attached.";
    if (m_handler.FileExist()) mail.attachments = {m_handler.GetLogPath()};
    // The dialog stays open after sending, so the log can still be viewed or deleted.
    if (ComposeMail(mail)) return;
    ShowMessageBox(
        GetLocalizedString("For some reason the sending procedure failed. Please do it manually", 41806));
}

void CPostMortemDebugDialog::OnViewLog() {
    StartProgram("WordPad", {HostPath(m_handler.GetLogPath())});
}

void CPostMortemDebugDialog::OnDeleteLog() {
    DeleteFile(m_handler.GetLogPath());
    // Ends the dialog without OnOK. That would run AddUserTextToLog, and writing the text would
    // create the deleted file again.
    EndDialog(kDeleteLog);
}

void ShowPostMortemDialog() {
    const CStackHandler& handler = CStackHandler::GetInstance();
    if (!handler.FileExist()) return;
    // Must be asked before DestroyCurrent, because afterwards there is no telling whether a window
    // has to come back.
    const bool hadSplash = CAboutDlg::GetCurrent() != nullptr;
    CAboutDlg::DestroyCurrent();
    CPostMortemDebugDialog dialog(handler);
    DoModalWithAppDisabled(&dialog);
    if (hadSplash) CAboutDlg::Open(CAboutDlg::Mode::Splash);
}
