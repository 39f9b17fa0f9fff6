// The small buttons under "View" and "Corrections", and their menu commands.

#include "Win/Cross/Source/colour/icm_color_manager.h"
#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/browser/window/icon_window.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/framework/dialogs/file_dialogs.h"
#include "Win/Source/preview/companion_windows.h"
#include "Win/Source/preview/controls/form_controls.h"
#include "Win/Source/preview/controls/view_options.h"
#include "Win/Source/preview/dialogs/grid_options_dialog.h"
#include "Win/Source/preview/files/tiff_settings.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/preview/tools/crop_mask_option_dialog.h"
#include "Win/Source/preview/tools/crop_tracker.h"
#include "Win/Source/preview/view/preview_updater.h"
#include "Win/Source/preview/view/view_companions.h"
#include "Win/Source/preview/view/view_resources.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/tools/detail/detail_window.h"
#include "engine/foundation/application/application_services.h"
#include "engine/imagemodel/setups/setup_handler.h"
#include "platform/base/file_system.h"

using namespace FormItem;

namespace {

constexpr LocationId kOverlayLocation = 16;

// Spreads 8 bits over 16: 255 * 257 is 65535, so full intensity stays full, and 128 becomes 32896.
CRGBPixel ToPixel(COLORREF colour) {
    return CRGBPixel(GetRValue(colour) * 257, GetGValue(colour) * 257, GetBValue(colour) * 257);
}

}  // namespace

// The menu's shortcuts have both Ctrl and Alt.
bool AreOptionsWanted() {
    return IsAltKeyDown() && !IsControlKeyDown();
}

// Preferences change only after OK. Nothing is redrawn here, which is left to the caller, as
// OnGrid does.
void EditGridOptions(CWnd& owner, CSize largestStep) {
    CPreferences& preferences = *GetApp()->GetPreferences();
    CGridOptionsDialog dialog(preferences.GetGridLines(), ToScreenColour(preferences.GetGridColor()),
                              largestStep, &owner);
    if (DoModalWithAppDisabled(&dialog) != IDOK) return;
    preferences.SetGridLines(static_cast<std::int16_t>(dialog.GetLines()));
    preferences.SetGridColor(ToPixel(dialog.GetColor()));
}

// `extension` is both input and output: it sets the filter and the default extension, and is
// replaced after a successful load. With "tif" the filter starts "Image files (*.tif)|*.tif|".
void ChooseOverlayImage(CWnd& owner, CString& extension, const std::function<bool(const CString&)>& load) {
    const CString filter = "Image files (*." + extension + ")|*." + extension + "|All Files (*.*)|*.*||";
    const auto dialog =
        CreateFileDialog(OFN_FILEMUSTEXIST | OFN_HIDEREADONLY, nullptr, true, extension, filter, &owner,
                         kOverlayLocation, GetLocalizedString("Choose an overlay image", 43112));
    // The application may have begun to quit while the dialog was open, and `load` must not run
    // then.
    if (DoModalWithAppDisabled(dialog.get()) != IDOK || IsAppQuitting()) return;
    const CString path = dialog->GetPathName();
    FileInformation file;
    if (!GetFileInformation(path, file)) return;
    // An empty file is reported here and never reaches `load`.
    if (file.size == 0) {
        ShowMessageBox(path + " " + GetLocalizedString("is invalid!", 43113) + " " +
                           GetLocalizedString("(Zero bytes)", 43114),
                       MB_OK | MB_ICONERROR | MB_TOPMOST | MB_SETFOREGROUND);
    } else if (load(path) && !dialog->GetFileExt().IsEmpty()) {
        // A refused file leaves the extension alone, and so does a name without one, which would
        // otherwise make the next filter a bare "*.".
        extension = dialog->GetFileExt();
    }
}

// True only after OK, with the preferences already stored. The browser's crop frames are refreshed
// here if that window exists; redrawing the owner is up to the caller.
bool EditCropMaskOptions(CWnd& owner) {
    CPreferencesPC& preferences = *GetApp()->GetPreferences();
    CCropMaskOptionDialog dialog(ToScreenColour(preferences.GetCropMaskColor()),
                                 preferences.GetCropMaskTransparency(), &owner);
    if (DoModalWithAppDisabled(&dialog) != IDOK) return false;
    preferences.SetCropMaskColor(ToPixel(dialog.GetMaskColor()));
    preferences.SetCropMaskTransparency(dialog.IsTransparent());
    if (CIconWindow* window = GetApp()->GetBrowserWindow()) window->ShowCropFrames();
    return true;
}

