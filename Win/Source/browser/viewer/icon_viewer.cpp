// The viewer's life, its entries and its painting.

#include "Win/Source/browser/viewer/icon_viewer.h"

#include <algorithm>
#include <utility>

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Cross/Source/files/special_folders.h"
#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/browser/viewer/contact_sheet.h"
#include "Win/Source/browser/viewer/icon_fetcher.h"
#include "Win/Source/browser/viewer/icon_painter.h"
#include "Win/Source/browser/watch/scratchpad_directory_watch.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "engine/capture/flow/capture_flow.h"
#include "engine/foundation/application/application_services.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "platform/window/drawing/look.h"
#include "platform/window/printing.h"

namespace {

// Progress is counted in tenths, so 10 is complete.
constexpr int kFullProgress = 10;

// One viewer of each kind can be found from outside. The pointers own nothing; constructor and
// destructor keep them up to date.
CIconViewer* s_thumbnailsViewer = nullptr;
CIconViewer* s_importViewer = nullptr;

// Gives the variable itself, so that the callers can write to it.
CIconViewer*& GetSlot(bool importWindow) {
    return importWindow ? s_importViewer : s_thumbnailsViewer;
}

// A viewer enters its slot when constructed, before it has a window. Until then, and after the
// window has gone, callers get null.
CIconViewer* IfItHasWindow(CIconViewer* viewer) {
    return viewer && viewer->m_hWnd ? viewer : nullptr;
}

}  // namespace

CIconViewer::CIconViewer(bool importWindow)
    : m_bImportWindow(importWindow),
      m_Location(MakeFileSpec(JoinFolder(GetScratchpadFolder()))),
      m_pPainter(std::make_unique<CIconPainter>()),
      m_pFetcherTool(std::make_unique<CIconFetcherToolHandler>(*this)),
      m_pDirectoryWatch(std::make_unique<CScratchpadDirectoryWatch>(*this)) {
    m_bAutoDelete = false;
    GetSlot(importWindow) = this;
}

CIconViewer::~CIconViewer() {
    // A newer viewer of the same kind may have taken the slot, and its entry must stay.
    if (GetSlot(m_bImportWindow) == this) GetSlot(m_bImportWindow) = nullptr;
    // The watch refers to this viewer, so it goes before the rest is taken apart.
    m_pDirectoryWatch.reset();
    // The member is emptied before the handler is told, so that anything called back from SetView
    // finds no handler here. The owned handler may be this same object and is therefore deleted
    // only afterwards.
    if (CThumbnailHandlerPC* handler = std::exchange(m_pThumbnailHandler, nullptr)) handler->SetView(nullptr);
    m_pOwnedHandler.reset();
}

CIconViewer* CIconViewer::GetThumbnailsViewer() {
    return IfItHasWindow(s_thumbnailsViewer);
}

CIconViewer* CIconViewer::GetImportViewer() {
    return IfItHasWindow(s_importViewer);
}

const MessageMap& CIconViewer::GetMessageMap() const {
    static const MessageMap map(CScrollView::GetMessageMap(),
                                {On::Message(Viewer::kMessageListUpdated, &CIconViewer::OnListUpdated),
                                 On::Message(Viewer::kMessageLateClicks, &CIconViewer::OnLateClicks)});
    return map;
}

void CIconViewer::InitViewer() {
    m_DropTarget.Register(this);
    if (!IsImageBankShown()) RestoreTopLeftIcon();
}

void CIconViewer::SetThumbnailHandler(CThumbnailHandler* newHandler) {
    // A handler of another class becomes null and is treated as if the handler were taken away.
    auto* const handler = dynamic_cast<CThumbnailHandlerPC*>(newHandler);
    CThumbnailHandlerPC* const former = std::exchange(m_pThumbnailHandler, handler);
    // In the import window the reset deletes the former handler, so that one must let go of the
    // view first. Setting the same handler again skips this block, since a reset to the pointer
    // already owned would delete it while in use.
    if (former != handler) {
        m_ReadTask = 0;
        if (former) former->SetView(nullptr);
        if (m_bImportWindow) m_pOwnedHandler.reset(handler);
    }
    if (!handler) return;
    handler->SetView(this);
    if (!former) SetSortType(m_SortType);
    // The check box is read only where it exists. Its state decides which images are listed, so
    // the list is rebuilt after it is passed on.
    if (m_bImportWindow && GetWindowControl(Viewer::kIncludeTransferredCheck)) {
        handler->SetShowAllBankImages(DlgItemGetCheck(GetParent(), Viewer::kIncludeTransferredCheck));
        handler->RebuildVisibleList();
    }
    if (!IsImageBankShown()) handler->SetCurrentFolder(m_Location);
    UpdateIconCache();
}

CCaptureFlow* CIconViewer::GetCaptureFlow() const {
    return m_pThumbnailHandler ? m_pThumbnailHandler->GetCaptureFlow() : nullptr;
}

