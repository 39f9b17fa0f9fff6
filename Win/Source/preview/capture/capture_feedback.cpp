// What the form does while a picture arrives or is processed in the background: the capture controller's
// callbacks, the progress in the status bar, and the poll for the full-size image.

#include <cmath>

#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Cross/Source/windows/rect_conversion.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/preview/companion_windows.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/preview/tools/crop_tracker.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/frame/main_frame.h"
#include "common/scoped_value.h"
#include "engine/foundation/application/application_services.h"
#include "engine/pipeline/view/image_converter_offscreen.h"

namespace {

// Empty for what needs no message.
CString GetProcessingErrorText(PendingStatus status) {
    switch (status) {
        case PendingStatus::kNoProcessor:
            return GetLocalizedString("Image error!", 41793);
        case PendingStatus::kNoMemory:
            return GetLocalizedString("Not enough temporary memory!", 41794);
        case PendingStatus::kNotWritten:
            return GetLocalizedString("Not enough disk space.", 41795);
        case PendingStatus::kLightChanged:
            return GetLocalizedString("Light changed during multi shot!", 41796);
        // No text for this one: ReportProcessingError then stays silent, but CheckFullReady still
        // clears the progress and updates the buttons.
        case PendingStatus::kMoved:
            return {};
        case PendingStatus::kNotLoaded:
            return GetLocalizedString("Image not loaded!", 41797);
        case PendingStatus::kCancelled:
            return GetLocalizedString("Image cancelled!", 41798);
        default:
            // A status without a text of its own is shown with its number, so that the user can at
            // least report it.
            return FormatText("%s: %d", {GetLocalizedString("Create full image error code", 41799),
                                         static_cast<int>(status)});
    }
}

// One box at a time: the idle handler goes on while it is open.
void ReportProcessingError(PendingStatus status) {
    static bool isShown = false;
    const CString text = GetProcessingErrorText(status);
    // An error that comes while the box is open is dropped, not kept for later.
    if (isShown || text.IsEmpty()) return;
    const ScopedValue shown(isShown, true);
    ShowFormMessage(text);
}

}  // namespace

// --- The picture as it arrives ---

void CPreviewWindow::FitNewImage() {
    m_pPreview->UpdateGeometry();
    m_pPreview->FitToPage();
    ShowZoomPercent();
}

// The user's zoom stays from one picture to the next, as long as they have the same size.
void CPreviewWindow::FollowImageSize() {
    const CRect before = m_pPreview->GetOffScreenRect();
    // Both this and the old rectangle have to be read before UpdateGeometry, which may change
    // them. With no image there is no zoom worth keeping, so that counts as fitted.
    const bool wasFitted = m_pPreview->IsFitted() || !m_pPreview->HasImage();
    m_pPreview->UpdateGeometry();
    // A picture of 800 x 600 after another of 800 x 600 keeps a zoom the user has chosen; one of
    // 600 x 800 is fitted to the page again.
    if (wasFitted || m_pPreview->GetOffScreenRect() != before) m_pPreview->FitToPage();
    ShowZoomPercent();
}

// The view has to follow the size of the new picture before its bits are handed out. While the
// program quits the caller gets an empty ViewBits and must cope with that.
ViewBits CPreviewWindow::GetPreviewBits(std::int32_t width, std::int32_t height) {
    if (IsAppQuitting()) return {};
    FollowImageSize();
    return m_pPreview->GetViewBits(width, height);
}

void CPreviewWindow::OnPreviewLinesReady(std::int32_t first, std::int32_t last) {
    if (!IsAppQuitting()) m_pPreview->InvalidateScanLines(first, last);
}

void CPreviewWindow::OnCaptureLines(std::int32_t firstRow, std::int32_t rowCount, std::int32_t width,
                                    const std::uint16_t* pixels) {
    // A picture of another size has no crop.
    if (firstRow == 0) m_pPreview->GetCropTracker()->UpdateFromCrop();
    m_pCaptureFlow->OnCaptureLines(firstRow, rowCount, width, pixels);
    // A call without pixels still goes to the capture flow first. Only then are histogram and
    // exposure refreshed, and not for a single shot.
    if (!pixels && GetImageDescription()->GetCaptureType() != CaptureType::kSingleShot)
        GetApp()->UpdateHistogramAndExposure();
}

void CPreviewWindow::OnCaptureEvent(CaptureEvent event) {
    if (event == CaptureEvent::kNewImage) OnNewImage(CCaptureFlow::kCurrentSetting);
    if (event == CaptureEvent::kImageReloaded) FollowControllerSetup(CCaptureFlow::kCurrentSetting);
    if (event == CaptureEvent::kApprovalChanged) UpdateApprovalState();
}

// ScanFramesInto hands this to the capture flow, which calls it during a run over several frames.
// The picture of the former frame is cleared before the next one is selected.
void CPreviewWindow::OnScanEvent(ScanEvent event, FrameId frameId) {
    if (IsAppQuitting()) return;
    switch (event) {
        case ScanEvent::kFrameChanged:
            m_pPreview->ClearPictures(true);
            ResetCrop();
            SelectFrame(frameId);
            ShowZoomPercent();
            break;
        case ScanEvent::kScanStarts:
            SetCaptureMode(false);
            m_pPreview->GetCropTracker()->UpdateFromCrop();
            FitNewImage();
            m_pPreview->ClearPictures(true);
            m_pThumbnailHandler->SetSelected(CThumbnailHandler::kAllImages, false);
            m_pThumbnailHandler->UpdateControls();
            break;
        case ScanEvent::kFrameSaved:
            // By now the flow's current image is the file just saved, so the browser selection and
            // the title both come from it.
            SelectInBrowser(m_pCaptureFlow->GetCurrentImageSpec());
            SetImageTitle(m_pCaptureFlow->GetCurrentImageSpec().GetFullPath());
            UpdateFocusIndicator();
            break;
    }
}

