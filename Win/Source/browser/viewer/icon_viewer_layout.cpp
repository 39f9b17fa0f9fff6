// The viewer's place and grid, its scrolling, and its view settings.

#include <algorithm>
#include <utility>

#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/browser/viewer/icon_painter.h"
#include "Win/Source/browser/viewer/icon_viewer.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "common/clock.h"
#include "engine/pipeline/view/image_cache.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "platform/window/desktop.h"
#include "platform/window/user_beside_work.h"

namespace {

// Between the viewer and what lies around it in its window.
constexpr int kMargin = 3;
constexpr int kBorder = 1;
// What the cells leave free of the window's width, without a scroll bar and for one.
constexpr int kGridMargins = 15 + CIconGrid::kGap;
constexpr int kScrollBarRoom = 23;
// Beyond a cell that is scrolled into view.
constexpr int kScrollMargin = CIconGrid::kGap * 3 / 2;
constexpr int kLinesPerRow = 3;
// Nobody sees a picture and clicks on it in less.
constexpr std::uint64_t kReactionTime = 400;

constexpr LPARAM kAscendingIcon = 308;
constexpr LPARAM kDescendingIcon = 306;

}  // namespace

bool CIconViewer::UpdateLayout(bool force) {
    if (!m_hWnd || !GetParent()) return false;
    // Has to be asked before PlaceInWindow and ComputeGrid change the layout, because afterwards
    // nobody could tell whether the focus was in view.
    const bool hadFocusInView = !(GetIconRect(m_FocusPlace) & GetViewRect()).IsRectEmpty();
    PlaceInWindow();
    const int formerHeight = GetTotalSize().cy;
    const bool gridChanged = ComputeGrid();
    const CSize size = GetClientSizeWithoutBars();
    // ComputeGrid and the exchange have both stored their new values by now, so an early return
    // leaves nothing out of date. False therefore means "same height", not failure.
    if (std::exchange(m_LaidOutSize, size) == size && !gridChanged && !force) return false;
    // One step of the wheel is one row, however long the list is.
    SetScrollSizes(MM_TEXT, {0, m_Grid.GetTotalHeight()}, size, {0, m_Grid.GetRowPitch() / kLinesPerRow});
    Invalidate();
    FollowFocus(hadFocusInView);
    return m_Grid.GetTotalHeight() != formerHeight;
}

// The picture that the user works with stays in view when it gets another place.
void CIconViewer::FollowFocus(bool wasInView) {
    const std::int32_t index = GetFocusIndex();
    // Without a focus index the file is forgotten, while m_FocusPlace keeps its last number.
    if (index == kNoIcon) return m_FocusFile.Clear();
    m_FocusPlace = index;
    if (wasInView) ScrollCellIntoView(index);
}

void CIconViewer::PlaceInWindow() {
    const CWnd& window = *GetParent();
    int top = 5;
    if (const CWnd* locationBox = GetWindowControl(Viewer::kLocationCombo)) {
        CRect box = locationBox->GetWindowRect();
        window.ScreenToClient(&box);
        top = box.top - 1;
    }
    const CRect client = window.GetClientRect();
    const int left = m_ReservedWidth + kMargin;
    // The lower bounds keep the size from going negative in a small window. With 150 reserved and
    // a client width of 100, left is 153 and right would be 97; it becomes 153, a width of zero.
    MoveWindow({left, top, std::max(client.right - kMargin, left), std::max(client.bottom - kMargin, top)});
}

// Room for a single column: one cell, the scroll bar, and margin, border and gap on both sides.
int CIconViewer::GetLeastWindowWidth() const {
    return m_ReservedWidth + 2 * (kMargin + kBorder + CIconGrid::kGap) +
           CIconGrid::GetCellSize(m_IconSize).cx + GetScrollBarWidth();
}

bool CIconViewer::ComputeGrid() {
    const int width = GetParent()->GetClientRect().right - m_ReservedWidth - kGridMargins;
    CIconGrid grid(m_IconSize, GetIconCount(), width);
    // The first grid assumes no scroll bar. If it fills the height, it is built again 23 narrower,
    // which may cost a column and make it taller still. Whether a bar is showing at the moment
    // plays no part, so repeated calls agree.
    if (grid.GetTotalHeight() >= GetClientSizeWithoutBars().cy)
        grid = CIconGrid(m_IconSize, GetIconCount(), width - kScrollBarRoom);
    return std::exchange(m_Grid, grid) != grid;
}

// Takes a point in the whole list, so callers add the scroll position first, as SaveTopLeftIcon
// does.
std::int32_t CIconViewer::HitTest(CPoint point) const {
    const std::int32_t index = m_Grid.HitTest(point);
    return GetImage(index) ? index : kNoIcon;
}

