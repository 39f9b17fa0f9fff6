// The pages of the setup sheet that edit settings. The sheet owns them and the draft that they work on.
#pragma once

#include "Win/Source/framework/combo_boxes/theme_combo_box.h"
#include "Win/Source/setups/forms/field_page.h"

class CSetupDraft;

// Reads the draft when it comes to the front and writes it when it leaves, since another page may save or
// replace the draft.
class CDraftPage : public CFieldPage {
public:
    using CFieldPage::CFieldPage;

    bool OnSetActive() override;
    bool OnKillActive() override;
};

// The next two are grey for a camera's setups.
class CFilmPage : public CDraftPage {
public:
    CFilmPage(CSetupDraft& draft, bool cameraMode);
    bool OnInitDialog() override;

private:
    const bool m_cameraMode;
};

class CScanPage : public CDraftPage {
public:
    CScanPage(CSetupDraft& draft, bool cameraMode);
    bool OnInitDialog() override;

protected:
    const MessageMap& GetMessageMap() const override;

private:
    void OnQualityChanged() { m_quality.ValidateSelection(); }

    const bool m_cameraMode;
    CThemeComboBox m_quality;
};

class COutputFormatPage : public CDraftPage {
public:
    explicit COutputFormatPage(CSetupDraft& draft);
};

class CAutoLevelsPage : public CDraftPage {
public:
    explicit CAutoLevelsPage(CSetupDraft& draft);
};

class CEndPointsPage : public CDraftPage {
public:
    explicit CEndPointsPage(CSetupDraft& draft);
};

class CColorManagementPage : public CDraftPage {
public:
    explicit CColorManagementPage(CSetupDraft& draft);

    // Lists the profiles anew, and keeps what the user has chosen.
    void Refresh();
};
