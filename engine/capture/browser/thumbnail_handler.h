#pragma once

// The model behind a thumbnail browser: the raw capture files of one folder, or the images inside a camera
// back, with their filter, order and selection. It owns its images. The preview window owns the model of the
// folder browser, the application that of the image bank; both are used on the main thread only.
//
// Whatever shows a progress lets other messages run, and these may replace any image of the lists. So the
// long operations note the names of their files, and look each one up when its turn has come.

#include <algorithm>
#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "engine/capture/browser/browser_save_options.h"
#include "engine/foundation/streams/file_spec.h"
#include "engine/foundation/time/date_time.h"
#include "engine/rawfiles/capture_file/source_info.h"

class CCamera;
class CCaptureFlow;
class CExportJob;
class CImageCache;
class CKeptApprovals;
class CNeutralization;
class CProgress;
class CRawImageFile;
class CY58_ImageDirectory;
struct CThumbnailJobOptions;
struct CY58_ImageData;

// Indices of the browser count in the visible list.
enum class ImageList { kVisible, kFull };
enum class SortKey : std::int32_t { kName = 0, kDate = 1 };
// Which of the visible images an operation works on.
enum class JobScope : std::int32_t { kAll = 0, kApproved = 1, kSelected = 2, kNamedFile = 3 };

enum class [[nodiscard]] ModifyResult : std::int16_t{
    kOK = 0,
    kCancelled = 1,
    // A file could not be changed or renamed; the others were.
    kFailed = -1,
    // The same, because the file is write-protected.
    kProtected = -2,
    // The same, because the disk is full.
    kDiskFull = -3,
    // There is no preset, and the shown image has no neutral gains. Nothing was changed.
    kNoNeutralGains = -400,
};

