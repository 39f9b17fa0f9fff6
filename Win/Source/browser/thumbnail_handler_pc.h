#pragma once

// The browser's model joined to the file system, to its view and to the property windows of its files.
// Without a view, whatever needs one does nothing.

#include <map>
#include <memory>
#include <optional>
#include <span>

#include "Win/Source/browser/capture_destination.h"
#include "engine/capture/browser/thumbnail_handler.h"
#include "engine/imagemodel/image_description.h"
#include "platform/base/string.h"

class CImageSetting;
class CIconViewer;
class CQvxInfoWindow;
class CWnd;

// The free-space line of a browser window.
struct FreeSpaceText {
    CString size;
    CString label;
    bool isLow = false;
};
FreeSpaceText DescribeFreeSpace(std::uint64_t bytes);

class CThumbnailHandlerPC : public CThumbnailHandler {
public:
    // The view is not owned and may be null.
    explicit CThumbnailHandlerPC(CIconViewer* view);
    ~CThumbnailHandlerPC() override;

    CIconViewer* GetView() const { return m_pView; }
    // A view sets itself here when it takes this model, and null before it goes.
    void SetView(CIconViewer* view);
    // It serves the Import window, whatever that shows.
    void SetBankWindow(bool isBankWindow) { m_bBankWindow = isBankWindow; }
    bool IsBankWindow() const { return m_bBankWindow; }
    // For its dialogs, in place of the view's window. Returns the former one.
    CWnd* SetDialogParent(CWnd* parent);

    // Forgets its images and reads that folder in the background. New captures go there.
    void ShowFolder(const CFileSpec& folder);

    // --- Files ---

    std::optional<FileTimes> GetFileTimes(const CFileSpec& file) const override;
    std::uint64_t GetFileSize(const CFileSpec& file) const override;
    bool DeleteFile(const CFileSpec& file) override;
    bool RenameFile(const CFileSpec& file, const std::string& newName) override;
    CFileSpec GetNewImageFileSpec() override;
    // Kept over the end of the program too.
    void KeepName(const CFileSpec& taken) override;
    std::vector<std::string> GetKeptNames(const CFileSpec& folder) const override;
    std::int64_t GetFreeSpaceKB() override;
    // For new captures, in place of the shown folder and of the name in its window.
    void SetDestination(std::optional<CaptureDestination> destination) {
        m_destination = std::move(destination);
    }
    // Links may lead to a listed file. Under its other path it would be listed twice, and both would go with
    // the deletion of one.
    CFileSpec FindAsListed(const CFileSpec& file) const;
    // The same for the shown image, when the browser has come to its folder on another way.
    void FollowShownImage();
    // The files that went leave the model. False when one has stayed; files that are gone already don't
    // count.
    bool DeleteFilesToRecycleBin(std::span<CRawImageFile* const> images);
    // False also for an empty list.
    bool DeleteFilePathsToRecycleBin(std::span<const CString> paths);
    static bool IsFileInImages(const CFileSpec& file, std::span<CRawImageFile* const> images);

    // Lists a new file, or puts a new image in the place of the listed one, whatever its date says. The
    // selection stays. False when the file cannot be read.
    bool ReadFileAgain(const CFileSpec& file);

    // --- The view (thumbnail_handler_view.cpp) ---

    // The view reads its location again.
    void RefreshBrowser();
    // Empty when there is none.
    CFileSpec GetCurrentIconFileSpec() const;
    void RefreshFile(const CFileSpec& file, bool redrawOnly, bool changed) override;
    bool SetViewCurrentFile(const CFileSpec& file) override;
    void SetProcessingProgress(std::int16_t progress, const CFileSpec& file) override;
    void InvalidateIcon(const CFileSpec& file) override;
    bool IsFromElsewhere(const CFileSpec& file) const override;
    void RefreshView() override;
    void UpdateControls() override;
    void UpdateStatus() override;
    std::unique_ptr<CProgress> CreateProgress() override;
    std::shared_ptr<void> HoldPreview() override;
    void FetchPicturesOfCamera() override;

    // --- Property windows, one for each file (info_window_map.cpp) ---

