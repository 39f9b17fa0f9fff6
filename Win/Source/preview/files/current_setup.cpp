// The setup combo follows the settings that came with the current file.

#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/setup_list.h"
#include "engine/foundation/application/application_services.h"

// Keeps the setup combo on the entry of the file setting in use. The setting with index n has the
// setup id kFirstControllerSetupId + n, so index 2 selects kFirstControllerSetupId + 2. When the
// file's settings change, the list is marked for refilling and reloaded before the entry is
// selected again. A negative index, or one without a setting, leaves the selection alone.
void CPreviewWindow::SelectControllerSetup(bool intoCurrent) {
    const std::int16_t index = m_pCaptureFlow->GetSettingIndex();
    if (index >= 0 && m_pCaptureFlow->GetCurrentImageSetting(index))
        SelectSetup(kFirstControllerSetupId + index, intoCurrent);
}

void CPreviewWindow::ReselectCurrentSetup(bool controllerFirst, bool intoCurrent) {
    if (!GetApp()->GetSetups() || !m_pCaptureFlow || IsAppQuitting() || m_nCurrentSetupId == -1) return;
    // Ids below kFirstControllerSetupId are kept in this order, so only an entry of the file's own
    // is selected anew before the reload.
    if (controllerFirst && m_nCurrentSetupId >= kFirstControllerSetupId) SelectControllerSetup(intoCurrent);
    ReloadSetupList(false);
    if (!controllerFirst) SelectControllerSetup(intoCurrent);
}

void CPreviewWindow::OnFileSettingsChanged() {
    SetState(kStateRefillSetups);
    ReselectCurrentSetup(false, false);
}

// Each save adds one. A setup that the user has chosen for the picture stays.
void CPreviewWindow::OnFileSettingAdded() {
    if (IsExtendedSetupId(m_nCurrentSetupId)) return OnFileSettingsChanged();
    SetState(kStateRefillSetups);
    ReloadSetupList(false);
}

void CPreviewWindow::FollowControllerSetup(std::int32_t settingIndex) {
    if (IsAppQuitting() || !m_pCaptureFlow) return;
    // The index of the current setting can be negative too, so it is looked up before the range
    // check.
    if (settingIndex == CCaptureFlow::kCurrentSetting) settingIndex = m_pCaptureFlow->GetSettingIndex();
    if (settingIndex < 0 || !m_pCaptureFlow->GetCurrentImageSetting(static_cast<std::int16_t>(settingIndex)))
        return;
    const CFormStateScope showing(*this, kStateSwitching, false);
    if (ChooseSetupInCombo(kFirstControllerSetupId + settingIndex) && !IsFullScreen()) BringWindowToTop();
}
