// The selection, and the mouse and keys that change it.

#include <algorithm>

#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/browser/viewer/icon_fetcher.h"
#include "Win/Source/browser/viewer/icon_viewer.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/preview/form_access.h"
#include "common/clock.h"
#include "common/scoped_value.h"
#include "engine/foundation/application/application_services.h"
#include "platform/window/application.h"
#include "platform/window/menus/bc_menu.h"
#include "platform/window/printing.h"
#include "platform/window/user_beside_work.h"

namespace {

// Keeps track of which pictures are selected in the thumbnail view and turns clicks, drags, keys
// and menu commands into changes of that selection. The selected flags live in the thumbnail
// handler; the view itself adds a focus icon, the last click and several time stamps. Most changes
// pass through SelectWhere, which decides which pictures may be selected together, and
// UpdateWindowButtons then brings the parent's buttons in line. The time stamps help to decide
// whether a new picture may take over the selection, and whether a command was aimed at what is
// selected now. Input noted between BeginLateClicks and OnLateClicks is kept by file and replayed
// in order.
constexpr std::int32_t kFolderMenu = 363;
constexpr std::int32_t kBankMenu = 364;
// From a click, or a look, to the command that it is for.
constexpr std::uint64_t kTimeForCommand = 8000;
// One minute, for comparing several pictures as well as for walking from the start of a range to
// its end.
constexpr std::uint64_t kLongestLook = 60'000;
constexpr std::uint64_t kLongestDoubleClick = 1000;
// Whoever was slow to see a change may take another picture for selected.
constexpr std::uint64_t kTimeToNotice = 1000;

void ShowCursor() {
    // With Alt the window shows what it knows of the image under the mouse.
    SetCursor(LoadCursor(IsAltKeyDown() ? IDC_HELP : IDC_ARROW));
}

// Whatever isn't left, right or up counts as down, so callers pass arrow keys only.
CIconGrid::Direction GetDirection(UINT arrow) {
    using enum CIconGrid::Direction;
    if (arrow == VK_LEFT || arrow == VK_RIGHT) return arrow == VK_LEFT ? kLeft : kRight;
    return arrow == VK_UP ? kUp : kDown;
}

}  // namespace

// Returns the former state, from which SelectAndRedraw sees whether anything changed. An index
// without an image changes nothing.
bool CIconViewer::SelectIcon(bool select, std::int32_t index) {
    const bool wasSelected = IsIconSelected(index);
    if (GetImage(index)) m_pThumbnailHandler->SetSelected(index, select);
    return wasSelected;
}

void CIconViewer::SelectAndRedraw(std::int32_t index, bool selected) {
    if (SelectIcon(selected, index) != selected) InvalidateIcon(index);
}

bool CIconViewer::IsIconSelected(std::int32_t index) const {
    return m_pThumbnailHandler && m_pThumbnailHandler->IsSelected(index);
}

std::int32_t CIconViewer::CountSelected() const {
    return m_pThumbnailHandler ? m_pThumbnailHandler->CountSelected() : 0;
}

// Tells whether anything was selected beforehand. With clear false it only asks; with stopAtFirst
// just the first selected icon is released.
bool CIconViewer::DeselectAll(bool stopAtFirst, bool clear) {
    const std::int32_t first = m_pThumbnailHandler ? m_pThumbnailHandler->GetFirstSelectedIndex() : kNoIcon;
    if (first == kNoIcon) return false;
    if (clear) stopAtFirst ? SelectAndRedraw(first, false) : ClearSelection();
    return true;
}

// Whoever works on several pictures means the folder that the title names. One that was opened from elsewhere
// looks like the others, so it is never selected beside one of the folder.
void CIconViewer::SelectWhere(const std::function<bool(std::int32_t)>& isChosen) {
    // The choice is complete before the first flag changes, because isChosen may itself ask for
    // the current selection, as it does for SelectBesideOthers.
    std::vector<std::int32_t> chosen;
    for (std::int32_t index = 0; index < GetIconCount(); ++index)
        if (isChosen(index)) chosen.push_back(index);
    const auto isStranger = [this](std::int32_t index) { return IsFromElsewhere(GetIconFileSpec(index)); };
    // Of 2, 5 and 7, with 5 from elsewhere, 2 and 7 remain. If 5 is chosen alone it stays, since
    // then all the chosen ones are from elsewhere.
    if (!std::ranges::all_of(chosen, isStranger)) std::erase_if(chosen, isStranger);
    // Visits the unchosen icons too, so the old selection goes. The indices were gathered in
    // ascending order, as binary_search requires.
    for (std::int32_t index = 0; index < GetIconCount(); ++index)
        SelectAndRedraw(index, std::ranges::binary_search(chosen, index));
}