    // Makes the file's window or brings it to the front.
    bool OpenInfoWindow(const CFileSpec& file) override;
    // The window of a file that has left the list closes.
    void UpdateInfoWindowImage(const CFileSpec& file) override;
    void OnFileRenamed(const CFileSpec& from, const CFileSpec& to) override;
    // All null when there is none. The second returns that window if it is one of ours, and for null the
    // first visible one.
    CQvxInfoWindow* FindInfoWindow(const CFileSpec& file) const;
    CQvxInfoWindow* FindVisibleInfoWindow(const CWnd* window = nullptr) const;
    CQvxInfoWindow* FindInfoWindowByKey(std::uint32_t key) const;
    // A window may call this for itself: the object lives until the waiting messages were handled.
    bool CloseInfoWindow(const CFileSpec& file);
    void CloseAllInfoWindows();
    // Another folder is shown. Those with a text that isn't stored stay.
    void LeaveInfoWindows();
    // For those that have outlived it.
    void ReturnToInfoWindows();
    // Refills the window and repaints it at once, with its thumbnail.
    bool RefreshInfoWindow(const CFileSpec& file);
    // After the selected files got a new setting: their windows select it, and render their thumbnails anew.
    void RefreshInfoWindowsOfSelection();

    // --- Commands on the selection, with their dialogs (commands/) ---

    // The Modify dialog and its run. True when files may have changed.
    bool ModifySelected();
    // The same for one file, whatever is selected.
    bool ModifyFile(const CFileSpec& file);
    // A run without the dialog. Without an image the scope of the options counts.
    void RunModifyJob(CThumbnailJobOptions& options, const CRawImageFile* image, bool layOut);
    void SaveSelected();

    // --- The image bank (commands/bank_commands.cpp) ---

    bool IsImageBankAvailable() const { return m_bBankWindow && GetBankSource(); }
    // The "Load Images" dialog and its transfer.
    void LoadImagesFromBank();
    // Transfers the selection. With `display` a single image is shown afterwards.
    void OpenBankImage(bool display, CWnd* parent);

protected:
    void ReloadShownImage() override;

private:
    // Null without a view.
    CWnd* GetBrowserWindow() const;
    CWnd* GetDialogParent() const { return m_pDialogParent ? m_pDialogParent : GetBrowserWindow(); }
    void CloseUnusedInfoWindow(const CFileSpec& file);
    void StoreSaveFolder() const;
    bool AskAndModify(CThumbnailJobOptions& options, bool hasCapture);
    // Of the pictures that are not shown: those with another crop, and those without any.
    struct CropCounts {
        int other = 0;
        int whole = 0;
    };
    bool AreForCameraSetups(std::span<const CFileSpec> files) const;
    CropCounts CountCrops(std::span<const CFileSpec> files, const CropFractions& crop, float zoom);
    // Those whose output size a setup, or that of the shown picture, would replace. An untouched picture gets
    // the size of a setup without a question.
    int CountOtherSizes(std::span<const CFileSpec> files, CImageDescription given, bool isSetup);
    void RunModification(CThumbnailJobOptions& options, std::span<const CFileSpec> files);
    // Each false when the user cancels.
    bool AskSaveMode(std::span<const CFileSpec> files);
    bool PrepareExportJob();
    bool AskLayersFile();
    bool AskSaveFolder(std::span<const CFileSpec> files);
    std::vector<std::unique_ptr<CImageSetting>> CopySettingsToSave(std::span<const CFileSpec> files);
    // Takes out the files whose targets the user wants to keep; all of them when the user cancels.
    void CheckSaveTargets(std::vector<CFileSpec>& files);
    bool Transfer(const TransferOptions& options, CWnd* parent);
    // The model of the folder into which the bank's images go.
    CThumbnailHandlerPC* GetFolderHandler() const;

    CIconViewer* m_pView = nullptr;
    std::optional<CaptureDestination> m_destination;
    // When the last name for a new picture was asked for.
    CString m_missingFolder;
    CWnd* m_pDialogParent = nullptr;
    bool m_bBankWindow = false;
    // Where images were last saved to; remembered between runs.
    CString m_SaveFolderText;
    // By the file's number on its back and its path, in which letter case counts.
    std::map<std::pair<std::int32_t, std::string>, std::shared_ptr<CQvxInfoWindow>> m_InfoWindows;
};
