// The modal sheet of the Setup command. It works on a copy of the image's settings, which the main frame
// takes over after OK.
#pragma once

#include "Win/Source/setups/setup_sheet/setup_draft.h"
#include "Win/Source/setups/setup_sheet/setup_list_page.h"
#include "Win/Source/setups/setup_sheet/setup_pages.h"

class CSetupSheet : public CPropertySheet {
public:
    CSetupSheet(const CImageCorrection& correction, const CImageDescription& description,
                std::int32_t setupId, bool cameraMode, int firstPage, CWnd* parent);
    ~CSetupSheet() override;

    CSetupDraft& GetDraft() { return m_draft; }
    // The installed profiles or the device have changed.
    void RefreshICMPage() { m_colorPage.Refresh(); }

    bool OnInitDialog() override;

private:
    CSetupDraft m_draft;
    CSetupListPage m_listPage;
    CFilmPage m_filmPage;
    CScanPage m_scanPage;
    COutputFormatPage m_outputPage;
    CAutoLevelsPage m_autoLevelsPage;
    CEndPointsPage m_endPointsPage;
    CColorManagementPage m_colorPage;
};
