#include "Win/Source/browser/thumbnail_handler_pc.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Cross/Source/files/recycle_files.h"
#include "Win/Cross/Source/files/special_folders.h"
#include "Win/Cross/Source/settings/ini_file.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Source/browser/disk_of_folder.h"
#include "Win/Source/browser/new_file_names.h"
#include "Win/Source/browser/viewer/icon_viewer.h"
#include "Win/Source/browser/window/icon_window.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview_window.h"
#include "engine/capture/flow/capture_flow.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/time/local_date_time.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "platform/base/file_system.h"
#include "platform/base/path.h"
#include "platform/base/volume.h"

namespace {

constexpr const char* kSaveSection = "BatchSaveThumbnails";
constexpr const char* kSaveFolderKey = "Dir";
constexpr std::int32_t kLowDiskSpaceText = 41943;
constexpr std::int32_t kFreeSpaceText = 41944;
constexpr std::uint64_t kMegabyte = 1 << 20;
constexpr std::uint64_t kGigabyte = 1 << 30;
constexpr std::uint64_t kLowDiskSpace = 140 * kMegabyte;

}  // namespace

FreeSpaceText DescribeFreeSpace(std::uint64_t bytes) {
    bytes -= bytes % 1024;
    const bool small = bytes < kGigabyte / 10;
    FreeSpaceText text;
    text.size.Format(small ? "%.1f MB" : "%.1f GB",
                     static_cast<double>(bytes) / (small ? kMegabyte : kGigabyte));
    text.isLow = bytes <= kLowDiskSpace;
    text.label = text.isLow ? GetLocalizedString("Low Disk Space", kLowDiskSpaceText)
                            : GetLocalizedString("Free Space", kFreeSpaceText);
    return text;
}

CThumbnailHandlerPC::CThumbnailHandlerPC(CIconViewer* view) : m_SaveFolderText(GetScratchpadFolder()) {
    SetView(view);
}

CThumbnailHandlerPC::~CThumbnailHandlerPC() {
    SetView(nullptr);
    LeaveCaptureFlow();
}

void CThumbnailHandlerPC::SetView(CIconViewer* view) {
    if (view == m_pView) return;
    if (!view) {
        CloseAllInfoWindows();
        StoreSaveFolder();
    }
    m_pView = view;
    if (!view) return;
    if (!view->GetLocation().GetFullPath().empty()) m_SaveFolderText = view->GetLocation().GetFullPath();
    LTCIniFile links(CPreferencesPC::GetUserLinksIniPath().String());
    const CString folder = links.Load() ? links.GetString(kSaveSection, kSaveFolderKey, "") : "";
    if (!folder.IsEmpty()) m_SaveFolderText = StoredPath(folder);
}

// Nothing is saved from the Import window, whose folder would take the other one's place.
void CThumbnailHandlerPC::StoreSaveFolder() const {
    if (m_bBankWindow) return;
    LTCIniFile links(CPreferencesPC::GetUserLinksIniPath().String());
    if (links.Load()) links.SetString(kSaveSection, kSaveFolderKey, m_SaveFolderText.String().c_str());
}

CWnd* CThumbnailHandlerPC::SetDialogParent(CWnd* parent) {
    return std::exchange(m_pDialogParent, parent);
}

void CThumbnailHandlerPC::ShowFolder(const CFileSpec& folder) {
    if (m_pView) {
        m_pView->SetLocation(folder, true);
        if (auto* window = dynamic_cast<CIconWindow*>(GetBrowserWindow())) window->FillLocationCombo();
        return;
    }
    DeleteTasks();
    DeleteAllImages();
    SetCurrentFolder(folder);
    if (CCaptureFlow* flow = GetCaptureFlow()) flow->QueueReadDirectory(folder, *this);
}

// --- Files ---

std::optional<FileTimes> CThumbnailHandlerPC::GetFileTimes(const CFileSpec& file) const {
    FileInformation information;
    if (!GetFileInformation(file.GetFullPath(), information) || information.isFolder || information.isSystem)
        return std::nullopt;
    return FileTimes{ToDateTime(ToLocalTime(information.creationTime)),
                     ToDateTime(ToLocalTime(information.writeTime))};
}

std::uint64_t CThumbnailHandlerPC::GetFileSize(const CFileSpec& file) const {
    FileInformation information;
    return GetFileInformation(file.GetFullPath(), information) ? information.size : 0;
}

bool CThumbnailHandlerPC::DeleteFile(const CFileSpec& file) {
    return ::DeleteFile(file.GetFullPath());
}

CFileSpec CThumbnailHandlerPC::FindAsListed(const CFileSpec& file) const {
    CFileSpec listed = GetCurrentFolder();
    listed.SetName(file.GetName());
    FileInformation itself, own;
    const bool isOne = !file.GetName().empty() && !FindImage(file) && FindImage(listed) &&
                       GetFileInformation(listed.GetFullPath(), itself) &&
                       GetFileInformation(file.GetFullPath(), own) && itself.volume == own.volume &&
                       itself.fileIndex == own.fileIndex;
    return isOne ? listed : file;
}

