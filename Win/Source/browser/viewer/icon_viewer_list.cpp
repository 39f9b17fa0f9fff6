// The viewer's location, and how its list is read and kept up to date.

#include <map>
#include <set>
#include <utility>

#include "Win/Cross/Source/diagnostics/exception_report.h"
#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Cross/Source/settings/ini_file.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Cross/Source/windows/progress_pc.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/browser/viewer/icon_viewer.h"
#include "Win/Source/browser/watch/scratchpad_directory_watch.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/shell/busy.h"
#include "common/clock.h"
#include "common/scoped_value.h"
#include "engine/camera/storage/image_directory.h"
#include "engine/capture/flow/capture_flow.h"
#include "engine/foundation/application/application_services.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "engine/rawfiles/tasks/task_manager.h"
#include "platform/base/file_system.h"
#include "platform/base/path.h"

namespace {

constexpr const char* kSettingsSection = "IconViewerWindow";
constexpr const char* kTopLeftKey = "TopLeftIconPath";
constexpr std::uint32_t kProgressSteps = 1000;
constexpr std::uintptr_t kReaderTimer = 6667;
constexpr UINT kReaderMilliseconds = 1;
// How often the list is laid out while a run changes its files.
constexpr std::uint64_t kMillisecondsOfARun = 300;

void StartReading(CProgress& progress) {
    progress.Start(kProgressSteps, GetLocalizedString("Reading images", 41781));
}

}  // namespace

// --- The location ---

void CIconViewer::SetLocation(const CFileSpec& folder, bool force) {
    // The host's form tells another spelling from another folder.
    const bool isOther = HostPath(folder.GetFullPath()) != HostPath(m_Location.GetFullPath());
    m_Location = folder;
    if (!isOther && !force) return;
    if (m_pThumbnailHandler) {
        m_pThumbnailHandler->LeaveInfoWindows();
        m_pThumbnailHandler->SetCurrentFolder(m_Location);
        m_pThumbnailHandler->DeleteAllImages();
    }
    SetFocusIcon(kNoIcon);
    OnListChanged(ListChange::kShrunk);
    RestartDirectoryWatch();
    Refresh();
}

void CIconViewer::GoToLocation(const CFileSpec& folder) {
    m_Location = folder;
    if (m_pThumbnailHandler) m_pThumbnailHandler->SetCurrentFolder(m_Location);
    const CString path = m_Location.GetFullPath();
    if (!path.IsEmpty() && !FolderExists(path)) CreateDirectory(path);
    UpdateWindowTitle(false);
    RestartDirectoryWatch();
}

void CIconViewer::WaitForFolder() {
    if (IsReadingFolder()) GetCaptureFlow()->GetTaskManager().WaitForTask(m_ReadTask, true);
}

void CIconViewer::SetImageBankSource(CCamera* camera) {
    if (!m_pThumbnailHandler) return;
    m_pThumbnailHandler->SetCamera(camera);
    ReadIconsNow();
}

// --- Reading ---

void CIconViewer::Refresh() {
    if (IsLiveImageBank() && m_pThumbnailHandler->GetBankSource())
        m_pThumbnailHandler->GetBankSource()->ForgetBadSectors();
    ReadIconsNow();
    CIconViewer* bank = GetImportViewer();
    if (IsImageBankShown() || !bank || !bank->m_pThumbnailHandler) return;
    // Which of its images count as transferred depends on this folder.
    bank->m_pThumbnailHandler->RebuildVisibleList();
    bank->UpdateLayout(true);
}

void CIconViewer::ReadIconsNow() {
    // The progress of a read that is under way lets messages run.
    if (IsAppQuitting() || !m_pThumbnailHandler || m_ReadingInProgress > 0) return;
    UpdateWindowTitle(true);
    bool isComplete = false;
    try {
        const ScopedValue reading(m_ReadingInProgress, 1);
        isComplete = ReadIcons();
    } catch (...) {
        ReportCurrentException("Win\\Source\\CIconViewer", __LINE__);
    }
    if (isComplete) OnReadIconsDone();
    if (isComplete && !IsAppQuitting()) m_pThumbnailHandler->TellOfUnreadBankImages();
}

