#pragma once

#include "platform/window/controls/progress_bar.h"
#include "platform/window/controls/static.h"
#include "platform/window/dialogs/dialog.h"
#include "platform/window/kits/button_st.h"

// The modeless window of long operations: a heading, a line of details, a progress bar with a percentage, and
// a Stop button. While the bar is shown the user can do nothing but watch or stop. The operation owns the
// object, makes its window with Create() and asks IsStopRequested() between its steps.
class CDlgInfo : public CDialog {
public:
    static constexpr UINT kTemplate = 143;

    // Another template needs the same controls.
    explicit CDlgInfo(CWnd* parent = nullptr, int templateId = -1);
    ~CDlgInfo() override;

    using CDialog::Create;
    // The window, hidden, from the template given to the constructor.
    bool Create();

    // Begins a display; a former wish to stop is forgotten. Without a progress bar the main windows stay in
    // use.
    void Show(bool showStopButton, bool showProgress);
    void Hide();
    void SetProgressVisible(bool visible);
    void ShowStopButton(bool show);

    // A text that is shown already is not written again: progress comes often and must not flicker.
    void SetHeadingText(const char* text);
    virtual void SetDetailText(const char* text);

    // Also when the application quits.
    bool IsStopRequested();

protected:
    void DoDataExchange(CDataExchange* exchange) override;
    bool OnInitDialog() override;
    void OnCancel() override;
    // By Return: the work would go on unseen.
    void OnOK() override {}
    void OnDestroy() override;

    // Gives the main windows back and takes the input from this one, unless the application quits.
    void Release();

    CStatic m_detail;
    CStatic m_heading;
    CStatic m_percentage;
    CProgressCtrl m_progressBar;
    CThemeHelperST m_themeHelper;
    CXPStyleButtonST m_stopButton;
    bool m_stopRequested = false;

private:
    void ReturnFocus();

    bool m_holdsMainWindows = false;
    HWND m_formerFocus = nullptr;
};
