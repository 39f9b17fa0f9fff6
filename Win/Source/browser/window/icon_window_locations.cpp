// Where a browser window looks: its location chooser, and the folders that come and go.
#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Cross/Source/files/special_folders.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/browser/disk_of_folder.h"
#include "Win/Source/browser/new_file_names.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/browser/viewer/icon_viewer.h"
#include "Win/Source/browser/window/icon_window.h"
#include "Win/Source/browser/window/preserve_z_order.h"
#include "Win/Source/browser/window/writable_folder.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/framework/dialogs/file_dialogs.h"
#include "Win/Source/framework/texts/text_functions.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/remote/server_dialog.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/busy.h"
#include "engine/foundation/application/application_services.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "platform/base/file_system.h"
#include "platform/base/path.h"
#include "platform/base/process.h"

namespace {

using Kind = CLocationComboBox::Kind;

constexpr LocationId kThumbnailsLocation = 17;
constexpr LocationId kImportLocation = 25;
constexpr int kWindowIcon = 110;
constexpr int kReadOnlyIcon = 548;
constexpr char kFolderOpener[] = "xdg-open";

CFileSpec ToFolderSpec(const CString& folder) {
    CFileSpec spec;
    SetFileSpecFromPath(spec, JoinFolder(folder));
    return spec;
}

// The next disk may have other pictures under the same names.
void ForgetThumbnails(const CThumbnailHandler& handler) {
    for (std::int32_t index = 0; index < handler.GetImageCount(ImageList::kFull); ++index)
        handler.GetImage(index, ImageList::kFull)->InvalidateThumbnail();
}

}  // namespace

// The watch notices it, too.
static CString s_toldOfFolder;

void NoteFolderIsThere() {
    s_toldOfFolder.Empty();
}

// Whoever has pulled out a stick too early can put it in again.
static CString DescribeUnstoredChanges(const CString& lost) {
    const CPreviewWindow* const form = GetApp()->GetPreviewWindow();
    CCaptureFlow* const flow = form ? form->GetCaptureFlow() : nullptr;
    if (!flow) return {};
    std::vector<CFileSpec> unstored = flow->ListLeftUnasked();
    if (!flow->StoreChangedSettings()) unstored.push_back(flow->GetCurrentImageSpec());
    CString files;
    for (const CFileSpec& file : unstored)
        if (JoinFolder(GetPathFolder(file.GetFullPath())) == JoinFolder(lost))
            files += "\n" + CString(file.GetFullPath().c_str());
    if (files.IsEmpty()) return {};
    return "\n\nThe last changes to these pictures are not in their files. They get there when the folder is "
           "back:" +
           files;
}

void TellOfLostFolder(const CString& lost, const CString& next) {
    const CString folder = JoinFolder(lost);
    if (std::exchange(s_toldOfFolder, folder) == folder || GetRemoteServerDialog()->IsServerRunning()) return;
    const CNoticesForLater notices(ShowNoticesSoon);
    const bool isBack = HasFolderWithDisk(lost);
    const char* const reason = isBack ? "The folder for new pictures was missing for a while:"
                                      : "The folder for new pictures is not there any more:";
    const char* const way = isBack ? "Those of that time are in:" : "They go to:";
    ShowMessageBox(FormatCString("%s\n%s\n\n%s\n%s", reason, lost, way, next) +
                   DescribeUnstoredChanges(lost));
}

// That one is made anew wherever it belongs, also in the empty folder of a disk that has gone.
static void TellOfOtherDisk(const CString& folder) {
    if (GetRemoteServerDialog()->IsServerRunning()) return;
    const CNoticesForLater notices(ShowNoticesSoon);
    ShowMessageBox(FormatCString(
        "%s\n%s\n\n%s", "The folder for new pictures is on another disk now:", HostPath(folder).c_str(),
        "Those that were taken before are on the former one."));
}

CString CIconWindow::GetCurrentFolder() const {
    return GetIconViewer() ? JoinFolder(m_viewer->GetLocation().GetFullPath()) : CString();
}

void CIconWindow::GoToStartFolder() {
    // The application tells that one where to look each time it opens it.
    if (m_isImport) return m_viewer->GoToLocation({});
    const CString stored = JoinFolder(StoredPath(GetApp()->GetPreferences()->GetIconFolder().GetFullPath()));
    const bool isThere = !stored.IsEmpty() && HasFolderWithDisk(stored);
    const CString folder = isThere ? stored : MakeScratchFolder();
    if (!stored.IsEmpty() && stored != folder) TellOfLostFolder(stored, folder);
    m_viewer->GoToLocation(ToFolderSpec(folder));
    const bool isOnOtherDisk = HasScratchpadLostDisk();
    if (isOnOtherDisk && folder == JoinFolder(GetScratchpadFolder())) TellOfOtherDisk(folder);
}

