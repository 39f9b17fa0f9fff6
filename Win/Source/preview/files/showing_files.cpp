// A stored image becomes the one that the preview shows.

#include <span>
#include <vector>

#include "Win/Cross/Source/colour/icm_color_manager.h"
#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/framework/texts/text_functions.h"
#include "Win/Source/preview/companion_windows.h"
#include "Win/Source/preview/controls/form_controls.h"
#include "Win/Source/preview/device_command.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/preview/tools/crop_tracker.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/frame/main_frame.h"
#include "common/clock.h"
#include "common/scope_exit.h"
#include "engine/devices/scanner/scanner_tiff.h"
#include "engine/foundation/application/application_services.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"

namespace {

// 'Slvn': the file lies inside a camera back.
constexpr std::uint32_t kBankCreator = 0x536C766E;

// Another of the file's settings takes the place of those that the user has changed, as another image does.
bool IsShownWith(CPreviewWindow& form, const CFileSpec& file, std::int16_t settingIndex) {
    const CCaptureFlow& flow = *form.GetCaptureFlow();
    if (!flow.IsCurrentImage(file)) return false;
    // With Alt the user wants the stored settings back.
    if (settingIndex == flow.GetSettingIndex() || IsAltKeyDown()) return true;
    CRawImageFile* listed = form.GetThumbnailHandler()->FindImage(file);
    // A negative index names no particular setting, so the browser's entry decides. With setting 2
    // in use and entry 3 current in the browser, the result is false and ShowImage asks before
    // leaving the changes. A file that the browser does not list counts as shown.
    return settingIndex < 0 && (!listed || listed->GetCurrentIndex() == flow.GetSettingIndex());
}

}  // namespace

void CPreviewWindow::BringMainFrameToFront() {
    CWnd* frame = AfxGetMainWnd();
    const bool isBesideRun = m_isRunShown && (!CWnd::GetForegroundWindow() || IsTypingBesideMainWindow());
    if (!frame || IsFullScreen() || isBesideRun) return;
    // SW_SHOW would leave a minimized window minimized, and SW_RESTORE would shrink a maximized
    // one.
    frame->ShowWindow(frame->IsIconic() ? SW_RESTORE : SW_SHOW);
    frame->SetForegroundWindow();
}

static void ReportPathTooLong(const CString& path) {
    ShowFormMessage(FormatCString("%s \"%s\".\n", GetLocalizedString("Illegal file path", 41949), path));
}

// Only the first path becomes the shown picture. Given two captures and a TIFF, the first capture
// is shown, the second is refreshed in the browser, and the TIFF is named in the message at the
// end.
void CPreviewWindow::OpenFiles(const std::vector<CString>& paths) {
    if (paths.empty()) return;
    // Its next slide would come in the midst of the opening, or take the picture away.
    if (IsFullScreen()) ExitSlideShow();
    const CFileSpec first = MakeFileSpec(paths.front());
    if (first.GetName().empty()) return ReportPathTooLong(paths.front());
    if (!IsQvxFileName(paths.front()))
        OpenTiff(first);
    else if (ShowImage(first))
        SelectShownImage();

    CString unseen;
    for (const CString& path : std::span(paths).subspan(1)) {
        // Tested on each round, since the app may begin to quit during the work, and the handler
        // may be gone then.
        if (IsAppQuitting() || !m_pThumbnailHandler) return;
        const CFileSpec file = m_pThumbnailHandler->FindAsListed(MakeFileSpec(path));
        // A file that the browser does not have yet gets a second chance by being read again. Only
        // when that fails too, or the name is of another kind, does it go into the message.
        const bool isListed = IsQvxFileName(path) && (m_pThumbnailHandler->FindImage(file) ||
                                                      m_pThumbnailHandler->ReadFileAgain(file));
        if (isListed)
            m_pThumbnailHandler->RefreshFile(file, false, false);
        else
            unseen += "\n" + path;
    }
    if (!unseen.IsEmpty())
        ShowFormMessage(GetLocalizedString("One file is shown at a time. These were not opened:", 62210) +
                        unseen);
}

void CPreviewWindow::ShowSelectedImage() {
    // Nobody waits that long for a disk that sleeps: what was clicked and typed meanwhile is for the window
    // where it was done.
    constexpr std::uint64_t longestWait = 1000;
    const std::uint64_t start = GetTickCount64();
    const CWnd* const active = CWnd::GetActiveWindow();
    // The handle is kept rather than the pointer, because the window may be destroyed during the
    // wait. FromHandlePermanent then gives null, where the old pointer would dangle.
    const HWND window = active ? active->m_hWnd : nullptr;
    const ScopeExit goBack([=] {
        CWnd* const former = CWnd::FromHandlePermanent(window);
        // With a start at 5000, an end at 5900 leaves the front window as it is, while one at 6200
        // counts as late.
        const bool isLate = GetTickCount64() - start > longestWait;
        // Not from another program.
        if (former && isLate && CWnd::GetForegroundWindow()) former->SetForegroundWindow();
    });
    if (const CRawImageFile* selected = m_pThumbnailHandler->GetFirstSelected())
        ShowImage(selected->GetFileSpec());
}

