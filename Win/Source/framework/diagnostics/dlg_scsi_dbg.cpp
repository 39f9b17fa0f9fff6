#include "Win/Source/framework/diagnostics/dlg_scsi_dbg.h"

#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/framework/windows/window_functions.h"

namespace {

constexpr UINT kTemplate = 146;
constexpr UINT kFirstText = 1082;
constexpr UINT kWatchedCommand = 100;

}  // namespace

void CDlgScsiDbg::Toggle(CWnd* parent) {
    if (!m_hWnd) {
        if (!Create(kTemplate, parent)) {
            ShowMessageBox("CApp::OnTestScsiDbg failed");
            return;
        }
        DlgItemFormatText(this, kFirstText, "Opt: %d", 0);
    }
    EnableWindow();
    WindowShow(this, !IsWindowVisible());
}

bool CDlgScsiDbg::OnInitDialog() {
    ThemeButtons({IDCANCEL, IDOK});
    return CThemeDialog::OnInitDialog();
}

bool CDlgScsiDbg::OnCommand(WPARAM wParam, LPARAM lParam) {
    if (wParam == 0 && lParam == 0) DlgItemFormatText(this, kFirstText, "W: %d, L: %d", wParam, lParam);
    return CThemeDialog::OnCommand(wParam, lParam);
}

bool CDlgScsiDbg::OnCmdMsg(UINT id, UINT code, CommandStep step, CCmdUI* item) {
    if (id == kWatchedCommand) DlgItemFormatText(this, kFirstText, "nCode: %d", code);
    return CThemeDialog::OnCmdMsg(id, code, step, item);
}