// True when the list is complete; a folder's is once its task has ended.
bool CIconViewer::ReadIcons() {
    CCaptureFlow* flow = GetCaptureFlow();
    if (IsReadingFolder()) flow->GetTaskManager().CancelTask(m_ReadTask, false);
    m_ReadTask = 0;
    if (IsLiveImageBank()) {
        const CBusyLock busy;
        CProgressPC progress(-1, {}, GetParent());
        StartReading(progress);
        m_pThumbnailHandler->ReadImageBank(&progress);
        progress.End();
        EnableApplicationWindows(true);
        return true;
    }
    m_pThumbnailHandler->SetCurrentFolder(m_Location);
    m_pThumbnailHandler->ClearPresentFlags();
    if (flow) m_ReadTask = flow->QueueReadDirectory(m_Location, *m_pThumbnailHandler);
    HurryReader();
    return false;
}

bool CIconViewer::IsReadingFolder() const {
    const CTask* task = GetCaptureFlow() ? GetCaptureFlow()->GetTaskManager().FindTask(m_ReadTask) : nullptr;
    return task && !task->HasEnded();
}

// The preview window starts one task at each tick of its slow timer. While the user waits for the list or for
// thumbnails, the next one starts as soon as the reader is free.
void CIconViewer::HurryReader() {
    if (m_hWnd && !std::exchange(m_bHurriesReader, true)) SetTimer(kReaderTimer, kReaderMilliseconds);
}

// What the user has only scrolled past on a slow disk would otherwise be read before what is in view.
void CIconViewer::DropUnseenRequests(CTaskManager& tasks) {
    std::set<const CRawImageFile*> seen;
    for (const std::int32_t index : m_Grid.GetCellsMeeting(GetViewRect()))
        seen.insert(GetImage(index));
    for (const auto& [task, image] : std::map(m_AwaitedThumbnails)) {
        if (tasks.FindTask(task) && seen.contains(image)) continue;
        static_cast<void>(tasks.DeleteTask(task));
        m_AwaitedThumbnails.erase(task);
    }
}

void CIconViewer::PollReader() {
    CCaptureFlow* flow = IsAppQuitting() ? nullptr : GetCaptureFlow();
    if (flow) DropUnseenRequests(flow->GetTaskManager());
    if (flow) flow->GetTaskManager().PollTasks();
    if (flow && flow->GetTaskManager().HasOpenTasks(TaskKind::kReadImageFiles)) return;
    KillTimer(kReaderTimer);
    m_bHurriesReader = false;
    // When the other window changes its folder, it deletes the reading tasks of both.
    const std::uint32_t unfinished = std::exchange(m_ReadTask, 0);
    if (flow && unfinished != 0 && !flow->GetTaskManager().FindTask(unfinished)) ReadIconsNow();
}

void CIconViewer::OnTimer(std::uintptr_t id) {
    if (id == kReaderTimer) PollReader();
    if (id == CScratchpadDirectoryWatch::kTimer) m_pDirectoryWatch->HandleQueue();
}

void CIconViewer::OnReadIconsDone() {
    if (!m_pThumbnailHandler) return;
    // Until its own read has ended, no entry is marked present.
    if (!IsReadingFolder()) {
        m_ReadTask = 0;
        m_pThumbnailHandler->PurgeMissingImages();
    }
    m_pThumbnailHandler->SortList();
    m_pThumbnailHandler->FollowShownImage();
    m_pThumbnailHandler->ReturnToInfoWindows();
    OnListChanged(ListChange::kGrown);
}

void CIconViewer::GatherChanges(const std::function<void()>& changes) {
    {
        const ScopedValue gathering(m_bGathersChanges, true);
        changes();
    }
    if (!m_bGathersChanges && !m_UnshownChanges.empty()) ShowListChanges();
}

void CIconViewer::OnListChanged(ListChange change) {
    m_UnshownChanges.insert(change);
    // A run over thousands of files would otherwise spend most of its time on the layout.
    const bool isDue = !m_bBusy || GetTickCount64() - m_LastShown >= kMillisecondsOfARun;
    if (!m_bGathersChanges && isDue) ShowListChanges();
}

void CIconViewer::ShowListChanges() {
    m_LastShown = GetTickCount64();
    const std::set<ListChange> changes = std::exchange(m_UnshownChanges, {});
    CPreviewWindow* form = changes.contains(ListChange::kVanished) ? GetOwningForm() : nullptr;
    if (form) form->OnImagesRemoved();
    if (changes.contains(ListChange::kReordered)) SortIcons();
    UpdateWindowButtons();
    UpdateLayout(true);
    if (!m_pThumbnailHandler) return;
    m_pThumbnailHandler->UpdateStatus();
    if (!changes.contains(ListChange::kGrown)) return;
    ShowStartFile();
    OnFolderListChanged();
}

