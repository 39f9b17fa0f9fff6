#pragma once

// The scrolling grid of thumbnails in a browser window, which owns it. It shows and selects the visible
// images of a thumbnail handler: the files of a folder, or the images inside a camera back. Main thread only.
//
// The list can change whenever messages run (a menu, a drag, a question): keep the file, not the index.

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <vector>

#include "Win/Source/browser/viewer/icon_grid.h"
#include "Win/Source/browser/viewer/viewer_codes.h"
#include "engine/foundation/streams/file_spec.h"
#include "platform/window/drag_and_drop.h"
#include "platform/window/frames/view.h"

class CCamera;
class CCaptureFlow;
class CContactSheet;
class CIconFetcherToolHandler;
class CIconPainter;
class CIconViewer;
class CPreviewWindow;
class CRawImageFile;
class CScratchpadDirectoryWatch;
class CTaskManager;
class CThumbnailHandler;
class CThumbnailHandlerPC;
enum class DeleteMode : std::int32_t;

// Takes the thumbnails that are dragged from the Import window into the Thumbnails window.
class CIconViewerOleDropTarget : public COleDropTarget {
public:
    static bool CanAccept(const CWnd* window, const COleDataObject* data);
    DROPEFFECT OnDragOver(CWnd* window, COleDataObject* data, UINT keys, CPoint point) override;
    bool OnDrop(CWnd* window, COleDataObject* data, DROPEFFECT effect, CPoint point) override;
};

class CIconViewer : public CScrollView {
public:
    explicit CIconViewer(bool importWindow);
    ~CIconViewer() override;

    // The viewers of the two browser windows; null while that one has no window.
    static CIconViewer* GetThumbnailsViewer();
    static CIconViewer* GetImportViewer();

    // Once the window exists.
    void InitViewer();
    // The Import window's viewer owns the handler that it is given, and deletes the one it had.
    void SetThumbnailHandler(CThumbnailHandler* handler);
    CThumbnailHandlerPC* GetThumbnailHandler() const { return m_pThumbnailHandler; }
    // The handler's; null without one.
    CCaptureFlow* GetCaptureFlow() const;
    bool IsImageBankShown() const;
    // The thumbnails were made for another display.
    void OnDisplayProfileChanged();
    // The back itself, not a folder of its images.
    bool IsLiveImageBank() const;
    // While the handler changes many files the folder is not followed, but read again afterwards if anything
    // happened in it. Returns the former state.
    bool SetBusy(bool busy);

    // --- Layout and view settings (icon_viewer_layout.cpp) ---

    // The width of the window's left panel.
    void SetReservedWidth(int width) { m_ReservedWidth = width; }
    // Places the viewer in its window and the cells in the viewer. True when the total height changed.
    bool UpdateLayout(bool force);
    // Of its window's client area, with room for a whole cell and a scroll bar.
    int GetLeastWindowWidth() const;
    int GetColumns() const { return m_Grid.GetColumns(); }
    // Both in content coordinates: a client point plus the scroll position.
    CRect GetIconRect(std::int32_t index) const { return m_Grid.GetCellRect(index); }
    std::int32_t HitTest(CPoint point) const;
    // At a client point, as it was last drawn. A new picture may already have moved the list.
    std::int32_t FindSeenIcon(CPoint point) const;
    // The cells that meet the client area.
    std::int32_t CountVisibleIcons(bool stopAtFirst = false) const;
    void InvalidateIcon(std::int32_t index, bool drawNow = false);
    void InvalidateSelectedIcons();
    void InvalidateCurrentIcon();
    // Returns its index.
    std::int32_t ScrollToFile(const CFileSpec& file);
    // To where the keys start, and otherwise to the top.
    void ScrollToFocus();
    // True when its cell lay wholly in view.
    bool MakeFileVisible(const CFileSpec& file, bool scroll);
    // A capture has come. True when the user is working here on several images, which must stay selected.
    bool KeepsSelectionFromNewImage();
    // The next command is for the picture that the user has just clicked.
    bool IsClickedPictureMeant() const;
    bool IsSelectionMeant() const;
    // Its letters are commands for somebody there.
    bool IsUserPicking() const;
    // Wants to go on from what is seen there now.
    bool HasUserJustScrolled() const;
    // Between these two, clicks and keys for thumbnails and Approve are refused, but count afterwards: who
    // picks pictures out while others come in doesn't notice that one was refused.
    void BeginLateClicks();
    void EndLateClicks() { PostMessage(Viewer::kMessageLateClicks); }
    bool IsInShot() const { return m_lateClicks.has_value(); }
    void NoteLateClick(UINT flags, CPoint point);
    // These are false outside of a shot.
    bool NoteLateApproval();
    bool NoteLateSelectAll();
    // An arrow, Home or End.
    bool NoteLateKey(UINT key);
    // A capture has come in the middle of the user's work, or a click or a key was refused, so the selection
    // may not be what they take it for.
    bool IsSelectionInDoubt() const;

