#pragma once

#include "platform/base/string.h"
#include "platform/window/controls/static.h"
#include "platform/window/dialogs/dialog.h"
#include "platform/window/kits/button_st.h"

// Questions in the program's own look, instead of the system's message boxes. Make one, set its texts, and
// run it with DoModalWithAppDisabled(). The dialog is as high as its message needs.

// OK and Cancel.
class COKCancel : public CDialog {
public:
    explicit COKCancel(CWnd* parent = nullptr) : COKCancel("", parent) {}
    explicit COKCancel(const CString& message, CWnd* parent = nullptr);

    CString m_message;
    // Where one of these is empty, the dialog keeps its own text.
    CString m_caption;
    CString m_okText;
    CString m_cancelText;

protected:
    void DoDataExchange(CDataExchange* exchange) override;
    bool OnInitDialog() override;
    // Sets the texts of the buttons and places everything.
    virtual void LayoutDialog();

private:
    int LayoutMessage();

    CThemeHelperST m_themeHelper;
    CXPStyleButtonST m_cancelButton;
    CXPStyleButtonST m_okButton;
};

// OK alone.
class COK : public COKCancel {
public:
    using COKCancel::COKCancel;

protected:
    void LayoutDialog() override;
};

// IDOK for yes, IDCANCEL for no.
class CYesNo : public COKCancel {
public:
    using COKCancel::COKCancel;

protected:
    void LayoutDialog() override;
};

// Two buttons named by the caller.
class CGenericLabelDialog : public CYesNo {
public:
    CGenericLabelDialog(const CString& message, const CString& firstLabel, const CString& secondLabel,
                        CWnd* parent = nullptr);

protected:
    void LayoutDialog() override;

private:
    CString m_firstLabel;
    CString m_secondLabel;
};

// With the main windows disabled meanwhile.
bool AskOKCancel(const char* caption, const char* text);
bool AskOKCancelLocalized(const char* caption, std::int32_t stringId, const char* defaultText);

// The same kinds of question in the system's message boxes. The window that was in front comes back to the
// top.
bool AskOKCancelMessage(CWnd* owner, const char* text);
void ShowOKMessage(CWnd* owner, const char* text);
bool AskYesNoMessage(CWnd* owner, const char* text, bool isYesDefault = true);
// 1 for the first button, 2 for the second. In the program's own look.
int AskWithButtonLabels(const char* message, const char* firstLabel, const char* secondLabel, CWnd* owner);
