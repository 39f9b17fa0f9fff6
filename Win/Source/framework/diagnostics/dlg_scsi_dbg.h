#pragma once

#include "Win/Source/framework/dialogs/theme_dialog.h"

// A modeless window that shows raw values of the messages it gets. It sends nothing to any device. The
// application owns it, for its test command.
class CDlgScsiDbg : public CThemeDialog {
public:
    // The first call makes the window; later ones hide and show it.
    void Toggle(CWnd* parent);

    bool OnInitDialog() override;
    bool OnCmdMsg(UINT id, UINT code, CommandStep step, CCmdUI* item = nullptr) override;

protected:
    bool OnCommand(WPARAM wParam, LPARAM lParam) override;
};