    // These two also select the entry in the window's combo box. Follow with UpdateLayout or SortIcons.
    void SetIconSize(IconSize size);
    IconSize GetIconSize() const { return m_IconSize; }
    void SetSortType(IconSortType type);
    IconSortType GetSortType() const { return m_SortType; }
    bool IsApprovalSortChecked() const;
    // Sorts with the window's "...and approval"; true when the order changed.
    bool SortIcons();
    void SetShowCropMask(bool show, bool force = false);
    bool ShowsCropMask() const { return m_bShowCropMask; }
    CString GetNewImageName() const;
    void SetNewImageName(const CString& name);

    // --- Entries. An index outside the list is not selected and has an empty file. ---

    std::int32_t GetIconCount() const;
    CFileSpec GetIconFileSpec(std::int32_t index) const;
    // For a file that has another name now.
    void FollowRename(const CFileSpec& from, const CFileSpec& to);
    std::int32_t FindFileIndex(const CFileSpec& file) const;
    bool IsUnprocessedIcon(std::int32_t index) const;
    // From 0 to 10, or -1 for none.
    void SetProgressValue(int value, const CFileSpec& file);

    // The file that the preview shows; its cell has a badge.
    const CFileSpec& GetCurrentFile() const { return m_CurrentFile; }
    void SetCurrentFile(const CFileSpec& file, bool makeCurrent, bool makeVisible);
    // False when it is not listed: no cell has the badge then.
    bool SetCurrentFileAndShow(const CFileSpec& file);
    void ClearCurrentFile();
    std::int32_t GetCurrentIconIndex() const { return FindFileIndex(m_CurrentFile); }
    bool IsCurrentIconSelected() const { return IsIconSelected(GetCurrentIconIndex()); }

    // --- The selection (icon_viewer_selection.cpp) ---

    // Without redrawing. Returns the former state.
    bool SelectIcon(bool select, std::int32_t index);
    bool IsIconSelected(std::int32_t index) const;
    std::int32_t CountSelected() const;
    // True when something was selected.
    bool DeselectAll(bool stopAtFirst = false, bool clear = true);
    void SelectAll();
    void ClearSelection();
    // Selects exactly the cells that meet the rectangle. While `live`, returns how many of them are new.
    std::int32_t SelectIconsInRect(const CRect& rect, bool live);
    // Where the arrow keys and Shift+click start. It is a picture, wherever the list moves it; kNoIcon when
    // there is none, or no longer.
    std::int32_t GetFocusIndex() const { return FindFileIndex(m_FocusFile); }
    // Fills the handler's work list, and takes from it.
    std::int32_t CollectSelection();
    CFileSpec PopSelectedFile();
    std::vector<CFileSpec> CopySelectedFiles();
    // Where files of the selection have other pictures than those that the user sees, the user is told, and
    // sees these. A link to the folder may lead elsewhere by now, for instance.
    bool RefuseReplacedSelection();
    void UpdateWindowButtons();
    // The window hands its keys on to this.
    void OnKeyDown(UINT key, UINT repeatCount, UINT flags) override;

    // --- Commands (icon_viewer_commands.cpp, icon_viewer_deleting.cpp) ---

    void OpenSelected();
    void ApproveSelected();
    void ModifySelected();
    // True when something was deleted or handed on.
    bool DeleteSelected();
    // For an Undo in this window: it would take the changes of another picture, and bring none back.
    bool TellOfLastDeed();
    void SaveOrLoadSelected();
    void ImportRawTIFF(CWnd* parent);
    // The next free name of a raw capture file in the viewer's folder.
    CFileSpec MakeNewFileSpec() const;
    std::int64_t GetFreeSpaceKB() const;

    // --- The location and its list (icon_viewer_list.cpp) ---

    const CFileSpec& GetLocation() const { return m_Location; }
    // For pictures that are taken from now on. It is chosen during a shot, and shown afterwards.
    const CFileSpec& GetNextLocation() const {
        return m_nextLocation.GetFullPath().empty() ? m_Location : m_nextLocation;
    }
    void SetNextLocation(const CFileSpec& folder) { m_nextLocation = folder; }
    bool IsFromElsewhere(const CFileSpec& file) const;
    // Reads the folder when it is another one, or when forced.
    void SetLocation(const CFileSpec& folder, bool force);
    // Makes the folder if need be, but reads nothing. An empty one is the image bank.
    void GoToLocation(const CFileSpec& folder);
    void SetImageBankSource(CCamera* camera);
    void Refresh();
    // Returns when the folder's list is complete.
    void WaitForFolder();
    void ReadIconsNow();
    void OnReadIconsDone();
    // What happens to the list during `changes` is laid out and told once, at the end.
    void GatherChanges(const std::function<void()>& changes);
    void UpdateWindowTitle(bool busy);
    // `changed` reads the file again whatever its date says, which counts whole seconds.
    void AddOrRefreshFile(CFileSpec file, bool redrawOnly, bool changed = false);
    void ShowStartFile();
    void SaveTopLeftIcon();

