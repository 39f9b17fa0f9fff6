#include "Win/Source/browser/thumbnail_handler_pc.h"

#include <algorithm>
#include <utility>

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Cross/Source/files/recycle_files.h"
#include "Win/Cross/Source/files/special_folders.h"
#include "Win/Cross/Source/settings/ini_file.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Cross/Source/windows/progress_pc.h"
#include "Win/Source/browser/new_file_names.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview_window.h"
#include "engine/capture/flow/capture_flow.h"
#include "engine/foundation/application_services.h"
#include "engine/foundation/local_date_time.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "platform/base/file_system.h"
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

CThumbnailHandlerPC::CThumbnailHandlerPC(CIconViewer* view)
    : m_pView(view), m_SaveFolderText(GetScratchpadFolder()) {
    if (!m_pView) return;
    // PENDING(browser): the view's folder is the default in place of the scratch folder.
    LTCIniFile links(CPreferencesPC::GetUserLinksIniPath().String());
    const std::string folder = links.Load() ? links.GetString(kSaveSection, kSaveFolderKey, "") : "";
    if (!folder.empty()) m_SaveFolderText = folder;
}

CThumbnailHandlerPC::~CThumbnailHandlerPC() {
    LeaveCaptureFlow();
    if (!m_pView) return;
    LTCIniFile links(CPreferencesPC::GetUserLinksIniPath().String());
    if (links.Load()) links.SetString(kSaveSection, kSaveFolderKey, m_SaveFolderText.String().c_str());
}

CWnd* CThumbnailHandlerPC::SetDialogParent(CWnd* parent) {
    return std::exchange(m_pDialogParent, parent);
}

void CThumbnailHandlerPC::ShowFolder(const CFileSpec& folder) {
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

bool CThumbnailHandlerPC::RenameFile(const CFileSpec& file, const std::string& newName) {
    if (file.GetFullPath().empty() || newName.empty()) return true;
    if (newName.find_first_of("/\\") != std::string::npos) return false;
    const CString newPath = JoinFolder(GetPathFolder(file.GetFullPath())) + newName.c_str();
    if (!MoveFile(file.GetFullPath(), newPath)) return false;
    if (CCaptureFlow* flow = GetCaptureFlow(); flow && flow->IsCurrentImage(file)) {
        flow->ExchangeCurrentImageSpec(MakeFileSpec(newPath));
        if (CPreviewWindow* form = GetMainPreviewWindow()) form->SetImageTitle(newPath);
    }
    return true;
}

CFileSpec CThumbnailHandlerPC::GetNewImageFileSpec() {
    std::vector<std::string> names;
    for (std::int32_t index = 0; index < GetImageCount(); ++index)
        names.push_back(GetImage(index)->GetFileSpec().GetName());
    return MakeNewFileSpec(GetCurrentFolder(), m_NewImageName, names);
}

std::int64_t CThumbnailHandlerPC::GetFreeSpaceKB() {
    const CString folder = JoinFolder(GetCurrentFolder().GetFullPath());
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
    UpdateControls();
    return allGone;
}

bool CThumbnailHandlerPC::IsFileInImages(const CFileSpec& file, std::span<CRawImageFile* const> images) {
    return std::ranges::any_of(
        images, [&file](const CRawImageFile* image) { return image->GetFileSpec().IsEqual(file); });
}

// --- The view ---

void CThumbnailHandlerPC::RefreshFile(const CFileSpec& file, bool redrawOnly, bool changed) {
    if (!redrawOnly) ReadFileAgain(file);
    InvalidateIcon(file);
    UpdateInfoWindowImage(file);
}

// Also when the file's date is unchanged, since that counts whole seconds.
void CThumbnailHandlerPC::ReadFileAgain(const CFileSpec& changedFile) {
    const CFileSpec file = changedFile;
    const std::optional<FileTimes> times = GetFileTimes(file);
    std::unique_ptr<CRawImageFile> image = times ? ReadImage(file, *times) : nullptr;
    if (!image) return;
    const CRawImageFile* listed = FindImage(file);
    const bool isNew = !listed;
    image->SetSelected(listed && listed->IsSelected());
    image->SetPresent(true);
    RemoveImage(file);
    AddImage(std::move(image));
    SortList();
    if (!isNew) return;
    UpdateControls();
    UpdateStatus();
}

bool CThumbnailHandlerPC::SetViewCurrentFile(const CFileSpec& file) {
    // PENDING(browser): CIconViewer moves its highlight of the current file.
    return false;
}

void CThumbnailHandlerPC::SetProcessingProgress(std::int16_t progress, const CFileSpec& file) {
    CRawImageFile* image = FindImage(file);
    if (!image || image->GetProcessingProgress() == progress) return;
    image->SetProcessingProgress(progress);
    InvalidateIcon(file);
}

void CThumbnailHandlerPC::InvalidateIcon(const CFileSpec& file) {
    // PENDING(browser): CIconViewer::InvalidateIcon with the file's index among the visible images.
}

void CThumbnailHandlerPC::RefreshView() {
    // PENDING(browser): CIconViewer::OnReadIconsDone.
}

void CThumbnailHandlerPC::UpdateControls() {
    // PENDING(browser): CIconViewer::UpdateLayout, then UpdateWindowButtons.
}

void CThumbnailHandlerPC::UpdateStatus() {
    // PENDING(browser): the number of visible images into control 1678 of the view's window, and
    // DescribeFreeSpace into 1677, 2131 and the view's flag; the bank has no free space and no label.
}

std::unique_ptr<CProgress> CThumbnailHandlerPC::CreateProgress() {
    // PENDING(browser): the view's parent owns the window.
    return std::make_unique<CProgressPC>(-1, ForwardBatchScanPosition, m_pDialogParent);
}

// --- Property windows ---

bool CThumbnailHandlerPC::OpenInfoWindow(const CFileSpec& file) {
    // PENDING(browser): find or create the file's CQvxInfoWindow, and activate it.
    return false;
}

void CThumbnailHandlerPC::UpdateInfoWindowImage(const CFileSpec& file) {
    // PENDING(browser): give the file's CQvxInfoWindow the result of FindImage, and refill it.
}

void CThumbnailHandlerPC::RenameInfoWindow(const CFileSpec& from, const CFileSpec& to) {
    // PENDING(browser): move the file's CQvxInfoWindow in the map.
}

bool CThumbnailHandlerPC::RemoveImage(const CFileSpec& file) {
    // PENDING(browser): close the file's CQvxInfoWindow first.
    return CThumbnailHandler::RemoveImage(file);
}

void CThumbnailHandlerPC::SetView(CIconViewer* view) {
    m_pView = view;
}

CFileSpec CThumbnailHandlerPC::GetBackDeviceProfile(std::int32_t serial) {
    return CThumbnailHandler::GetBackDeviceProfile(serial);
}
