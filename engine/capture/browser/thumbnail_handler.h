#pragma once

// The model behind a thumbnail browser: the raw capture files of one folder, or the images inside a camera
// back, with their filter, order and selection. It owns its images. The preview window owns the model of the
// folder browser, the application that of the image bank; both are used on the main thread only.
//
// PENDING(browser): the batch operations (modify, rename, neutralise, process), saving and exporting, and
// reading and transferring the image bank, with their options.

#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/foundation/date_time.h"
#include "engine/foundation/file_spec.h"
#include "engine/rawfiles/capture_file/source_info.h"

class CCaptureFlow;
class CExportJob;
class CImageCache;
class CProgress;
class CRawImageFile;

// Indices of the browser count in the visible list.
enum class ImageList { kVisible, kFull };
enum class SortKey : std::int32_t { kName = 0, kDate = 1 };
// Which of the visible images an operation works on.
enum class JobScope : std::int32_t { kAll = 0, kApproved = 1, kSelected = 2, kNamedFile = 3 };

// In local time.
struct FileTimes {
    CDateTime created;
    CDateTime modified;
};

// What reading a folder has found.
struct FolderContents {
    CFileSpec folder;
    // Files that the model lists already with their present date.
    std::vector<CFileSpec> unchanged;
    std::vector<std::unique_ptr<CRawImageFile>> images;
};

class CThumbnailHandler {
public:
    static constexpr std::int32_t kNoImage = -1;
    static constexpr std::int32_t kAllImages = -1;
    static constexpr std::int16_t kNoProgress = -1;

    CThumbnailHandler();
    virtual ~CThumbnailHandler();
    CThumbnailHandler(const CThumbnailHandler&) = delete;
    CThumbnailHandler& operator=(const CThumbnailHandler&) = delete;

    // A controller that goes away sets null here.
    void SetCaptureFlow(CCaptureFlow* flow);
    CCaptureFlow* GetCaptureFlow() const { return m_pCaptureFlow; }
    // Before SetCaptureFlow.
    void SetBankHandler(bool isBankHandler) { m_bIsBankHandler = isBankHandler; }
    bool IsBankHandler() const { return m_bIsBankHandler; }
    const CFileSpec& GetCurrentFolder() const { return m_CurrentFolder; }
    void SetCurrentFolder(const CFileSpec& folder) { m_CurrentFolder = folder; }
    // A folder is listed with its DNG files or with its own raw files, never with both.
    bool ShowsDNG() const { return m_bShowDNG; }
    void SetShowDNG(bool show) { m_bShowDNG = show; }

    // --- Looking up; null or kNoImage when there is none ---

    // Letter case counts only between files whose names differ in nothing else.
    std::int32_t FindImageIndex(const CFileSpec& file, ImageList list) const;
    CRawImageFile* FindImage(const CFileSpec& file, ImageList list = ImageList::kFull) const;
    CRawImageFile* FindByBankIdentity(std::uint64_t identity) const;
    CRawImageFile* GetImage(std::int32_t index, ImageList list = ImageList::kVisible) const;
    std::int32_t GetImageCount(ImageList list = ImageList::kVisible) const;
    bool IsUnprocessedCapture(const CFileSpec& file) const;
    bool IsApproved(const CFileSpec& file) const;

    // --- The selection, among the visible images ---

    // True when something changed.
    bool SetSelected(std::int32_t index, bool selected);
    bool IsSelected(std::int32_t index) const;
    std::int32_t CountSelected() const;
    std::int32_t GetFirstSelectedIndex() const;
    std::int32_t GetLastSelectedIndex() const;
    CRawImageFile* GetFirstSelected() const { return GetImage(GetFirstSelectedIndex()); }
    CRawImageFile* GetLastSelected() const { return GetImage(GetLastSelectedIndex()); }
    std::int32_t GetCurrentIndex() const { return m_CurrentIndex; }
    void SetCurrentIndex(std::int32_t index) { m_CurrentIndex = index; }

    // The images that an operation has yet to work on. Returns their number.
    std::int32_t BuildWorkList(JobScope scope);
    const std::deque<CRawImageFile*>& GetWorkList() const { return m_WorkList; }
    // Empty after the last one.
    CFileSpec PopWorkListFile();

    struct SelectionState {
        bool hasSourceKind = false;
        bool hasUnprocessed = false;
        bool hasProcessed = false;
    };
    // Builds the work list.
    SelectionState GetSelectionState(JobScope scope, RawSourceKind sourceKind);

    // Temporary captures that the controller shall process.
    void AddPendingFile(const CFileSpec& file) { m_PendingFiles.push_back(file); }
    // Empty after the last one.
    CFileSpec PopPendingFile();
    void ClearPendingFiles() { m_PendingFiles.clear(); }

    // --- Contents ---

