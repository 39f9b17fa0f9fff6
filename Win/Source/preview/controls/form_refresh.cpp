// The controls follow the image's settings, and say which commands are possible.

#include "Win/Cross/Source/colour/icm_color_manager.h"
#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/preview/companion_windows.h"
#include "Win/Source/preview/controls/form_controls.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/frame/main_frame.h"
#include "Win/Source/shell/tool_windows/find_tool_window.h"
#include "Win/Source/tools/color_info/color_info_window.h"
#include "engine/camera/camera.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/capture/devices/device.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/texts/catalogue.h"
#include "engine/imagemodel/image_setting.h"

using namespace FormItem;

namespace {

// It scans into raw files only: there is no preview and no final scan.
bool IsRawFileScanner(const CDevice* device) {
    // Each test guards the next: a missing device, a camera or a device without a scanner object
    // gives false.
    return device && !device->IsCamera() && device->GetScanner() &&
           device->GetScanner()->GetModel() == kScannerTQ;
}

// While it can't be chosen, its text says what it lacks.
void OfferInks(CThemeComboBox& combo, bool offered) {
    const int index = OutputTypeToModeIndex(kModeCMYK);
    // The item's state also tells which text it has, so nothing is done when it already fits. Text
    // and state must therefore be changed together.
    if (combo.IsSelectableItem(index) == offered) return;
    combo.ReplaceItemText(
        index, MF_BYPOSITION,
        offered ? GetLocalizedString("CMYK", 47010)
                : GetLocalizedString("CMYK (needs a profile and the conversion to it: Edit > Setup)", 62230));
    combo.SetItemEnabled(index, offered);
}

// Selects the image's mode and updates the CMYK entry. That entry is left as it is when CMYK is
// the mode of the image but can't be output, so the selected item is not disabled under the user.
void ShowOutputMode(CThemeComboBox& combo, const CImageCorrection& correction) {
    combo.SetCurSel(OutputTypeToModeIndex(correction.GetMode()));
    CICMColorManager* colors = GetApp()->GetColorManager();
    // Needs all of it: a colour manager that is active, conversion switched on for this image, and
    // a manager able to output CMYK.
    const bool canOutputCmyk =
        colors && colors->IsActive(false) && correction.GetConvert() && colors->CanOutputCMYK();
    if (canOutputCmyk || correction.GetMode() != kModeCMYK) OfferInks(combo, canOutputCmyk);
}

// Writes only a text that differs, so the frequent refreshes do not make the buttons flicker.
void SetCaption(CWnd& form, UINT id, const char* text) {
    if (form.GetDlgItemText(id).CompareNoCase(text) != 0) form.SetDlgItemText(id, text);
}

}  // namespace

// Brings the form in line with the image's settings. Call it after changing them in code: the
// output fields, mode, type, orientation, companion windows and colour readout are all refreshed
// here. It does nothing before the controls are attached or while the program quits.
void CPreviewWindow::UpdateFromImageSetting(bool keepDisplayedSize) {
    if (!m_pControls->IsAttached() || !GetImageDescription() || IsAppQuitting()) return;
    // The image's size in the view first: showing the output size would keep what is displayed.
    m_pPreview->UpdateBaseSize(keepDisplayedSize);
    m_pControls->outputSize.Refresh();
    ShowOutputMode(m_pControls->modeCombo, *GetImageCorrection());
    // The setup list is reloaded only when somebody has marked it as out of date.
    if (HasState(kStateRefillSetups)) ReloadSetupList(false);
    ShowTypeInCombo();
    m_pControls->ShowOrientation(GetImageDescription()->GetRotation(), GetImageDescription()->GetMirror());
    Companions::OnImageSettingChanged();
    UpdateAutoFocusCheck();
    RefreshColorReadout();
    // An approval state belongs to a stored picture, so it is cleared when none is shown.
    if (!IsTiffImageShown()) GetApp()->GetMainFrame()->GetStatusBar().SetApprovalState(false);
}

