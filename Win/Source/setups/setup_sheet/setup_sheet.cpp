/*
 * Puts the setup sheet together from one draft and the pages that share it. The pages take the
 * draft by reference while they are built, so m_draft has to be declared ahead of them in the
 * class.
 */
#include "Win/Source/setups/setup_sheet/setup_sheet.h"

#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Source/framework/windows/window_functions.h"
#include "Win/Source/shell/app.h"

CSetupSheet::CSetupSheet(const CImageCorrection& correction, const CImageDescription& description,
                         std::int32_t setupId, bool cameraMode, int firstPage, CWnd* parent)
    : CPropertySheet("", parent, firstPage),
      m_draft(*GetApp()->GetSetups(), *GetApp()->GetPreferences(), correction, description, setupId),
      m_listPage(m_draft),
      m_filmPage(m_draft, cameraMode),
      m_scanPage(m_draft, cameraMode),
      m_outputPage(m_draft),
      m_autoLevelsPage(m_draft),
      m_endPointsPage(m_draft),
      m_colorPage(m_draft) {
    m_bHasApplyButton = false;
    // Set here too because the list page sets the title only once it is initialised, which has not
    // happened when the sheet opens at another page.
    SetTitle(GetSetupSheetTitle(m_draft));
    for (CPropertyPage* page :
         std::initializer_list<CPropertyPage*>{&m_listPage, &m_filmPage, &m_scanPage, &m_outputPage,
                                               &m_autoLevelsPage, &m_endPointsPage, &m_colorPage})
        AddPage(page);
}

CSetupSheet::~CSetupSheet() {
    // The pages are members and are destroyed before the base class.
    ReleasePages();
}

bool CSetupSheet::OnInitDialog() {
    SetProgramIcon(*this);
    return CPropertySheet::OnInitDialog();
}