// How images are fetched from a back.
struct TransferOptions {
    JobScope scope = JobScope::kSelected;
    bool deleteAfter = false;
    // Empty keeps the images' own names, and no number their own numbers.
    std::string name = {};
    std::optional<std::int32_t> firstNumber = {};
};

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
    // A picture that isn't found must not stand for all.
    static constexpr std::int32_t kAllImages = -2;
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
    // The folder's file of an image that a back has taken.
    CRawImageFile* FindTransferred(std::uint64_t identity, const CDateTime& captured) const;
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
    // Opens a file for a list. A raw file of the edition back gets its image record, which has its thumbnail.
    static std::unique_ptr<CRawImageFile> MakeImage(const CFileSpec& file);
    // Reads a file as AddFile does, on any thread; null when it would not be added.
    static std::unique_ptr<CRawImageFile> ReadImage(const CFileSpec& file, const FileTimes& times);
    // Leaves the file alone. False when it is not listed.
    virtual bool RemoveImage(const CFileSpec& file);
    void ClearPresentFlags();
    // Deletes the images that are not marked present, and returns their number.
    std::int32_t PurgeMissingImages();
    void DeleteAllImages();
    // A part of the folder that is being read. What is found in another one than the current is dropped.
    void OnReaderProgress(FolderContents contents);
    // The last part: what none has named is gone.
    void OnReaderFinished(FolderContents contents);

    // --- Filter and order. After the setters of the order, call SortList. ---

    void RebuildVisibleList();
    const std::string& GetFilterText() const { return m_FilterText; }
    void SetFilterText(const std::string& text);
    // Also those images of the bank that the folder holds already.
    void SetShowAllBankImages(bool show) { m_bShowAllBankImages = show; }
    void SetSortKey(SortKey key) { m_SortKey = key; }
    void SetSortDescending(bool descending) { m_bSortDescending = descending; }
    void SetApprovedFirst(bool first) { m_bApprovedFirst = first; }
    // Stable. True when the order changed.
    bool SortList();
    // In place of SortList, when one image was added to a sorted list.
    void SortLastImage();

    // --- With the capture controller ---

    // Returns the task, 0 when its thumbnail is cached or being read.
    std::uint32_t QueueThumbnailRead(CRawImageFile& image);
    // At most `count`; true when there may be more to read.
    bool QueueThumbnailReads(std::int32_t count);
    // Ends the reading of folders and thumbnails.
    std::int32_t DeleteTasks();
    void OpenInfoWindowsOfSelection();
    void OpenFirstSelected();
    void StepCurrentImage(bool forward);

    // --- Changing many files (batch_modification.cpp) ---

    CThumbnailJobOptions& GetJobOptions() { return *m_pJobOptions; }
    // Approves the selected images; when all of them are approved, it takes that from them. Shows a progress
    // when it takes long. Returns how many are selected.
    std::int32_t ToggleApproval();
    // Tells the user that a file is as it was. Nothing for kOK.
    static void ReportFailedModification(ModifyResult result);
    // Applies the options to the images of their scope. A cancel takes effect between two files.
    ModifyResult ModifyImages(CProgress& progress);
    // The name has its extension, and is made unique. False when the file keeps its former name.
    bool RenameImage(CRawImageFile& image, const std::string& newName);
    // A caption that only repeated the file's former name follows it. True when it was changed.
    bool UpdateCaption(const CFileSpec& renamed, const std::string& formerBaseName);
    // That name in the browser's folder, or a similar one when it is taken.
    CFileSpec MakeUniqueFileSpec(const std::string& name);
    // Also not that of a picture that another program has fetched: the next one would replace it there.
    CFileSpec MakeUnusedFileSpec(const std::string& name);
    // In the same folder.
    CFileSpec MakeSimilarFileSpec(const CFileSpec& taken) const;
    // Without a progress these show one of their own. False after a cancel, and when a file could not be
    // changed, which the user is told.
    bool NeutraliseSelected(const CNeutralization& gains, CProgress* progress = nullptr);
    bool UnprocessSelected(CProgress* progress = nullptr);
    bool UnprocessFiles(std::span<const CFileSpec> files, CProgress* progress = nullptr);
    void PreprocessSelected();

    // --- Saving (batch_saving.cpp) ---

    BrowserSaveOptions& GetSaveOptions() { return m_SaveOptions; }
    // Where the options put the file that is made from this one.
    CFileSpec MakeSaveFileSpec(const CFileSpec& source) const;
    // Queues the conversions. False when a file cannot be written; the others are.
    bool SaveImages(std::span<const CFileSpec> files);
    // When the last conversion of an order has ended.
    void OnExportJobFileSaved(const CExportJob& job);

    // --- The images inside a camera back (image_bank.cpp). Without a bank these do nothing. ---

    // Not owned. Null for the model of a folder.
    void SetCamera(CCamera* camera) { m_pCamera = camera; }
    CCamera* GetCamera() const { return m_pCamera; }
    // The camera's list of stored images; null while its back has none.
    CY58_ImageDirectory* GetBankSource() const;
    // Adds the images that are new on the back, and drops those that are gone.
    void ReadImageBank(CProgress* progress);
    // True when the back was replaced since ReadImageBank.
    bool ListsAnotherBack() const;
    // Tells the user when there are any.
    void TellOfUnreadBankImages() const;
    // False for a record without an image.
    bool AddBankImage(std::unique_ptr<CY58_ImageData> record);
    CRawImageFile* FindBankImage(const CY58_ImageData& record) const;
    // Whether the folder's browser holds that image of the bank.
    bool IsInFolder(const CRawImageFile& image) const;
    bool MatchesTransferScope(JobScope scope, CRawImageFile& image) const;
    bool HasImagesToTransfer(JobScope scope) const;
    // Returns how many images the back has deleted, and tells the user of the others.
    std::int32_t DeleteSelectedFromBank();
    // Into raw capture files of the folder's browser. False when an image failed, which the user is told, or
    // when the user cancelled.
    bool TransferFromImageBank(const TransferOptions& options, CProgress& progress);
    // Copies the images of the scope into a folder as they are stored, with the calibration records that they
    // need. Returns the copy's index file; null unless all of it is whole. The progress may be null.
    std::optional<CFileSpec> CopyBankToFolder(JobScope scope, const CFileSpec& folder, CProgress* progress);
    // Lists such a copy in place of the back; with an empty CFileSpec, the back again.
    void OpenLocalCopy(const CFileSpec& indexFile, CProgress* progress);
    // Another program may have fetched a new picture by now, and would replace it by the next one of its
    // name.
    virtual void KeepName(const CFileSpec& taken) { m_takenNames.push_back(taken); }
    virtual std::vector<std::string> GetKeptNames(const CFileSpec& folder) const;
    // The input profile for the pictures of the back.
    CFileSpec GetBackDeviceProfile(std::int32_t serial);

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
    // Listed because the user has opened it, though it lies in another folder than the one that is shown.
    virtual bool IsFromElsewhere(const CFileSpec&) const { return false; }
    virtual void RefreshView() = 0;
    virtual void UpdateControls() = 0;
    virtual void UpdateStatus() = 0;
    // Null when there can be none.
    virtual std::unique_ptr<CProgress> CreateProgress() = 0;

    // --- The property windows of its files ---

    virtual bool OpenInfoWindow(const CFileSpec& file) = 0;
    // Gives an open window the file's present image, or none. Called whenever an image was deleted.
    virtual void UpdateInfoWindowImage(const CFileSpec& file) = 0;
    // After the name has changed on the disk: waiting jobs follow, and its property window and the view.
    virtual void OnFileRenamed(const CFileSpec& from, const CFileSpec& to);

    // The files that a command is about while its questions are open. They keep up with whoever renames them
    // meanwhile.
    class FollowedFiles {
    public:
        FollowedFiles(CThumbnailHandler& handler, std::vector<CFileSpec> files);
        ~FollowedFiles();
        FollowedFiles(const FollowedFiles&) = delete;
        FollowedFiles& operator=(const FollowedFiles&) = delete;

        // Leaves out those that have another picture by now, and returns them. Before others are taken out.
        std::vector<CFileSpec> DropReplaced();

        std::vector<CFileSpec> files;

    private:
        CThumbnailHandler& m_handler;
        std::vector<CDateTime> m_captureDates;
    };

    // The files of the visible images in that scope.
    std::vector<CFileSpec> GetFilesOfScope(JobScope scope);

