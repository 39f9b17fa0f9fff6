// The Setup and Preferences commands: what the main frame does around their sheets.
#include <array>

#include "Win/Cross/Source/colour/icm_color_manager.h"
#include "Win/Cross/Source/diagnostics/debug_options.h"
#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Source/browser/scan/scan_qvx_window.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/preview/controls/form_controls.h"
#include "Win/Source/preview/device_command.h"
#include "Win/Source/preview/diagnostics/off_screen_param_window.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/output/relative_crop.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/setups/preferences/prefs_window.h"
#include "Win/Source/setups/setup_sheet/setup_sheet.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/debug/debug_console.h"
#include "Win/Source/shell/frame/device_notices.h"
#include "Win/Source/shell/frame/main_frame.h"
#include "Win/Source/shell/setup_list.h"
#include "Win/Source/shell/tool_windows/find_tool_window.h"
#include "common/scoped_value.h"
#include "engine/capture/browser/thumbnail_job_options.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/foundation/application/application_services.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/imagemodel/keyed_settings.h"
#include "engine/imagemodel/setups/setup_handler.h"

namespace {

// The sheet may have added, renamed and deleted setups.
void RefillSetupCombo(CPreviewWindow& form) {
    form.SetState(kStateRefillSetups);
    form.ReloadSetupList(true);
}

// The picture's settings stay, also when their setup was deleted in the sheet. They then count as a changed
// default setup.
void KeepCurrentSetup(CPreviewWindow& form) {
    // Works after Cancel, when the sheet may still have saved, renamed or deleted setups. Nothing
    // here writes to the image's correction or description directly.
    const CPreferences& preferences = *GetApp()->GetPreferences();
    const CSetupHandler& setups = *GetApp()->GetSetups();
    const std::int32_t id = form.GetCurrentSetupId();
    // The order of the tests matters. An extended id is selected again as it is, before the setup
    // handler is asked for a name. An ordinary id whose setup has no name any more falls back to
    // the default setup. What remains, -1 included, is found by the name that the preferences
    // hold.
    if (IsExtendedSetupId(id))
        form.SelectSetup(id, false);
    else if (id != -1 && setups.GetSetupName(id).empty())
        form.SelectSetup(setups.GetDefaultSetupId(), false);
    else
        form.SelectSetupByName(preferences.GetCurrentSetup(), preferences.IsCurrentSetupUserDefined(), false);
}

// Which part of the film is shown stays as the user has set it in the form.
void TakeOverDraft(CPreviewWindow& form, const CSetupDraft& draft) {
    // These references lead into the shown image, so the draft takes effect in place. What has to
    // outlast the copying is therefore read first.
    CImageData& image = *GetImageData();
    CImageCorrection& correction = *image.GetCorrection();
    CImageDescription& description = *image.GetDescription();
    // A copy and not a reference: frame, rotation and mirror are put back from it after the draft
    // has overwritten the description, and the preview gets it as the state before the change.
    const CImageDescription before = description;
    const CRelativeCrop crop(image);
    const bool wasFitted = form.GetPreview()->IsFitted();

    // Comes before CopyTo, while the image still has the settings from before the sheet.
    form.GetCaptureFlow()->NoteWorkBeforeSetup();
    // Held by value, because CopyTo writes into the same correction and a reference would then
    // show the new profile.
    const CFileSpec formerInput = correction.GetInputProfile();
    draft.CopyTo(correction, description);
    form.GiveInputProfileToDevice(formerInput);
    if (form.GetCaptureFlow()->AreSettingsOfPicture()) description.DropZoomOfScan();
    form.FitSetupToOpenedTiff();
    // Frame, rotation and mirror go back before the crop, so that Restore meets the same frame and
    // orientation that the crop was taken from.
    description.SetFrame(before.GetFrame(), before.GetFrameVariant());
    description.SetRotation(before.GetRotation());
    description.SetMirror(before.GetMirror());
    crop.Restore();

    image.UpdateColorWorld();
    // Asked after the colour world has been updated for the new correction. The flag is kept
    // because the mode no longer tells, once it has been set to RGB, that the user had chosen
    // CMYK.
    const bool lacksInks = correction.GetMode() == kModeCMYK && !GetApp()->GetColorManager()->CanOutputCMYK();
    if (lacksInks) correction.SetMode(kModeRGB);
    form.GetControls().outputSize.ClampZoomToSource();
    // Must come before SelectSetup, since the form's current id is still that of the former setup
    // here and is passed on as such. A draft that stays with its setup but was saved counts as a
    // choice too.
    if (draft.GetSetupId() != form.GetCurrentSetupId() || draft.IsSaved())
        form.GetControls().modeSettings.OnSetupChosen(form, draft.GetSetupId(), form.GetCurrentSetupId());
    form.SelectSetup(draft.GetSetupId(), false);
    form.DropPictureOfOtherLight();
    form.GetPreview()->RunSetupChange(before, [&] { form.ShowChangedSettings(wasFitted); });
    if (lacksInks)
        ShowMessageBox(
            GetLocalizedString("The image is RGB now: CMYK needs a CMYK profile and the conversion to it, "
                               "under Color Management.",
                               62208));
}

// Shots can take the place of the picture that the sheet was opened for. It gets the changes too.
class CPictureOfSheet {
public:
    // To be made before the sheet opens: the file and a copy of its settings are noted while the
    // image still belongs to it. An image that isn't real leaves an empty file spec.
    explicit CPictureOfSheet(CCaptureFlow& flow)
        : m_flow(flow),
          m_file(flow.IsCurrentImageReal() ? flow.GetCurrentImageSpec() : CFileSpec()),
          m_before(GetImageData()->MakeImageSetting()) {}

