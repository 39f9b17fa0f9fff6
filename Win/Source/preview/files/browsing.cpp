// Stepping through the browser's images, and deleting them.

#include <algorithm>
#include <optional>

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/browser/viewer/exact_file.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/framework/dialogs/recycle_files_dialog.h"
#include "Win/Source/preview/companion_windows.h"
#include "Win/Source/preview/controls/form_controls.h"
#include "Win/Source/preview/files/tiff_settings.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "engine/capture/browser/late_progress.h"
#include "engine/capture/task_servers/task_server_save_from_qvx.h"
#include "engine/foundation/application/application_services.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"

namespace {

// Both last from one deletion to the next.
DeleteMode deleteMode = DeleteMode::Recycle;
CRect deleteDialogRect;

std::optional<std::int32_t> GetStep(UINT key) {
    switch (key) {
        case VK_LEFT:
            return -1;
        case VK_RIGHT:
            return 1;
        case VK_UP:
            return -Companions::GetBrowserColumnCount();
        case VK_DOWN:
            return Companions::GetBrowserColumnCount();
        default:
            return std::nullopt;
    }
}

}  // namespace

bool CPreviewWindow::StepImage(std::int32_t index, UINT key, bool carrySettingsOver) {
    if (IsAppQuitting() || !m_pCaptureFlow) return false;
    // A size that is still being typed is meant for the picture that is left.
    m_pControls->outputSize.CommitPendingEdit();
    if (index == -1) {
        const std::optional<std::int32_t> step = GetStep(key);
        if (!step) return false;
        const std::int32_t current = FindCurrentImage();
        const bool showsTemporary = m_pCaptureFlow->GetCurrentImageSpec().IsTempFile();
        index = current == CThumbnailHandler::kNoImage || showsTemporary ? 0 : current + *step;
    }
    const std::int32_t count = m_pThumbnailHandler->GetImageCount();
    index = index >= count ? 0 : index < 0 ? count - 1 : index;
    const CRawImageFile* image = m_pThumbnailHandler->GetImage(index);
    if (!image) return false;
    // Storing the changes of the shown image may replace the browser's objects.
    const CFileSpec file = image->GetFileSpec();
    const CRawImageFile* const selected = m_pThumbnailHandler->GetFirstSelected();
    const bool isSelectionShown =
        m_pThumbnailHandler->CountSelected() == 1 && selected &&
        (m_pCaptureFlow->IsCurrentImage(selected->GetFileSpec()) || !m_pCaptureFlow->IsCurrentImageReal());
    if (!ConfirmLeavingImage()) return false;

    const CWaitCursor wait;
    // Settings that are carried over belong to the shown image until the other one is there.
    if (!carrySettingsOver) ForgetShownImage();
    // The picture may have something to tell that matters more.
    SetMainStatusText(41937);
    ShowImage(file, CCaptureFlow::kCurrentSetting, !carrySettingsOver);
    // Who looks through the pictures means the one on the screen with the browser's commands too.
    if (isSelectionShown) SelectShownImage();
    ShowSlidePosition(index, count);
    return true;
}

void CPreviewWindow::SelectShownImage() {
    const std::int32_t shown = FindCurrentImage();
    if (shown < 0) return;
    m_pThumbnailHandler->SetSelected(CThumbnailHandler::kAllImages, false);
    m_pThumbnailHandler->SetSelected(shown, true);
    m_pThumbnailHandler->UpdateControls();
}

std::int32_t CPreviewWindow::FindCurrentImage() const {
    return m_pThumbnailHandler->FindImageIndex(m_pCaptureFlow->GetCurrentImageSpec(), ImageList::kVisible);
}

