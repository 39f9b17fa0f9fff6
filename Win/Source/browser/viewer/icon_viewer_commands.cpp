// Opening, approving, saving and importing.

#include <algorithm>

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Source/browser/new_file_names.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/browser/viewer/icon_viewer.h"
#include "Win/Source/framework/dialogs/file_dialogs.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/frame/device_notices.h"
#include "Win/Source/shell/tool_windows/tool_windows_lock.h"
#include "common/clock.h"
#include "engine/calibration/edition/raw_import.h"
#include "engine/capture/browser/thumbnail_job_options.h"
#include "engine/capture/flow/capture_flow.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/foundation/streams/unfinished_file.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_description.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "platform/base/file_system.h"
#include "platform/window/desktop.h"

namespace {

// Carries out the viewer's commands on the selected pictures, and the import of a raw TIFF. Most
// commands act through the thumbnail handler, while opening and saving files are passed to the
// main preview window as messages. The image bank has its own branch in several of them, because
// its pictures are opened and loaded by the handler instead. Approving and modifying also leave a
// note in m_lastDeed, from which TellOfLastDeed later explains what Undo can't do.
constexpr std::int32_t kTransferStatusText = 41940;

// The correction is filled in before it is moved into the setting, which owns it from then on; the
// local pointer is null after that.
std::unique_ptr<CImageSetting> MakeInitialSetting() {
    auto correction = std::make_unique<CImageCorrection>();
    CFileSpec profile;
    profile.SetName("Marlo Default");
    correction->SetInputProfile(profile);
    correction->SetEmbedProfile(true);
    auto setting =
        std::make_unique<CImageSetting>(std::move(correction), std::make_unique<CImageDescription>());
    setting->SetName("Initial");
    return setting;
}

// The source is taken by value, so the read-only mark stays on this copy. A source that can't be
// opened returns false before anything is set up for the target.
bool ConvertRawTIFF(CFileSpec source, const CFileSpec& target) {
    source.SetReadOnly(true);
    const std::unique_ptr<CStream> input = gStreamFactory->OpenFileStream(source);
    if (!input->IsOK()) return false;
    const CUnfinishedFile unfinished(target);
    CRawImageFile capture(target);
    capture.InsertSetting(MakeInitialSetting());
    PixelCorrectionHolder correction;
    return ImportBackRawFile(correction, capture, *input, nullptr);
}

}  // namespace

void CIconViewer::OpenSelected() {
    CPreviewWindow* form = GetMainPreviewWindow();
    if (!form || !m_pThumbnailHandler) return;
    // The bank needs no single selection here. SendMessage returns only when the form has handled
    // it, so the form is asked to the front before the image is opened.
    if (IsImageBankShown()) {
        form->SendMessage(kMessageBringToFront);
        return m_pThumbnailHandler->OpenBankImage(true, nullptr);
    }
    if (CountSelected() != 1) return;
    // The focus has to move first, since m_OpenedFile is copied from it. ProcessOpenedCapture
    // later compares that file with the active capture.
    SetFocusIcon(m_pThumbnailHandler->GetFirstSelectedIndex());
    m_OpenedFile = m_FocusFile;
    SetCurrentFile(m_OpenedFile, true, true);
    // Only queued, so the form acts on it when messages next run, not inside this call.
    form->PostMessage(kMessageOpenSelection);
    UpdateWindowButtons();
}

// The selection may be an older one, whose approvals would go without a word.
bool CIconViewer::ConfirmUnapproval() {
    const std::vector<CFileSpec> files = CopySelectedFiles();
    const auto isApproved = [this](const CFileSpec& file) { return m_pThumbnailHandler->IsApproved(file); };
    // The question comes only for a doubtful selection in which every picture is approved: with
    // two approved out of three there is none. The test for empty is needed because all_of is true
    // for an empty list.
    if (!IsSelectionInDoubt() || files.empty() || !std::ranges::all_of(files, isApproved)) return true;
    const int answer =
        ShowMessageBox(FormatText("Pictures that are approved: %i. Do you want to take the approval away?",
                                  {static_cast<int>(files.size())}),
                       MB_YESNO | MB_DEFBUTTON2 | MB_ICONQUESTION);
    // A shot may have taken the selection meanwhile.
    if (answer == IDYES) SelectFiles(files);
    return answer == IDYES;
}

void CIconViewer::ApproveSelected() {
    if (!m_pThumbnailHandler || !ConfirmUnapproval()) return;
    const CWaitCursor wait;
    // The neighbours must be noted before the approval and the sorting can move the picture. With
    // the focus at 4, these are the files at 3 and 5; beyond either end of the list the file is
    // empty.
    const std::int32_t place = CountSelected() == 1 ? GetFocusIndex() : kNoIcon;
    if (place == kNoIcon)
        m_formerPlace = {};
    else
        m_formerPlace = {m_FocusFile, GetIconFileSpec(place - 1), GetIconFileSpec(place + 1)};
    m_pThumbnailHandler->ToggleApproval();
    m_lastDeed = Deed{GetTickCount64(), "Undo doesn't change approvals. Press Approve once more."};
    InvalidateSelectedIcons();
    // Has to follow the toggle, because it looks at the new approval state.
    ProcessOpenedCapture();
    if (!IsImageBankShown()) OnListUpdated(0, 0);
    SortIcons();
    // The picture has kept its index after sorting, so the keys can go on from it and the noted
    // neighbours aren't needed.
    if (GetFocusIndex() == place) m_formerPlace = {};
    if (CPreviewWindow* form = GetMainPreviewWindow()) form->UpdateApprovalState();
}