// The lookup gives null when the window is not there; there is then nothing to measure.
void CPreviewWindow::RefreshColorReadout() {
    if (auto* colorInfo = FindToolWindow<CColorInfoWindow>(ToolWindowId::ColorInfo))
        colorInfo->RemeasureAll();
}

void CPreviewWindow::ShowZoomPercent() {
    if (!m_pControls->IsAttached() || !m_pPreview) return;
    // The factor is a float: 0.29 must not show as 28.
    const auto percent = static_cast<int>(m_pPreview->GetZoomFactor() * 100 + 0.001);
    m_pControls->ShowViewZoom(percent, m_pPreview->HiresMode());
}

// The cast needs both enumerations to keep the same values for the same tools.
void CPreviewWindow::CheckToolButton(ToolKind kind, bool checked) {
    m_pControls->toolButtons.Check(static_cast<ToolButton>(kind), checked);
}

// --- Focus and frame recognition ---

void CPreviewWindow::UpdateAutoFocusCheck() {
    // Auto focus is a setting of the image, while frame recognition is a preference of the
    // program. That is why the two boxes read from different places, and why their handlers below
    // write to different places.
    if (!m_pControls->IsAttached() || !GetImageDescription()) return;
    CheckDlgButton(kAutoFocus, GetImageDescription()->GetAutoFocus());
    CheckDlgButton(kAutoFrame, GetApp()->GetPreferences()->GetAutoFrame());
    GetApp()->UpdateToolWindows();
}

void CPreviewWindow::OnAutoFocus() {
    GetImageDescription()->SetAutoFocus(IsDlgButtonChecked(kAutoFocus));
}

void CPreviewWindow::OnAutoFrameRecognition() {
    GetApp()->GetPreferences()->SetAutoFrame(IsDlgButtonChecked(kAutoFrame));
}

// Translates the scanner's last focus result for the meter: blank when focus does not apply, "no
// reading" when there is no usable result, otherwise a percentage.
void CPreviewWindow::UpdateFocusIndicator() {
    const CScannerSCSI* scanner = GetDeviceScanner();
    if (!m_pControls->IsAttached() || !GetImageDescription()) return;
    // A picture from a file has no focusing of its own, even with a scanner connected.
    if (IsTiffSourceActive() || !GetImageDescription()->GetAutoFocus()) {
        SetDlgItemText(kFocusLabel, "");
        return m_pControls->focusMeter.SetValue(CAutoFocusIndicator::kBlank);
    }
    if (!scanner) return;
    const std::int32_t range = scanner->GetAutofocusRange();
    // A result of -1 counts as no reading, and a range of 0 must be caught here because the next
    // step divides by it.
    if (scanner->GetFocusResult() == -1 || range == 0)
        return m_pControls->focusMeter.SetValue(CAutoFocusIndicator::kNoReading);
    // Half the range makes 100 per cent. With a range of 400, a result of 50 gives 50 * 200 / 400
    // = 25, and 200 gives 100. Fractions are cut off; larger values are held at the edge by the
    // meter.
    const int value = scanner->GetFocusResult() * 200 / range;
    m_pControls->focusMeter.SetValue(value);
    DlgItemSetIntText(this, kFocusLabel, value);
}

// --- Capture and Save ---

bool CPreviewWindow::IsTiffImageShown() const {
    return m_pPreview && m_pPreview->HasImage() && IsTiffSourceActive();
}

// Narrower than IsTiffImageShown: the display state kNothing tells a picture that was opened from
// one that came from a capture.
bool CPreviewWindow::IsOpenedTiffShown() const {
    return IsTiffImageShown() && m_pCaptureFlow->GetDisplayState() == DisplayState::kNothing;
}

// The mode is tested first, because the device and its camera are used without a check for null.
bool CPreviewWindow::IsCurrentBackOfType(BackType type) const {
    return IsCameraMode() && !GetCurrentDevice()->IsVirtual() &&
           GetCurrentCamera()->GetProtocol()->GetBackType() == type;
}

bool CPreviewWindow::IsDeviceAtWork() const {
    return m_bOperationRunning || m_pPreview->IsScanRunning();
}

