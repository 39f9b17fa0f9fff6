// The form's Setup and Mode combos.

#include <algorithm>
#include <array>
#include <cmath>
#include <ranges>
#include <utility>

#include "Win/Cross/Source/colour/icm_color_manager.h"
#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/preview/controls/form_controls.h"
#include "Win/Source/preview/device_command.h"
#include "Win/Source/preview/files/tiff_settings.h"
#include "Win/Source/preview/output/relative_crop.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/preview/tools/crop_tracker.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/setup_list.h"
#include "common/scope_exit.h"
#include "engine/capture/browser/crop_fractions.h"
#include "engine/foundation/application/application_services.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/imagemodel/setups/setup_handler.h"

namespace {

// Two ways to load. Into the current setting, the image applies the setup by its number itself.
// Otherwise the setup is read into a blank correction and description first, and the image gets
// them only when the read succeeded, so a setup that can't be read leaves it as it was.
bool LoadSetup(std::int32_t id, bool intoCurrent, bool isForPicture) {
    CImageData& image = *GetImageData();
    if (intoCurrent) return image.ApplySetupById(id, isForPicture);
    CImageCorrection correction;
    correction.SetSourceKind(image.GetCorrection()->GetSourceKind());
    CImageDescription description;
    if (!GetApp()->GetSetups()->LoadSettingById(id, correction, description)) return false;
    if (isForPicture) description.DropZoomOfScan();
    return image.LoadSetup(id, &correction, &description);
}

// -1 when the combo lacks it.
int FindSetupItem(const CSetupComboBox& combo, std::int32_t id) {
    // Items that can't be chosen, such as group captions, are passed over even if their value
    // equals the id.
    for (int item = 0; item < combo.GetCount(); ++item)
        if (combo.IsSelectableItem(item) && combo.GetItemValue(item) == id) return item;
    return -1;
}

}  // namespace

// What is on display decides before the device does: a capture calls for the camera's list, and
// any other picture for the scanner's. The device's mode counts only while nothing is shown or
// there is no capture flow.
bool CPreviewWindow::UseCameraSetups() const {
    const DisplayState shown = m_pCaptureFlow ? m_pCaptureFlow->GetDisplayState() : DisplayState::kNothing;
    return shown == DisplayState::kNothing ? IsCameraMode() : shown == DisplayState::kCapture;
}

// --- The list ---

bool CPreviewWindow::ReadSetupsOf(bool camera) {
    CSetupHandler* setups = GetApp()->GetSetups();
    // False means that the list was already this kind's, so nothing was read. After a switch the
    // combo still holds the old entries; the state set below makes ReloadSetupList refill it.
    if (!setups || setups->IsCameraList() == camera) return false;
    const CWaitCursor wait;
    setups->SwitchList(camera);
    setups->ReadSetupList();
    SetState(kStateRefillSetups);
    return true;
}

// The combo is refilled only when the state asks for it, which ReadSetupsOf may just have caused.
// With `refillOnly` the selection is left to the caller.
void CPreviewWindow::ReloadSetupList(bool refillOnly) {
    CSetupHandler* setups = GetApp()->GetSetups();
    if (!setups || !m_pControls->IsAttached()) return;
    ReadSetupsOf(UseCameraSetups());
    if (HasState(kStateRefillSetups)) FillSetupComboBox(&m_pControls->setupCombo, setups, true);
    SetState(kStateRefillSetups, false);
    if (!refillOnly && m_nCurrentSetupId != -1) ShowCurrentSetupInCombo();
}

// Falls back in two steps: a setup without a name gives way to the default one, and an id that the
// combo lacks to the first entry. The current id then follows what the combo shows.
void CPreviewWindow::ShowCurrentSetupInCombo() {
    CSetupComboBox& combo = m_pControls->setupCombo;
    const CSetupHandler& setups = *GetApp()->GetSetups();
    const bool exists = !setups.GetSetupName(m_nCurrentSetupId).empty();
    const std::int32_t id = exists ? m_nCurrentSetupId : setups.GetDefaultSetupId();
    const int item = FindSetupItem(combo, id);
    item >= 0 ? combo.SetCurSel(item) : combo.SelectFirst();
    if (combo.GetCurSel() == CB_ERR) return;
    SetCurrentSetupId(combo.GetItemValue(combo.GetCurSel()));
    // Settings are loaded only when the first entry had to stand in for a listed setup. The id is
    // already the new one here, so LeaveStoredSetting lets it pass without a question.
    if (item < 0 && !IsExtendedSetupId(id) && !HasState(kStateSwitching)) OnSetupComboChanged();
}

CString CPreviewWindow::GetCurrentSetupName() const {
    const CSetupHandler* setups = GetApp()->GetSetups();
    if (!setups || m_nCurrentSetupId == -1) return m_pControls->setupCombo.GetWindowText();
    return setups->GetSetupName(m_nCurrentSetupId);
}

// --- The user's choice ---