bool CPreviewWindow::ShowImage(const CFileSpec& wanted, std::int16_t settingIndex, bool applySetting) try {
    if (IsAppQuitting() || !m_pCaptureFlow || m_pPreview->IsScanRunning()) return false;
    const CFileSpec file = m_pThumbnailHandler->FindAsListed(wanted);
    if (file.GetName().empty()) return false;
    m_pCaptureFlow->FollowMovedImage(file);
    // The question is left out when the file is already shown with the wanted setting, as nothing
    // is left behind then, and when Alt asks for the stored settings of the shown image.
    if (!IsShownWith(*this, file, settingIndex) && !ConfirmLeavingImage()) return false;
    const CWaitCursor wait;
    BringMainFrameToFront();
    // Its disk may have come back.
    m_pCaptureFlow->StoreLeftSettings(&file);
    if (!SwitchToFile(file, settingIndex, applySetting)) {
        ReportNotLoaded(file);
        // Moves the browser's mark from the file that failed back to the image that the capture
        // flow has.
        m_pThumbnailHandler->SetViewCurrentFile(m_pCaptureFlow->GetCurrentImageSpec());
        return false;
    }
    UpdateFromImageSetting(false);
    GetApp()->GetMainFrame()->UpdateSetupSheetICMPage();
    const CFormStateScope updating(*this, kStateKeepView, false);
    m_pPreview->UpdatePreview();
    GetApp()->UpdateHistogramAndExposure();
    // Has to come after SwitchToFile, which clears the history that this setting begins. isFormer
    // tells the two cases apart for the status text: Undo takes back a change, or brings back
    // changes that were left.
    if (const SettingForUndo left = m_pCaptureFlow->FindLeftSetting(); left.setting) {
        m_pPreview->BeginHistoryWith(*left.setting);
        SetMainStatusText(left.isFormer ? kUndoTakesBackChangeText : kUndoBringsChangesText);
    }
    return true;
} catch (...) {
    ReportCommandFailure(__FILE__, __LINE__);
    return false;
}

bool CPreviewWindow::SwitchToFile(const CFileSpec& file, std::int16_t settingIndex, bool applySetting) {
    const CFormStateScope switching(*this, kStateSwitching);
    m_sourceOfShown.reset();
    if (IsAltKeyDown()) {
        // Of the image that is shown already, this brings back the stored settings.
        if (m_pCaptureFlow->IsCurrentImage(file)) m_pCaptureFlow->DropChangedSettings();
        // Not before the drop above, which applies only while the file is still the current image.
        m_pCaptureFlow->ClearCurrentImage();
        SetImageTitle("");
    }
    // Remembered for a failed opening, after which the large view is turned on again if there is
    // still a large image for it.
    const bool hadLargeImage = m_pPreview->IsHiresModeOn();
    m_pPreview->SetHiresMode(false);
    const auto open = [&] { return m_pCaptureFlow->OpenImage(file, settingIndex, applySetting); };
    if (!m_pControls->modeSettings.UseStored(open)) {
        m_pPreview->SetHiresMode(hadLargeImage && HasLargeImage());
        return false;
    }
    // Cleared only after the opening has succeeded, so that a failed one does not cost the user
    // the Undo steps.
    m_pPreview->ClearHistory();
    // The setup list takes the file's settings from the browser's model.
    if (!m_pThumbnailHandler->FindImage(file) && m_pThumbnailHandler->ReadFileAgain(file))
        m_pThumbnailHandler->RefreshFile(file, false, false);
    GetImageData()->SelectImageSource(kSourceFile);
    SelectCropTool();
    FitControlsToFile();
    PresentCurrentFile();
    return true;
}

// A camera's capture can be shown with a scanner connected, and the other way round.
void CPreviewWindow::FitControlsToFile() {
    // Setting up the controls goes by the connected device and can change the display state, so
    // the file's kind is read before it and put back afterwards.
    const DisplayState kind = m_pCaptureFlow->GetDisplayState();
    // No setup is current from here until the last line selects one. A call of
    // ReselectCurrentSetup in between returns at once.
    m_nCurrentSetupId = -1;
    SetState(kStateRefillSetups);
    SetupControlsForDevice(false);
    m_pCaptureFlow->SetDisplayState(kind);
    Companions::SetHistogramPickers(kind == DisplayState::kCapture);
    ReloadSetupList(false);
    SelectControllerSetup(false);
}

