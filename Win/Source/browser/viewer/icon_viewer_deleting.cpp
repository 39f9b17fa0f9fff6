// Deleting the selected images.

#include <map>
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
#include "engine/camera/storage/image_directory.h"
#include "engine/capture/task_servers/task_server_save_from_qvx.h"
#include "engine/foundation/application/application_services.h"

namespace {

// Both viewers share them for the whole run.
DeleteMode s_deleteMode = DeleteMode::Recycle;
CRect s_dialogRect;

// The files that a deletion is about. They are noted before the question, since the folder, the list and the
// selection can all change while it is open.
class CDoomedFiles : public CRecycleView {
public:
    explicit CDoomedFiles(CIconViewer& viewer) : m_viewer(viewer) {
        for (std::int32_t left = viewer.CollectSelection(); left > 0; --left) {
            const CFileSpec file = viewer.PopSelectedFile();
            // The question knows its rows by their texts.
            std::string row = file.GetFullPath();
            for (int number = 2; !m_keys.try_emplace(row, GetKey(file)).second; ++number)
                row = file.GetFullPath() + " (" + std::to_string(number) + ")";
            m_rows.push_back(row);
            m_ticked[GetKey(file)] = FindExactFile(file.GetFullPath());
        }
    }

    std::vector<CString> GetJobPaths() const override { return m_rows; }
    void SetFileSelected(const CString& row, bool selected) override {
        if (!selected) m_ticked.erase(m_keys.at(row.String()));
    }

    // Selects these and no others. False when none is left.
    bool Select() const {
        for (std::int32_t index = 0; index < m_viewer.GetIconCount(); ++index)
            m_viewer.SelectIcon(Contains(m_viewer.GetIconFileSpec(index)), index);
        m_viewer.Invalidate();
        m_viewer.UpdateWindowButtons();
        return m_viewer.CountSelected() > 0;
    }

private:
    // A back's images may share a name, and differ only in their numbers.
    using Key = std::tuple<std::string, std::int32_t, std::int32_t>;
    static Key GetKey(const CFileSpec& file) {
        return {file.GetFullPath(), file.GetVRefNum(), file.GetParID()};
    }

    bool Contains(const CFileSpec& file) const {
        const auto ticked = m_ticked.find(GetKey(file));
        return ticked != m_ticked.end() &&
               (m_viewer.IsLiveImageBank() || !IsAnotherFileNow(file.GetFullPath(), ticked->second));
    }

    CIconViewer& m_viewer;
    std::vector<CString> m_rows;
    std::map<std::string, Key> m_keys;
    std::map<Key, std::optional<FileInformation>> m_ticked;
};

// Nothing for Cancel.
std::optional<DeleteMode> AskDeleteMode(CIconViewer& viewer, CDoomedFiles& files) {
    if (IsShiftKeyDown() && !viewer.IsSelectionInDoubt()) return s_deleteMode;
    const bool hasChoice = !viewer.IsImageBankShown();
    DeleteMode mode = hasChoice ? s_deleteMode : DeleteMode::Permanent;
    if (!RunRecycleFilesDialogForView(s_dialogRect, &files, viewer.GetParent(), mode, hasChoice)) return {};
    // Only what the user has chosen may make the next Shift+Delete a permanent one.
    if (hasChoice) s_deleteMode = mode;
    return mode;
}

}  // namespace

// A link to the folder may lead elsewhere by now, where other pictures have the same names.
std::optional<CFileSpec> CIconViewer::FindReplacedAmongSelected() {
    std::vector<CFileSpec> files;
    for (std::int32_t left = CollectSelection(); left > 0; --left)
        files.push_back(PopSelectedFile());
    const std::vector<CFileSpec> replaced =
        CThumbnailHandler::FollowedFiles(*m_pThumbnailHandler, std::move(files)).DropReplaced();
    return replaced.empty() ? std::nullopt : std::optional(replaced.front());
}

bool CIconViewer::DeleteSelected() {
    if (IsWholeBankMeant()) return DeleteWholeBank();
    if (CountSelected() == 0) return false;
    if (const auto replaced = IsLiveImageBank() ? std::nullopt : FindReplacedAmongSelected()) {
        ShowMessageBox(CPreviewWindow::DescribeReplacedPicture(*replaced), MB_ICONERROR);
        Refresh();
        return false;
    }
    CDoomedFiles files(*this);
    const std::optional<DeleteMode> mode = AskDeleteMode(*this, files);
    if (!mode || !files.Select()) return false;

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
        DeleteCollectedFiles(*mode);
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