    // Both append without sorting. False for a temporary file, and for what is no raw capture file.
    void AddImage(std::unique_ptr<CRawImageFile> image);
    bool AddFile(const CFileSpec& file, const FileTimes& times);
    // Reads a file as AddFile does, on any thread; null when it would not be added.
    static std::unique_ptr<CRawImageFile> ReadImage(const CFileSpec& file, const FileTimes& times);
    // Leaves the file alone. False when it is not listed.
    virtual bool RemoveImage(const CFileSpec& file);
    void ClearPresentFlags();
    // Deletes the images that are not marked present, and returns their number.
    std::int32_t PurgeMissingImages();
    void DeleteAllImages();
    // The result of reading another folder than the current one is dropped.
    void OnReaderFinished(FolderContents contents);

    // --- Filter and order. After the setters of the order, call SortList. ---

    void RebuildVisibleList();
    const std::string& GetFilterText() const { return m_FilterText; }
    void SetFilterText(const std::string& text);
    // Also those images of the bank that the folder holds already.
    bool ShowsAllBankImages() const { return m_bShowAllBankImages; }
    void SetShowAllBankImages(bool show) { m_bShowAllBankImages = show; }
    SortKey GetSortKey() const { return m_SortKey; }
    void SetSortKey(SortKey key) { m_SortKey = key; }
    bool IsSortDescending() const { return m_bSortDescending; }
    void SetSortDescending(bool descending) { m_bSortDescending = descending; }
    bool IsApprovedFirst() const { return m_bApprovedFirst; }
    void SetApprovedFirst(bool first) { m_bApprovedFirst = first; }
    // Stable. True when the order changed.
    bool SortList();

    // --- With the capture controller ---

    // False when its thumbnail is cached or being read.
    bool QueueThumbnailRead(CRawImageFile& image);
    // At most `count`; true when there may be more to read.
    bool QueueThumbnailReads(std::int32_t count);
    // Ends the reading of folders and thumbnails.
    std::int32_t DeleteTasks();
    void OpenInfoWindowsOfSelection();
    void OpenFirstSelected();
    void StepCurrentImage(bool forward);
    // Of the selected images; returns their number.
    std::int32_t ToggleApproval();
    // When the last conversion of an order has ended.
    void OnExportJobFileSaved(const CExportJob& job);

    // --- What the platform supplies: the file system ---

    // Also called on the thread that reads a folder. Nothing for a missing file.
    virtual std::optional<FileTimes> GetFileTimes(const CFileSpec& file) const = 0;
    // 0 for a missing file.
    virtual std::uint64_t GetFileSize(const CFileSpec& file) const = 0;
    // For good.
    virtual bool DeleteFile(const CFileSpec& file) = 0;
    // Never replaces a file.
    virtual bool RenameFile(const CFileSpec& file, const std::string& newName) = 0;
    // A name that is free in the browser's folder, and the room there.
    virtual CFileSpec GetNewImageFileSpec() = 0;
    virtual std::int64_t GetFreeSpaceKB() = 0;

    // --- The browser's view ---

    // Lists a file that is new or reads it again, unless only its icon is to be redrawn. `changed` is false
    // for a file that was just made.
    virtual void RefreshFile(const CFileSpec& file, bool redrawOnly, bool changed) = 0;
    virtual bool SetViewCurrentFile(const CFileSpec& file) = 0;
    // From 0 to 10, or kNoProgress.
    virtual void SetProcessingProgress(std::int16_t progress, const CFileSpec& file) = 0;
    virtual void InvalidateIcon(const CFileSpec& file) = 0;
    virtual void RefreshView() = 0;
    virtual void UpdateControls() = 0;
    virtual void UpdateStatus() = 0;
    // Null when there can be none.
    virtual std::unique_ptr<CProgress> CreateProgress() = 0;

    // --- The property windows of its files ---

    virtual bool OpenInfoWindow(const CFileSpec& file) = 0;
    // Gives an open window the file's present image, or none. Called whenever an image was deleted.
    virtual void UpdateInfoWindowImage(const CFileSpec& file) = 0;

protected:
    // For the destructor of a derived class: afterwards neither the controller nor a task uses this model.
    void LeaveCaptureFlow();

private:
    using OwnedImages = std::vector<std::unique_ptr<CRawImageFile>>;

    bool PassesFilter(const CRawImageFile& image) const;
    OwnedImages TakeMissingImages();
    void ReleaseImages(OwnedImages images);
    void Show(const CRawImageFile* image);

    OwnedImages m_FullList;
    std::vector<CRawImageFile*> m_VisibleList;
    std::deque<CRawImageFile*> m_WorkList;
    std::deque<CFileSpec> m_PendingFiles;
    std::int32_t m_CurrentIndex = kNoImage;
    SortKey m_SortKey = SortKey::kName;
    bool m_bSortDescending = false;
    bool m_bApprovedFirst = false;
    bool m_bShowAllBankImages = false;
    bool m_bShowDNG = false;
    bool m_bIsBankHandler = false;
    bool m_bAllThumbnailsQueued = true;
    std::string m_FilterText;
    CFileSpec m_CurrentFolder;
    CCaptureFlow* m_pCaptureFlow = nullptr;
    // The one behind gThumbnailCache, in the model that made it.
    std::unique_ptr<CImageCache> m_pCache;
};