void CThumbnailHandlerPC::FollowShownImage() {
    CCaptureFlow* flow = GetCaptureFlow();
    if (m_bBankWindow || !flow || !flow->IsCurrentImageReal() || !flow->IsIdle()) return;
    const CFileSpec listed = FindAsListed(flow->GetCurrentImageSpec());
    if (flow->IsCurrentImage(listed)) return;
    flow->SetCurrentImageSpec(listed);
    SetViewCurrentFile(listed);
    if (CPreviewWindow* form = GetMainPreviewWindow()) form->SetImageTitle(listed.GetFullPath());
}

bool CThumbnailHandlerPC::RenameFile(const CFileSpec& file, const std::string& newName) {
    if (file.GetFullPath().empty() || newName.empty()) return true;
    if (newName.find_first_of("/\\") != std::string::npos) return false;
    const CString newPath = JoinFolder(GetPathFolder(file.GetFullPath())) + newName.c_str();
    if (!MoveFile(file.GetFullPath(), newPath)) return false;
    if (CCaptureFlow* flow = GetCaptureFlow(); flow && flow->IsCurrentImage(file)) {
        flow->SetCurrentImageSpec(MakeFileSpec(newPath));
        if (CPreviewWindow* form = GetMainPreviewWindow()) form->SetImageTitle(newPath);
    }
    return true;
}

CFileSpec CThumbnailHandlerPC::GetNewImageFileSpec() {
    if (m_destination)
        return MakeNewFileSpecUnseen(m_destination->folder, m_destination->name,
                                     GetKeptNames(m_destination->folder));
    // The browser learns only after a shot that its folder is gone.
    if (const CString missing = GetCurrentFolder().GetFullPath(); !HasFolderWithDisk(missing)) {
        m_missingFolder = missing;
        const CFileSpec folder = MakeFileSpec(MakeScratchFolder());
        return MakeNewFileSpecUnseen(folder, m_pView ? m_pView->GetNewImageName().String() : "",
                                     GetKeptNames(folder));
    }
    if (m_pView) return m_pView->MakeNewFileSpec();
    std::vector<std::string> names = GetKeptNames(GetCurrentFolder());
    for (std::int32_t index = 0; index < GetImageCount(); ++index)
        names.push_back(GetImage(index)->GetFileSpec().GetName());
    return MakeNewFileSpec(GetCurrentFolder(), "", names);
}

void CThumbnailHandlerPC::KeepName(const CFileSpec& taken) {
    CThumbnailHandler::KeepName(taken);
    StoreLastNumber(taken);
    // It may be back before anybody has noticed.
    const CString missing = std::exchange(m_missingFolder, {});
    const CString folder = GetPathFolder(taken.GetFullPath());
    const bool isElsewhere = !missing.IsEmpty() && JoinFolder(missing) != JoinFolder(folder);
    isElsewhere ? TellOfLostFolder(missing, folder) : NoteFolderIsThere();
}

std::vector<std::string> CThumbnailHandlerPC::GetKeptNames(const CFileSpec& folder) const {
    std::vector<std::string> names = CThumbnailHandler::GetKeptNames(folder);
    std::ranges::move(GetLastNumbers(folder), std::back_inserter(names));
    return names;
}

std::int64_t CThumbnailHandlerPC::GetFreeSpaceKB() {
    const CFileSpec& destination = m_destination ? m_destination->folder : GetCurrentFolder();
    const CString folder = JoinFolder(destination.GetFullPath());
    std::uint64_t bytes = 0;
    return !folder.IsEmpty() && GetVolumeFreeSpace(folder, bytes) ? static_cast<std::int64_t>(bytes >> 10)
                                                                  : 0;
}

bool CThumbnailHandlerPC::DeleteFilesToRecycleBin(std::span<CRawImageFile* const> images) {
    std::vector<CString> paths;
    for (const CRawImageFile* image : images) {
        const CString path = image->GetFileSpec().GetFullPath();
        if (FileOrFolderExists(path)) paths.push_back(path);
    }
    return paths.empty() || DeleteFilePathsToRecycleBin(paths);
}

bool CThumbnailHandlerPC::DeleteFilePathsToRecycleBin(std::span<const CString> paths) {
    const bool allGone = RecycleFiles(paths, false) == 0;
    for (const CString& path : paths) {
        if (!FileOrFolderExists(path)) RemoveImage(MakeFileSpec(path));
    }
    return allGone;
}

bool CThumbnailHandlerPC::IsFileInImages(const CFileSpec& file, std::span<CRawImageFile* const> images) {
    return std::ranges::any_of(
        images, [&file](const CRawImageFile* image) { return image->GetFileSpec().IsEqual(file); });
}

bool CThumbnailHandlerPC::ReadFileAgain(const CFileSpec& changedFile) {
    const CFileSpec file = changedFile;
    const std::optional<FileTimes> times = GetFileTimes(file);
    std::unique_ptr<CRawImageFile> image = times ? ReadImage(file, *times) : nullptr;
    if (!image) return false;
    const CRawImageFile* listed = FindImage(file);
    image->SetSelected(listed && listed->IsSelected());
    image->InvalidateThumbnail();
    // In this order a properties window gets the new image at once.
    AddImage(std::move(image));
    if (listed) CThumbnailHandler::RemoveImage(file);
    SortLastImage();
    return true;
}