// Selecting a picture from elsewhere beside some of the folder leaves it unselected, so a caller
// that needs to know must ask IsIconSelected afterwards. An index that matches no icon adds
// nothing.
void CIconViewer::SelectBesideOthers(std::int32_t index, bool selected) {
    SelectWhere([&](std::int32_t other) { return other == index ? selected : IsIconSelected(other); });
}

// Unlike SelectWhere, this leaves pictures from elsewhere out even when there are no others.
void CIconViewer::SelectAll() {
    for (std::int32_t index = 0; index < GetIconCount(); ++index)
        SelectAndRedraw(index, !IsFromElsewhere(GetIconFileSpec(index)));
    UpdateWindowButtons();
}

void CIconViewer::ClearSelection() {
    // Only icons in view need redrawing. This must come before the handler clears all flags, or no
    // icon would appear changed and the old frames would stay on the screen.
    for (const std::int32_t index : m_Grid.GetCellsMeeting(GetViewRect()))
        SelectAndRedraw(index, false);
    if (m_pThumbnailHandler) m_pThumbnailHandler->SetSelected(CThumbnailHandler::kAllImages, false);
}

// Exactly these.
void CIconViewer::SelectRange(std::int32_t first, std::int32_t last) {
    // Both ends belong to the range, and first must not exceed last. FinishClick sorts them with
    // min and max.
    SelectWhere([&](std::int32_t index) { return index >= first && index <= last; });
    // A deliberate choice settles earlier doubts. The count of refused input is noted, so only
    // input refused after this raises doubt again in IsSelectionInDoubt.
    m_bSelectionInDoubt = m_hasLostSelection = false;
    m_RefusedInput = CountRefusedInput();
}

// Works by file rather than index, so a selection can be restored after the list has shifted.
// Files no longer listed are passed over.
void CIconViewer::SelectFiles(const std::vector<CFileSpec>& files) {
    SelectWhere([&](std::int32_t index) {
        return std::ranges::any_of(
            files, [&](const CFileSpec& file) { return file.IsEqual(GetIconFileSpec(index)); });
    });
}

void CIconViewer::SelectOnly(std::int32_t index) {
    SelectRange(index, index);
    SetFocusIcon(index);
}

// The desktop's dialogs are none of the program's windows.
static bool IsUserBesideMainWindow() {
    const CWnd* const active = CWnd::GetActiveWindow();
    return active != AfxGetMainWnd() && (active || IsModalDialogOpen() || IsDesktopDialogOpen());
}

// Only in the main window is the new one seen. Clicks that fell into the shot were refused, and the user may
// not have noticed.
bool CIconViewer::KeepsSelectionFromNewImage() {
    m_bSelectionInDoubt = CWnd::GetActiveWindow() != AfxGetMainWnd();
    if (IsSelectionMeant()) return true;
    // Whoever has picked several may still mean them.
    m_hasLostSelection |= CountSelected() > 1;
    // IsSelectionInDoubt measures from here how long the user has had to see that the selection
    // changed.
    m_newSelectionAt = GetTickCount64();
    return false;
}

bool CIconViewer::IsSelectionMeant() const {
    // Three cases count: several pictures while the user is in another window or has clicked
    // within the last minute, at least one during a remote request, or a single picture clicked a
    // moment ago. The zero test matters because the tick count starts with the system: 30 seconds
    // after a start, a time of 0 would pass for a recent click.
    const std::int32_t selected = CountSelected();
    // Whoever has just picked several looks at them in the main window, too.
    const bool isComparing = m_lastClick.time != 0 && GetTickCount64() - m_lastClick.time < kLongestLook;
    // A client's picture is none of the user's.
    return ((IsUserBesideMainWindow() || isComparing) && selected > 1) ||
           (IsRemoteRequestRunning() && selected > 0) || IsClickedPictureMeant();
}

