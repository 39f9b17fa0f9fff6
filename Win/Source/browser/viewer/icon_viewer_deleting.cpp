// Deleting the selected images.

#include <algorithm>
#include <map>
#include <set>
#include <tuple>

#include "Win/Cross/Source/files/recycle_files.h"
#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/browser/viewer/exact_file.h"
#include "Win/Source/browser/viewer/icon_viewer.h"
#include "Win/Source/framework/dialogs/question_dialogs.h"
#include "Win/Source/framework/dialogs/recycle_files_dialog.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview_window.h"
#include "common/clock.h"
#include "engine/camera/storage/image_directory.h"
#include "engine/capture/task_servers/task_server_save_from_qvx.h"
#include "engine/foundation/application/application_services.h"
#include "engine/rawfiles/capture_file/capture_date.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"

namespace {

// Both viewers share them for the whole run.
DeleteMode s_deleteMode = DeleteMode::Recycle;
CRect s_dialogRect;

// The files that a deletion is about. They are noted before the question, since the folder, the list and the
// selection can all change while it is open.
class CDoomedFiles : public CRecycleView {
public:
    explicit CDoomedFiles(CIconViewer& viewer)
        : m_viewer(viewer), m_followed(*viewer.GetThumbnailHandler(), viewer.CopySelectedFiles()) {
        for (const CFileSpec& file : m_followed.files) {
            // The question knows its rows by their texts.
            std::string row = file.GetFullPath();
            for (int number = 2; !m_places.try_emplace(row, m_pictures.size()).second; ++number)
                row = file.GetFullPath() + " (" + std::to_string(number) + ")";
            m_rows.push_back(row);
            const CRawImageFile* listed = viewer.GetThumbnailHandler()->FindImage(file);
            m_pictures.push_back(
                {FindExactFile(file.GetFullPath()), listed ? listed->GetCaptureDate() : CDateTime()});
        }
    }

    std::vector<CString> GetJobPaths() const override { return m_rows; }
    void SetFileSelected(const CString& row, bool selected) override {
        m_pictures[m_places.at(row.String())].isTicked = selected;
    }

    bool HasAnyFromElsewhere() const {
        return std::ranges::any_of(m_followed.files,
                                   [this](const CFileSpec& file) { return m_viewer.IsFromElsewhere(file); });
    }

    // Selects these and no others. False when none is left.
    bool Select() {
        std::set<Key> doomed;
        for (std::size_t place = 0; place < m_pictures.size(); ++place) {
            const CFileSpec& file = m_followed.files[place];
            if (!m_pictures[place].isTicked) continue;
            if (IsReplaced(file, m_pictures[place]))
                m_replaced = file;
            else
                doomed.insert(GetKey(file));
        }
        for (std::int32_t index = 0; index < m_viewer.GetIconCount(); ++index)
            m_viewer.SelectIcon(doomed.contains(GetKey(m_viewer.GetIconFileSpec(index))), index);
        m_viewer.Invalidate();
        m_viewer.UpdateWindowButtons();
        return m_viewer.CountSelected() > 0;
    }
    // A name that has gone to another picture, which stays.
    const std::optional<CFileSpec>& GetReplaced() const { return m_replaced; }

private:
    struct Picture {
        std::optional<FileInformation> file;
        CDateTime captured;
        bool isTicked = true;
    };
    // A back's images may share a name, and differ only in their numbers.
    using Key = std::tuple<std::string, std::int32_t, std::int32_t>;
    static Key GetKey(const CFileSpec& file) {
        return {file.GetFullPath(), file.GetVRefNum(), file.GetParID()};
    }

    // By another file, or by what was written into it.
    bool IsReplaced(const CFileSpec& file, const Picture& picture) const {
        if (m_viewer.IsLiveImageBank()) return false;
        return IsAnotherFileNow(file.GetFullPath(), picture.file) ||
               (FindExactFile(file.GetFullPath()) && !HoldsCapture(file, picture.captured));
    }

    CIconViewer& m_viewer;
    CThumbnailHandler::FollowedFiles m_followed;
    std::vector<CString> m_rows;
    std::map<std::string, std::size_t> m_places;
    std::vector<Picture> m_pictures;
    std::optional<CFileSpec> m_replaced;
};

// Nothing for Cancel.
std::optional<DeleteMode> AskDeleteMode(CIconViewer& viewer, CDoomedFiles& files) {
    const bool hasChoice = !viewer.IsImageBankShown();
    DeleteMode mode = hasChoice ? s_deleteMode : DeleteMode::Permanent;
    // A thumbnail doesn't show that its picture lies in another folder, but the question does.
    const bool isClear = !viewer.IsSelectionInDoubt() && !files.HasAnyFromElsewhere();
    if (MayDeleteUnasked(mode) && isClear) return mode;
    if (!RunRecycleFilesDialogForView(s_dialogRect, &files, viewer.GetParent(), mode, hasChoice)) return {};
    // Only what the user has chosen is offered again.
    if (hasChoice) s_deleteMode = mode;
    return mode;
}

}  // namespace