    // --- The folder watch (watch/icon_viewer_watch.cpp) ---
    // Names are full paths. What was added or renamed is complete by now, or gone.

    void RestartDirectoryWatch();
    void WatchAgainSoon() { m_bWatchLost = true; }
    void RestoreLostWatch();
    void StopDirectoryWatch();
    void On_ExploreFileAdded(const CString& name);
    void On_ExploreFileRemoved(const CString& name);
    void On_ExploreFileNameChanged(const CString& oldName, const CString& newName);

    // --- Dragging and printing ---

    DROPEFFECT BeginDrag(std::int32_t index);
    bool OnDrop(const COleDataObject& data);
    // Asks for the printer and prints contact sheets.
    void Print(PrintScope scope);

    void OnDraw(CDC* dc) override;

protected:
    const MessageMap& GetMessageMap() const override;
    bool OnEraseBkgnd(CDC* dc) override;
    bool OnSetCursor(CWnd* window, UINT hitTest, UINT message) override;
    void OnMouseMove(UINT flags, CPoint point) override;
    bool OnMouseWheel(UINT flags, int delta, CPoint screen) override;
    void OnVScroll(UINT code, UINT position, CWnd* scrollBar) override;
    void OnLButtonDown(UINT flags, CPoint point) override;
    void OnLButtonDblClk(UINT flags, CPoint point) override;
    void OnRButtonDown(UINT flags, CPoint point) override;
    void OnTimer(std::uintptr_t id) override;
    void OnBeginPrinting(CDC* dc, CPrintInfo* print) override;
    void OnPrint(CDC* dc, CPrintInfo* print) override;
    void OnEndPrinting(CDC* dc, CPrintInfo* print) override;

private:
    CRawImageFile* GetImage(std::int32_t index) const;
    // Also among the hidden entries; letter case counts.
    CRawImageFile* FindListedFile(const CFileSpec& file) const;
    CWnd* GetWindowControl(UINT id) const;
    void DrawIcon(CDC& dc, CRawImageFile& image, std::int32_t index);

    void PlaceInWindow();
    bool ComputeGrid();
    CRect GetViewRect() const;
    bool IsWhollyInView(std::int32_t index) const;
    void ScrollCellIntoView(std::int32_t index);
    void ScrollToTop(int top);
    void UpdateIconCache();

    void SelectAndRedraw(std::int32_t index, bool selected);
    // Exactly these, but for pictures from elsewhere beside those of the folder.
    void SelectWhere(const std::function<bool(std::int32_t)>& isChosen);
    void SelectBesideOthers(std::int32_t index, bool selected);
    void SelectRange(std::int32_t first, std::int32_t last);
    void SelectOnly(std::int32_t index);
    void SelectFiles(const std::vector<CFileSpec>& files);
    void SetFocusIcon(std::int32_t index);
    std::int32_t FindStartOfRange();
    std::int32_t FindNeighbour(std::int32_t start, CIconGrid::Direction direction) const;
    void FollowFocus(bool wasInView);
    static void ExplainLeavingOut(const CFileSpec& file);
    void FinishClick(std::int32_t index, UINT flags);
    void AddLateClick(std::int32_t index, UINT flags);
    LRESULT OnLateClicks(WPARAM, LPARAM);
    void RunContextCommand(std::int32_t command, const CFileSpec& file);
    void RunInWindow(std::int32_t command);
    void MoveToEnd(bool last);
    void GoToIcon(std::int32_t index);
    void MoveFocus(CIconGrid::Direction direction);

    bool HasSelectionToTransfer() const;
    void ProcessOpenedCapture();
    bool ConfirmUnapproval();
    bool IsWholeBankMeant() const;
    bool DeleteChosen(DeleteMode mode);
    bool DeleteWholeBank();
    void DeleteCollectedFiles(DeleteMode mode);
    // Null unless the handler is that form's.
    CPreviewWindow* GetOwningForm() const;

    bool ReadIcons();
    bool ReadFile(const CFileSpec& file, bool changed);
    bool IsInLocation(const CFileSpec& file) const;
    bool IsReadingFolder() const;
    void HurryReader();
    void PollReader();
    void DropUnseenRequests(CTaskManager& tasks);
    // Those that have vanished were deleted by somebody else.
    enum class ListChange { kShrunk, kVanished, kReordered, kGrown };
    void OnListChanged(ListChange change);
    void ShowListChanges();
    void OnFolderListChanged();
    void TellFormOfList();
    CString MakeWindowTitle() const;
    void RestoreTopLeftIcon();
    LRESULT OnListUpdated(WPARAM, LPARAM);