bool CIconViewer::IsClickedPictureMeant() const {
    // A click on the bare background stores an empty file, which the test of the name sorts out.
    return IsUserBesideMainWindow() && !m_lastClick.file.GetName().empty() &&
           GetTickCount64() - m_lastClick.time < kTimeForCommand;
}

bool CIconViewer::IsUserPicking() const {
    return CWnd::GetFocus() == this && m_lastClick.time != 0 &&
           GetTickCount64() - m_lastClick.time < kLongestLook;
}

bool CIconViewer::HasUserJustScrolled() const {
    return m_scrolledAt != 0 && GetTickCount64() - m_scrolledAt < kTimeForCommand;
}

bool CIconViewer::IsSelectionInDoubt() const {
    // The command was aimed already, or one picture looks like the next.
    constexpr std::uint64_t timeToCompare = 5000;
    // Say the new selection came at 10000. If the last click was at 9000, input before 15000 is in
    // doubt. A click at 10500 shows that the user has been active since, so only input before
    // 11000 is.
    const std::uint64_t timeToSee = m_lastClick.time > m_newSelectionAt ? kTimeToNotice : timeToCompare;
    // Goes by the time of the input rather than the present, since a command may be handled well
    // after the key or click that gave it.
    const bool isNew = GetTimeOfInput() < m_newSelectionAt + timeToSee;
    return isNew || m_bSelectionInDoubt || m_hasLostSelection || m_RefusedInput != CountRefusedInput();
}

// Remembers both the file and its place. The file lets the focus follow its picture when the list
// shifts; the place still serves MoveFocus and FindStartOfRange when the picture is gone.
void CIconViewer::SetFocusIcon(std::int32_t index) {
    m_FocusFile = GetIconFileSpec(index);
    m_FocusPlace = index;
}

std::int32_t CIconViewer::SelectIconsInRect(const CRect& rect, bool live) {
    const std::vector<std::int32_t> touched = m_Grid.GetCellsMeeting(rect);
    // Counted before SelectWhere, after which the touched icons would already be selected.
    const auto added = std::ranges::count_if(touched, [this](auto index) { return !IsIconSelected(index); });
    SelectWhere([&](std::int32_t index) { return std::ranges::binary_search(touched, index); });
    return live ? static_cast<std::int32_t>(added) : 0;
}

// Fills the work list that PopSelectedFile then empties one file at a time, so this has to be
// called first.
std::int32_t CIconViewer::CollectSelection() {
    return m_pThumbnailHandler ? m_pThumbnailHandler->BuildWorkList(JobScope::kSelected) : 0;
}

CFileSpec CIconViewer::PopSelectedFile() {
    return m_pThumbnailHandler ? m_pThumbnailHandler->PopWorkListFile() : CFileSpec();
}

bool CIconViewer::IsWholeBankMeant() const {
    return IsLiveImageBank() && IsAltKeyDown() && IsShiftKeyDown();
}

// To be called after a change of the selection. The state of the delete button also matters to
// OnKeyDown, which asks it whether the Delete and Backspace keys may act.
void CIconViewer::UpdateWindowButtons() {
    using namespace Viewer;
    CWnd* window = GetParent();
    const std::int32_t selected = CountSelected();
    const bool hasIcons = GetIconCount() > 0;
    for (const UINT id : {kPropertiesButton, kPrintButton, kApproveButton})
        DlgItemEnable(window, id, selected > 0);
    DlgItemEnable(window, kShowButton, selected == 1);
    // With Alt and Shift in a live image bank the whole bank is meant, so nothing need be
    // selected.
    DlgItemEnable(window, kDeleteButton, selected > 0 || (hasIcons && IsWholeBankMeant()));
    DlgItemEnable(window, kModifyButton, hasIcons);
    DlgItemEnable(window, kSaveOrLoadButton, IsImageBankShown() ? hasIcons : selected > 0);
    if (IsImageBankShown()) DlgItemEnable(window, kUpdateButton, true);
}

// --- The mouse ---

bool CIconViewer::OnSetCursor(CWnd*, UINT, UINT) {
    ShowCursor();
    return true;
}

void CIconViewer::OnMouseMove(UINT flags, CPoint point) {
    ShowCursor();
    CScrollView::OnMouseMove(flags, point);
}

