#pragma once

#include "Win/Source/framework/dialogs/theme_dialog.h"

class CScannerSCSI;

// Edits the fifty debug values. The last one is a command instead: 10 to 14 sends values 40 to 42 to the film
// scanner for one of its channels.
class CDebugValueDialog : public CThemeDialog {
public:
    // For the application's film scanner.
    CDebugValueDialog();
    // The scanner is not owned and may be null.
    explicit CDebugValueDialog(CScannerSCSI* scanner);

    bool OnInitDialog() override;
    void OnOK() override;

private:
    void RunCommand(int command);

    CScannerSCSI* const m_scanner;
};
