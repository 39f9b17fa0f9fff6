// The modal sheet of the Preferences command. The preferences change only when the main frame calls Store.
#pragma once

#include <optional>

#include "Win/Source/browser/scan/scan_qvx_prefs_dialog.h"
#include "Win/Source/setups/preferences/preference_pages.h"

class CPrefsWindow : public CPropertySheet {
public:
    // Without a page from an earlier run it opens at the camera's page in camera mode, else at the first one.
    CPrefsWindow(CPreferences& preferences, bool cameraMode, std::optional<int> lastPage, CWnd* parent);
    ~CPrefsWindow() override;

    // After OK. True when something has changed.
    bool Store();
    // After Store: the devices must be searched for again.
    bool HasChangedDeviceSetting() const { return m_debugPage.HasChangedDeviceSetting(); }

    bool OnInitDialog() override;

private:
    CGeneralPrefsPage m_generalPage;
    CScannerPrefsPage m_scannerPage;
    CCameraPrefsPage m_cameraPage;
    CProfilePrefsPage m_profilePage;
    CScanQvxPrefsDialog m_rawFilePage;
    CToolsPrefsPage m_toolsPage;
    CDebugPrefsPage m_debugPage;
};