bool CIconViewer::OnMouseWheel(UINT flags, int delta, CPoint screen) {
    // Noted for HasUserJustScrolled, which holds for eight seconds.
    m_scrolledAt = GetTickCount64();
    return CScrollView::OnMouseWheel(flags, delta, screen);
}

void CIconViewer::OnVScroll(UINT code, UINT position, CWnd* scrollBar) {
    m_scrolledAt = GetTickCount64();
    CScrollView::OnVScroll(code, position, scrollBar);
}

void CIconViewer::OnLButtonDown(UINT flags, CPoint point) {
    const std::int32_t index = FindSeenIcon(point);
    m_lastClick = {GetTickCount64(), index == kNoIcon ? CFileSpec() : GetIconFileSpec(index)};
    // Whoever has gone on to a field meanwhile types there.
    const CWnd* const formerFocus = GetFocus();
    // Compared again at the end. Messages run during a drag, and a later click or a change of
    // focus in the meantime must not be overruled by this one.
    const std::uint64_t click = GetLastClick();
    if (index == kNoIcon) {
        DeselectAll();
        m_pFetcherTool->HandleLButtonDown(flags, point);
        SetFocusIcon(kNoIcon);
    } else {
        // A copy, because the index may stand for another picture after the drag.
        const CFileSpec file = GetIconFileSpec(index);
        // False only for a Ctrl click on a selected icon, which is to be released.
        const bool selects = !(flags & MK_CONTROL) || !IsIconSelected(index);
        // A drag takes the whole selection along, but only by one of its own icons.
        if (!(flags & (MK_CONTROL | MK_SHIFT)) && !IsIconSelected(index)) SelectOnly(index);
        // Ctrl toggles here, before FinishClick. A Shift click joins its icon to the selection for
        // the time being, so that a drag can take it along; without a drag FinishClick puts the
        // range in its place.
        SelectBesideOthers(index, selects);
        // SelectWhere has refused a picture from elsewhere. Only a Ctrl click is explained and
        // ended here; a Shift click goes on, without a drag, to select its range.
        const bool isLeftOut = selects && !IsIconSelected(index);
        if (isLeftOut && (flags & MK_CONTROL)) return ExplainLeavingOut(file);
        // DROPEFFECT_NONE means that nothing was dropped, so the press is finished as a click.
        // After a real drop the selection stays as it was dragged.
        if (selects && !isLeftOut && !m_bContextCommand && BeginDrag(index) != DROPEFFECT_NONE)
            return UpdateWindowButtons();
        // Messages ran while the button was down.
        const bool hasMoved = GetIconFileSpec(index).GetFullPath() != file.GetFullPath();
        // If the picture has left the list, FindFileIndex yields no icon and FinishClick does
        // nothing.
        FinishClick(hasMoved ? FindFileIndex(file) : index, flags);
        if (HaveIconsMovedBeforeClick(kTimeToNotice)) m_bSelectionInDoubt = true;
    }
    UpdateWindowButtons();
    if (GetFocus() == formerFocus && GetLastClick() == click) SetFocus();
}

void CIconViewer::ExplainLeavingOut(const CFileSpec& file) {
    ShowMessageBox(
        "This picture lies in another folder, and can't be selected together with those of the "
        "folder shown:\n" +
            CString(file.GetFullPath()),
        MB_ICONINFORMATION);
}

// The user may have clicked it, and then looked for the end, while new pictures came in.
std::int32_t CIconViewer::FindStartOfRange() {
    // Within a minute of the click the clicked file is the start, wherever it lies now. Otherwise
    // it is the focus, or failing that the place where the focus was.
    const bool isClicked = GetTickCount64() - m_clickedFocus.time < kLongestLook;
    const std::int32_t clicked = isClicked ? FindFileIndex(m_clickedFocus.file) : kNoIcon;
    if (clicked != kNoIcon) SetFocusIcon(clicked);
    const std::int32_t focus = GetFocusIndex();
    return focus == kNoIcon ? m_FocusPlace : focus;
}