void CIconWindow::FillLocationCombo() {
    CPreferencesPC& preferences = *GetApp()->GetPreferences();
    const FolderList list = GetFolderList();
    const CString folder = GetCurrentFolder();
    if (!folder.IsEmpty()) preferences.AddToRecentList(folder.String(), list);
    const bool wasOnFavourite = m_locations.GetEntry(m_locations.GetCurSel()).kind == Kind::Favourite;
    const bool hasBank = GetThumbnailHandler() && GetThumbnailHandler()->IsImageBankAvailable();
    m_locations.Fill(hasBank, preferences.GetRecentList(list), preferences.GetFavouriteList(list));
    m_locations.ShowCurrent(folder, wasOnFavourite);
    SetIcon(LoadIcon(folder.IsEmpty() || IsFolderWritable(folder) ? kWindowIcon : kReadOnlyIcon), false);
    UpdateWindowMenu(IsWindowVisible());
}

void CIconWindow::SwitchToFolder(const CString& folder, bool force) {
    if (!GetThumbnailHandler()) return;
    // Chosen again, since it may be another one under that name.
    if (!force && folder == GetCurrentFolder()) {
        m_viewer->RestartDirectoryWatch();
        return m_viewer->Refresh();
    }
    GetThumbnailHandler()->DeleteTasks();
    if (folder != GetCurrentFolder()) {
        // The next card would look empty.
        m_searchEdit.SetWindowText("");
        GetThumbnailHandler()->SetFilterText("");
    }
    // When it goes again, the user has to learn that, too.
    if (s_toldOfFolder == JoinFolder(folder)) NoteFolderIsThere();
    m_viewer->SetLocation(ToFolderSpec(folder), true);
    m_viewer->Invalidate();
    FillLocationCombo();
}

// --- The chooser ---

bool CIconWindow::SelectLocation(Kind kind, int number) {
    const int row = m_locations.FindEntry(kind, number);
    if (m_locations.GetEntry(row).kind != kind) return false;
    m_locations.SetCurSel(row);
    OnLocationSelected();
    return true;
}

void CIconWindow::OnLocationSelected() {
    if (IsAppQuitting() || !m_locations.CheckCurrentSelection()) return;
    CPreferencesPC& preferences = *GetApp()->GetPreferences();
    const CLocationComboBox::Entry entry = m_locations.GetEntry(m_locations.GetCurSel());
    switch (entry.kind) {
        case Kind::Choose:
            ChooseLocation();
            break;
        case Kind::Explore:
            ExploreLocation();
            break;
        case Kind::AddFavourite:
            preferences.AddToFavourites(GetFolderList(), GetCurrentFolder().String());
            preferences.SavePreferences();
            break;
        case Kind::RemoveFavourite:
            preferences.RemoveFromFavourites(GetCurrentFolder().String(), GetFolderList());
            preferences.SavePreferences();
            break;
        case Kind::ImageBank: {
            const CPreverveZOrder guard(*this);
            SwitchToFolder({}, true);
            break;
        }
        case Kind::Recent:
        case Kind::Favourite:
            OpenFolder(entry.folder, IsAltKeyDown());
            break;
        case Kind::None:
            break;
    }
    if (!IsAppQuitting()) FillLocationCombo();
}

CString CIconWindow::AskForFolder(FolderList list, CWnd* owner, const CString& initialFolder) {
    const auto dialog =
        CreateFolderDialog(list == kImportFolders ? kImportLocation : kThumbnailsLocation, owner,
                           GetLocalizedString("Browse Image Location", 41855), initialFolder);
    if (DoModalWithAppDisabled(dialog.get()) != IDOK || IsAppQuitting()) return {};
    const CString folder = JoinFolder(dialog->GetChosenFolder());
    // A longer one would be cut, and then name another place.
    if (folder.GetLength() < CFileSpec::GetMaxPathLength()) return folder;
    ShowMessageBoxEx(FormatCString("%s \"%s\".\n", GetLocalizedString("Illegal file path", 41949), folder),
                     -1, "Warning", MB_ICONERROR, owner);
    return {};
}

void CIconWindow::ChooseLocation() {
    const CString folder = AskForFolder(GetFolderList(), this, GetCurrentFolder());
    if (!folder.IsEmpty()) OpenFolder(folder, false);
}

void CIconWindow::OpenFolder(const CString& folder, bool force) {
    if (!FolderExists(folder)) {
        ShowMessageBox(FormatCString("%s %s %s", folder, GetLocalizedString("isn't a", 41858),
                                     GetLocalizedString("valid directory path!", 41857)));
        GetApp()->GetPreferences()->RemoveFromRecentList(folder.String(), GetFolderList());
        return;
    }
    if (!ConfirmFolderWithoutDisk(folder)) return;
    if (CPreviewWindow* form = m_isImport ? nullptr : GetMainPreviewWindow()) form->NoteShotsSoFar();
    SwitchToFolder(folder, force);
    if (!IsFolderWritable(folder)) {
        ShowMessageBoxEx(GetLocalizedString("WARNING! The chosen directory is not writable.", 46074), -1,
                         "Warning", MB_ICONERROR, this);
    }
}