    // When the picture is still the current one, TakeOverDraft has already changed it and nothing
    // is done. Otherwise a modify job brings the draft to that one file.
    void TakeOverUnlessShown(const CSetupDraft& draft) const {
        CThumbnailHandlerPC* const files = GetMainPreviewWindow()->GetThumbnailHandler();
        const CRawImageFile* const picture =
            files && !m_flow.IsCurrentImage(m_file) ? files->FindImage(m_file) : nullptr;
        // Built on the settings noted at the start, since the image data may belong to a later
        // shot by now.
        auto chosen = std::make_unique<CImageSetting>(*m_before);
        draft.CopyTo(*chosen->GetCorrection(), *chosen->GetDescription());
        // Also ends here when the file can't be found any more, or when the draft makes no
        // difference to the look, which spares a job without effect.
        if (!picture || LookTheSame(*m_before, *chosen)) return;
        CThumbnailJobOptions options;
        options.m_bApplySetting = options.m_bKeepCrop = true;
        options.m_bNeutralise = false;
        options.m_SettingName = GetImageData()->GetNameOfCopy();
        // The options take over the setting, so the comparison above has to be finished before
        // this line.
        options.m_pSettingSource = std::move(chosen);
        files->RunModifyJob(options, picture, false);
    }

private:
    CCaptureFlow& m_flow;
    CFileSpec m_file;
    std::unique_ptr<CImageSetting> m_before;
};

// Null unless it is the chosen device.
CScannerSCSI* GetChosenScanner(const CPreviewWindow& form) {
    CScannerSCSI* scanner = GetDeviceScanner();
    return scanner && !form.IsCameraMode() && scanner->IsConnected() ? scanner : nullptr;
}

// A scanner with mode pages keeps the times after which it switches off. The sheet shows them, and the
// scanner gets those that the user changes there: what it didn't tell is not replaced.
class CScannerTimes {
public:
    // Writes the scanner's times into the preferences, so this object must be made before the
    // sheet that reads them. If the scanner gives no answer, the stored times stay and are shown.
    CScannerTimes(const CPreviewWindow& form, CPreferences& preferences) : m_preferences(preferences) {
        CScannerSCSI* scanner = GetChosenScanner(form);
        if (scanner && scanner->GetProtocolClass() == kModePageProtocol) {
            if (const std::optional<ScannerTiming> timing = scanner->ReadTimingSettings()) {
                preferences.SetPowerOff(static_cast<std::uint16_t>(timing->powerDownMinutes));
                preferences.SetLightOff(static_cast<std::uint16_t>(timing->lightOff));
            }
        }
        // Read back from the preferences and not taken from the scanner's answer. Both sides of
        // the later comparison have then passed through the same 16-bit fields, and a difference
        // means a change in the sheet.
        m_shown = GetTimes();
    }

