/*
 * Builds the preferences sheet from pages that are members of the class and writes their fields
 * back in Store. The raw file page has its own load and store calls; the pages stored after it
 * share StoreFields.
 */
#include "Win/Source/setups/preferences/prefs_window.h"

#include "Win/Source/framework/windows/window_functions.h"
#include "engine/foundation/application/application_services.h"

namespace {

constexpr UINT kCaption = 116;

}  // namespace

CPrefsWindow::CPrefsWindow(CPreferences& preferences, bool cameraMode, std::optional<int> lastPage,
                           CWnd* parent)
    : CPropertySheet(kCaption, parent),
      m_generalPage(preferences),
      m_scannerPage(preferences),
      m_cameraPage(preferences),
      m_profilePage(preferences) {
    m_bHasApplyButton = false;
    m_rawFilePage.LoadFromPreferences();
    for (CPropertyPage* page : std::initializer_list<CPropertyPage*>{
             &m_generalPage, &m_scannerPage, &m_cameraPage, &m_profilePage, &m_rawFilePage, &m_toolsPage})
        AddPage(page);
    if (IsServiceMode()) AddPage(&m_debugPage);
    // Needs the pages to be added already, since the camera page's index is looked up among them:
    // in the order above it is 2.
    SetActivePage(lastPage.value_or(cameraMode ? GetPageIndex(&m_cameraPage) : 0));
}

CPrefsWindow::~CPrefsWindow() {
    // The pages are members and are destroyed before the base class, so the sheet lets go of them
    // first.
    ReleasePages();
}

bool CPrefsWindow::OnInitDialog() {
    SetProgramIcon(*this);
    return CPropertySheet::OnInitDialog();
}

bool CPrefsWindow::Store() {
    bool changed = m_rawFilePage.StoreToPreferences();
    // The |= calls StoreFields on each page even when an earlier one has already reported a
    // change.
    for (CFieldPage* page : std::initializer_list<CFieldPage*>{&m_generalPage, &m_scannerPage, &m_cameraPage,
                                                               &m_profilePage, &m_debugPage})
        changed |= page->StoreFields();
    return changed;
}
