#pragma once

// The browser's model joined to the file system, to its view and to the property windows of its files.
// Without a view, whatever needs one does nothing.

#include <span>

#include "engine/capture/browser/thumbnail_handler.h"
#include "platform/base/string.h"

class CIconViewer;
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
    // For its dialogs, in place of the view's window. Returns the former one.
    CWnd* SetDialogParent(CWnd* parent);
    // Where images were last saved to; remembered between runs.
    const CString& GetSaveFolderText() const { return m_SaveFolderText; }
    void SetSaveFolderText(const CString& folder) { m_SaveFolderText = folder; }

    // Forgets its images and reads that folder in the background. New captures go there.
    void ShowFolder(const CFileSpec& folder);
    // What the names of new captures begin with.
    void SetNewImageName(const std::string& name) { m_NewImageName = name; }

    // --- Files ---

    std::optional<FileTimes> GetFileTimes(const CFileSpec& file) const override;
    std::uint64_t GetFileSize(const CFileSpec& file) const override;
    bool DeleteFile(const CFileSpec& file) override;
    bool RenameFile(const CFileSpec& file, const std::string& newName) override;
    CFileSpec GetNewImageFileSpec() override;
    std::int64_t GetFreeSpaceKB() override;
    // The files that went leave the model. False when one has stayed; files that are gone already don't
    // count.
    bool DeleteFilesToRecycleBin(std::span<CRawImageFile* const> images);
    // False also for an empty list.
    bool DeleteFilePathsToRecycleBin(std::span<const CString> paths);
    static bool IsFileInImages(const CFileSpec& file, std::span<CRawImageFile* const> images);

    // --- The view ---
    // PENDING(browser): RefreshBrowser, GetCurrentIconFileSpec and PopQueuedViewFile come with CIconViewer.

    void RefreshFile(const CFileSpec& file, bool redrawOnly, bool changed) override;
    bool SetViewCurrentFile(const CFileSpec& file) override;
    void SetProcessingProgress(std::int16_t progress, const CFileSpec& file) override;
    void InvalidateIcon(const CFileSpec& file) override;
    void RefreshView() override;
    void UpdateControls() override;
    void UpdateStatus() override;
    std::unique_ptr<CProgress> CreateProgress() override;

    // --- Property windows ---
    // PENDING(browser): the map of CQvxInfoWindow by file, with its Find, Close, Forget, Refresh and Rename
    // functions; RemoveImage and the destructor close the windows.

    bool OpenInfoWindow(const CFileSpec& file) override;
    void UpdateInfoWindowImage(const CFileSpec& file) override;

private:
    void ReadFileAgain(const CFileSpec& file);

    CIconViewer* const m_pView;
    CWnd* m_pDialogParent = nullptr;
    CString m_SaveFolderText;
    std::string m_NewImageName;
};