void CIconViewer::FinishClick(std::int32_t index, UINT flags) {
    if (index == kNoIcon) return;
    // Must precede the next line, since FindStartOfRange reads m_clickedFocus. It may also move
    // the focus, so the focus is read only afterwards.
    const std::int32_t start = (flags & (MK_CONTROL | MK_SHIFT)) == MK_SHIFT ? FindStartOfRange() : kNoIcon;
    m_clickedFocus = {};
    m_formerPlace = {};
    m_isFocusClicked = true;
    const std::int32_t focus = GetFocusIndex();
    if (flags & MK_CONTROL) {
        if (!IsIconSelected(index))
            SetFocusIcon(index);
        else if (focus == index)
            SetFocusIcon(kNoIcon);
    } else if (flags & MK_SHIFT) {
        // A range leaves the focus where it is. With the focus on 3, a Shift click on 7 selects 3
        // to 7, and another on 5 then selects 3 to 5. A Shift click on the focus itself clears
        // everything.
        if (index == focus)
            ClearSelection();
        else
            SelectRange(std::min(index, start), std::max(index, start));
    } else {
        SelectOnly(index);
    }
}

// From here on the NoteLate methods record input instead of declining it, until OnLateClicks. A
// second call keeps what was gathered.
void CIconViewer::BeginLateClicks() {
    if (!m_lateClicks) m_lateClicks.emplace();
}

void CIconViewer::NoteLateClick(UINT flags, CPoint point) {
    AddLateClick(FindSeenIcon(point), flags);
    // The next key is no longer for the name of the next pictures.
    if (m_lateClicks && !IsModalDialogOpen() && GetActiveWindow() == GetParent()) SetFocus();
}

void CIconViewer::AddLateClick(std::int32_t index, UINT flags) {
    if (!m_lateClicks || IsModalDialogOpen() || index == kNoIcon) return;
    // The selection as it was at the first late input, from which the replay starts.
    if (m_lateClicks->clicks.empty()) m_lateClicks->selection = CopySelectedFiles();
    const CFileSpec file = GetIconFileSpec(index);
    const std::uint64_t now = GetTickCount64();
    const LateClicks::Click* const former =
        m_lateClicks->clicks.empty() ? nullptr : &m_lateClicks->clicks.back();
    // Two plain clicks on one file within a second make a double click. A third doesn't open
    // again, because the one before it already opens. Keys come with flags 0 and never pair.
    const bool isSecond = flags == MK_LBUTTON && former && !former->opens && former->flags == flags &&
                          former->file.IsEqual(file) && now - former->time < kLongestDoubleClick;
    m_lateClicks->clicks.push_back({.file = file, .flags = flags, .time = now, .opens = isSecond});
}

// Returns true when the key has been taken, even if it leads nowhere. Each key is stored as a
// plain click on the icon it reaches.
bool CIconViewer::NoteLateKey(UINT key) {
    if (!m_lateClicks || IsModalDialogOpen()) return false;
    const std::int32_t last = GetIconCount() - 1;
    if (key == VK_HOME || key == VK_END) {
        // With five icons End gives 4 and Home 0; with none both give -1.
        AddLateClick(key == VK_END ? last : std::min(last, 0), 0);
        return true;
    }
    // From where the keys before it have led.
    const auto& clicks = m_lateClicks->clicks;
    // Approvals carry no file, so the search backwards passes over them.
    const auto former =
        std::ranges::find(clicks.rbegin(), clicks.rend(), false, &LateClicks::Click::approves);
    std::int32_t start = former == clicks.rend() ? GetFocusIndex() : FindFileIndex(former->file);
    if (start == kNoIcon) start = m_pThumbnailHandler->GetFirstSelectedIndex();
    if (start != kNoIcon) AddLateClick(FindNeighbour(start, GetDirection(key)), 0);
    return true;
}

bool CIconViewer::NoteLateApproval() {
    if (!m_lateClicks || IsModalDialogOpen()) return false;
    if (m_lateClicks->clicks.empty()) m_lateClicks->selection = CopySelectedFiles();
    m_lateClicks->clicks.push_back({.approves = true});
    return true;
}

bool CIconViewer::NoteLateSelectAll() {
    if (!m_lateClicks || IsModalDialogOpen()) return false;
    if (m_lateClicks->clicks.empty()) m_lateClicks->selection = CopySelectedFiles();
    m_lateClicks->clicks.push_back({.selectsAll = true});
    return true;
}

