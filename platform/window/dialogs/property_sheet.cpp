/*
 * Runs a set of dialogs behind a tab control, as a modal, modeless or child window. MakeWindow
 * sizes the window for the largest page template, builds tabs and buttons and turns to the first
 * page; SetActivePage makes a page's window when it is first wanted. Tab clicks and Ctrl+Tab go
 * through SetActivePage too, where the former page or the new one may refuse. m_active counts in
 * both m_pages and the tabs, so the two must keep the same order. OK and Apply run ApplyPages; the
 * close box goes the way of Cancel.
 */
#include "platform/window/dialogs/property_sheet.h"

#include "platform/window/application.h"
#include "platform/window/controls/notifications.h"
#include "platform/window/desktop.h"
#include "platform/window/dialogs/dialog_window.h"
#include "platform/window/native/native_window.h"
#include "platform/window/resources/resource_templates.h"
#include "platform/window/resources/resources.h"

namespace {

constexpr UINT tabsId = 12320;
constexpr UINT applyId = 12321;

// All sizes are pixels.
constexpr int margin = 7;
constexpr CSize buttonSize = {75, 23};

// 1 for the keys that turn to the next page, -1 for the previous one, else 0.
int GetPageStep(const MSG& message) {
    // Ctrl+Tab and Ctrl+Page Down give 1, Ctrl+Shift+Tab and Ctrl+Page Up give -1.
    if (message.message != WM_KEYDOWN || !IsKeyDown(VK_CONTROL)) return 0;
    if (message.wParam == VK_TAB) return IsKeyDown(VK_SHIFT) ? -1 : 1;
    return message.wParam == VK_NEXT ? 1 : message.wParam == VK_PRIOR ? -1 : 0;
}

}  // namespace

// ---- Pages

CPropertyPage::CPropertyPage(UINT templateId, UINT captionId)
    : CDialog(templateId), m_caption(GetResourceString(static_cast<std::int32_t>(captionId))) {}

CString CPropertyPage::GetCaption() const {
    const DialogTemplate* dialog = FindDialogTemplate(static_cast<std::int32_t>(m_templateId));
    return m_caption.IsEmpty() && dialog ? CString(dialog->caption) : m_caption;
}

bool CPropertyPage::OnSetActive() {
    return UpdateData(false);
}

bool CPropertyPage::OnKillActive() {
    return UpdateData(true);
}

// OnOK does nothing here, so a page that overrides just OnOK has it called by both OK and Apply.
bool CPropertyPage::OnApply() {
    OnOK();
    return true;
}

// ---- The sheet

CPropertySheet::CPropertySheet(const char* caption, CWnd* parent, UINT firstPage)
    : m_caption(caption), m_pParentWnd(parent), m_firstPage(static_cast<int>(firstPage)) {}

CPropertySheet::CPropertySheet(UINT captionId, CWnd* parent, UINT firstPage)
    : CPropertySheet(GetResourceString(static_cast<std::int32_t>(captionId)), parent, firstPage) {}

// Pages that are members of a derived sheet are gone before this runs. Such a sheet calls
// ReleasePages in its own destructor, and this second call finds an empty list.
CPropertySheet::~CPropertySheet() {
    ReleasePages();
}

void CPropertySheet::ReleasePages() {
    DestroyWindow();
    for (CPropertyPage* page : m_pages)
        page->m_sheet = nullptr;
    m_pages.clear();
}

void CPropertySheet::AddPage(CPropertyPage* page) {
    page->m_sheet = this;
    m_pages.push_back(page);
    // The new tab goes last, like the page. The window keeps the size that MakeWindow gave it.
    if (m_hWnd) m_tabs.InsertItem(GetPageCount() - 1, page->GetCaption());
}

void CPropertySheet::RemovePage(int index) {
    CPropertyPage* page = GetPage(index);
    if (!page) return;
    page->DestroyWindow();
    page->m_sheet = nullptr;
    m_pages.erase(m_pages.begin() + index);
    m_tabs.DeleteItem(index);
    if (index == m_active) {
        // With -1, SetActivePage neither takes the index for the page already in front nor asks
        // the removed page to leave. Removing active page 2 of pages 0 to 2 turns to page 1; after
        // the last page is gone, -1 stays.
        m_active = -1;
        SetActivePage(std::min(index, GetPageCount() - 1));
    } else if (index < m_active) {
        --m_active;
    }
}

CPropertyPage* CPropertySheet::GetPage(int index) const {
    return index >= 0 && index < GetPageCount() ? m_pages[static_cast<std::size_t>(index)] : nullptr;
}

int CPropertySheet::GetPageIndex(const CPropertyPage* page) const {
    const auto found = std::find(m_pages.begin(), m_pages.end(), page);
    return found == m_pages.end() ? -1 : static_cast<int>(found - m_pages.begin());
}