std::vector<CFileSpec> CIconViewer::CopySelectedFiles() {
    std::vector<CFileSpec> files;
    for (std::int32_t left = CollectSelection(); left > 0; --left)
        files.push_back(PopSelectedFile());
    return files;
}

bool CIconViewer::RefuseReplacedSelection() {
    if (!m_pThumbnailHandler || IsLiveImageBank()) return false;
    const std::vector<CFileSpec> replaced =
        CThumbnailHandler::FollowedFiles(*m_pThumbnailHandler, CopySelectedFiles()).DropReplaced();
    if (replaced.empty()) return false;
    ShowMessageBox(CPreviewWindow::DescribeReplacedPicture(replaced.front()), MB_ICONERROR);
    // All are read again, since the others' dates may be those of the entries.
    for (std::int32_t index = 0; index < GetIconCount(); ++index)
        GetImage(index)->SetFileDate({});
    Refresh();
    return true;
}

bool CIconViewer::DeleteSelected() {
    if (IsWholeBankMeant()) return DeleteWholeBank();
    if (CountSelected() == 0) return false;
    CDoomedFiles files(*this);
    const std::optional<DeleteMode> mode = AskDeleteMode(*this, files);
    if (!mode) return false;
    const bool deleted = files.Select() && DeleteChosen(*mode);
    if (deleted)
        m_lastDeed = {GetTickCount64(),
                      "Undo doesn't bring deleted pictures back. What lies in the trash can "
                      "be restored there."};
    if (files.GetReplaced())
        ShowMessageBox(CPreviewWindow::DescribeReplacedPicture(*files.GetReplaced()), MB_ICONERROR);
    return deleted;
}

// Undo would take back the last change of the shown picture. Whoever presses it once more means that.
bool CIconViewer::TellOfLastDeed() {
    constexpr std::uint64_t timeToRegret = 60'000;
    if (!m_lastDeed || GetActiveWindow() != GetParent()) return false;
    const Deed deed = *std::exchange(m_lastDeed, std::nullopt);
    if (GetTickCount64() - deed.time > timeToRegret) return false;
    ShowMessageBox(deed.advice, MB_ICONINFORMATION);
    return true;
}

bool CIconViewer::DeleteChosen(DeleteMode mode) {
    if (IsLiveImageBank()) {
        const bool deleted = m_pThumbnailHandler->DeleteSelectedFromBank() > 0;
        OnListChanged(ListChange::kShrunk);
        return deleted;
    }
    CollectSelection();
    if (CPreviewWindow* form = GetOwningForm()) {
        form->SendMessage(mode == DeleteMode::Permanent ? kMessageDeleteFiles : kMessageRecycleFiles,
                          reinterpret_cast<WPARAM>(m_hWnd));
    } else {
        DeleteCollectedFiles(mode);
    }
    OnListChanged(ListChange::kShrunk);
    return true;
}

// The preview window works on its own model only, and shows no file of another one.
CPreviewWindow* CIconViewer::GetOwningForm() const {
    CPreviewWindow* form = GetMainPreviewWindow();
    return form && form->GetThumbnailHandler() == m_pThumbnailHandler ? form : nullptr;
}

void CIconViewer::DeleteCollectedFiles(DeleteMode mode) {
    bool allGone = true;
    bool areInUse = false;
    for (CFileSpec file; !(file = PopSelectedFile()).GetName().empty();) {
        if (IsSaveSource(GetCaptureFlow()->GetTaskManager(), file)) {
            areInUse = true;
            continue;
        }
        const CString paths[] = {file.GetFullPath()};
        const bool isGone = RecycleFiles(paths, mode == DeleteMode::Permanent) == 0;
        if (isGone) m_pThumbnailHandler->RemoveImage(file);
        allGone = allGone && isGone;
    }
    if (!allGone) ReportUndeletedImages(mode);
    if (areInUse) ReportImagesInUse();
}

bool CIconViewer::DeleteWholeBank() {
    COKCancel question(GetLocalizedString("This will delete ALL images in the bank! The operation cannot be "
                                          "undone! Do you really want to proceed?",
                                          41874),
                       GetParent());
    question.m_caption = GetLocalizedString("Delete ALL images in the bank", 41875);
    question.m_okText = GetLocalizedString("Delete All", 41873);
    if (DoModalWithAppDisabled(&question) != IDOK || !IsLiveImageBank()) return false;
    CY58_ImageDirectory* bank = m_pThumbnailHandler->GetBankSource();
    if (!bank || m_pThumbnailHandler->ListsAnotherBack()) return false;
    const CWaitCursor wait;
    if (!bank->DeleteAll()) {
        // What the back has kept stays in the list.
        Refresh();
        return false;
    }
    m_pThumbnailHandler->DeleteAllImages();
    OnListChanged(ListChange::kShrunk);
    return true;
}
