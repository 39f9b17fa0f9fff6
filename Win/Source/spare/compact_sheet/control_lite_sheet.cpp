/*
 * Builds the two-page sheet as a child window and finds the controls of its pages by their numbers
 * on the form. CreateInRect adds the pages, creates the window and brings both pages to the front
 * once; OnDestroy stores the index of the active page in an ini file, from which RestoreActivePage
 * reads it at the next creation.
 */
#include "Win/Source/spare/compact_sheet/control_lite_sheet.h"

#include <algorithm>

#include "Win/Cross/Source/settings/ini_file.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Source/preview/controls/form_items.h"

namespace {

constexpr UINT kSheetId = 66666;
constexpr char kSection[] = "PropertySheetLite";
constexpr char kActivePageKey[] = "ActivePage";
constexpr UINT kPageButtons[2][4] = {{1003, 1045, 1062, 2016}, {1009, 2001, 2019, 2020}};

}  // namespace

// The pages are members, and are gone before the base class could let go of them.
CControlLiteSheet::~CControlLiteSheet() {
    // Destroyed here, while a virtual call still reaches this class's OnDestroy and the pages
    // still exist.
    DestroyWindow();
    while (GetPageCount() > 0)
        RemovePage(GetPageCount() - 1);
}

bool CControlLiteSheet::CreateInRect(const CRect& rect, CWnd* parent) {
    if (GetPageCount() == 0) {
        AddPage(&m_corrections);
        AddPage(&m_output);
    }
    if (!Create(parent, WS_CHILD | WS_CLIPSIBLINGS | WS_CLIPCHILDREN)) return false;
    const CSize tabs = GetTabControl()->GetWindowRect().Size();
    GetTabControl()->MoveWindow(0, 0, std::min(tabs.cx, rect.Width()), tabs.cy);
    RestoreActivePage();

    // A page gets its window, and its place inside the tabs, when it comes to the front.
    const int active = GetActiveIndex();
    // With two pages, 1 - active is the other one: from page 1 this goes to 0 and back to 1.
    SetActivePage(1 - active);
    SetActivePage(active);
    MoveWindow(rect);
    SetDlgCtrlID(kSheetId);
    ShowWindow(SW_SHOW);
    return true;
}

void CControlLiteSheet::RestoreActivePage() {
    const CSingleLock lock(&IniFileLock, true);
    LTCIniFile file(CPreferencesPC::GetUserLinksIniPath().String());
    // A missing value selects kOutputPage; a file that doesn't load leaves the page as it is.
    if (file.Load()) SetActivePage(file.GetInt(kSection, kActivePageKey, kOutputPage));
}

void CControlLiteSheet::OnDestroy() {
    {
        // The inner scope gives the lock back before the base class handles the message.
        const CSingleLock lock(&IniFileLock, true);
        LTCIniFile file(CPreferencesPC::GetUserLinksIniPath().String());
        if (file.Load()) file.SetInt(kSection, kActivePageKey, GetActiveIndex());
    }
    CPropertySheet::OnDestroy();
}

void CControlLiteSheet::RefreshPages(Page which) {
    // kBothPages differs from either page number, so it passes both tests.
    if (which != kOutputPage) m_corrections.UpdateFromCorrection();
    if (which != kCorrectionsPage) m_output.RefreshFromSettings();
}

UINT CControlLiteSheet::MapOutputPageControlId(UINT id, Page page) {
    if (page == kOutputPage && id == FormItem::kHeight) return COutputPage::kHeight;
    return page == kOutputPage && id == FormItem::kZoom ? COutputPage::kZoom : id;
}

CWnd* CControlLiteSheet::GetPageControl(UINT id, Page page) const {
    const CPropertyPage* window = GetPage(page);
    return window && window->m_hWnd ? window->GetDlgItem(MapOutputPageControlId(id, page)) : nullptr;
}

bool CControlLiteSheet::IsPageButtonControl(const CWnd* control, Page page) const {
    // A listed number is not enough: the control must also be a direct child of that page.
    return control && GetPage(page) && control->GetParent() == GetPage(page) &&
           std::ranges::count(kPageButtons[page], control->GetDlgCtrlID()) > 0;
}