    // Expects that the sheet has stored its values. With 30 and 5 shown and 60 and 5 chosen, the
    // change holds 60 for the power and leaves the light unset.
    void WriteChanges(const CPreviewWindow& form) const {
        const ScannerTiming chosen = GetTimes();
        ScannerTimingChange change;
        if (chosen.powerDownMinutes != m_shown.powerDownMinutes)
            change.powerDownMinutes = chosen.powerDownMinutes;
        if (chosen.lightOff != m_shown.lightOff) change.lightOff = chosen.lightOff;
        // Looked up again, because the scanner may have gone, or another may have come, while the
        // sheet was open.
        CScannerSCSI* scanner = GetChosenScanner(form);
        if (scanner && (change.powerDownMinutes || change.lightOff)) scanner->WriteTimingSettings(change);
    }

private:
    ScannerTiming GetTimes() const { return {m_preferences.GetPowerOff(), m_preferences.GetLightOff()}; }

    const CPreferences& m_preferences;
    ScannerTiming m_shown;
};

std::array<std::string, 3> GetDefaultProfiles() {
    return {CColorManager::GetDefaultProfileName(kProfileRGB),
            CColorManager::GetDefaultProfileName(kProfileCMYK),
            CColorManager::GetDefaultProfileName(kProfileGray)};
}

// The device search comes first, so that profiles, preferences and controls are then applied to
// the device it has found. Whether the preview was fitted is read before all that, since the steps
// may change it.
void TakeOverPreferences(CPreviewWindow& form, bool searchDevices) {
    const CWaitCursor wait;
    const bool wasFitted = form.GetPreview()->IsFitted();
    if (searchDevices) form.ReInititializeDeviceManager(false);
    form.ApplyDefaultProfiles();
    form.ApplyPreferencesToDevice();
    form.SetupControlsForDevice(false);
    form.ShowChangedSettings(wasFitted);
    form.UpdateDeviceStatus(true);
    if (auto* window = FindToolWindow<CScanQvxWindow>(ToolWindowId::ScanQvx)) window->Refresh(true);
}

}  // namespace

// The image is left alone until OK: the sheet works on its draft, and TakeOverDraft brings that
// into the image. Cancel still refills the list of setups, because the sheet can change them on
// its own.
void CMainFrame::RunSetupSheet(CPreviewWindow& form) {
    std::optional<CDeviceCommand> command(std::in_place);
    const CPictureOfSheet picture(*form.GetCaptureFlow());
    // A copy, so that marking the zoom below doesn't reach the image's own description.
    CImageDescription description = *GetImageDescription();
    // One that came with a setup is what that setup says.
    if (!form.GetCaptureFlow()->AreSettingsOfPicture() && !GetImageData()->HasZoomOfSetup())
        description.MarkZoomAsOfScan();
    CSetupSheet sheet(*GetImageCorrection(), description, form.GetCurrentSetupId(), form.UseCameraSetups(),
                      m_lastSetupPage, this);
    sheet.GetDraft().SetProfileOfShownPicture(form.GetCaptureFlow()->GetProfileOfShownPicture(),
                                              form.IsOpenedTiffShown());
    int result = IDCANCEL;
    {
        // Lets UpdateSetupSheetICMPage reach the open sheet. The pointer is set back at the end of
        // this block, while the sheet still exists.
        const ScopedValue open(m_pSetupSheet, &sheet);
        const CToolWindowsLock toolWindows;
        const CDeviceNoticeLock notices;
        // Shots are fetched meanwhile: a back has room for a few only. But beside a film scan or an opened
        // TIFF file they would bring the cameras' setups in the place of those shown here, and get that
        // one's.
        const bool isForCaptures = form.UseCameraSetups() && !form.IsOpenedTiffShown();
        // Gives up the device command for the time of the sheet. In the other cases it is held
        // throughout.
        if (form.IsCameraMode() && isForCaptures) command.reset();
        result = DoModalWithAppDisabled(&sheet);
    }
    // The program can be told to quit while the sheet's message loop runs. The form isn't touched
    // then.
    if (IsAppQuitting()) return;
    // Takes the command again after it was given up. If it was held, emplace ends the old one and
    // begins a new one.
    command.emplace();
    const CNoticesForLater notices(ShowNoticesSoon);

    m_lastSetupPage = sheet.GetActiveIndex();
    RefillSetupCombo(form);
    if (result != IDOK) return KeepCurrentSetup(form);
    TakeOverDraft(form, sheet.GetDraft());
    // If a shot has become the current picture meanwhile, that one got the draft in the line
    // above, and the picture of the sheet gets it here.
    picture.TakeOverUnlessShown(sheet.GetDraft());
}