bool CPreviewWindow::ChooseSetupInCombo(std::int32_t id) {
    const int item = FindSetupItem(m_pControls->setupCombo, id);
    if (item < 0 || id == m_nCurrentSetupId) return false;
    // Windows sends no CBN_SELCHANGE for a selection made by code, so the handler is called
    // directly.
    m_pControls->setupCombo.SetCurSel(item);
    OnSetupComboChanged();
    return true;
}

// The try block spans the whole body, so its locals are gone before the handler runs: profile
// caching has ended by the time a failure is reported.
void CPreviewWindow::OnSetupComboChanged() try {
    CSetupComboBox& combo = m_pControls->setupCombo;
    // The captions of the groups can't be chosen.
    if (!combo.CheckCurrentSelection()) return;
    const std::int32_t id = combo.GetItemValue(combo.GetCurSel());
    // The combo already shows the new entry at this point. When the user stays, it must be set
    // back to the setup still in use.
    if (!LeaveStoredSetting(id)) return ShowCurrentSetupInCombo();
    const CFormStateScope keepList(*this, kStateRefillSetups, false);
    const CProfilePollPause pause;
    // Loading a setup asks for the device's profile many times.
    CICMColorManager& colors = *GetApp()->GetColorManager();
    colors.SetDeviceProfileCaching(true);
    const ScopeExit endCaching([&colors] { colors.SetDeviceProfileCaching(false); });
    ApplyChosenSetup(id);
} catch (...) {
    ReportCommandFailure(__FILE__, __LINE__);
}

// What was changed in one setting of a stored image stays when another one of its own is chosen. A setup that
// was only tried is no change; work that began with it becomes a setting beside the others.
bool CPreviewWindow::LeaveStoredSetting(std::int32_t next) {
    // Returns whether the choice may go on. A setup from the list, or the same setting again,
    // passes at once; only a change to another of the image's own settings goes further.
    if (!IsExtendedSetupId(next) || next == m_nCurrentSetupId) return true;
    if (!IsExtendedSetupId(m_nCurrentSetupId)) {
        // True here means unchanged: the setup was merely tried, and nothing needs keeping.
        if (UpdateSetupChangedIndicator()) return true;
        m_pCaptureFlow->KeepOwnSettingBesideChanges();
    }
    if (!ConfirmLeavingImage()) return false;
    OnFileSettingsChanged();
    return true;
}

// The setup in use is chosen again to begin anew. Another one brings a notice of its own.
void CPreviewWindow::OnSetupConfirmed() {
    const CSetupComboBox& combo = m_pControls->setupCombo;
    if (combo.GetItemValue(combo.GetCurSel()) == m_nCurrentSetupId) OnSetupComboChanged();
}

// A setup says how the image looks. Which part of the film it shows stays as the user has set it, unless
// Alt is held or the setup came with the image.
void CPreviewWindow::ApplyChosenSetup(std::int32_t id) {
    // `description` refers to the live settings, which SelectSetup overwrites. The copy, the crop,
    // the fit and the TIFF's state must therefore be taken before it.
    CImageDescription& description = *GetImageDescription();
    const CImageDescription before = description;
    const CRelativeCrop crop(*GetImageData());
    const bool wasFitted = m_pPreview->IsFitted();
    const bool isChangedTiff = !DescribeTiffLoss().IsEmpty();
    const std::int32_t formerId = m_nCurrentSetupId;
    if (!IsExtendedSetupId(id)) m_pCaptureFlow->NoteWorkBeforeSetup();
    if (!SelectSetup(id, true)) return;
    FitSetupToOpenedTiff();

    // With Alt held and a listed setup on an opened TIFF, rotation, mirror and crop come from the
    // setup, yet the frame is still put back below.
    const bool takesWhole = IsAltKeyDown() || IsExtendedSetupId(id);
    if (!takesWhole) {
        // That of a pulled crop belongs to this crop.
        if (!HasSameCrop(description, before)) description.GiveZoomBack();
        description.SetRotation(before.GetRotation());
        description.SetMirror(before.GetMirror());
        crop.Restore();
    }
    // A stored picture keeps the frame that it was scanned with.
    if (!takesWhole || (IsTiffSourceActive() && !IsExtendedSetupId(id)))
        description.SetFrame(before.GetFrame(), -1);
    // Compared after the frame may have been put back, so it holds only if the setup's own frame
    // was let through, for example frame 3 where 2 was shown.
    const bool hasOtherFrame = !IsTiffSourceActive() && description.GetFrame() != before.GetFrame();
    if (hasOtherFrame) DropPictureOfOtherFrame();
    DropPictureOfOtherLight();
    m_pControls->modeSettings.OnSetupChosen(*this, id, formerId);
    m_pPreview->RunSetupChange(before, [&] { ShowChangedSettings(wasFitted || hasOtherFrame); });
    // It is often meant for the next scan, and is soon chosen again.
    if (IsOpenedTiffShown() && !isChangedTiff) m_safeTiffSettings.push_back(CopyOutputSettingsOfTiff());
}

