// The Import window's commands that fetch images from a back: Load, and opening one.

#include "Win/Cross/Source/diagnostics/exception_report.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Cross/Source/windows/progress_pc.h"
#include "Win/Source/browser/bank/load_solvane_images.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/browser/viewer/icon_viewer.h"
#include "Win/Source/browser/window/icon_window.h"
#include "Win/Source/browser/window/name_hold.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/preview/companion_windows.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/shell/app.h"
#include "engine/capture/flow/capture_flow.h"
#include "engine/foundation/application/application_services.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "platform/base/volume.h"
#include "platform/window/desktop.h"

namespace {

constexpr UINT kSearchField = 1014;

// Lives as long as the program, so the dialog opens with the last choice. With nothing selected,
// LoadImagesFromBank puts kApproved in its place.
JobScope lastTransferScope = JobScope::kSelected;

// Whoever has loaded pictures there would format the card with them. The user's own disk is none.
bool IsOnCard(const CString& folder, const CString& source) {
    // Each path starts with an empty string, so without this line any folder would count as lying
    // on the card.
    if (source.IsEmpty()) return false;
    const CString card = GetVolumeRoot(source);
    return folder.String().starts_with(source.String()) ||
           (GetVolumeRoot(folder) == card && GetVolumeRoot(CPreferencesPC::GetUserLinksIniPath()) != card);
}

}  // namespace

void CThumbnailHandlerPC::LoadImagesFromBank() {
    if (CountSelected() == 0) lastTransferScope = JobScope::kApproved;
    if (!m_pView) return;
    CLoadSolvaneImages dialog(lastTransferScope, GetDialogParent());
    if (DoModalWithAppDisabled(&dialog) != IDOK) return;
    const TransferOptions options = dialog.GetOptions();
    // Stored before the checks below, so the choice is offered again even when one of them ends
    // the command.
    lastTransferScope = options.scope;
    // Its images are not loaded again.
    const CThumbnailHandlerPC* const folder = GetFolderHandler();
    if (folder && folder->m_pView) folder->m_pView->WaitForFolder();
    // The folder's place matters only when the source files are to be deleted. Without that,
    // loading onto the same card is let through.
    if (options.deleteAfter && folder &&
        IsOnCard(folder->GetCurrentFolder().GetFullPath(), GetCurrentFolder().GetFullPath())) {
        ShowMessageBox(
            GetLocalizedString("New images go onto this card, too. Please choose another folder in "
                               "Thumbnails before you have the card's files deleted.",
                               62240));
        return;
    }
    // Finding nothing has two causes with a text for each. If the approved images give nothing but
    // all images would, only the approval is lacking; otherwise there is nothing new at all.
    if (!HasImagesToTransfer(options.scope)) {
        // Nobody shall take them for loaded, and empty the card.
        const bool lacksApproval =
            options.scope == JobScope::kApproved && HasImagesToTransfer(JobScope::kAll);
        ShowMessageBox(
            lacksApproval ? "None of the images that are still to be loaded is approved."
                          : GetLocalizedString("There is nothing to load. Images that the folder has already "
                                               "are not loaded again.",
                                               64518));
        return;
    }
    Transfer(options, GetBrowserWindow());
}

// Gives what TransferFromImageBank reports, or false after an exception, which is reported here
// and goes no further. The controls of both handlers are updated after a failure too, but not when
// the application is quitting.
bool CThumbnailHandlerPC::Transfer(const TransferOptions& options, CWnd* parent) {
    // A back hands out no images while it sends video.
    Companions::CloseLiveVideo();
    bool transferred = false;
    // What stands on the screen must not keep the next images waiting, nor the photographer's.
    const CNoticesForLater notices(ShowNoticesSoon);
    try {
        const CWaitCursor wait;
        // The progress and the name hold live inside the try block, so both have ended before the
        // catch block reports an error.
        CProgressPC progress(-1, ForwardBatchScanPosition, parent);
        const CNameHold name(true);
        transferred = TransferFromImageBank(options, progress);
        progress.End();
    } catch (...) {
        ReportCurrentException(__FILE__, __LINE__);
    }
    if (IsAppQuitting()) return false;
    if (CThumbnailHandlerPC* folder = GetFolderHandler()) folder->UpdateControls();
    UpdateControls();
    UpdateStatus();
    return transferred;
}

// Loads the selected images and, when display is set and exactly one is selected, shows the stored
// copy. Until the copy is there its thumbnail stands in the preview; if it never comes, the former
// picture is shown again.
void CThumbnailHandlerPC::OpenBankImage(bool display, CWnd* parent) {
    CThumbnailHandlerPC* folder = GetFolderHandler();
    CPreviewWindow* form = GetMainPreviewWindow();
    if (folder && folder->m_pView) folder->m_pView->WaitForFolder();
    const CRawImageFile* first = GetFirstSelected();
    if (!first || !folder || !form) return;
    const bool opens = display && CountSelected() == 1;
    // The identity and the date are copied because the stored copy is looked up by them after the
    // transfer, when the pointer to the selected image is no longer used.
    const std::uint64_t identity = first->GetCaptureIdentity();
    const CDateTime captured = first->GetCaptureDate();
    const CFileSpec formerImage = GetCaptureFlow()->GetCurrentImageSpec();

    // The new files shall be seen.
    folder->SetFilterText("");
    DlgItemSetText(folder->GetBrowserWindow(), kSearchField, "");
    // The thumbnail stands for the image until that has arrived.
    const bool isNew = display && !IsInFolder(*first);
    const CFileSpec newImage = first->GetFileSpec();
    // A user who wants to stay with the shown image ends the command here, before anything is
    // loaded.
    if (isNew && !form->ConfirmLeavingImage()) return;
    const bool showsThumbnail = isNew && form->DisplayImageFile(newImage);
    const bool transferred = Transfer({.scope = JobScope::kSelected}, parent ? parent : GetBrowserWindow());
    if (IsAppQuitting()) return;

    const CRawImageFile* image = opens && transferred ? folder->FindTransferred(identity, captured) : nullptr;
    if (image) {
        folder->SetSelected(kAllImages, false);
        // The index counts visible images only, which is why the filter had to be emptied first.
        folder->SetSelected(folder->FindImageIndex(image->GetFileSpec(), ImageList::kVisible), true);
        if (folder->m_pView) folder->m_pView->Invalidate();
        folder->UpdateControls();
        form->ShowImage(image->GetFileSpec());
    } else if (showsThumbnail && (formerImage.GetName().empty() || !form->ShowImage(formerImage))) {
        // The thumbnail is still on the screen, but there is neither a stored image nor a former
        // one that could be shown. The preview is therefore emptied.
        form->SetImageTitle("");
        // The next capture would take it for a picture without a crop.
        form->GetPreview()->SetHasImage(false);
        form->GetPreview()->ClearPictures(true);
    }
}
