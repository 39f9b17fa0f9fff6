/*
 * Builds dialogs from templates and runs them modally or beside other windows. Create and DoModal
 * both go through Make, which creates the window and sends WM_INITDIALOG; that leads to
 * OnInitDialog and fills the controls. Button commands arrive in OnCommand, and OnOK and OnCancel
 * end the dialog through EndDialog, which stores the result that DoModal returns.
 */
#include "platform/window/dialogs/dialog.h"

#include "platform/window/application.h"
#include "platform/window/controls/button.h"
#include "platform/window/dialogs/dialog_keys.h"
#include "platform/window/dialogs/dialog_window.h"
#include "platform/window/menus/menu.h"
#include "platform/window/native/native_window.h"
#include "platform/window/resources/resource_templates.h"
#include "platform/window/resources/resources.h"

CDialog::CDialog() = default;

CDialog::CDialog(UINT templateId, CWnd* parent) : m_templateId(templateId), m_pParentWnd(parent) {}

CDialog::~CDialog() {
    // In a destructor, overrides of derived classes are no longer reached by what this call sets
    // off.
    DestroyWindow();
}

bool CDialog::Create(UINT templateId, CWnd* parent) {
    const DialogTemplate* dialog = FindDialogTemplate(static_cast<std::int32_t>(templateId));
    return dialog && CreateIndirect(*dialog, parent);
}

bool CDialog::CreateIndirect(const DialogTemplate& dialog, CWnd* parent) {
    m_isModal = false;
    if (!Make(dialog, parent ? parent : AfxGetMainWnd())) return false;
    if (dialog.style & WS_VISIBLE) ShowWindow(SW_SHOW);
    return true;
}

void CDialog::InitModalIndirect(const DialogTemplate& dialog, CWnd* parent) {
    // Only the address is kept, so the template must live until DoModal has returned.
    m_template = &dialog;
    m_pParentWnd = parent;
}

bool CDialog::Make(const DialogTemplate& dialog, CWnd* parent) {
    if (!MakeDialogWindow(dialog, *this, parent)) return false;
    if (dialog.menu) {
        m_menu = std::make_unique<CMenu>();
        const CSize client = GetClientRect().Size();
        if (m_menu->LoadMenu(dialog.menu)) SetMenu(m_menu.get());
        // The menu bar takes its height from the client area, so the size from before is set again
        // to leave room for the controls.
        NativeWindow::Find(this)->SetClientSize(client);
    }
    // OnInitDialog may destroy the window, so its handle is copied and looked up afterwards.
    const HWND handle = m_hWnd;
    const CPoint corner = GetWindowRect().TopLeft();
    const bool wantsFocus = SendMessage(WM_INITDIALOG) != 0;
    if (!FromHandlePermanent(handle)) return false;
    // OnInitDialog returns false when it has set the focus itself.
    if (wantsFocus) GiveFirstFocus();
    // Unless the program found it a place.
    if (!(dialog.style & WS_CHILD) && GetWindowRect().TopLeft() == corner) CenterWindow(parent);
    return true;
}

void CDialog::GiveFirstFocus() {
    const std::vector<CWnd*> stops = GetTabStops(*this);
    if (!stops.empty()) FocusByKey(*stops.front());
}

int CDialog::DoModal() {
    const DialogTemplate* dialog =
        m_template ? m_template : FindDialogTemplate(static_cast<std::int32_t>(m_templateId));
    if (!dialog) return -1;
    m_isModal = true;
    m_hasEnded = false;
    m_result = -1;
    // OnInitDialog may already call EndDialog. The callback then returns false, and m_result holds
    // that result; if Make fails, it is still -1.
    RunModalDialog(m_pParentWnd, *this, [&](CWnd* owner) { return Make(*dialog, owner) && !m_hasEnded; });
    return m_result;
}

void CDialog::EndDialog(int result) {
    m_result = result;
    m_hasEnded = true;
    if (m_isModal) {
        EndModalLoop(result);
    } else {
        // A modeless dialog is only hidden here; its window lasts until DestroyWindow.
        ShowWindow(SW_HIDE);
    }
}

bool CDialog::OnInitDialog() {
    UpdateData(false);
    return true;
}

void CDialog::OnOK() {
    // A refused value keeps the dialog open, with the focus on its control.
    if (UpdateData(true)) EndDialog(IDOK);
}

void CDialog::OnCancel() {
    EndDialog(IDCANCEL);
}

void CDialog::GotoDlgCtrl(CWnd* control) {
    if (control) FocusByKey(*control);
}

UINT CDialog::GetDefID() const {
    const CWnd* button = FindDefaultButton(*this);
    return button ? button->GetDlgCtrlID() : IDOK;
}

bool CDialog::PreTranslateMessage(MSG* message) {
    return CWnd::PreTranslateMessage(message) || IsDialogMessage(message);
}

LRESULT CDialog::WindowProc(UINT message, WPARAM wParam, LPARAM lParam) {
    return message == WM_INITDIALOG ? OnInitDialog() : CWnd::WindowProc(message, wParam, lParam);
}

bool CDialog::OnCommand(WPARAM wParam, LPARAM lParam) {
    // The program's own handlers come first, so one for IDOK replaces OnOK.
    if (CWnd::OnCommand(wParam, lParam)) return true;
    if (HIWORD(wParam) != 0) return false;
    if (LOWORD(wParam) == IDOK) {
        OnOK();
    } else if (LOWORD(wParam) == IDCANCEL) {
        OnCancel();
    } else {
        return false;
    }
    return true;
}

bool CDialog::OnCmdMsg(UINT id, UINT code, CommandStep step, CCmdUI* item) {
    if (CWnd::OnCmdMsg(id, code, step, item)) return true;
    // Only command numbers from 0x8000 to 0xEFFF travel on, first to the parent and then to the
    // application. Control numbers such as 1737 mean something in this dialog alone.
    const bool isCommand = code == 0 && id >= 0x8000 && id < 0xF000;
    if (!isCommand) return false;
    if (CWnd* owner = GetParent(); owner && owner->OnCmdMsg(id, code, step, item)) return true;
    CWinApp* application = AfxGetApp();
    return application && application->OnCmdMsg(id, code, step, item);
}

void CDialog::OnClose() {
    // Closing takes the same way as the Cancel button, so a handler for IDCANCEL or an override of
    // OnCancel gets it too.
    SendMessage(WM_COMMAND, IDCANCEL);
}
