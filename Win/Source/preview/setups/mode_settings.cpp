#include "Win/Source/preview/setups/mode_settings.h"

#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/shell/app.h"
#include "engine/foundation/stream_memory.h"
#include "engine/imagemodel/setups/setup_handler.h"
#include "engine/pipeline/image_data.h"

CModeSettings::CModeSettings() = default;
CModeSettings::~CModeSettings() = default;

void CModeSettings::EnterMode(CPreviewWindow& form, bool camera) {
    const CPreferences& preferences = *GetApp()->GetPreferences();
    const std::string name = preferences.GetCurrentSetup();
    const bool isUserSetup = preferences.IsCurrentSetupUserDefined();
    if (m_shownMode.value_or(camera) == camera) {
        form.SelectSetupByName(name, isUserSetup,
                               GetApp()->GetSetups()->FindSetupByName(name, isUserSetup) == -1);
        return;
    }

    CImageCorrection& correction = *GetImageCorrection();
    Snapshot& left = m_snapshots[!camera];
    left = {std::make_unique<CStreamMemory>(), name, isUserSetup};
    WriteSettingsToKeyCoder(&correction, left.settings.get(), GetImageDescription());

    const Snapshot& entered = m_snapshots[camera];
    if (entered.settings) {
        form.SelectSetupByName(entered.setupName, entered.isUserSetup, true);
        entered.settings->Seek(0);
        ReadSettingsFromKeyCoder(entered.settings.get(), &correction, GetImageDescription());
    } else {
        form.SelectSetupByName(name, isUserSetup, true);
    }
    // Film has colour casts and dust; a camera has its white balance.
    if (camera || !entered.settings) {
        correction.SetRemoveCastHighlight(!camera);
        correction.SetRemoveCastShadow(!camera);
    }
    if (camera) correction.SetApplyDust(false);
    form.UpdateSetupChangedIndicator();
}