// Decides for the button, the menu and the capture keys alike. A busy or missing device comes
// first, so the later lines can rely on a device being there.
bool CPreviewWindow::CanCapture() const {
    if (IsDeviceAtWork() || !GetCurrentDevice()) return false;
    if (!IsCameraMode()) return !IsRawFileScanner(GetCurrentDevice());
    // The command says that it has to be chosen first.
    if (GetApp()->GetPreferences()->GetCameraType() == kBodyNone) return true;
    return GetCurrentCamera()->CanCapture(GetImageDescription()->GetCaptureType());
}

// With a camera, the picture must be an opened one or have a file name. With a scanner, a picture
// from a file can be saved, and any other needs a device that can make a final scan.
bool CPreviewWindow::CanSave() const {
    if (!m_pCaptureFlow || !m_pPreview || !m_pPreview->HasImage()) return false;
    if (IsCameraMode())
        return IsOpenedTiffShown() || !m_pCaptureFlow->GetCurrentImageSpec().GetName().empty();
    return IsTiffSourceActive() || !IsRawFileScanner(GetCurrentDevice());
}

void CPreviewWindow::UpdateCaptureCommandUI(CCmdUI* item) {
    item->Enable(CanCapture());
}

void CPreviewWindow::UpdateSaveCommandUI(CCmdUI* item) {
    item->Enable(CanSave());
}

// Enabled for drum and flatbed scanners only, and not in camera mode.
void CPreviewWindow::UpdateCalibrationCommandUI(CCmdUI* item) {
    const CScannerSCSI* scanner = GetDeviceScanner();
    item->Enable(scanner && GetCurrentDevice() && !IsCameraMode() &&
                 (scanner->GetKind() == ScannerKind::kDrum || scanner->GetKind() == ScannerKind::kFlatbed));
}

// A button that can't be pressed says why.
void CPreviewWindow::UpdateCaptureButton() {
    // Asked once and used twice: for the button's state and, with a camera, for choosing the tip.
    // The cases run from no device to scanner to camera, so the camera is used only where there is
    // one.
    const bool canCapture = CanCapture();
    m_pControls->Enable(kCaptureButton, canCapture);
    if (!GetCurrentDevice())
        return m_pControls->SetTip(
            kCaptureButton, GetLocalizedString("No device found! Please check the device list.", 41691));
    if (!IsCameraMode())
        return m_pControls->SetTip(kCaptureButton, GetLocalizedString("Scan a preview", 43119));
    // A device at work keeps the usual tip, since the button will be back by itself when the work
    // is done.
    if (canCapture || IsDeviceAtWork())
        return m_pControls->SetTip(kCaptureButton, GetLocalizedString("Trigger capture", 41833));
    // The first obstacle that applies is named. Whether the camera is in use is asked before its
    // back's status, and what remains is reported as not possible.
    const CaptureResult obstacle = !IsCameraInUse() ? CaptureResult::kCameraNotReady
                                   : IsBusy(GetCurrentCamera()->GetBackStatus())
                                       ? CaptureResult::kBackBusy
                                       : CaptureResult::kNotPossible;
    m_pControls->SetTip(kCaptureButton,
                        GetCatalogueText(kMessCaptureError, CCaptureFlow::GetFailureIndex(obstacle)).c_str());
}