// The capture controller has opened it.
void CPreviewWindow::PresentCurrentFile() {
    m_nLastScanKind = ScanKind::kOpenedFile;
    if (HasState(kStateKeepView))
        m_pPreview->UpdateGeometry();
    else
        FitNewImage();
    // The source is read only when the file has not supplied the preview already. If the reading
    // fails, just the reset of the detail views is skipped; title, crop and buttons still follow
    // the file.
    const bool isDrawn =
        m_pCaptureFlow->IsPreviewFromFile() || ReadSourceIntoPreview() <= ScanStatus::kCancelled;
    if (isDrawn) Companions::ResetDetailViews();
    SetImageTitle(m_pCaptureFlow->GetCurrentImageSpec().GetFullPath());
    m_pPreview->SetShowCropTracker(true);
    m_pPreview->GetCropTracker()->UpdateFromCrop();
    m_pPreview->SetHasImage(true);
    m_pPreview->SetHiresMode(HasLargeImage());
    UpdateSaveButtonText();
    UpdateApprovalState();
    ClearProgress();
    Companions::InvalidateTextureWindow();
    GetApp()->UpdateHistogramAndExposure();
}

ScanStatus CPreviewWindow::ReadSourceIntoPreview() {
    const CBusyLock busy;
    CImageData& image = *GetImageData();
    const CScanner& source = *image.GetActiveSource();
    const ViewBits view = m_pPreview->GetViewBits(source.GetSpecPixels(), source.GetSpecLines());
    // OpenTiff and ShowImage catch this and report it as a failed command.
    if (!view.bits) throw std::bad_alloc();
    // The corrected lines go straight into the preview's own memory, rowBytes apart, so no copy is
    // needed afterwards.
    return image.ApplyCorrectionsToPreview(view.bits, view.rowBytes,
                                           std::bind_front(&CPreviewWindow::OnPreviewLinesReady, this));
}

void CPreviewWindow::OnNewImage(std::int32_t settingIndex) {
    if (IsAppQuitting() || !m_pCaptureFlow) return;
    m_pPreview->SetHiresMode(false);
    const auto asked = static_cast<std::int16_t>(settingIndex);
    if (const CImageSetting* setting = m_pCaptureFlow->GetCurrentImageSetting(asked)) {
        const std::int32_t entry =
            asked == CCaptureFlow::kCurrentSetting ? m_pCaptureFlow->GetSettingIndex() : asked;
        // The current setting may have no index among the file's settings. Its setup is then
        // looked for by name, whereas an index of 2 selects kFirstControllerSetupId + 2.
        if (entry < 0)
            SelectSetupByName(setting->GetName(), false, false);
        else
            SelectSetup(kFirstControllerSetupId + entry, true);
    }
    SetState(kStateRefillSetups);
    ReloadSetupList(false);
    GetImageData()->SelectImageSource(kSourceFile);
    PresentCurrentFile();
    m_pPreview->UpdatePreview();
    Companions::ReprocessDetailViews();
    if (!IsFullScreen()) BringWindowToTop();
}

// Shows the small picture of a file that a browser already lists, without opening the file as the
// current image. Files inside a camera back are looked for in the import browser. Until a usable
// thumbnail is at hand, a return of false leaves the former picture in place.
bool CPreviewWindow::DisplayImageFile(const CFileSpec& wanted) try {
    if (IsAppQuitting() || !m_pCaptureFlow) return false;
    // A copy, since the reference may point into state that ForgetShownImage and ReturnToDevice
    // change, and the title is set after them.
    const CFileSpec file = wanted;
    const CThumbnailHandler* model =
        file.GetCreator() == kBankCreator ? Companions::GetImportHandler() : m_pThumbnailHandler.get();
    CRawImageFile* image = model ? model->FindImage(file) : nullptr;
    if (!image) return false;

    std::vector<std::uint8_t> rgb(kThumbnailBytes);
    std::int32_t width = kThumbnailSide;
    std::int32_t height = kThumbnailSide;
    bool fromCache = false;
    const RawFileStatus status =
        image->GetThumbnailImage(width, height, rgb, fromCache, GetApp()->GetColorManager());
    // The call may change width and height, so they are checked against the buffer before use. At
    // three bytes a pixel, 160 by 120 needs 57600. The product is formed in 64 bits, because 40000
    // by 40000 would give 4.8 billion and overflow 32.
    if (status < RawFileStatus::kOK || std::int64_t{3} * width * height > std::ssize(rgb)) return false;
    ForgetShownImage();
    ReturnToDevice();
    SetImageTitle(file.GetFullPath());
    return m_pPreview->ShowEmbeddedPreview(rgb, width, height);
} catch (const std::exception& failure) {
    ShowFormMessage(failure.what());
    return false;
}