bool CPreviewWindow::ConfirmLeavingImage() {
    CString loss = DescribeTiffLoss();
    const bool isTiff = !loss.IsEmpty();
    if (!isTiff) {
        if (m_pCaptureFlow->StoreChangedSettings()) return true;
        // They get there when it is back, and the exit asks.
        if (!m_pCaptureFlow->IsDiskOfShownThere()) return KeepChangesForLater(), true;
        loss = GetLocalizedString("The changed settings could not be saved in the image's file:", 64516) +
               ("\n" + m_pCaptureFlow->GetCurrentImageSpec().GetFullPath() + "\n");
    }
    if (ShowMessageBox(loss + GetLocalizedString("Do you want to discard them?", 64519),
                       MB_YESNO | MB_DEFBUTTON2) != IDYES) {
        // The browser has marked the other one already.
        m_pThumbnailHandler->SetViewCurrentFile(m_pCaptureFlow->GetCurrentImageSpec());
        return false;
    }
    if (isTiff) {
        // The answer may have been a letter of a text that was being typed.
        KeepTiffChanges(true);
        SetSavedTiffSetting(CopyOutputSettingsOfTiff());
    }
    m_pCaptureFlow->DropChangedSettings();
    return true;
}

void CPreviewWindow::ForgetShownImage() {
    m_pCaptureFlow->LeaveCurrentImage();
    m_pCaptureFlow->StopFullImageReader();
    m_pPreview->SetHiresMode(false);
    m_pPreview->ShowStatusMessage(0);
    const DisplayState mode = m_pCaptureFlow->GetDisplayState();
    m_pCaptureFlow->ClearCurrentImage();
    m_pCaptureFlow->SetDisplayState(mode);
    m_pPreview->SetHasImage(false);
}

void CPreviewWindow::DeleteSelectedImages() {
    if (!m_pCaptureFlow || !m_pCaptureFlow->IsCurrentImageReal()) return;
    // A picture from another folder isn't listed.
    const std::int32_t position = std::max(FindCurrentImage(), 0);
    const CFileSpec shown = m_pCaptureFlow->GetCurrentImageSpec();
    if (m_pCaptureFlow->IsShownPictureReplaced()) return ShowErrorMessage(DescribeReplacedPicture(shown));
    CThumbnailHandler::FollowedFiles followed(*m_pThumbnailHandler, {shown});
    std::vector<CString> paths{shown.GetFullPath()};
    const std::optional<FileInformation> before = FindExactFile(paths.front());
    // A client's picture may have taken the place of the one that the user means.
    const bool mayAssume = !m_isTakenForClient || !m_pCaptureFlow->IsImageJustTaken();
    if (!(MayDeleteUnasked(deleteMode) && mayAssume) &&
        !RunRecycleFilesDialog(deleteDialogRect, paths, this, deleteMode))
        return;
    const CFileSpec file = followed.files.front();
    if (IsAnotherFileNow(file.GetFullPath(), before) || !followed.DropReplaced().empty())
        return ShowErrorMessage(DescribeReplacedPicture(file));
    // A new capture may have come during the question, and stays.
    const bool isStillShown = m_pCaptureFlow->IsCurrentImage(file);
    RefreshAfterDelete(&file, deleteMode == DeleteMode::Recycle);
    // It may not have been possible to delete it.
    if (IsAppQuitting() || !isStillShown || m_pCaptureFlow->IsCurrentImage(file)) return;
    const std::int32_t count = m_pThumbnailHandler->GetImageCount();
    if (count > 0) ShowImageAt(std::min(position, count - 1));
}

CString CPreviewWindow::DescribeReplacedPicture(const CFileSpec& file) {
    return "The shown picture is no longer in its file, which has another one now:\n" +
           CString(file.GetFullPath());
}