LRESULT CIconViewer::OnLateClicks(WPARAM, LPARAM) {
    // Taken out first, so that input arriving during the replay isn't added to the list being
    // worked through.
    const std::optional<LateClicks> late = std::exchange(m_lateClicks, {});
    GetParent()->PostMessage(Viewer::kMessageLateLocation);
    if (!late || late->clicks.empty()) return 0;
    // Needed at the end: if the user only approved, whatever was selected in the meantime is
    // selected again.
    const std::vector<CFileSpec> selectedSince = CopySelectedFiles();
    // Goes back to what the user saw at the first late input. An approval that came before any
    // click thus applies to those pictures and not to a newer one.
    SelectFiles(late->selection);
    m_bSelectionInDoubt = m_hasLostSelection = false;
    m_RefusedInput = CountRefusedInput();
    // The names are bound by position, so they must keep the order of the members in Click.
    for (const auto& [file, flags, approves, selectsAll, time, opens] : late->clicks) {
        // The first click of the pair has already selected the picture.
        if (opens) continue;
        if (selectsAll) {
            SelectAll();
            continue;
        }
        if (approves) {
            if (CountSelected() > 0) ApproveSelected();
            continue;
        }
        m_lastClick = {GetTickCount64(), file};
        const std::int32_t index = FindFileIndex(file);
        // As in OnLButtonDown, Ctrl toggles before FinishClick. If the picture of another click
        // has gone, everything is deselected, so that a following approval doesn't hit the earlier
        // selection.
        if (flags & MK_CONTROL)
            SelectBesideOthers(index, !IsIconSelected(index));
        else if (index == kNoIcon)
            DeselectAll();
        FinishClick(index, flags);
    }
    if (std::ranges::all_of(late->clicks, &LateClicks::Click::approves)) SelectFiles(selectedSince);
    UpdateWindowButtons();
    // Opens only if the double click was the last input; anything after it has moved on.
    if (late->clicks.back().opens) OpenSelected();
    return 0;
}

void CIconViewer::OnLButtonDblClk(UINT flags, CPoint point) {
    std::int32_t index = FindSeenIcon(point);
    // Its first click may have been refused during a shot. It may also have ended a search that was being
    // typed, which puts another picture in that place.
    const bool hasFirstClick = GetTickCount64() - m_lastClick.time < kLongestDoubleClick;
    // The file of the first click counts, not what lies under the mouse now.
    if (hasFirstClick) index = FindFileIndex(m_lastClick.file);
    if (index != kNoIcon && !IsIconSelected(index)) SelectOnly(index);
    // After a first click on the background, or on a picture that has since gone, nothing opens.
    if (index != kNoIcon || !hasFirstClick) OpenSelected();
    CScrollView::OnLButtonDblClk(flags, point);
}

void CIconViewer::OnRButtonDown(UINT, CPoint point) {
    const std::int32_t index = FindSeenIcon(point);
    if (index == kNoIcon) return;
    // A right click on a selected icon keeps the whole selection, so the command can apply to all
    // of it.
    if (!IsIconSelected(index)) SelectOnly(index);
    UpdateWindowButtons();

    BCMenu menu;
    if (!menu.LoadMenu(IsImageBankShown() ? kBankMenu : kFolderMenu)) return;
    CMenu* popup = menu.GetSubMenu(0);
    // Remembered by file, since the list may change while the menu is open.
    const CFileSpec file = GetIconFileSpec(index);
    // Sent rather than posted, so the window has adapted the menu before it appears.
    GetParent()->SendMessage(Viewer::kMessageUpdateContextMenu, reinterpret_cast<WPARAM>(popup), index);
    ClientToScreen(&point);
    RunContextCommand(popup->TrackPopupMenu(TPM_RETURNCMD | TPM_RIGHTBUTTON, point.x, point.y, this), file);
}

void CIconViewer::RunContextCommand(std::int32_t command, const CFileSpec& file) {
    // Zero comes from a menu closed without a choice. The program may also have begun to quit
    // while the menu was open.
    if (command <= 0 || IsAppQuitting()) return;
    if (command == Viewer::kPrintSetup) {
        ShowPrintSetup(this);
        return;
    }
    // The command was meant for that file. While the menu was open it may have gone, or a new capture may
    // have taken the selection from it.
    const std::int32_t index = FindListedFile(file) ? FindFileIndex(file) : kNoIcon;
    if (index == kNoIcon) return;
    if (!IsIconSelected(index)) SelectOnly(index);
    UpdateWindowButtons();

    // While the command runs, OnLButtonDown starts no drag.
    const ScopedValue running(m_bContextCommand, true);
    RunInWindow(command);
    m_OpenedFile = file;
}