// Sets state, captions, tips and emphasis of the two large buttons and the matching menu items
// together, so they can't contradict each other. Call it when the device, the image or the layout
// changes.
void CPreviewWindow::UpdateSaveAndCaptureButtons() {
    if (!m_pControls->IsAttached() || IsAppQuitting()) return;
    const bool rawFilesOnly = IsRawFileScanner(GetCurrentDevice());
    // Decides between "Save" and "Scan" in the caption: only a scanner with no file picture shown,
    // and able to make a final scan, gets "Scan".
    const bool saves = IsCameraMode() || IsTiffImageShown() || rawFilesOnly;
    m_pControls->Enable(kSaveButton, CanSave());
    m_pControls->Show(kCaptureButton, !rawFilesOnly);
    // With a scanner, a picture that can be saved makes the second button the next step. With a
    // camera the emphasis stays on capturing.
    m_pControls->MarkNextStep(CanSave() && !IsCameraMode() ? kSaveButton : kCaptureButton);
    UpdateCaptureButton();

    const char* capture =
        IsCameraMode() ? GetLocalizedString("&Capture", 41537) : GetLocalizedString("&Preview", 41538);
    const char* save = saves ? GetLocalizedString("Save...", 41532) : GetLocalizedString("Scan...", 41531);
    // The menu gets the full texts, so this must come before they are shortened for the maximized
    // layout.
    UpdateCaptureMenuItems(capture, save);
    if (m_pControls->layout.IsMaximized()) {
        capture = IsCameraMode() ? GetLocalizedString("Ca", 43020) : GetLocalizedString("Pr", 43021);
        save = saves ? GetLocalizedString("Sa", 43022) : GetLocalizedString("Sc", 43023);
    }
    SetCaption(*this, kCaptureButton, capture);
    SetCaption(*this, kSaveButton, save);
    m_pControls->SetTip(kSaveButton, IsCameraMode() || IsTiffSourceActive()
                                         ? GetLocalizedString("Save as TIFF file", 43118)
                                         : GetLocalizedString("Make final scan", 45023));
}

// Tells the user about the four results tested here; any other result shows no message.
void CPreviewWindow::ReportScanError(SaveResult result) {
    constexpr SaveResult kScannerNotFound{3};
    constexpr SaveResult kTimeout{6};
    constexpr SaveResult kNoWhiteCalibration{17};
    if (result == kScannerNotFound) ShowFormMessage(GetLocalizedString("Scanner not found!", 6127));
    if (result == kTimeout) ShowFormMessage(GetLocalizedString("SCSI timeout", 41460));
    if (result == kNoWhiteCalibration)
        ShowFormMessage(GetLocalizedString(
            "You must perform external white calibration before scanning reflectives", 6128));
    if (result == SaveResult::kNoDiskSpace)
        ShowFormMessage(GetLocalizedString("Not enough disk space on selected drive!", 41459));
}

// --- Previews for the batch scan window ---

bool CPreviewWindow::NeedsNewPreview() const {
    // The present preview serves the batch item only if it was scanned with the same frame and the
    // same adaptive light, is still shown, has no file name, and came from neither a raw file scan
    // nor an opened file. Camera setups in use also rule it out.
    return m_nScannedFrameId != GetImageDescription()->GetFrame() ||
           m_nScannedLight != GetImageDescription()->GetAdaptiveLight() || !m_pPreview->HasImage() ||
           !m_pCaptureFlow->GetCurrentImageSpec().GetName().empty() ||
           m_nLastScanKind == ScanKind::kRawFiles || m_nLastScanKind == ScanKind::kOpenedFile ||
           UseCameraSetups();
}

// Makes a preview for an item of the batch list if one is needed or `force` asks for it. False
// means that the shown preview will do.
bool CPreviewWindow::PreviewForBatchItem(bool force) {
    // The user was asked before the item's settings took the place of an opened picture's.
    m_safeTiffSettings.clear();
    if (!force && !NeedsNewPreview()) return false;
    // Without real hardware no preview is started, yet the answer is still true.
    if (!IsCurrentDeviceHardware(true)) return true;
    OnTypeChanged();
    CPreferences& preferences = *GetApp()->GetPreferences();
    // Frame recognition is switched off while OnCapture runs, and the user's own preference is put
    // back afterwards. An early return added in between would leave it off.
    const bool autoFrame = preferences.GetAutoFrame();
    preferences.SetAutoFrame(false);
    // Set for the rest of the function and undone when it is left, so the crop of the batch item
    // outlives the capture.
    const CFormStateScope keepCrop(*this, kStateKeepCrop);
    // The order counts: the view is fitted and the resolutions listed anew before the zoom is
    // limited to what the source can give.
    if (force) {
        FitNewImage();
        FillResolutionCombo();
        m_pControls->outputSize.ClampZoomToSource();
    }
    OnCapture();
    preferences.SetAutoFrame(autoFrame);
    return true;
}