void CPreviewWindow::RefreshAfterDelete(const CFileSpec* file, bool movedToRecycleBin) {
    if (IsAppQuitting() || !m_pCaptureFlow) return;
    ClearProgress();
    LeaveDetailPicker();
    std::vector<CFileSpec> files;
    if (file) files.push_back(*file);
    while (!file && !m_pThumbnailHandler->GetWorkList().empty())
        files.push_back(m_pThumbnailHandler->PopWorkListFile());

    const CFileSpec shown = m_pCaptureFlow->GetCurrentImageSpec();
    {
        std::shared_ptr<void> hold;
        CLateProgress progress("Deleting images", files.size(), [&] {
            hold = m_pThumbnailHandler->HoldPreview();
            return m_pThumbnailHandler->CreateProgress();
        });
        std::size_t done = 0;
        for (; done < files.size() && progress.BeginItem(done, files[done].GetDisplayName(false)); ++done)
            RemoveImageFile(files[done], movedToRecycleBin);
        // What the user has kept by a Stop.
        files.resize(done);
    }
    // Those that are left could not be deleted. The shown one may lie in another folder than the listed ones.
    std::erase_if(files, [](const CFileSpec& file) { return !FileOrFolderExists(file.GetFullPath()); });
    const auto isShown = [&](const CFileSpec& file) { return file.IsEqual(shown); };
    // It is shown again, with the settings that the user has given it.
    const bool isKept = !m_pPreview->HasImage() && std::ranges::any_of(files, isShown) &&
                        ShowImage(shown, CCaptureFlow::kCurrentSetting, false);
    if (!isKept && !m_pPreview->HasImage()) ReturnToDevice();
    OnImagesRemoved();
    const auto isInUse = [&](const CFileSpec& file) {
        return IsSaveSource(m_pCaptureFlow->GetTaskManager(), file);
    };
    if (std::ranges::any_of(files, isInUse))
        ReportImagesInUse();
    else if (!files.empty())
        ReportUndeletedImages(movedToRecycleBin ? DeleteMode::Recycle : DeleteMode::Permanent);
}

void CPreviewWindow::ForgetDeletedFile(const CFileSpec& file) {
    if (!m_pCaptureFlow) return;
    StopDeveloping(file);
    if (m_pCaptureFlow->IsCurrentImage(file) && m_pCaptureFlow->StoreChangedSettings()) {
        ClearProgress();
        LeaveDetailPicker();
        CloseShownImage();
    }
    m_pThumbnailHandler->RemoveImage(file);
}

void CPreviewWindow::OnImagesRemoved() {
    m_pThumbnailHandler->UpdateControls();
    Companions::RefreshBrowserLists(nullptr);
    UpdateSaveAndCaptureButtons();
}

void CPreviewWindow::RemoveImageFile(const CFileSpec& file, bool toRecycleBin) {
    if (IsSaveSource(m_pCaptureFlow->GetTaskManager(), file)) return;
    // Somebody has moved it away. The user's changes can still follow it.
    if (!FileOrFolderExists(file.GetFullPath())) return ForgetDeletedFile(file);
    // The user may take it out of the recycle bin again.
    if (toRecycleBin && m_pCaptureFlow->IsCurrentImage(file))
        m_pCaptureFlow->StoreChangedSettingsIfPossible();
    ReleaseImageFile(file);
    const CString paths[] = {file.GetFullPath()};
    if (toRecycleBin)
        m_pThumbnailHandler->DeleteFilePathsToRecycleBin(paths);
    else
        m_pCaptureFlow->RemoveFile(file);
}

void CPreviewWindow::ReleaseImageFile(const CFileSpec& file) {
    StopDeveloping(file);
    if (!m_pCaptureFlow->IsCurrentImage(file)) return;
    m_pCaptureFlow->DropChangedSettings();
    CloseShownImage();
}

// What becomes of it would be written into whichever file has the name by then.
void CPreviewWindow::StopDeveloping(const CFileSpec& file) {
    m_pCaptureFlow->WaitIfCapturing(file);
    const CActiveCapture* developed = m_pCaptureFlow->GetActiveCapture();
    if (developed && developed->GetFileSpec().IsEqual(file)) m_pCaptureFlow->DeleteActiveCapture();
}

void CPreviewWindow::CloseShownImage() {
    ForgetShownImage();
    m_pPreview->ClearPictures(true);
}

void CPreviewWindow::SelectInBrowser(const CFileSpec& file) {
    const std::int32_t index = m_pThumbnailHandler->FindImageIndex(file, ImageList::kVisible);
    const bool isHidden = index == CThumbnailHandler::kNoImage;
    if (isHidden && !m_pThumbnailHandler->FindImage(file)) return;
    // Also when a search hides the new one: the next command must not go to an older one in its place.
    if (!Companions::DoesBrowserKeepSelection()) {
        m_pThumbnailHandler->SetSelected(CThumbnailHandler::kAllImages, false);
        if (!isHidden) m_pThumbnailHandler->SetSelected(index, true);
        m_pThumbnailHandler->UpdateControls();
    }
    if (isHidden) return;
    m_pThumbnailHandler->SetViewCurrentFile(file);
    Companions::ScrollBrowserTo(file);
}