// A negative fraction clears the bar, and the text isn't read then. Otherwise 0 to 1 is shown as a
// percentage and the text must not be null: an empty one stands for processing and brings the file
// name, any other is shown as it is.
void CPreviewWindow::ShowProgress(const char* text, double fraction) {
    if (!m_pCaptureFlow || IsAppQuitting()) return;
    CSbEx& statusBar = GetApp()->GetMainFrame()->GetStatusBar();
    if (fraction < 0) return statusBar.SetProgress("", 100, true, -1);

    // Rounded, not cut off: 0.426 gives 43. A capture at 0.004 gives 0, so its text stands without
    // a number and the bar is at 1.
    const auto percent = static_cast<int>(std::lround(fraction * 100));
    const CFileSpec& file = m_pCaptureFlow->GetCurrentImageSpec();
    const std::string name = file.IsTempFile() ? GetLocalizedString("Preview", 41753) : file.GetName();
    if (!*text) {
        return statusBar.SetProgress(
            FormatText("%s %i%% : %s", {GetLocalizedString(" Processing", 41545), percent, name.c_str()}),
            100, false, percent);
    }
    // A capture may have to wait before it begins; the pane would be empty at 0.
    statusBar.SetProgress(percent > 0 ? FormatText("%s%i%%", {text, percent}) : CString(text), 100, false,
                          std::max(percent, 1));
}

// --- The full-size image ---

bool CPreviewWindow::HasLargeImage() const {
    const CCaptureFlow& flow = *m_pCaptureFlow;
    // The large copy counts only if it belongs to the picture that is shown and nothing is still
    // working on it. The flow must exist, which is not checked here.
    return IsTiffSourceActive() && flow.IsCurrentImage(flow.GetLoadedImageSpec()) &&
           !flow.IsCurrentUnprocessed() && !flow.IsFullImageReaderRunning() && !flow.GetLargeCopy().empty();
}

// Polled again and again. While a modal dialog is open ProcessPending isn't called at all, so
// pending work waits for a later poll.
PendingStatus CPreviewWindow::CheckFullReady() {
    if (!m_pCaptureFlow || IsModalDialogOpen()) return PendingStatus::kNothing;
    const PendingStatus status = m_pCaptureFlow->ProcessPending();
    if (status == PendingStatus::kNothing) return status;

    // Copying is a step on the way, neither a result to draw nor an error to report.
    if (status == PendingStatus::kImageReady || status == PendingStatus::kReaderEnded)
        ShowLargeImage();
    else if (status != PendingStatus::kCopying)
        ReportProcessingError(status);
    // Asked again here, as the program may have begun to quit while the error box was open. When
    // the reader has ended, progress and buttons stay as they are.
    if (IsAppQuitting() || status == PendingStatus::kReaderEnded) return status;
    ClearProgress();
    m_pPreview->ShowStatusMessage(0);
    if (status != PendingStatus::kCopying) UpdateSaveAndCaptureButtons();
    return status;
}

void CPreviewWindow::ShowLargeImage() {
    if (!m_pPreview->HasImage()) return;
    // Without a usable large copy the preview is just drawn again in the mode it has.
    if (HasLargeImage()) {
        FollowImageSize();
        m_pPreview->SetHiresMode(true);
    }
    m_pPreview->UpdatePreview(0, false, false);
}

NeutralizeResult CPreviewWindow::SetCameraGain(double x, double y, NeutralGains& gains,
                                               NeutralGains& formerGains, bool detectChart) {
    if (!m_pCaptureFlow) return NeutralizeResult::kFailed;
    m_pPreview->SetHiresMode(false);
    const NeutralizeResult result = m_pCaptureFlow->SetCameraGain(gains, formerGains, detectChart, x, y);
    // Also after a failure, which may have drawn into the picture.
    m_pPreview->UpdatePreview(0, false, false);
    // Results from kOK upwards count as success. Below that the buttons, the histogram and the
    // companion windows are left alone, and the detail picker stays.
    if (result < NeutralizeResult::kOK) return result;
    UpdateSaveAndCaptureButtons();
    GetApp()->UpdateHistogramAndExposure();
    LeaveDetailPicker();
    Companions::OnCameraGainChanged();
    return result;
}

void CPreviewWindow::RenderRawPreview(const std::uint16_t* rows, CSize size, const CBitMap32Buffer* mask,
                                      CImageDIB& target, const CRect& region) {
    // Repeats UpdateRect as a public member, so that it can be called directly below.
    struct Converter : CImageConverterOffscreen {
        using CImageConverterOffscreen::CImageConverterOffscreen;
        using CImageConverterOffscreen::UpdateRect;
    };
    // Has to come before the conversion, which works with the same image data.
    GetImageData()->PrepareCorrections();
    Converter converter(*GetImageData());
    converter.SetSource({0, 0, size.cx, size.cy}, rows);
    converter.SetDestination(ToCXRect(target.GetRect()), static_cast<std::int32_t>(target.GetRowBytes()),
                             target.GetBits(), mask);
    // Draws only this region of the target, so source and destination must be set by now.
    converter.UpdateRect(ToCXRect(region));
}