bool CIconViewer::IsImageBankShown() const {
    const CThumbnailHandlerPC* handler = m_pThumbnailHandler;
    // An import window counts as a bank even before it has a handler; any other viewer needs a
    // handler with a camera or a bank window.
    return m_bImportWindow || (handler && (handler->GetCamera() || handler->IsBankWindow()));
}

bool CIconViewer::IsLiveImageBank() const {
    // An empty folder path is what tells the live bank from one shown from a folder.
    return IsImageBankShown() && m_pThumbnailHandler &&
           m_pThumbnailHandler->GetCurrentFolder().GetFullPath().empty();
}

CWnd* CIconViewer::GetWindowControl(UINT id) const {
    return DlgItemGet(GetParent(), id);
}

// --- Entries ---

std::int32_t CIconViewer::GetIconCount() const {
    return m_pThumbnailHandler ? m_pThumbnailHandler->GetImageCount() : 0;
}

CRawImageFile* CIconViewer::GetImage(std::int32_t index) const {
    return m_pThumbnailHandler ? m_pThumbnailHandler->GetImage(index) : nullptr;
}

CRawImageFile* CIconViewer::FindListedFile(const CFileSpec& file) const {
    return m_pThumbnailHandler ? m_pThumbnailHandler->FindImage(file) : nullptr;
}

CFileSpec CIconViewer::GetIconFileSpec(std::int32_t index) const {
    const CRawImageFile* image = GetImage(index);
    return image ? image->GetFileSpec() : CFileSpec();
}

void CIconViewer::FollowRename(const CFileSpec& from, const CFileSpec& to) {
    // These files are remembered by name and not by index, so a rename has to be carried into each
    // of them.
    for (CFileSpec* file : {&m_FocusFile, &m_clickedFocus.file, &m_OpenedFile, &m_StartFile}) {
        if (file->IsEqual(from)) *file = to;
    }
    // The records of what was drawn follow too, so that a cell is still recognised under its new
    // name.
    for (DrawnIcons* drawn : {&m_drawn, &m_drawnBefore})
        for (DrawnIcon& icon : drawn->icons)
            if (icon.file.IsEqual(from)) icon.file = to;
}

std::int32_t CIconViewer::FindFileIndex(const CFileSpec& file) const {
    // A specification without a file name can match no entry and is not looked up.
    if (!m_pThumbnailHandler || file.GetName().empty()) return kNoIcon;
    return m_pThumbnailHandler->FindImageIndex(file, ImageList::kVisible);
}

bool CIconViewer::IsUnprocessedIcon(std::int32_t index) const {
    const CRawImageFile* image = GetImage(index);
    return image && image->IsUnprocessedCapture();
}

void CIconViewer::SetProgressValue(int value, const CFileSpec& file) {
    CRawImageFile* image = m_pThumbnailHandler ? m_pThumbnailHandler->FindImage(file) : nullptr;
    // Values are held between -1 and 10: 12 becomes 10 and -5 becomes -1. The comparison uses the
    // limited value, so a repeated report causes no repainting.
    const auto progress = static_cast<std::int16_t>(std::clamp(value, -1, kFullProgress));
    if (!image || image->GetProcessingProgress() == progress) return;
    image->SetProcessingProgress(progress);
    InvalidateIcon(FindFileIndex(file));
}

void CIconViewer::SetCurrentFile(const CFileSpec& file, bool makeCurrent, bool makeVisible) {
    // Comes before m_CurrentFile changes, while it still names the cell that loses the mark.
    InvalidateCurrentIcon();
    const std::int32_t index = FindFileIndex(file);
    // A listed file is taken as its entry spells it. An unlisted one is kept as given, so that its
    // cell is marked once it appears, as DrawIcon compares each image with m_CurrentFile.
    if (makeCurrent) m_CurrentFile = index == kNoIcon ? file : GetIconFileSpec(index);
    InvalidateIcon(index);
    if (makeVisible) ScrollCellIntoView(index);
}

bool CIconViewer::SetCurrentFileAndShow(const CFileSpec& file) {
    // Brings the layout up to date before an index is looked up and scrolled to.
    UpdateLayout(false);
    const std::int32_t index = FindFileIndex(file);
    // The file becomes the current one even when it has no cell; false tells the caller that
    // nothing could be shown.
    if (index == kNoIcon) {
        SetCurrentFile(file, true, false);
        return false;
    }
    // A new capture takes the selection.
    if (IsIconSelected(index) && index != GetFocusIndex()) {
        // Saves the focus that the user clicked, with the time of that click, before SetFocusIcon
        // replaces it. The exchange clears the flag, so a second capture does not overwrite the
        // saved one with a focus nobody clicked.
        if (std::exchange(m_isFocusClicked, false)) m_clickedFocus = {m_lastClick.time, m_FocusFile};
        SetFocusIcon(index);
    }
    // Whoever works with others keeps them in view.
    SetCurrentFile(file, true, IsIconSelected(index) || !IsSelectionMeant());
    return true;
}

void CIconViewer::ClearCurrentFile() {
    // Needs the name that the next line clears.
    InvalidateCurrentIcon();
    m_CurrentFile.Clear();
}