    bool AcceptsNotice();
    void OnFileReplaced(const CString& name);
    bool IsShownPictureReplaced(const CFileSpec& file) const;
    void DropEntry(const CFileSpec& file);
    void RenameEntry(const CFileSpec& oldFile, const CFileSpec& newFile);

    const bool m_bImportWindow;
    CThumbnailHandlerPC* m_pThumbnailHandler = nullptr;
    // The same, in the Import window.
    std::unique_ptr<CThumbnailHandlerPC> m_pOwnedHandler;
    CFileSpec m_Location;
    CFileSpec m_nextLocation;
    CFileSpec m_CurrentFile;
    CFileSpec m_OpenedFile;
    struct {
        std::uint64_t time = 0;
        CFileSpec file;
    } m_lastClick;
    std::uint64_t m_scrolledAt = 0;
    // A new picture has taken it.
    std::uint64_t m_newSelectionAt = 0;
    struct DrawnIcon {
        CRect rect;
        CFileSpec file;
    };
    struct DrawnIcons {
        const DrawnIcon* Find(CPoint point) const;
        bool Shows(const DrawnIcons& former) const;
        std::vector<DrawnIcon> icons;
        CPoint scrolled;
    };
    void NoteMovedIcons(DrawnIcons former);
    bool HaveIconsMovedBeforeClick(std::uint64_t within) const;
    DrawnIcons m_drawn;
    // Before a new picture or another program moved them.
    DrawnIcons m_drawnBefore;
    std::uint64_t m_movedAt = 0;
    struct LateClicks {
        struct Click {
            CFileSpec file = {};
            UINT flags = 0;
            bool approves = false;
            bool selectsAll = false;
            std::uint64_t time = 0;
            // The second one of a double click.
            bool opens = false;
        };
        std::vector<CFileSpec> selection;
        std::vector<Click> clicks;
    };
    struct Deed {
        std::uint64_t time = 0;
        const char* advice = nullptr;
    };
    // The last one that Undo knows nothing of.
    std::optional<Deed> m_lastDeed;
    std::optional<LateClicks> m_lateClicks;
    // At the top left when the program last ended; brought into view once.
    CFileSpec m_StartFile;
    bool m_bShowStartFile = true;

    CIconGrid m_Grid;
    CSize m_LaidOutSize;
    int m_ReservedWidth = 0;
    IconSize m_IconSize = IconSize::kSmall;
    IconSortType m_SortType = IconSortType::kDateAscending;
    bool m_bShowCropMask = false;
    CFileSpec m_FocusFile;
    // Where it was at the last layout. When it goes, the keys go on from there.
    std::int32_t m_FocusPlace = kNoIcon;
    // That the user had clicked before new pictures took the focus.
    struct {
        std::uint64_t time = 0;
        CFileSpec file;
    } m_clickedFocus;
    bool m_isFocusClicked = false;
    // Beside the one that was just approved, and has gone to another place by that. The keys go on there.
    struct {
        CFileSpec approved;
        CFileSpec before;
        CFileSpec after;
    } m_formerPlace;
    // A cell whose processing bar is nearly full.
    std::int32_t m_HighlightIndex = kNoIcon;

    // Nothing is drawn while the image bank is read.
    int m_ReadingInProgress = 0;
    // The task that reads the folder; 0 when its result has come.
    std::uint32_t m_ReadTask = 0;
    bool m_bHurriesReader = false;
    // What painting has asked the reader for. The entries are only compared, since they may be gone.
    std::map<std::uint32_t, const CRawImageFile*> m_AwaitedThumbnails;
    bool m_bTitleBusy = false;
    std::set<ListChange> m_UnshownChanges;
    std::uint64_t m_LastShown = 0;
    bool m_bGathersChanges = false;
    bool m_bBusy = false;
    bool m_bMissedChanges = false;
    bool m_bWatchLost = false;
    bool m_bContextCommand = false;
    bool m_bSelectionInDoubt = false;
    // A new picture has taken the place of several.
    bool m_hasLostSelection = false;
    // At the time of the last selection.
    int m_RefusedInput = 0;

    CIconViewerOleDropTarget m_DropTarget;
    const std::unique_ptr<CIconPainter> m_pPainter;
    const std::unique_ptr<CIconFetcherToolHandler> m_pFetcherTool;
    std::unique_ptr<CScratchpadDirectoryWatch> m_pDirectoryWatch;
    // During a print job and the questions before it.
    const std::vector<CFileSpec>* m_pPrintedFiles = nullptr;
    std::unique_ptr<CContactSheet> m_pContactSheet;
};