// --- Orientation ---

void CPreviewWindow::Rotate(int degrees) {
    // A turn from 270 by 90 gives 0. The remainder keeps the sign of a negative sum, so a quarter
    // turn to the left has to come as 270, not -90, to stay within 0 to 359.
    const CImageDescription& description = *GetImageDescription();
    ChangeOrientation((description.GetRotation() + degrees) % 360, description.GetMirror());
}

// From left to right as one sees it. The picture is mirrored before it is turned, so one that lies on its
// side would be flipped from top to bottom otherwise.
void CPreviewWindow::OnMirror() {
    const CImageDescription& description = *GetImageDescription();
    // A picture at 90 degrees goes to 270 with its mirror flag switched, while at 0 or 180 only
    // the flag changes.
    const int halfTurn = description.GetRotation() % 180 == 0 ? 0 : 180;
    ChangeOrientation((description.GetRotation() + halfTurn) % 360, !description.GetMirror());
}

// Rotate and OnMirror both end here. The description is written first, because the geometry, the
// crop tracker and the output size are then brought up to date from it in that order. During a
// scan the call changes nothing.
void CPreviewWindow::ChangeOrientation(int rotation, bool mirror) {
    // A running scan draws its lines by the orientation that it began with.
    if (m_pPreview->IsScanRunning()) return;
    SetState(kStateKeepView, false);
    // Asked before the geometry changes, so that a fitted picture can be fitted again in its new
    // shape, while a zoomed one is not.
    const bool wasFitted = m_pPreview->IsFitted();
    GetImageDescription()->SetRotation(static_cast<std::int16_t>(rotation));
    GetImageDescription()->SetMirror(mirror);
    // Each frame of a film lies for itself.
    if (IsCameraMode()) m_pControls->modeSettings.OnCaptureTurned();
    m_pControls->ShowOrientation(rotation, mirror);
    m_pPreview->UpdateGeometry();
    if (wasFitted) m_pPreview->FitToPage();
    // The crop itself is kept, and its frame on the screen is derived anew from it.
    // ApplyCropFromTracker goes the other way.
    m_pPreview->GetCropTracker()->UpdateFromCrop();
    UpdateOutputSize();
    m_pPreview->RefreshGeometry();
    m_pPreview->UpdatePreview();
    // The detail window may not be open. Its views are cleared before they are processed again in
    // the new orientation.
    if (TDetailWindow* detail = TDetailWindow::Get()) detail->ClearViews();
    Companions::ReprocessDetailViews();
}

// Takes over the frame as the user has drawn it, then recomputes the output size, which depends on
// the crop.
void CPreviewWindow::ApplyCropFromTracker() {
    m_pPreview->GetCropTracker()->UpdateToCrop(false);
    UpdateOutputSize();
}

// --- Zoom ---

void CPreviewWindow::OnFitToWindow() {
    // A picture that already fits is left alone; only the percentage is shown again.
    if (!m_pPreview->IsFitted()) m_pPreview->FitToPage();
    ShowZoomPercent();
}

void CPreviewWindow::OnZoomIn() {
    m_pPreview->ZoomIn();
    ShowZoomPercent();
}

void CPreviewWindow::OnZoomOut() {
    m_pPreview->ZoomOut();
    ShowZoomPercent();
}

void CPreviewWindow::OnZoomActualSize() {
    m_pPreview->SetZoomPercent(100);
    ShowZoomPercent();
}

// --- What lies over the picture ---

void CPreviewWindow::OnGrid() {
    // Read once at the start, so that releasing Alt later cannot mix switching the grid with
    // editing its options.
    const bool options = AreOptionsWanted();
    if (!options) m_pPreview->SetGridShown(!m_pPreview->IsGridShown());
    // Set from the preview in both cases: with Alt the grid has not changed, and a check that the
    // click itself switched is put back.
    CheckDlgButton(kGrid, m_pPreview->IsGridShown());
    if (options) EditGridOptions(*this, m_pPreview->GetGridLimit());
    // The options dialog runs its own message loop, in which the application may have begun to
    // quit.
    if (!IsAppQuitting()) m_pPreview->Invalidate(false);
}