// For the opened capture that is still in work, when it is left without approval.
void CIconViewer::ProcessOpenedCapture() {
    // Without a capture flow, an active capture or a match with the opened file, the image stays
    // null and nothing is processed.
    const CActiveCapture* capture = GetCaptureFlow() ? GetCaptureFlow()->GetActiveCapture() : nullptr;
    CRawImageFile* image =
        capture && capture->GetFileSpec().IsEqual(m_OpenedFile) ? FindListedFile(m_OpenedFile) : nullptr;
    if (!image || image->IsApproved()) return;
    SetProgressValue(0, m_OpenedFile);
    CThumbnailJobOptions options;
    options.m_bNeutralise = false;
    m_pThumbnailHandler->RunModifyJob(options, image, false);
    InvalidateIcon(FindFileIndex(m_OpenedFile));
}

void CIconViewer::ModifySelected() {
    // When nothing was modified, the note of an earlier deed stays as it was.
    if (m_pThumbnailHandler && m_pThumbnailHandler->ModifySelected())
        m_lastDeed = {GetTickCount64(),
                      "Undo doesn't take back what Modify has done. Settings that it hasn't "
                      "replaced are in each picture's own list."};
}

void CIconViewer::SaveOrLoadSelected() {
    CPreviewWindow* form = GetMainPreviewWindow();
    if (!form || !m_pThumbnailHandler) return;
    if (!IsImageBankShown()) {
        // Fills the handler's work list before the form is told to save.
        CollectSelection();
        form->SendMessage(kMessageSaveFiles, reinterpret_cast<WPARAM>(GetParent()->m_hWnd));
        return;
    }
    // Not busy while the user chooses: shots at the camera are fetched meanwhile.
    const CToolWindowsLock toolWindows;
    // Both locks last until the method returns, and so cover the whole call that loads the images.
    const CDeviceNoticeLock notices;
    // The former parent is put back after loading, so that later dialogs of the handler don't stay
    // tied to this window.
    CWnd* const formerParent = m_pThumbnailHandler->SetDialogParent(GetParent());
    m_pThumbnailHandler->LoadImagesFromBank();
    m_pThumbnailHandler->SetDialogParent(formerParent);
    SetMainStatusText(kTransferStatusText);
}

CFileSpec CIconViewer::MakeNewFileSpec() const {
    if (!m_pThumbnailHandler) return {};
    // Starts with the names that the handler keeps for this folder, to which the listed ones are
    // added below, so that a new name avoids both.
    std::vector<std::string> names = m_pThumbnailHandler->GetKeptNames(m_Location);
    // A search hides files whose numbers are taken all the same.
    if (!m_pThumbnailHandler->GetFilterText().empty())
        return MakeNewFileSpecUnseen(m_Location, GetNewImageName().String(), std::move(names));
    for (std::int32_t index = 0; index < GetIconCount(); ++index)
        names.push_back(GetIconFileSpec(index).GetName());
    // The leading :: is needed: inside this method the plain name would find the member, which
    // takes no arguments.
    return ::MakeNewFileSpec(m_Location, GetNewImageName().String(), names);
}

std::int64_t CIconViewer::GetFreeSpaceKB() const {
    if (IsImageBankShown()) return 0;
    // Whole kilobytes, rounded down: 2047 bytes count as 1.
    return static_cast<std::int64_t>(CApp::GetFreeDiskSpace(m_Location.GetFullPath()) / 1024);
}

void CIconViewer::ImportRawTIFF(CWnd* parent) {
    const auto dialog = CreateFileDialog(OFN_FILEMUSTEXIST, "*.tif", true, "tif",
                                         "RAW Files (*.tif)|*.tif|All Files (*.*)|*.*||", parent);
    if (DoModalWithAppDisabled(dialog.get()) != IDOK) return;
    const CWaitCursor wait;
    // Chosen after the dialog has closed, since the list may change while it is open.
    const CFileSpec target = MakeNewFileSpec();
    if (!ConvertRawTIFF(MakeFileSpec(dialog->GetPathName()), target)) {
        // The name was free a moment ago.
        ::DeleteFile(target.GetFullPath());
        ShowMessageBoxEx(GetLocalizedString("A file read/write operation failed!", 41789), -1, nullptr,
                         MB_ICONERROR, parent);
    }
    // Reads the folder again after a failure too, so the list matches what is on the disk.
    Refresh();
}