bool CPropertySheet::MakePage(CPropertyPage* page) {
    if (page->m_hWnd) return true;
    const DialogTemplate* found = FindDialogTemplate(static_cast<std::int32_t>(page->m_templateId));
    if (!found) return false;
    // Changes a copy, as the template belongs to the resources. The page loses its frame and
    // becomes a child, hidden until SetActivePage has placed it.
    DialogTemplate dialog = *found;
    dialog.style =
        (dialog.style & ~(WS_POPUP | WS_CAPTION | WS_SYSMENU | WS_VISIBLE | WS_THICKFRAME | WS_BORDER)) |
        WS_CHILD;
    return page->CreateIndirect(dialog, this);
}

CRect CPropertySheet::GetPageRect() const {
    // From the screen to the sheet's client area, then from the whole tab control to the part that
    // its tabs leave free.
    CRect place = m_tabs.GetWindowRect();
    ScreenToClient(&place);
    m_tabs.AdjustRect(false, &place);
    return place;
}

bool CPropertySheet::SetActivePage(int index) {
    CPropertyPage* page = GetPage(index);
    if (!page || index == m_active) return page != nullptr;
    // Without a window the index is just kept for MakeWindow.
    if (!m_hWnd) {
        m_firstPage = index;
        return true;
    }
    CPropertyPage* former = GetActivePage();
    // After a click the tab control has already moved its selection, so a refusal must set it back
    // to the page that stays.
    if (former && former->m_hWnd && !former->OnKillActive()) {
        m_tabs.SetCurSel(m_active);
        return false;
    }
    if (!MakePage(page) || !page->OnSetActive()) {
        m_tabs.SetCurSel(m_active);
        return false;
    }
    page->MoveWindow(GetPageRect());
    page->BringWindowToTop();
    page->ShowWindow(SW_SHOW);
    if (former) former->ShowWindow(SW_HIDE);
    m_active = index;
    m_tabs.SetCurSel(index);
    return true;
}

bool CPropertySheet::MakeWindow(CWnd* parent, std::uint32_t style, std::uint32_t exStyle) {
    const bool isChild = style & WS_CHILD;
    CSize pages;
    // The templates give the sizes, because the pages have no windows yet. One missing template
    // fails the sheet before its window is made.
    for (const CPropertyPage* page : m_pages) {
        const DialogTemplate* dialog = FindDialogTemplate(static_cast<std::int32_t>(page->m_templateId));
        if (!dialog) return false;
        const CSize size = DialogUnitsToPixels(dialog->place).Size();
        pages = CSize(std::max(pages.cx, size.cx), std::max(pages.cy, size.cy));
    }

    DialogTemplate layout;
    layout.caption = m_caption.String();
    layout.style = style & ~WS_VISIBLE;
    layout.exStyle = exStyle;
    if (!MakeDialogWindow(layout, *this, parent)) return false;
    CFont* font = GetFont();
    const int outside = isChild ? 0 : margin;
    m_tabs.Create(WS_CHILD | WS_VISIBLE | WS_TABSTOP, CRect(), this, tabsId);
    m_tabs.SetFont(font);
    for (int i = 0; i < GetPageCount(); ++i)
        m_tabs.InsertItem(i, GetPage(i)->GetCaption());
    // The rectangle grows from the page area to the whole tab control. For a control of 400 x 300,
    // a sheet with buttons has them at y = 314 and a client area of 414 x 344.
    CRect around(CPoint(), pages);
    m_tabs.AdjustRect(true, &around);
    m_tabs.MoveWindow(CRect(CPoint(outside, outside), around.Size()));

    CSize client = around.Size() + CSize(2 * outside, 2 * outside);
    if (!isChild) {
        MakeButtons(client);
        client.cy += buttonSize.cy + margin;
    }
    NativeWindow::Find(this)->SetClientSize(client);
    // A sheet that is opened again still has its old index here, and SetActivePage would return
    // early without making the page.
    m_active = -1;
    SetActivePage(std::clamp(m_firstPage, 0, std::max(GetPageCount() - 1, 0)));
    OnInitDialog();
    // An override of OnInitDialog may have closed the sheet.
    return m_hWnd != nullptr;
}

void CPropertySheet::MakeButtons(CSize above) {
    struct Button {
        UINT id;
        const char* text;
    };
    std::vector<Button> buttons = {{IDOK, "OK"}, {IDCANCEL, "Cancel"}};
    if (m_bHasApplyButton) buttons.push_back({applyId, "&Apply"});
    // Aligns the row to the right margin. With a width of 414, three buttons start at 168, 250 and
    // 332, and the last ends at 407.
    int x = above.cx - margin - static_cast<int>(buttons.size()) * (buttonSize.cx + margin) + margin;
    for (const Button& button : buttons) {
        CREATESTRUCT create{"Button",
                            button.text,
                            WS_CHILD | WS_VISIBLE | WS_TABSTOP,
                            0,
                            CRect(CPoint(x, above.cy), buttonSize),
                            this,
                            button.id,
                            nullptr};
        if (button.id == IDOK) create.style |= BS_DEFPUSHBUTTON;
        MakeControlWindow(create, GetFont());
        x += buttonSize.cx + margin;
    }
    UpdateApplyButton();
}

