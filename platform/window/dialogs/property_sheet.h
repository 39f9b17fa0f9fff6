// Several dialogs behind tabs, with common OK, Cancel and Apply buttons; or, as a child window, without
// buttons. Pages are the caller's and outlive the sheet's window; a page is made when it is shown for the
// first time.
#pragma once

#include <vector>

#include "platform/window/controls/tab_control.h"
#include "platform/window/dialogs/dialog.h"

class CPropertySheet;

class CPropertyPage : public CDialog {
public:
    CPropertyPage() = default;
    // The caption is the template's unless a text is given here.
    explicit CPropertyPage(UINT templateId, UINT captionId = 0);

    // The page comes to the front; false refuses.
    virtual bool OnSetActive();
    // The page is about to leave the front; takes its data and returns false to stay.
    virtual bool OnKillActive();
    virtual bool OnApply();  // false keeps the sheet open
    void OnOK() override {}
    void OnCancel() override {}
    virtual bool OnQueryCancel() { return true; }

    CPropertySheet* GetSheet() const { return m_sheet; }
    CString GetCaption() const;

private:
    friend class CPropertySheet;
    CPropertySheet* m_sheet = nullptr;
    CString m_caption;
    bool m_modified = false;
};

class CPropertySheet : public CWnd {
public:
    explicit CPropertySheet(const char* caption = "", CWnd* parent = nullptr, UINT firstPage = 0);
    explicit CPropertySheet(UINT captionId, CWnd* parent = nullptr, UINT firstPage = 0);
    ~CPropertySheet() override;

    void AddPage(CPropertyPage* page);
    void RemovePage(int index);
    int GetPageCount() const { return static_cast<int>(m_pages.size()); }
    CPropertyPage* GetPage(int index) const;
    int GetPageIndex(const CPropertyPage* page) const;
    CPropertyPage* GetActivePage() const { return GetPage(GetActiveIndex()); }
    int GetActiveIndex() const { return m_active; }
    bool SetActivePage(int index);
    bool SetActivePage(CPropertyPage* page) { return SetActivePage(GetPageIndex(page)); }
    CTabCtrl* GetTabControl() { return &m_tabs; }
    void SetTitle(const char* text) { m_caption = text, SetWindowText(text); }

    // IDOK or IDCANCEL.
    virtual int DoModal();
    using CWnd::Create;
    // Modeless: a child of `parent` with WS_CHILD, otherwise a window that it owns.
    bool Create(CWnd* parent, std::uint32_t style = 0xFFFFFFFF, std::uint32_t exStyle = 0);
    void EndDialog(int result);
    virtual bool OnInitDialog() { return true; }
    bool PreTranslateMessage(MSG* message) override;

    bool m_bHasApplyButton = true;  // before the window is made

protected:
    // Destroys the window and lets go of the pages. For the destructor of a sheet whose pages are its
    // members.
    void ReleasePages();

    bool OnCommand(WPARAM wParam, LPARAM lParam) override;
    bool OnNotify(WPARAM wParam, LPARAM lParam, LRESULT* result) override;
    void OnClose() override;
    void OnDestroy() override;

private:
    friend class CPropertyPage;
    bool MakeWindow(CWnd* parent, std::uint32_t style, std::uint32_t exStyle);
    void MakeButtons(CSize tabs);
    bool MakePage(CPropertyPage* page);
    CRect GetPageRect() const;
    bool ApplyPages();
    void UpdateApplyButton();

    CString m_caption;
    CWnd* m_pParentWnd = nullptr;
    std::vector<CPropertyPage*> m_pages;
    CTabCtrl m_tabs;
    int m_active = -1;
    int m_firstPage = 0;
};