// --- Painting ---

// OnDraw does it, so that a cell that has gone leaves nothing behind whoever invalidates it.
bool CIconViewer::OnEraseBkgnd(CDC*) {
    // True tells Windows that the background needs no erasing.
    return true;
}

void CIconViewer::OnDraw(CDC* dc) {
    const CRect area = GetClipBox(dc);
    dc->FillSolidRect(area, Look::kPhotoSurround);
    // Copied before cells are dropped and added, for the comparison in NoteMovedIcons.
    DrawnIcons former = m_drawn;
    m_drawn.scrolled = GetScrollPosition();
    // Forgets the cells that are about to be painted again and those scrolled out of view. The
    // others keep their entries, since this painting does not touch them on the screen.
    std::erase_if(m_drawn.icons, [dc, view = GetViewRect()](const DrawnIcon& icon) {
        return dc->RectVisible(icon.rect) || (icon.rect & view).IsRectEmpty();
    });
    // The background is already filled, so the area is left plain while images are being read in
    // or the application closes.
    if (m_ReadingInProgress > 0 || IsAppQuitting()) return;
    for (const std::int32_t index : m_Grid.GetCellsMeeting(area)) {
        // The box also spans what lies between two distant cells.
        CRawImageFile* image = GetImage(index);
        if (!image || !dc->RectVisible(GetIconRect(index))) continue;
        // Noted with the place it is drawn at, so that a later painting can tell where the file
        // was.
        m_drawn.icons.push_back({GetIconRect(index), image->GetFileSpec()});
        DrawIcon(*dc, *image, index);
    }
    NoteMovedIcons(std::move(former));
    // Comes last, to lie over the cells.
    m_pFetcherTool->DrawBand(*dc);
}

void CIconViewer::DrawIcon(CDC& dc, CRawImageFile& image, std::int32_t index) {
    const bool isFromBank = IsImageBankShown();
    const IconCell cell{.rect = GetIconRect(index),
                        .size = m_IconSize,
                        .isFromBank = isFromBank,
                        .isCurrent = image.GetFileSpec().IsEqual(m_CurrentFile),
                        .isTransferred = isFromBank && m_pThumbnailHandler->IsInFolder(image),
                        .showsCropMask = m_bShowCropMask};
    // The cell has been drawn without what is lacking. A task number other than 0 is kept with its
    // image, so that the finished read can be matched to it; with 0 there is nothing to wait for.
    if (!m_pPainter->DrawIcon(dc, image, cell)) {
        if (const std::uint32_t task = m_pThumbnailHandler->QueueThumbnailRead(image))
            m_AwaitedThumbnails[task] = &image;
        HurryReader();
    }
    const CCaptureFlow* flow = GetCaptureFlow();
    // From nine tenths on, while a capture is active, the cell is noted for highlighting.
    if (image.GetProcessingProgress() >= kFullProgress - 1 && flow && flow->GetActiveCapture())
        m_HighlightIndex = index;
}

// --- Printing ---

// A shot takes the selection while the printer is being chosen.
void CIconViewer::Print(PrintScope scope) {
    // Files are collected rather than indices or image pointers, as the list may change while the
    // print dialog is open. FollowedFiles holds them for that time.
    std::vector<CFileSpec> files;
    for (std::int32_t index = 0; index < GetIconCount(); ++index) {
        if (scope == PrintScope::kAll || IsIconSelected(index)) files.push_back(GetIconFileSpec(index));
    }
    const CThumbnailHandler::FollowedFiles printed(*m_pThumbnailHandler, std::move(files));
    // Points into a local object, so it is valid only until OnFilePrint returns. The printing
    // functions below are called from within it.
    m_pPrintedFiles = &printed.files;
    OnFilePrint();
    m_pPrintedFiles = nullptr;
}

void CIconViewer::OnBeginPrinting(CDC* dc, CPrintInfo* print) {
    std::vector<CRawImageFile*> images;
    // Image pointers are fetched only now, after the dialog. Files that have left the list
    // meanwhile are passed over.
    for (const CFileSpec& file : *m_pPrintedFiles) {
        if (CRawImageFile* image = m_pThumbnailHandler->FindImage(file)) images.push_back(image);
    }
    // The sheet measures the printer's page, so it can't be made before this device context
    // exists.
    m_pContactSheet = std::make_unique<CContactSheet>(
        *dc, std::move(images), IconCell{.size = m_IconSize, .isFromBank = IsImageBankShown()});
    print->SetMaxPage(m_pContactSheet->GetPageCount());
}

void CIconViewer::OnPrint(CDC* dc, CPrintInfo* print) {
    // The print job counts its pages from 1, as PrintPage expects.
    m_pContactSheet->PrintPage(*dc, *m_pPainter, static_cast<int>(print->m_nCurPage), m_Location);
}

void CIconViewer::OnEndPrinting(CDC*, CPrintInfo*) {
    // The sheet holds plain image pointers that are good for this job only, so it must not outlast
    // it.
    m_pContactSheet.reset();
}
