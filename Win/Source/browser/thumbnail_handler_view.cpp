// What the browser's model tells its view, its window and the preview.

#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Cross/Source/windows/progress_pc.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/browser/viewer/icon_viewer.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/preview/device_command.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "engine/capture/flow/capture_flow.h"
#include "engine/foundation/application/application_services.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"

namespace {

constexpr UINT kFreeSpace = 1677;
constexpr UINT kImageCount = 1678;
constexpr UINT kFreeSpaceLabel = 2131;

// The preview's timer takes the rendering up again when nothing is busy any more.
class CPreviewHold {
public:
    explicit CPreviewHold(CIconViewer* view) : m_view(view) {
        if (CPreview* preview = GetPreview()) preview->StopRendering();
        if (m_view) m_wasBusy = m_view->SetBusy(true);
    }
    ~CPreviewHold() {
        if (m_view) m_view->SetBusy(m_wasBusy);
    }
    CPreviewHold(const CPreviewHold&) = delete;
    CPreviewHold& operator=(const CPreviewHold&) = delete;

private:
    const CDeviceCommand m_command;
    // A box would keep the photographer's next pictures waiting.
    const CNoticesForLater m_notices{ShowNoticesSoon};
    CIconViewer* const m_view;
    bool m_wasBusy = false;
};

}  // namespace

CWnd* CThumbnailHandlerPC::GetBrowserWindow() const {
    return m_pView && m_pView->m_hWnd ? m_pView->GetParent() : nullptr;
}

CThumbnailHandlerPC* CThumbnailHandlerPC::GetFolderHandler() const {
    const CCaptureFlow* flow = GetCaptureFlow();
    return flow ? dynamic_cast<CThumbnailHandlerPC*>(flow->GetThumbnailHandler()) : nullptr;
}

void CThumbnailHandlerPC::RefreshFile(const CFileSpec& changedFile, bool redrawOnly, bool changed) {
    const CFileSpec file = changedFile;
    if (m_pView) {
        // The folder watch may have listed a new file before it was finished, within the same second.
        m_pView->AddOrRefreshFile(file, redrawOnly, true);
    } else if (!redrawOnly) {
        ReadFileAgain(file);
    }
    UpdateInfoWindowImage(file);
}

bool CThumbnailHandlerPC::IsFromElsewhere(const CFileSpec& file) const {
    return m_pView && m_pView->IsFromElsewhere(file);
}

void CThumbnailHandlerPC::RefreshBrowser() {
    if (m_pView) m_pView->Refresh();
}

CFileSpec CThumbnailHandlerPC::GetCurrentIconFileSpec() const {
    const CRawImageFile* image =
        m_pView ? FindImage(m_pView->GetCurrentFile(), ImageList::kVisible) : nullptr;
    return image ? image->GetFileSpec() : CFileSpec();
}

bool CThumbnailHandlerPC::SetViewCurrentFile(const CFileSpec& file) {
    if (m_pView) return m_pView->SetCurrentFileAndShow(file);
    return false;
}

void CThumbnailHandlerPC::SetProcessingProgress(std::int16_t progress, const CFileSpec& file) {
    if (m_pView) return m_pView->SetProgressValue(progress, file);
    if (CRawImageFile* image = FindImage(file)) image->SetProcessingProgress(progress);
}

void CThumbnailHandlerPC::InvalidateIcon(const CFileSpec& file) {
    if (m_pView) m_pView->InvalidateIcon(FindImageIndex(file, ImageList::kVisible));
}

void CThumbnailHandlerPC::RefreshView() {
    if (m_pView) m_pView->OnReadIconsDone();
}

void CThumbnailHandlerPC::UpdateControls() {
    if (!m_pView) return;
    m_pView->UpdateLayout(true);
    m_pView->UpdateWindowButtons();
}

void CThumbnailHandlerPC::UpdateStatus() {
    CWnd* window = GetBrowserWindow();
    if (!window) return;
    const bool isBank = IsBankHandler() || m_bBankWindow || GetCamera();
    const FreeSpaceText space = DescribeFreeSpace(isBank ? 0 : GetFreeSpaceKB() << 10);
    DlgItemSetInt(window, kImageCount, GetImageCount());
    if (!isBank) DlgItemSetText(window, kFreeSpaceLabel, space.label);
    DlgItemSetText(window, kFreeSpace, space.size);
}

std::unique_ptr<CProgress> CThumbnailHandlerPC::CreateProgress() try {
    return std::make_unique<CProgressPC>(-1, ForwardBatchScanPosition, GetDialogParent());
} catch (const std::exception&) {
    return nullptr;
}

std::shared_ptr<void> CThumbnailHandlerPC::HoldPreview() {
    // The files of a transfer appear in the other browser too.
    const CThumbnailHandlerPC* folder = GetFolderHandler();
    return std::make_shared<CPreviewHold>(folder ? folder->m_pView : m_pView);
}

void CThumbnailHandlerPC::FetchPicturesOfCamera() {
    CPreviewWindow* const form = GetMainPreviewWindow();
    constexpr int mostPictures = 4;
    for (int picture = 0; picture < mostPictures && form && !IsAppQuitting(); ++picture) {
        const BackStatus status = form->PollDeviceStatus();
        form->HandleDeviceStatus(status);
        if (status != BackStatus::kImageWaiting) break;
    }
}

void CThumbnailHandlerPC::ReloadShownImage() {
    CPreview* preview = GetPreview();
    if (preview) preview->SetHiresMode(false);
    CThumbnailHandler::ReloadShownImage();
    if (!preview) return;
    preview->UpdatePreview(0, false, false);
    GetCaptureFlow()->RefreshDetailViews();
}