const CIconViewer::DrawnIcon* CIconViewer::DrawnIcons::Find(CPoint point) const {
    // Here the point is in the window, while the rectangles lie in the list as it was scrolled
    // when painted. A click at y 40 with a scroll of 300 looks for 340.
    const auto found = std::ranges::find_if(
        icons, [&](const DrawnIcon& icon) { return icon.rect.PtInRect(point + scrolled); });
    return found == icons.end() ? nullptr : &*found;
}

bool CIconViewer::DrawnIcons::Shows(const DrawnIcons& former) const {
    // Compares what stands at the same spot of the window, so scrolling counts as a move too. An
    // empty former painting passes, as it has no icon that could have moved.
    return std::ranges::all_of(former.icons, [&](const DrawnIcon& icon) {
        const DrawnIcon* const now =
            Find(icon.rect.CenterPoint() + CSize(-former.scrolled.x, -former.scrolled.y));
        return now && now->file.IsEqual(icon.file);
    });
}

// What the user has moved themselves, they wait for. Several paintings may show one move.
void CIconViewer::NoteMovedIcons(DrawnIcons former) {
    constexpr std::uint64_t longestWait = 500;
    const std::uint64_t now = GetTickCount64();
    const std::optional<UserPress> press = GetLastPress();
    // After a move noted at 1000, a painting at 1300 is ignored, so m_drawnBefore still holds the
    // picture from before the first change. A press less than 500 ms ago marks the move as the
    // user's own.
    if (now - m_movedAt < kReactionTime || m_drawn.Shows(former) ||
        (press && now - press->time < longestWait))
        return;
    m_drawnBefore = std::move(former);
    m_movedAt = now;
}

bool CIconViewer::HaveIconsMovedBeforeClick(std::uint64_t within) const {
    // With a move at 1000 and 400 allowed, a click at 1250 was still aimed at the old picture. So
    // was input that had been waiting since before the move.
    return GetTimeOfInput() < m_movedAt + within;
}

std::int32_t CIconViewer::FindSeenIcon(CPoint point) const {
    const DrawnIcon* const former =
        HaveIconsMovedBeforeClick(kReactionTime) ? m_drawnBefore.Find(point) : nullptr;
    const DrawnIcon* const seen = former ? former : m_drawn.Find(point);
    // The drawn icon is looked up by its file, because its number may have changed since the
    // painting.
    return seen ? FindFileIndex(seen->file) : kNoIcon;
}

// In list coordinates, like the cells. Without a window it is empty, so no cell meets it.
CRect CIconViewer::GetViewRect() const {
    return m_hWnd ? GetClientRect() + GetScrollPosition() : CRect();
}

std::int32_t CIconViewer::CountVisibleIcons(bool stopAtFirst) const {
    if (m_ReadingInProgress > 0 || GetIconCount() == 0) return 0;
    const auto count = static_cast<std::int32_t>(m_Grid.GetCellsMeeting(GetViewRect()).size());
    return stopAtFirst ? std::min(count, 1) : count;
}

// --- Redrawing ---

void CIconViewer::InvalidateIcon(std::int32_t index, bool drawNow) {
    const CRect view = GetViewRect();
    // Cut in list coordinates, then shifted to those of the window, which InvalidateRect expects.
    const CRect cell = (GetIconRect(index) & view) - view.TopLeft();
    if (cell.IsRectEmpty()) return;
    InvalidateRect(&cell);
    if (drawNow) UpdateWindow();
}

void CIconViewer::InvalidateSelectedIcons() {
    for (const std::int32_t index : m_Grid.GetCellsMeeting(GetViewRect())) {
        if (IsIconSelected(index)) InvalidateIcon(index);
    }
}

void CIconViewer::InvalidateCurrentIcon() {
    InvalidateIcon(GetCurrentIconIndex());
}

// --- Scrolling ---

// A cell that is wider than the viewer cannot be brought any further into view.
bool CIconViewer::IsWhollyInView(std::int32_t index) const {
    const CRect cell = GetIconRect(index);
    const CRect view = GetViewRect();
    return cell.top >= view.top && cell.bottom <= view.bottom;
}

void CIconViewer::ScrollToTop(int top) {
    if (m_hWnd) ScrollToPosition({0, top});
}

void CIconViewer::ScrollCellIntoView(std::int32_t index) {
    if (index == kNoIcon) return;
    // The nested call when UpdateLayout comes here through FollowFocus normally finds size and
    // grid already stored and returns early, which ends the recursion.
    UpdateLayout(false);
    if (IsWhollyInView(index)) return;
    const CRect cell = GetIconRect(index);
    const CRect view = GetViewRect();
    // A cell ending at 1700 in a view 600 high scrolls to 1100 plus the margin, so that it clears
    // the lower edge.
    ScrollToTop(cell.top < view.top ? cell.top - kScrollMargin : cell.bottom - view.Height() + kScrollMargin);
}

