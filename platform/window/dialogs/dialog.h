// A window with controls from a template. Modal ones run inside DoModal, with their owner disabled; modeless
// ones are made with Create and hide or destroy themselves.
#pragma once

#include <memory>

#include "platform/window/window.h"

class CMenu;
struct DialogTemplate;

// Also true for property sheets and message boxes.
bool IsModalDialogRunning();

class CDialog : public CWnd {
public:
    CDialog();
    explicit CDialog(UINT templateId, CWnd* parent = nullptr);
    ~CDialog() override;

    using CWnd::Create;
    // Modeless. Shown at once when its template is visible.
    virtual bool Create(UINT templateId, CWnd* parent = nullptr);
    bool CreateIndirect(const DialogTemplate& dialog, CWnd* parent = nullptr);

    // The number given to EndDialog; -1 when the window could not be made.
    virtual int DoModal();
    // A template of the program's own instead of a number; it must live until DoModal has ended.
    void InitModalIndirect(const DialogTemplate& dialog, CWnd* parent = nullptr);
    void EndDialog(int result);

    // Before the window is shown; exchanges the data. Returns false when it set the focus itself.
    virtual bool OnInitDialog();
    virtual void OnOK();      // takes the data and ends with IDOK
    virtual void OnCancel();  // ends with IDCANCEL

    void GotoDlgCtrl(CWnd* control);
    // The button that Return presses.
    UINT GetDefID() const;

    bool PreTranslateMessage(MSG* message) override;
    // Its own map; commands go on to its owner and to the application.
    bool OnCmdMsg(UINT id, UINT code, CommandStep step, CCmdUI* item = nullptr) override;

protected:
    LRESULT WindowProc(UINT message, WPARAM wParam, LPARAM lParam) override;
    bool OnCommand(WPARAM wParam, LPARAM lParam) override;
    void OnClose() override;

    UINT m_templateId = 0;
    CWnd* m_pParentWnd = nullptr;

private:
    bool Make(const DialogTemplate& dialog, CWnd* parent);
    void GiveFirstFocus();

    const DialogTemplate* m_template = nullptr;
    std::unique_ptr<CMenu> m_menu;
    bool m_isModal = false;
    bool m_hasEnded = false;
    int m_result = -1;
};