void CIconWindow::ExploreLocation() const {
    const std::uint32_t result = StartProgram(kFolderOpener, {HostPath(GetCurrentFolder())});
    if (result == kProgramStarted) return;
    const char* text = GetLocalizedString("Error opening browser location!", 46056);
    ShowMessageBoxEx(FormatCString("%s. (Error: %i)", text, result), -1, "Error", MB_ICONERROR);
}

// --- During a shot ---

// The pictures that are on their way are for the former folder, and those that are taken from now on for the
// other one.
bool CIconWindow::NoteLateLocation(UINT key) {
    const bool isFolder =
        IsAltKeyDown() ? key >= '1' && key <= '9' : IsShiftKeyDown() && (key == 'L' || key == VK_SEPARATOR);
    if (!IsControlKeyDown() || !isFolder || !CBusyLock::IsBusy()) return false;
    if (m_viewer->IsInShot() && !IsModalDialogOpen()) {
        if (CPreviewWindow* form = GetMainPreviewWindow()) form->NoteShotsSoFar();
        m_lateLocation = key;
        const CString folder = m_locations.GetEntry(FindLateLocation()).folder;
        m_viewer->SetNextLocation(HasFolderWithDisk(folder) ? ToFolderSpec(folder) : CFileSpec());
        // What is typed now is for the dialog that is still to come, and not the next name.
        if (folder.IsEmpty() && GetActiveWindow() == this) m_viewer->SetFocus();
    }
    return true;
}

void CIconWindow::OnLateLocation() {
    if (!m_lateLocation || CBusyLock::IsBusy() || IsModalDialogOpen()) return;
    const int row = FindLateLocation();
    m_lateLocation.reset();
    if (row >= 0) {
        m_locations.SetCurSel(row);
        OnLocationSelected();
    }
    m_viewer->SetNextLocation({});
}

int CIconWindow::FindLateLocation() const {
    using Kind = CLocationComboBox::Kind;
    const UINT key = m_lateLocation.value_or(0);
    const bool isFavourite = key >= '1' && key <= '9';
    return m_locations.FindEntry(isFavourite ? Kind::Favourite : Kind::Choose,
                                 isFavourite ? static_cast<int>(key - '0') : 1);
}

// --- Media that go ---

void CIconWindow::OnFolderWanted() {
    if (IsAppQuitting() || IsModalDialogOpen()) return;
    const CString folder = AskForFolder(GetFolderList(), this, {});
    if (!folder.IsEmpty() && !IsAppQuitting()) SwitchToFolder(folder, true);
}

void CIconWindow::OnStorageChanged() {
    const CString lost = GetCurrentFolder();
    if (lost.IsEmpty() || !GetThumbnailHandler()) return;
    // There may be no other folder. The user is asked once, and sees the files when it is back.
    const bool wasLost = lost == m_lostFolder;
    const std::optional<FileInformation> found = m_folderLook.Take(lost);
    if (!found) return;
    if (found->isFolder && !wasLost && m_seenFolder == std::pair(lost, found->volume))
        return m_viewer->RestoreLostWatch();
    // Its disk has just answered.
    FileInformation now;
    const bool exists = GetFileInformation(lost, now) && HasFolderWithDisk(lost);
    if (exists != wasLost) {
        const std::pair<CString, std::uint64_t> seen(lost, exists ? now.volume : 0);
        const std::pair<CString, std::uint64_t> former = std::exchange(m_seenFolder, seen);
        // Another disk has been mounted there.
        if (exists && former.first == lost && former.second != now.volume) {
            ForgetThumbnails(*GetThumbnailHandler());
            SwitchToFolder(lost, true);
            if (lost == JoinFolder(GetScratchpadFolder())) TellOfOtherDisk(lost);
        }
        if (exists) m_viewer->RestoreLostWatch();
        return;
    }
    if (wasLost) {
        m_lostFolder.Empty();
        return SwitchToFolder(lost, true);
    }
    ForgetThumbnails(*GetThumbnailHandler());
    // Scripts move it away with all its pictures, and the next ones are for no other folder.
    if (lost == JoinFolder(GetScratchpadFolder()) && FolderExists(MakeScratchFolder()))
        return SwitchToFolder(lost, true);
    // Whoever puts in the next card means that one, and would load and delete the pictures of another folder.
    if (m_isImport) {
        m_lostFolder = lost;
        return SwitchToFolder(lost, true);
    }
    GetApp()->GetPreferences()->RemoveFromRecentList(lost.String(), GetFolderList());
    // The next captures need a place, but belong to none of the other jobs.
    const CString next = MakeScratchFolder();
    // The clients of a server would wait for an answer that nobody may be there to give.
    const bool mayAsk = IsWindowVisible() && !GetRemoteServerDialog()->IsServerRunning();
    // Not from here: the back isn't polled while a question stands in the idle handler.
    if (!FolderExists(next) && mayAsk && !GetThumbnailHandler()->IsImageBankAvailable())
        PostMessage(Viewer::kMessageAskForFolder);
    if (IsAppQuitting()) return;
    SwitchToFolder(next, true);
    m_lostFolder = FolderExists(next) ? CString() : GetCurrentFolder();
    if (m_lostFolder.IsEmpty()) TellOfLostFolder(lost, next);
}