std::int32_t CIconViewer::ScrollToFile(const CFileSpec& file) {
    const std::int32_t index = FindFileIndex(file);
    InvalidateIcon(index);
    ScrollCellIntoView(index);
    return index;
}

void CIconViewer::ScrollToFocus() {
    SetFocusIcon(GetFocusIndex());
    m_FocusPlace == kNoIcon ? ScrollToTop(0) : ScrollCellIntoView(m_FocusPlace);
}

bool CIconViewer::MakeFileVisible(const CFileSpec& file, bool scroll) {
    const std::int32_t index = FindFileIndex(file);
    if (index == kNoIcon) return false;
    if (scroll) UpdateLayout(true);
    // Taken after the layout but before scrolling: the result tells where the file was, not where
    // it is now.
    const bool wasInView = IsWhollyInView(index);
    if (scroll) ScrollCellIntoView(index);
    return wasInView;
}

void CIconViewer::ShowStartFile() {
    // The exchange makes this a one-time jump, though the list may grow many times. Later calls
    // only redraw the current icon.
    if (!std::exchange(m_bShowStartFile, false) || m_CurrentFile.IsEqual(m_StartFile))
        return InvalidateCurrentIcon();
    const std::int32_t index = FindFileIndex(m_StartFile);
    // The start file was saved as the top left icon, so its row goes to the top rather than just
    // into view.
    if (index != kNoIcon && !IsWhollyInView(index)) ScrollToTop(GetIconRect(index).top - CIconGrid::kGap);
}

// --- View settings ---

void CIconViewer::SetIconSize(IconSize size) {
    // A size out of range leaves the old one, and the combo box is set back to it.
    if (size >= IconSize::kSmall && size <= IconSize::kLarge) m_IconSize = size;
    DlgItemSetCurSel(GetParent(), Viewer::kSizeCombo, static_cast<int>(m_IconSize));
    UpdateIconCache();
}

void CIconViewer::UpdateIconCache() {
    if (!gThumbnailCache || IsImageBankShown()) return;
    const int edge = CIconPainter::GetWantedEdge(m_IconSize);
    gThumbnailCache->SetThumbnailSize(edge, edge);
}

void CIconViewer::OnDisplayProfileChanged() {
    // Those of a back have only their records.
    if (!m_pThumbnailHandler || IsImageBankShown()) return;
    for (std::int32_t i = 0; i < m_pThumbnailHandler->GetImageCount(ImageList::kFull); ++i)
        m_pThumbnailHandler->GetImage(i, ImageList::kFull)->InvalidateThumbnail();
    Invalidate(false);
}

void CIconViewer::SetSortType(IconSortType type) {
    using enum IconSortType;
    // Relies on the four sort types being consecutive; other values fall back to ascending date.
    m_SortType = type >= kDateAscending && type <= kNameDescending ? type : kDateAscending;
    const bool byName = m_SortType == kNameAscending || m_SortType == kNameDescending;
    const bool descending = m_SortType == kDateDescending || m_SortType == kNameDescending;
    if (CWnd* window = GetParent()) {
        DlgItemSetCurSel(window, Viewer::kSortCombo, byName ? 1 : 0);
        window->SendMessage(Viewer::kMessageSortChanged, reinterpret_cast<WPARAM>(this),
                            descending ? kDescendingIcon : kAscendingIcon);
    }
    // The window's controls are set even without a handler. The list itself is put in order by
    // SortIcons.
    if (!m_pThumbnailHandler) return;
    m_pThumbnailHandler->SetApprovedFirst(IsApprovalSortChecked());
    m_pThumbnailHandler->SetSortKey(byName ? SortKey::kName : SortKey::kDate);
    m_pThumbnailHandler->SetSortDescending(descending);
}

bool CIconViewer::IsApprovalSortChecked() const {
    return DlgItemGetCheck(GetParent(), Viewer::kApprovalSortCheck);
}

bool CIconViewer::SortIcons() {
    if (!m_pThumbnailHandler) return false;
    m_pThumbnailHandler->SetApprovedFirst(IsApprovalSortChecked());
    if (!m_pThumbnailHandler->SortList()) return false;
    // Forced, because a new order changes neither size nor grid and the layout would otherwise
    // skip the repainting.
    UpdateLayout(true);
    return true;
}

void CIconViewer::SetShowCropMask(bool show, bool force) {
    if (std::exchange(m_bShowCropMask, show) == show && !force) return;
    Invalidate(false);
    UpdateWindow();
}

CString CIconViewer::GetNewImageName() const {
    return DlgItemGetWindowText(GetParent(), Viewer::kNewImageNameEdit);
}

void CIconViewer::SetNewImageName(const CString& name) {
    DlgItemSetWindowText(GetParent(), Viewer::kNewImageNameEdit, name);
}
