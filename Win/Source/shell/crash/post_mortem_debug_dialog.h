#pragma once

#include "Win/Source/framework/dialogs/theme_dialog.h"

class CStackHandler;

// Shown at the start after a crash: the user can read the report, add to it, mail it or delete it. The mail's
// address is the setting Address of the section [CrashReport] in "QZ.ini"; without one nothing can be sent.
class CPostMortemDebugDialog : public CThemeDialog {
public:
    explicit CPostMortemDebugDialog(const CStackHandler& handler);

    bool OnInitDialog() override;
    void OnOK() override;

protected:
    const MessageMap& GetMessageMap() const override;

private:
    void OnSendLog();
    void OnViewLog();
    void OnDeleteLog();
    // Once.
    void AddUserTextToLog();

    const CStackHandler& m_handler;
    const CString m_address;
    bool m_userTextAdded = false;
};

// Runs the dialog when there is a report. The splash window gives way meanwhile.
void ShowPostMortemDialog();