protected:
    struct Outcome {
        // A full disk is what the user has to know of several failures.
        void Add(const CFileSpec& file, ModifyResult one) {
            if (one == ModifyResult::kOK) return;
            unchanged.push_back(file);
            result = std::min(result, one);
        }

        ModifyResult result = ModifyResult::kOK;
        // Those that failed, and those that a cancel has left out.
        std::vector<CFileSpec> unchanged = {};
    };
    // ModifyImages with other options than the model's, and for these files.
    Outcome ModifyFiles(CThumbnailJobOptions& options, std::span<const CFileSpec> files, CProgress& progress);
    // After a run over so many files that has not changed all: the user is told, and the rest stays selected.
    void ReportUnchanged(std::size_t fileCount, const Outcome& outcome);
    std::vector<CFileSpec> GetFilesOfJob(const CThumbnailJobOptions& options);
    // As long as the result lives, nothing is rendered and no other command starts.
    virtual std::shared_ptr<void> HoldPreview() { return nullptr; }
    // Those that were taken there during a long command.
    virtual void FetchPicturesOfCamera() {}
    // After the file of the controller's current image has changed.
    virtual void ReloadShownImage();
    // For the destructor of a derived class: afterwards neither the controller nor a task uses this model.
    void LeaveCaptureFlow();

private:
    class Modification;
    class BankTransfer;
    using OwnedImages = std::vector<std::unique_ptr<CRawImageFile>>;

    struct SortEntry;

    SortEntry MakeSortEntry(CRawImageFile* image) const;
    bool ComesBefore(const SortEntry& a, const SortEntry& b) const;
    bool PassesFilter(const CRawImageFile& image) const;
    // What the filter hides is no longer selected: a command would take what the user cannot see.
    void ListIfVisible(CRawImageFile& image);
    // Adds what was read, and returns the images in whose place it comes.
    OwnedImages ListContents(FolderContents contents);
    // Out of the full list; RebuildVisibleList follows.
    OwnedImages TakeImages(const std::function<bool(const CRawImageFile&)>& isTaken);
    void ReleaseImages(OwnedImages images);
    void Show(const CRawImageFile* image);
    // Marks the images that it finds as present. False when the user has cancelled.
    bool ReadBankEntries(CProgress* progress);
    // A caption that only repeats the file's name follows it, also when it repeats an earlier one. False for
    // any other caption.
    bool FollowNameInCaption(CRawImageFile& file, const std::string& formerBaseName,
                             const std::string& newName) const;
    void NoteApproved(CRawImageFile& image, bool approved);
    void RecallApproval(CRawImageFile& image) const;
    void KeepNameInCaption(const CFileSpec& from, const CFileSpec& to);
    void ApproveFiles(std::span<const CFileSpec> files, bool approved, Outcome& outcome);
    void KeepUnreadImages(const CY58_ImageDirectory& directory);
    // Removes those that the back no longer has, and tells the user of the others.
    std::int32_t SettleDeletions(std::span<const CFileSpec> files);
    bool ChangeCaptures(std::span<const CFileSpec> files, const char* title, CProgress* progress,
                        const std::function<ModifyResult(CRawImageFile&, CProgress&)>& change);

    std::vector<FollowedFiles*> m_followedFiles;
    // By the path: the captions that were the file's name until it was renamed. Another program that renames
    // it leaves the caption as it was.
    std::map<std::string, std::string> m_formerNameCaptions;
    // While many are renamed that have different names.
    bool m_keepsNamesInCaptions = false;
    OwnedImages m_FullList;
    std::vector<CRawImageFile*> m_VisibleList;
    std::deque<CRawImageFile*> m_WorkList;
    std::deque<CFileSpec> m_PendingFiles;
    std::vector<CFileSpec> m_takenNames;
    // The list is made anew at each change of the folder.
    const std::shared_ptr<CKeptApprovals> m_keptApprovals;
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
    CCamera* m_pCamera = nullptr;
    std::optional<std::int32_t> m_unreadBankImages = 0;
    // The serial number of the back that was listed; 0 for none.
    std::uint32_t m_listedBack = 0;
    const std::unique_ptr<CThumbnailJobOptions> m_pJobOptions;
    BrowserSaveOptions m_SaveOptions;
    // The one behind gThumbnailCache, in the model that made it.
    std::unique_ptr<CImageCache> m_pCache;
};