void CIconViewer::OnFolderListChanged() {
    if (!m_pThumbnailHandler || IsReadingFolder() || IsAppQuitting()) return;
    PostMessage(Viewer::kMessageListUpdated, static_cast<WPARAM>(-1));
    // This list is purged and sorted already, so only the Import window has anything to learn.
    const CPreviewWindow* form = GetMainPreviewWindow();
    const CIconViewer* bank = GetImportViewer();
    if (form && form->IsCameraMode() && bank && bank->IsWindowVisible()) TellFormOfList();
    UpdateWindowTitle(false);
}

// The form then purges its model, which would lose all its entries in the middle of a read.
void CIconViewer::TellFormOfList() {
    const CPreviewWindow* form = GetMainPreviewWindow();
    const CIconViewer* thumbnails = GetThumbnailsViewer();
    if (!form || !GetParent() || (thumbnails && thumbnails->m_ReadTask != 0)) return;
    form->SendMessage(kMessagePurgeMissingImages, reinterpret_cast<WPARAM>(GetParent()->m_hWnd));
}

LRESULT CIconViewer::OnListUpdated(WPARAM, LPARAM) {
    if (m_pThumbnailHandler && !IsAppQuitting()) m_pThumbnailHandler->ClearPendingFiles();
    return 0;
}

CString CIconViewer::MakeWindowTitle() const {
    const CString folder = m_Location.GetFullPath();
    if (!IsImageBankShown()) return GetLocalizedString("Thumbnails - ", 43028) + folder;
    const CString name = GetLocalizedString("Import", 46073);
    return IsLiveImageBank() || folder.IsEmpty() ? "Solvane - " + name : name + " - " + folder;
}

void CIconViewer::UpdateWindowTitle(bool busy) {
    if (!GetParent()) return;
    GetParent()->SetWindowText((MakeWindowTitle() + (busy ? "*" : "")).String().c_str());
    if (!std::exchange(m_bTitleBusy, busy) || busy || IsImageBankShown()) return;
    if (CIconViewer* bank = GetImportViewer()) bank->Invalidate();
    if (const CPreviewWindow* form = GetMainPreviewWindow())
        form->PostMessage(kMessageOpenPendingFile, reinterpret_cast<WPARAM>(m_hWnd));
}

// --- Single files ---

// By value: the file may be that of the entry which is replaced.
void CIconViewer::AddOrRefreshFile(CFileSpec file, bool redrawOnly, bool changed) {
    if (m_pThumbnailHandler && !redrawOnly) ReadFile(file, changed);
    InvalidateIcon(FindFileIndex(file));
}

// False when the file is none that the list can hold.
bool CIconViewer::ReadFile(const CFileSpec& file, bool changed) {
    // A job may end after the user has gone on to another folder. A file from elsewhere is listed only
    // when the user has opened it.
    if (!IsInLocation(file) && !FindListedFile(file)) return false;
    CThumbnailHandlerPC& handler = *m_pThumbnailHandler;
    const std::optional<FileTimes> times = handler.GetFileTimes(file);
    if (!times) return false;
    const CRawImageFile* former = FindListedFile(file);
    if (former && !changed && former->GetFileDate().IsEqual(times->modified)) return true;
    handler.SetApprovedFirst(IsApprovalSortChecked());
    if (!handler.ReadFileAgain(file)) return false;
    OnListChanged(ListChange::kGrown);
    return true;
}

bool CIconViewer::IsInLocation(const CFileSpec& file) const {
    return HostPath(JoinFolder(file.GetPath())) == HostPath(JoinFolder(m_Location.GetFullPath()));
}

bool CIconViewer::IsFromElsewhere(const CFileSpec& file) const {
    return !IsImageBankShown() && !IsInLocation(file);
}

// --- The scroll position, from one run to the next ---

void CIconViewer::RestoreTopLeftIcon() {
    LTCIniFile links(CPreferencesPC::GetUserLinksIniPath().String());
    if (links.Load())
        m_StartFile = MakeFileSpec(StoredPath(links.GetString(kSettingsSection, kTopLeftKey, "")));
}

void CIconViewer::SaveTopLeftIcon() {
    if (IsImageBankShown() || !m_pThumbnailHandler || !m_hWnd) return;
    const CPoint corner = GetScrollPosition() + CSize(2 * CIconGrid::kGap, 2 * CIconGrid::kGap);
    LTCIniFile links(CPreferencesPC::GetUserLinksIniPath().String());
    if (links.Load())
        links.SetString(kSettingsSection, kTopLeftKey,
                        GetIconFileSpec(HitTest(corner)).GetFullPath().c_str());
}