void CPreviewWindow::OnCropMask() {
    const bool options = AreOptionsWanted();
    if (!options) m_pPreview->SetCropMaskShown(!m_pPreview->IsCropMaskShown());
    CheckDlgButton(kCropMask, m_pPreview->IsCropMaskShown());
    // The result is not needed, since the picture is redrawn after a cancelled dialog as well.
    if (options) EditCropMaskOptions(*this);
    if (!IsAppQuitting()) m_pPreview->Invalidate(false);
}

void CPreviewWindow::OnOverlay() {
    const bool options = AreOptionsWanted();
    if (!options) m_pPreview->SetOverlayMode(!m_pPreview->IsOverlayMode());
    UpdateOverlayControls();
    // Static, so the extension of the last accepted overlay is offered again until the program
    // ends.
    static CString extension = "tif";
    // The answer of AcceptDroppedFile decides whether ChooseOverlayImage remembers the new
    // extension.
    if (options)
        ChooseOverlayImage(*this, extension,
                           [this](const CString& path) { return m_pPreview->AcceptDroppedFile(path); });
}

void CPreviewWindow::UpdateOverlayControls() {
    // FinishControlsSetup and OnOverlay both come here; before Attach there are no controls to
    // set.
    if (!m_pControls->IsAttached()) return;
    CheckDlgButton(kOverlay, m_pPreview->IsOverlayMode());
    m_pControls->opacitySlider.SetPos(m_pPreview->GetOverlayOpacity());
    // The opacity slider is offered only while the overlay mode is on.
    m_pControls->Offer(kOverlayOpacity, m_pPreview->IsOverlayMode());
}

void CPreviewWindow::ApplyOverlayOpacity() {
    // The value is cut to 8 bits, so slider positions have to stay within 0 to 255. An unchanged
    // value is not passed on, which spares the preview needless work.
    const auto opacity = static_cast<std::uint8_t>(m_pControls->opacitySlider.GetPos());
    if (opacity != m_pPreview->GetOverlayOpacity()) m_pPreview->SetOverlayOpacity(opacity);
}

// --- Corrections ---

void CPreviewWindow::RestoreDisplayGammaRamp() {
    // Called before corrections are measured, reloaded or switched, so that an adjustment still
    // under way ends first.
    m_pPreviewUpdater->EndAdjustment();
}

void CPreviewWindow::OnAutoCorrections() {
    if (!m_pPreview->HasImage()) return;
    RestoreDisplayGammaRamp();
    // The levels are measured first, because the companion windows and then the preview show the
    // result.
    GetImageData()->MeasureLevels(m_pCaptureFlow->GetDisplayState() == DisplayState::kCapture);
    Companions::UpdateCutOffLevels();
    m_pPreview->UpdatePreview();
}

// An opened TIFF gets its corrections back through ResetCorrectionsOfTiff, everything else from
// the current setup. With no setups or no current one (-1), the method returns before the check
// and the preview are updated.
void CPreviewWindow::OnReloadCorrections() {
    RestoreDisplayGammaRamp();
    CSetupHandler* setups = GetApp()->GetSetups();
    if (IsOpenedTiffShown()) {
        ResetCorrectionsOfTiff(*GetImageCorrection());
    } else {
        if (!setups || m_nCurrentSetupId == -1) return;
        // Only these groups are loaded; whatever else the correction holds stays as it is.
        for (const CorrectionGroup group :
             {kGroupTone, kGroupGradations, kGroupLevels, kGroupColors, kGroupSharpening, kGroupDust})
            setups->LoadPart(m_nCurrentSetupId, group, *GetImageCorrection());
    }
    // Comes after loading, so that the check and the picture show the new corrections.
    UpdateAutoFocusCheck();
    m_pPreview->UpdatePreview();
}

void CPreviewWindow::OnSoftProof() {
    RestoreDisplayGammaRamp();
    GetImageCorrection()->SetSoftProof(!IsSoftProofOn());
    m_pPreview->UpdatePreview();
    RefreshColorReadout();
}

// Without an image correction, soft proof counts as off.
bool CPreviewWindow::IsSoftProofOn() const {
    return GetImageCorrection() && GetImageCorrection()->GetSoftProof();
}

// Needs a colour manager that is active and can embed a profile for the current image mode; the
// mode is read only after the first two tests pass.
bool CPreviewWindow::IsSoftProofPossible() const {
    CICMColorManager* colors = GetApp()->GetColorManager();
    return colors && colors->IsActive(false) && colors->CanEmbedProfile(GetImageCorrection()->GetMode());
}