void CIconViewer::RunInWindow(std::int32_t command) {
    GetParent()->SendMessage(WM_RBUTTONDOWN, reinterpret_cast<WPARAM>(this), command);
}

// --- The keys ---

void CIconViewer::OnKeyDown(UINT key, UINT repeatCount, UINT flags) {
    switch (key) {
        case VK_RETURN:
            return OpenSelected();
        case VK_BACK:
        case VK_DELETE:
            if (DlgItemIsEnabled(GetParent(), Viewer::kDeleteButton)) RunInWindow(Viewer::kDelete);
            break;
        case VK_PRIOR:
        case VK_NEXT:
            // Scrolls by one row of icons, leaving selection and focus alone: with a pitch of 120,
            // Page Down goes from 240 to 360.
            ScrollToTop(GetScrollPosition().y + (key == VK_NEXT ? 1 : -1) * m_Grid.GetRowPitch());
            break;
        case VK_HOME:
        case VK_END:
            MoveToEnd(key == VK_END);
            break;
        case VK_LEFT:
        case VK_RIGHT:
        case VK_UP:
        case VK_DOWN:
            MoveFocus(GetDirection(key));
            break;
        case 'A':
            // Ctrl+A selects all, A alone approves, and Shift+A does nothing.
            if (IsShiftKeyDown()) return;
            if (IsControlKeyDown())
                SelectAll();
            else if (GetIconCount() > 0)
                RunInWindow(Viewer::kApprove);
            break;
        default:
            return CScrollView::OnKeyDown(key, repeatCount, flags);
    }
    UpdateWindowButtons();
    SetFocus();
}

void CIconViewer::MoveToEnd(bool last) {
    if (GetIconCount() < 2) return;
    // With Shift the end is added to the selection, without the icons in between.
    if (!IsShiftKeyDown()) ClearSelection();
    const std::int32_t end = last ? GetIconCount() - 1 : 0;
    SelectBesideOthers(end, true);
    GoToIcon(end);
}

void CIconViewer::GoToIcon(std::int32_t index) {
    SetFocusIcon(index);
    ScrollCellIntoView(index);
}

std::int32_t CIconViewer::FindNeighbour(std::int32_t start, CIconGrid::Direction direction) const {
    const bool isLeft = direction == CIconGrid::Direction::kLeft;
    const bool isAside = isLeft || direction == CIconGrid::Direction::kRight;
    // A picture that was approved may have moved to another place. Left and Right still lead to
    // its former neighbours: if B moved away from between A and C, Right from B gives C. For Up
    // and Down, or when that neighbour is gone, the grid decides.
    const bool hasMoved = isAside && start == FindFileIndex(m_formerPlace.approved);
    const std::int32_t former =
        hasMoved ? FindFileIndex(isLeft ? m_formerPlace.before : m_formerPlace.after) : kNoIcon;
    return former != kNoIcon ? former : m_Grid.GetNeighbour(start, direction);
}

void CIconViewer::MoveFocus(CIconGrid::Direction direction) {
    if (GetIconCount() < 2) return;
    const std::int32_t focus = GetFocusIndex();
    const std::int32_t start = focus == kNoIcon ? m_pThumbnailHandler->GetFirstSelectedIndex() : focus;
    // After a deletion the picture that has moved up comes next.
    const std::int32_t target =
        start == kNoIcon ? std::clamp(m_FocusPlace, 0, GetIconCount() - 1) : FindNeighbour(start, direction);
    if (target == kNoIcon) return;
    // Shift toggles the icon reached and keeps the others. The start itself is never toggled,
    // should the move end where it began.
    if (!IsShiftKeyDown())
        SelectRange(target, target);
    else if (target != start)
        SelectBesideOthers(target, !IsIconSelected(target));
    // As a click does.
    m_lastClick = {GetTickCount64(), GetIconFileSpec(target)};
    // Otherwise a following Shift click would start its range at the icon clicked earlier, not at
    // the one the arrow has reached. The former neighbours likewise serve for one step only.
    m_clickedFocus = {};
    m_formerPlace = {};
    m_isFocusClicked = true;
    GoToIcon(target);
}