void CMainFrame::UpdateSetupSheetICMPage() {
    if (m_pSetupSheet) m_pSetupSheet->RefreshICMPage();
}

void CMainFrame::RunPreferencesSheet(CPreviewWindow& form) {
    std::optional<CDeviceCommand> command(std::in_place);
    // Stands before the sheet on purpose: its constructor puts the scanner's times into the
    // preferences from which the sheet is made.
    const CScannerTimes times(form, *GetApp()->GetPreferences());
    CPrefsWindow sheet(*GetApp()->GetPreferences(), form.IsCameraMode(), m_lastPreferencesPage, this);
    int result = IDCANCEL;
    {
        const CToolWindowsLock toolWindows;
        const CDeviceNoticeLock notices;
        // Shots are fetched meanwhile: a back has room for a few only.
        command.reset();
        result = DoModalWithAppDisabled(&sheet);
    }
    if (IsAppQuitting()) return;
    command.emplace();
    const CNoticesForLater notices(ShowNoticesSoon);

    m_lastPreferencesPage = sheet.GetActiveIndex();
    // A reference to the live options, which storing the sheet may change. The two flags are
    // therefore copied first.
    const DebugOptions& options = *GetDebugOptions();
    const bool showedConsole = options.ShowLogMessageDialog;
    const bool showedParameters = options.ShowDebugWindow;
    if (result == IDOK && sheet.Store()) {
        // Storing has changed the preferences, but the colour manager takes over the defaults in
        // TakeOverPreferences. The names read here are still the former ones.
        const std::array<std::string, 3> formerProfiles = GetDefaultProfiles();
        TakeOverPreferences(form, sheet.HasChangedDeviceSetting());
        times.WriteChanges(form);
        // The program may come to a sudden end.
        GetApp()->GetPreferences()->SavePreferences();
        const bool isForShown =
            CColorManager::IsProfileKey(kProfileRGB, GetImageCorrection()->GetRGBProfile().GetName());
        // Without stored captures there is nothing that would keep a former profile, so the
        // message is left out.
        if (GetDefaultProfiles() != formerProfiles && form.GetThumbnailHandler()->GetImageCount() > 0)
            ShowMessageBox(
                isForShown
                    ? GetLocalizedString("The new default profile is for the picture that is shown and "
                                         "for new ones. Captures that are already stored keep theirs.",
                                         64526)
                    : GetLocalizedString("The new default profile is for new pictures. Captures that "
                                         "are already stored keep theirs.",
                                         64528),
                MB_ICONINFORMATION);
    }
    // A window that was open before is handled too, so that the call with false can close it. This
    // also runs after Cancel.
    if (showedConsole || options.ShowLogMessageDialog)
        ShowDebugConsole(options.ShowLogMessageDialog, static_cast<std::int32_t>(options.DebugMessageLevels));
    if (showedParameters || options.ShowDebugWindow) ShowOffScreenParamWindow(options.ShowDebugWindow);
}