// A scan made under another adaptive light than the settings now name no longer matches them.
// Camera pictures and opened TIFFs are exempt.
void CPreviewWindow::DropPictureOfOtherLight() {
    const bool isOfScanner = m_pPreview->HasImage() && !IsCameraMode() && !IsTiffSourceActive();
    if (isOfScanner && GetImageDescription()->GetAdaptiveLight() != m_nScannedLight) ForgetShownImage();
}

void CPreviewWindow::ShowChangedSettings(bool fitToWindow) {
    GetImageData()->UpdateColorWorld();
    m_pPreview->UpdateGeometry();
    UpdateFromImageSetting(true);
    if (fitToWindow) OnFitToWindow();
    m_pPreview->GetCropTracker()->UpdateFromCrop();
    m_pPreview->Invalidate(false);
    UpdateSetupChangedIndicator();
    m_pPreview->UpdatePreview();
}

// --- Loading ---

bool CPreviewWindow::SelectSetupByName(const std::string& name, bool userDefined, bool intoCurrent) {
    const CSetupHandler* setups = GetApp()->GetSetups();
    if (!setups) return false;
    const std::int32_t id = setups->FindSetupByName(name, userDefined);
    // An unknown name selects the default setup instead of failing.
    return SelectSetup(id != -1 ? id : setups->GetDefaultSetupId(), intoCurrent);
}

bool CPreviewWindow::SelectSetup(std::int32_t id, bool intoCurrent) {
    const CSetupHandler* setups = GetApp()->GetSetups();
    if (!setups || id == -1) return false;
    const bool isForPicture = m_pCaptureFlow && m_pCaptureFlow->AreSettingsOfPicture();
    // `id` is captured by reference. When the first load fails and `id` becomes the default's, the
    // second call loads that one and judges anew whether it is for a picture.
    const auto load = [&] { return LoadSetup(id, intoCurrent, isForPicture && !IsExtendedSetupId(id)); };
    // An image's own setting goes through UseStored, but only when it replaces the current
    // settings.
    bool loaded =
        intoCurrent && IsExtendedSetupId(id) ? m_pControls->modeSettings.UseStored(load, true) : load();
    if (!loaded) {
        ClearProfileLocations(*GetImageCorrection());
        id = setups->GetDefaultSetupId();
        loaded = load();
    }
    if (intoCurrent) {
        GetImageDescription()->ValidateFrame();
        GetImageData()->UpdateColorWorld();
    }
    UpdateSetupChangedIndicator();
    MakeSetupCurrent(id);

    CSetupComboBox& combo = m_pControls->setupCombo;
    // A setup that the combo lacks leaves its selection alone.
    if (const int item = FindSetupItem(combo, id); item >= 0) combo.SetCurSel(item);
    if (intoCurrent && loaded) UpdateAutoFocusCheck();
    return loaded;
}

// An image's own settings are numbered from kFirstControllerSetupId, so that id plus 2 is index 2.
// They never reach the preferences here, which keep the last listed setup by name and kind.
void CPreviewWindow::MakeSetupCurrent(std::int32_t id) {
    SetCurrentSetupId(id);
    if (IsExtendedSetupId(id)) {
        m_pCaptureFlow->SetSettingIndex(static_cast<std::int16_t>(id - kFirstControllerSetupId));
        m_pThumbnailHandler->InvalidateIcon(m_pCaptureFlow->GetCurrentImageSpec());
    } else if (id != -1) {
        const CSetupHandler& setups = *GetApp()->GetSetups();
        GetApp()->GetPreferences()->SetCurrentSetup(setups.GetSetupName(id), setups.IsUserSetup(id));
    }
}

bool CPreviewWindow::SetCurrentSetupId(std::int32_t id) {
    // The exchange stores the new id and yields the old one, so choosing the same setup again
    // keeps the tool presets.
    if (std::exchange(m_nCurrentSetupId, id) == id) return false;
    if (!IsAppQuitting()) GetApp()->ResetToolPresets();
    return true;
}

// Returns true for unchanged, the opposite of what the control is offered. Without an image or
// controls it counts as unchanged.
bool CPreviewWindow::UpdateSetupChangedIndicator() {
    CImageDataPC* image = GetImageData();
    if (!image || !m_pControls->IsAttached()) return true;
    // Stays true if the comparison throws, so settings that couldn't be compared count as changed.
    bool changed = true;
    try {
        image->CheckProfiles();
        changed = image->CompareWithSnapshot();
    } catch (...) {
        ReportCommandFailure(__FILE__, __LINE__);
    }
    m_pControls->Offer(FormItem::kSetupChanged, changed);
    return !changed;
}

// --- The output mode ---

void CPreviewWindow::OnModeComboChanged() {
    CThemeComboBox& combo = m_pControls->modeCombo;
    if (!combo.CheckCurrentSelection()) return;
    // The mode must be in the correction before the updates below, which bring the form and
    // preview in line with it.
    GetImageCorrection()->SetMode(ModeIndexToOutputType(combo.GetCurSel()));
    UpdateAutoFocusCheck();
    UpdateOutputSize();
    RefreshColorReadout();
    UpdateSetupChangedIndicator();
    m_pPreview->UpdatePreview();
}