void CPropertySheet::UpdateApplyButton() {
    // Null for a child sheet, or when m_bHasApplyButton was off.
    CWnd* apply = m_hWnd ? GetDlgItem(applyId) : nullptr;
    if (!apply) return;
    apply->EnableWindow(
        std::any_of(m_pages.begin(), m_pages.end(), [](auto* page) { return page->m_modified; }));
}

bool CPropertySheet::Create(CWnd* parent, std::uint32_t style, std::uint32_t exStyle) {
    const bool isStandard = style == 0xFFFFFFFF;
    // The default value has every bit set, WS_CHILD too, so it must be replaced before the style
    // is tested.
    if (isStandard) style = WS_POPUP | WS_CAPTION | WS_SYSMENU | DS_MODALFRAME | WS_VISIBLE;
    if (!MakeWindow(parent, style, exStyle)) return false;
    if (!(style & WS_CHILD)) CenterWindow(parent);
    if (style & WS_VISIBLE) ShowWindow(SW_SHOW);
    return true;
}

int CPropertySheet::DoModal() {
    return RunModalDialog(m_pParentWnd, *this, [this](CWnd* owner) {
        if (!MakeWindow(owner, WS_POPUP | WS_CAPTION | WS_SYSMENU | DS_MODALFRAME, 0)) return false;
        CenterWindow(owner);
        return true;
    });
}

void CPropertySheet::EndDialog(int result) {
    // A modeless sheet has nobody waiting for the result, which is dropped.
    if (IsInModalLoop()) {
        EndModalLoop(result);
    } else {
        DestroyWindow();
    }
}

// The active page takes its data first, then each page that was shown.
bool CPropertySheet::ApplyPages() {
    CPropertyPage* active = GetActivePage();
    if (active && !active->OnKillActive()) return false;
    for (CPropertyPage* page : m_pages) {
        // A page without a window was never shown and has nothing to apply. When one refuses,
        // those before it stay applied.
        if (page->m_hWnd && !page->OnApply()) return false;
        page->m_modified = false;
    }
    UpdateApplyButton();
    return true;
}

bool CPropertySheet::OnCommand(WPARAM wParam, LPARAM lParam) {
    if (CWnd::OnCommand(wParam, lParam)) return true;
    // Only code 0, which a button click sends, counts as a command here.
    if (HIWORD(wParam) != 0) return false;
    const UINT id = LOWORD(wParam);
    if (id == IDOK) {
        if (ApplyPages()) EndDialog(IDOK);
    } else if (id == applyId) {
        // ApplyPages has called the active page's OnKillActive, so a page that stays open is
        // activated anew.
        if (ApplyPages() && GetActivePage()) GetActivePage()->OnSetActive();
    } else if (id == IDCANCEL) {
        // All shown pages are asked before the first is cancelled, so a refusal leaves none half
        // undone. True then means handled: the sheet stays open.
        for (CPropertyPage* page : m_pages)
            if (page->m_hWnd && !page->OnQueryCancel()) return true;
        for (CPropertyPage* page : m_pages)
            if (page->m_hWnd) page->OnCancel();
        EndDialog(IDCANCEL);
    } else {
        return false;
    }
    return true;
}

bool CPropertySheet::OnNotify(WPARAM wParam, LPARAM lParam, LRESULT* result) {
    const auto* notification = FromParameter<NMHDR>(lParam);
    if (notification->idFrom != tabsId) return CWnd::OnNotify(wParam, lParam, result);
    if (notification->code == TCN_SELCHANGE) SetActivePage(m_tabs.GetCurSel());
    return true;
}

void CPropertySheet::OnClose() {
    SendMessage(WM_COMMAND, IDCANCEL);
}

void CPropertySheet::OnDestroy() {
    // The next window of this sheet opens on the page that was last in front.
    m_firstPage = std::max(m_active, 0);
    CWnd::OnDestroy();
}

bool CPropertySheet::PreTranslateMessage(MSG* message) {
    // Adding the count keeps the index from going negative: from page 0 of 3, a step back gives (0
    // - 1 + 3) % 3 = 2. The key is used up even when a page refuses.
    if (const int step = GetPageStep(*message); step != 0 && GetPageCount() > 1) {
        // The focus must not stay on a page that is hidden.
        if (SetActivePage((m_active + step + GetPageCount()) % GetPageCount())) m_tabs.SetFocus();
        return true;
    }
    return CWnd::PreTranslateMessage(message) || IsDialogMessage(message);
}
