/*
 * Runs the window around the thumbnail viewer, in an import and an ordinary form, and the field
 * for the name of the next pictures. GetIconViewer gives null until AttachControls has given the
 * viewer its window, and several handlers return on that. Settings go from the preferences to
 * controls and viewer, and back through NoteState. A name that was read is queued and posted to
 * the field, passes through OnNameRead, waits there while a hold forbids it, and ends in
 * FinishName like one entered by hand. Searches are posted too and applied only while the window
 * is enabled.
 */
#include "Win/Source/browser/window/icon_window.h"

#include <algorithm>
#include <cctype>
#include <utility>

#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Cross/Source/windows/device_wait.h"
#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/browser/viewer/icon_viewer.h"
#include "Win/Source/browser/window/tip_texts.h"
#include "Win/Source/browser/window/window_menu.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/framework/windows/rect_functions.h"
#include "Win/Source/framework/windows/window_functions.h"
#include "Win/Source/preview/controls/tool_buttons.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/preview/tools/crop_mask_option_dialog.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/commands/command_ids.h"
#include "common/clock.h"
#include "engine/capture/devices/device.h"
#include "engine/foundation/application/application_services.h"
#include "platform/window/controls/notifications.h"
#include "platform/window/desktop.h"
#include "platform/window/user_beside_work.h"

namespace {

using namespace Viewer;

enum OwnControl : UINT {
    kViewer = 1002,
    kSearchEdit = 1014,
    kSortDirectionButton = 1381,
    kFreeSpace = 1677,
    kFreeSpaceLabel = 2131,
    kCropFramesButton = 32923,
};

constexpr std::int32_t kThumbnailsMenu = 471;
constexpr std::int32_t kImportMenu = 472;
constexpr std::int32_t kMenuPictures = 110;
constexpr std::int32_t kFirstSortName = 47030;
constexpr std::int32_t kFirstSizeName = 47033;
constexpr int kSortByName = 1;
constexpr std::uint16_t kCropFramesIcon = 245;
constexpr COLORREF kWarningRed = RGB(255, 96, 84);

}  // namespace

// A click into text that is ready to be replaced selects all of it again on release, and a second
// click sets the caret. With "Test" selected, the first click sets m_isClickedInto, and
// OnLButtonUp then sets m_isWholeByClick. The next click finds that flag, leaves m_isClickedInto
// false, and the caret stays. The selection has to be looked at before the base class handles the
// click, which may change it.
void CEditIconWindow::OnLButtonDown(UINT flags, CPoint point) {
    // With a message in front the keys don't follow, and the click is repeated.
    const bool isFirst = std::exchange(m_isUntouched, IsModalDialogOpen());
    // After Return, for example. Another window that came up may have cost the selection.
    const bool isForNext = IsWholeSelected() || m_counted == GetWindowText();
    const bool wasWholeByClick = std::exchange(m_isWholeByClick, false);
    m_isClickedInto = isFirst || (isForNext && !wasWholeByClick);
    CWordsEdit::OnLButtonDown(flags, point);
}

// The base class goes first, so that GetSel tells what the click or the drag has left. A marked
// part, or a caret set by the second click, resets m_counted, and typing then edits the text
// instead of replacing it.
void CEditIconWindow::OnLButtonUp(UINT flags, CPoint point) {
    CWordsEdit::OnLButtonUp(flags, point);
    int start = 0;
    int end = 0;
    GetSel(start, end);
    const bool isClickedInto = std::exchange(m_isClickedInto, false);
    // By a double click, or one more.
    if (IsWholeSelected()) return SelectForNext();
    if (!isClickedInto || start != end) return m_counted.reset();
    SelectForNext();
    m_isWholeByClick = !IsModalDialogOpen();
}

// Remembers the text along with selecting it, so that BeginText can select it again if the
// selection is lost before the next letter.
void CEditIconWindow::SelectForNext() {
    SetSel(0, -1);
    m_counted = GetWindowText();
}

// The exchange uses m_counted up whatever the comparison says, so only the first letter replaces
// the text. With "Test" remembered and the caret at its start, a typed B selects "Test" and takes
// its place; the next letter is added behind the B.
void CEditIconWindow::BeginText() {
    // It may have changed since in another way.
    if (m_counted && *std::exchange(m_counted, std::nullopt) == GetWindowText()) SetSel(0, -1);
    m_isWholeByClick = m_isUntouched = false;
}

bool CEditIconWindow::PreTranslateMessage(MSG* message) {
    constexpr UINT movingKeys[] = {VK_LEFT, VK_RIGHT, VK_HOME, VK_END, VK_BACK, VK_DELETE};
    // Whoever moves the caret or deletes is editing the text, so the next letter must not replace
    // the whole.
    if (message->message == WM_KEYDOWN && std::ranges::count(movingKeys, message->wParam) > 0)
        m_counted.reset();
    // Letters with an accent of their own key come without a character.
    if (message->message == WM_DEADCHAR) BeginText();
    return CWordsEdit::PreTranslateMessage(message);
}

void CEditIconWindow::OnChar(UINT character, UINT repeatCount, UINT flags) {
    // Control characters such as Backspace (8) and Return (13) lie below VK_SPACE (32). Backspace
    // would otherwise delete the whole text where one character was meant.
    if (character >= VK_SPACE) BeginText();
    m_isWholeByClick = m_isUntouched = false;
    CWordsEdit::OnChar(character, repeatCount, flags);
}

// The reading is a pair: the text before it and what was read. With "Smi" and "10234", the second
// is longer than three and the first ends in a letter, so "10234" alone remains. With "Smi" and
// "ab" the field stays as it is, unless "Smi" is the name of the last pictures. The pair is used
// up in either case, so a second call does nothing.
void CEditIconWindow::EndReading(const CString& nameOfLast) {
    const auto reading = std::exchange(m_readingInside, std::nullopt);
    // Its Return may have gone elsewhere with a click, and this one belongs to a later name.
    constexpr std::uint64_t longestWork = 5000;
    if (!reading || reading->first.IsEmpty() || GetTickCount64() - m_readAt > longestWork) return;
    // A card that has turned up is no rest of the word that somebody has begun. A few quick letters may be.
    constexpr int longestTyped = 3;
    // Unsigned, because std::isalnum is undefined for negative values. A byte from 0x80 on belongs
    // to a character outside ASCII and counts as part of a word.
    const auto last = static_cast<unsigned char>(reading->first.String().back());
    const bool joinsWord =
        reading->second.GetLength() > longestTyped && (last >= 0x80 || std::isalnum(last) != 0);
    if (joinsWord || reading->first == nameOfLast) SetWindowText(reading->second);
}

// Posts one message for each queued reading, so the name is taken only after the caller has
// returned to the message loop.
void CEditIconWindow::OnLostReading(const CString& text) {
    m_readingInside.reset();
    m_readings.push_back(text);
    PostMessage(kMessageNameRead);
}

// Also true without a form or a device; only a current device that is no camera turns readings
// away.
bool CEditIconWindow::TakesReadings() const {
    const CPreviewWindow* const form = GetMainPreviewWindow();
    const CDevice* const device = form ? form->GetCurrentDevice() : nullptr;
    return !device || device->IsCamera();
}

LRESULT CEditIconWindow::WindowProc(UINT message, WPARAM wParam, LPARAM lParam) {
    auto* const window = dynamic_cast<CIconWindow*>(GetParent());
    if (message != kMessageNameRead || !window || m_readings.empty())
        return CWordsEdit::WindowProc(message, wParam, lParam);
    const CString name = m_readings.front();
    // Taken off the queue before the call, so that a message handled inside OnNameRead finds the
    // next name and not this one again.
    m_readings.pop_front();
    window->OnNameRead(name);
    return 0;
}

bool CEditIconWindow::IsWholeSelected() const {
    int start = 0;
    int end = 0;
    GetSel(start, end);
    // An empty field doesn't count as selected, although its start, end and length are all 0.
    return start == 0 && end > 0 && end == GetWindowText().GetLength();
}

CIconWindow::CIconWindow(CToolManager* toolManager, CPreview* preview, ToolKind kind)
    : CToolWindow(toolManager, preview, kind),
      m_isImport(kind == static_cast<ToolKind>(ToolButton::Import)),
      m_viewer(std::make_unique<CIconViewer>(m_isImport)) {
    AllowTranslucency();
    LimitEnterAsTab();
}

// The window has to go while this class and its members still exist, since its last messages are
// handled by them.
CIconWindow::~CIconWindow() {
    DestroyWindow();
}

const MessageMap& CIconWindow::GetMessageMap() const {
    using Self = CIconWindow;
    // Built once, for the first window that asks, and shared by all later ones of either form.
    // Nothing in it may depend on the state of one window.
    static const MessageMap map = [this] {
        std::vector<MessageMapEntry> entries = {
            On::Control(CBN_SELCHANGE, kLocationCombo, &Self::OnLocationSelected),
            On::Control(CBN_SELCHANGE, kSortCombo, &Self::ApplySortMode),
            On::Control(CBN_SELCHANGE, kSizeCombo, &Self::OnIconSize),
            On::Control(EN_CHANGE, kSearchEdit, &Self::OnSearchTyped),
            On::Control(EN_KILLFOCUS, kSearchEdit, &Self::OnSearchLeft),
            On::Control(EN_SETFOCUS, kNewImageNameEdit, &Self::OnNameEntered),
            On::Control(EN_CHANGE, kNewImageNameEdit, &Self::OnNameTyped),
            On::Clicked(kSortDirectionButton, &Self::OnSortDirection),
            On::Clicked(kApprovalSortCheck, &Self::OnApprovalSort),
            On::Clicked(kIncludeTransferredCheck, &Self::ApplySortMode),
            On::Clicked(kCropFramesButton, &Self::OnCropFrames),
            On::Command(kCommandCloseWindow, &Self::OnClose),
            On::Update(kCommandCloseWindow, &Self::OnUpdateCommand),
            On::Command(ID_EDIT_SELECT_ALL, &Self::OnSelectAll),
            On::Update(ID_EDIT_SELECT_ALL, &Self::OnUpdateSelectAll),
            On::Message(kMessageSortChanged, &Self::OnSortChanged),
            On::Message(kMessageSearch, &Self::OnSearch),
            On::Message(kMessageAskForFolder, &Self::OnFolderWanted),
            On::Message(kMessageLateLocation, &Self::OnLateLocation),
            On::Notify(UDM_TOOLTIP_DISPLAY, 0, &Self::OnToolTipDisplay),
        };
        AddCommandHandlers(entries);
        return MessageMap(CToolWindow::GetMessageMap(), std::move(entries));
    }();
    return map;
}

// The object exists from the constructor on, but is of use only with a window. Callers take null
// as the sign that it is too early or too late.
CIconViewer* CIconWindow::GetIconViewer() const {
    return m_viewer->m_hWnd ? m_viewer.get() : nullptr;
}

CThumbnailHandlerPC* CIconWindow::GetThumbnailHandler() const {
    return GetIconViewer() ? m_viewer->GetThumbnailHandler() : nullptr;
}

// --- The start ---

bool CIconWindow::OnInitDialog() {
    CToolWindow::OnInitDialog();
    // Noted before the menu is set: if the client area shrinks from 600 to 580, the window grows
    // by 20 and the controls keep their room.
    const CSize client = GetClientRect().Size();
    m_menu.LoadMenu(m_isImport ? kImportMenu : kThumbnailsMenu);
    m_menu.LoadToolbar(kMenuPictures);
    SetMenu(&m_menu);
    // The menu bar takes its height from the client area.
    GrowWindow(this, client.cy - GetClientRect().Height());

    // Comes before the tips, because CreateToolTips passes over an edit that has no window yet.
    AttachControls();
    RestoreViewSettings();
    CreateToolTips();
    GoToStartFolder();
    m_viewer->InitViewer();
    m_viewer->UpdateWindowButtons();
    m_viewer->UpdateLayout(true);
    m_viewer->SetFocus();
    FillLocationCombo();
    // False, since the focus is already set to the viewer; true would let the dialog move it to
    // its first control.
    return false;
}

void CIconWindow::AttachControls() {
    m_locations.SubclassDlgItem(kLocationCombo, this);
    m_sortCombo.SubclassDlgItem(kSortCombo, this);
    m_sortCombo.SyncMenu(kFirstSortName);
    m_sizeCombo.SubclassDlgItem(kSizeCombo, this);
    m_sizeCombo.SyncMenu(kFirstSizeName);
    m_searchEdit.SubclassDlgItem(kSearchEdit, this);
    // The import window has no name field, so m_nameEdit stays without a window there. Code that
    // both forms run has to check m_hWnd first.
    if (!m_isImport) {
        m_nameEdit.SubclassDlgItem(kNewImageNameEdit, this);
        // The next person's name is typed while the last shot of the former one arrives.
        LetUserTypeAlways(m_nameEdit);
        ReturnKeyboardTo(m_nameEdit);
        // Half a word would show, and select, other pictures.
        LetUserTypeAlways(m_searchEdit);
    }
    DlgItemSetCheck(this, kIncludeTransferredCheck, true);
    DlgItemSetButtonIcon(this, kCropFramesButton, kCropFramesIcon);

    // The height at the start, menu bar included, becomes the least one. As long as it is 0,
    // OnGetMinMaxInfo sets no limit.
    m_leastHeight = GetWindowRect().Height();
    m_viewer->SetReservedWidth(GetWindowPosInParent(GetDlgItem(kViewer)).x);
    m_viewer->SubclassDlgItem(kViewer, this);
    m_viewer->ModifyStyle(0, WS_CLIPSIBLINGS | WS_BORDER | WS_VSCROLL);

    LOGFONT font;
    if (GetFont()) GetFont()->GetLogFont(&font);
    font.lfItalic = true;
    m_warningFont.CreateFontIndirect(font);
}

void CIconWindow::RestoreViewSettings() {
    const CPreferences& preferences = *GetApp()->GetPreferences();
    // A stored size outside the three choices is brought back into them: 7 becomes 2, and -1
    // becomes 0.
    const auto size = std::clamp(m_isImport ? preferences.GetHWIconSize() : preferences.GetIconSize(), 0, 2);
    const auto order = static_cast<IconSortType>(m_isImport ? preferences.GetHWIconOrdering()
                                                            : preferences.GetIconOrdering());
    DlgItemSetCheck(this, kApprovalSortCheck,
                    m_isImport ? preferences.GetHWSortByApproval() : preferences.GetSortByApproval());
    // The combo box knows only name or date. The direction is kept here, and ApplySortMode puts
    // the two together again.
    m_isSortAscending = order != IconSortType::kDateDescending && order != IconSortType::kNameDescending;
    m_viewer->SetIconSize(static_cast<IconSize>(size));
    m_viewer->SetSortType(order);
    if (!m_isImport) m_viewer->SetNewImageName(preferences.GetIconFileName());
}

void CIconWindow::SaveState() const {
    NoteState();
    if (GetIconViewer() && !m_isImport) m_viewer->SaveTopLeftIcon();
}

void CIconWindow::NoteState() const {
    if (!GetIconViewer()) return;
    CPreferencesPC& preferences = *GetApp()->GetPreferences();
    const auto size = static_cast<std::int32_t>(m_viewer->GetIconSize());
    const auto order = static_cast<std::int32_t>(m_viewer->GetSortType());
    // The import window keeps size, order and folder under preferences of its own, so that the two
    // forms don't overwrite each other. It has no name to save.
    if (m_isImport) {
        preferences.SetHWIconSize(size);
        preferences.SetHWIconOrdering(order);
        preferences.SetHWSortByApproval(m_viewer->IsApprovalSortChecked());
        preferences.SetDefaultHWImageFolder(m_viewer->GetLocation());
        return;
    }
    preferences.SetIconSize(size);
    preferences.SetIconOrdering(order);
    preferences.SetSortByApproval(m_viewer->IsApprovalSortChecked());
    preferences.SetIconFileName(m_viewer->GetNewImageName().String());
    preferences.SetIconFolder(m_viewer->GetLocation());
}

// --- The window ---

void CIconWindow::ShowAndList(bool activate) {
    EnableWindow();
    ShowWindow(IsIconic() ? SW_RESTORE : activate ? SW_SHOW : SW_SHOWNA);
    // A window that is already visible gets no WM_SHOWWINDOW, so OnShowWindow can't be relied on
    // for the menu entry.
    UpdateWindowMenu(true);
    if (!activate) return;
    BringWindowToTop();
    SetForegroundWindow();
}

void CIconWindow::OnShowWindow(bool show, UINT status) {
    CToolWindow::OnShowWindow(show, status);
    UpdateWindowMenu(show);
}

// Only the import window is listed. Asterisks at the end of its title are cut off, so "Import*" is
// listed as "Import", with the shortcut behind the tab.
void CIconWindow::UpdateWindowMenu(bool add) {
    if (!m_isImport) return;
    if (!add) return RemoveFromWindowMenu(kCommandRaiseImportWindow);
    CString title = GetWindowText();
    ListInWindowMenu(kCommandRaiseImportWindow, title.TrimRight('*') + "\tCtrl+Shift+8",
                     WindowListPlace::First);
}

void CIconWindow::OnSize(UINT type, int width, int height) {
    CToolWindow::OnSize(type, width, height);
    // Size messages also come while the window is created, before the viewer has its own. A
    // minimized window has no area worth a layout.
    if (type != SIZE_MINIMIZED && GetIconViewer()) m_viewer->UpdateLayout(false);
}

void CIconWindow::OnGetMinMaxInfo(MINMAXINFO* info) {
    if (m_leastHeight == 0) return;
    // The viewer gives a client width, which CalcWindowRect widens by the frame. The height needs
    // no such step, because m_leastHeight was taken from the whole window.
    CRect least(0, 0, m_viewer->GetLeastWindowWidth(), 0);
    CalcWindowRect(&least);
    info->ptMinTrackSize = {least.Width(), m_leastHeight};
}

// The state of the warning is kept nowhere but in the label: when its text is the one that
// DescribeFreeSpace gives for 0, label and value are both drawn red and italic. Whoever changes
// that wording changes both sides at once.
CBrush* CIconWindow::OnCtlColor(CDC* dc, CWnd* control, UINT kind) {
    CBrush* brush = CToolWindow::OnCtlColor(dc, control, kind);
    const UINT id = control ? control->GetDlgCtrlID() : 0;
    if ((id == kFreeSpace || id == kFreeSpaceLabel) &&
        GetDlgItemText(kFreeSpaceLabel) == DescribeFreeSpace(0).label) {
        dc->SetTextColor(kWarningRed);
        dc->SelectObject(&m_warningFont);
    }
    return brush;
}

// --- Order, size and filter ---

void CIconWindow::ApplySortMode() {
    using enum IconSortType;
    if (!GetIconViewer()) return;
    // Any other choice, even none at all (-1), sorts by date.
    if (m_sortCombo.GetCurSel() == kSortByName)
        m_viewer->SetSortType(m_isSortAscending ? kNameAscending : kNameDescending);
    else
        m_viewer->SetSortType(m_isSortAscending ? kDateAscending : kDateDescending);
    // The check for transferred pictures changes which ones are listed, not only their order, so
    // the import window needs a new list and layout. Otherwise sorting and a repaint are enough.
    if (CThumbnailHandlerPC* handler = GetThumbnailHandler(); handler && m_isImport) {
        handler->SetShowAllBankImages(DlgItemGetCheck(this, kIncludeTransferredCheck));
        handler->RebuildVisibleList();
        ShowFilteredList();
    } else {
        m_viewer->SortIcons();
        m_viewer->Invalidate(false);
    }
}

void CIconWindow::ShowFilteredList() {
    m_viewer->UpdateLayout(true);
    m_viewer->UpdateWindowButtons();
    m_viewer->Invalidate(false);
}

void CIconWindow::OnApprovalSort() {
    ApplySortMode();
    ReturnKeyboard();
}

void CIconWindow::OnSortDirection() {
    m_isSortAscending = !m_isSortAscending;
    ApplySortMode();
    ReturnKeyboard();
}

void CIconWindow::OnSortChanged(WPARAM viewer, LPARAM icon) {
    DlgItemSetButtonIcon(this, kSortDirectionButton, static_cast<std::uint16_t>(icon));
}

void CIconWindow::OnIconSize() {
    // The new size has to be set before MakeRoomForIcons asks for the least width, and the layout
    // comes last, when the window has its final width.
    m_viewer->SetIconSize(static_cast<IconSize>(m_sizeCombo.GetCurSel()));
    MakeRoomForIcons();
    ShowFilteredList();
}

// The viewer scrolls only up and down, so a wider cell would be cut off.
void CIconWindow::MakeRoomForIcons() {
    // A maximized window keeps its place, and a window that is wide enough is never made narrower.
    if (IsZoomed()) return;
    MINMAXINFO limits;
    OnGetMinMaxInfo(&limits);
    CRect place = GetWindowRect();
    if (place.Width() >= limits.ptMinTrackSize.x) return;
    // Grows to the right first: from left 1500 with a least width of 500 the right edge comes to
    // 2000, beyond a work area that ends at 1920, so the rectangle then has to be moved inside.
    place.right = place.left + limits.ptMinTrackSize.x;
    MoveRectInside(MonitorFromWindow(this).workArea, place);
    MoveWindow(place);
}

// The next pictures don't get a name that the user has given up.
void CIconWindow::OnCancel() {
    // Escape in the name field first gives up what was typed. Pressed again, it finds nothing to
    // give up and goes to the base class.
    if (!IsFocusWindow(&m_nameEdit) || !GiveUpTypedName()) CToolWindow::OnCancel();
}

bool CIconWindow::GiveUpTypedName() {
    CPreviewWindow* form = GetPreviewWindow();
    // Without a form the text is compared with itself and the method returns false, so form is not
    // null further down.
    const CString former = form ? form->GetFormerName() : m_nameEdit.GetWindowText();
    if (m_nameEdit.GetWindowText() == former) return false;
    m_nameEdit.SetWindowText(former);
    m_nameEdit.SelectForNext();
    form->FinishNextName();
    return true;
}

// Who chooses another folder or order between two names goes on with the next name. Elsewhere its letters
// would be commands.
void CIconWindow::SelectUntouchedName() {
    if (m_nameEdit.m_hWnd && !m_nameEdit.HasOwnUndo()) m_nameEdit.SetSel(0, -1);
}

// Holds nest: the first one withdraws the field's right to be typed in at any time, and only the
// last ReleaseName gives it back. Each call therefore needs its counterpart.
void CIconWindow::HoldName() {
    if (m_nameHolds++ == 0 && m_nameEdit.m_hWnd) LetUserTypeAlways(m_nameEdit, false);
}

void CIconWindow::ReleaseName() {
    if (--m_nameHolds > 0 || !m_nameEdit.m_hWnd) return;
    LetUserTypeAlways(m_nameEdit);
    if (!m_nameReadMeanwhile) return;
    CDeviceWait::NoteEndOfWork();
    // Emptied by the exchange and queued again, so OnNameRead meets the name a second time, now
    // without the hold.
    m_nameEdit.OnLostReading(*std::exchange(m_nameReadMeanwhile, std::nullopt));
}

void CIconWindow::OnNameEntered() {
    if (!IsAppQuitting() && GetPreviewWindow()) GetPreviewWindow()->FinishNextName();
}

void CIconWindow::OnNameTyped() {
    if (GetPreviewWindow()) GetPreviewWindow()->FollowNextName();
}

void CIconWindow::OnNameRead(const CString& name) {
    // Waits if there are more holds than m_runsBesideReadings accounts for: 2 against 1 stores the
    // name, 1 against 1 takes it at once. There is one place to store it, so a later reading
    // replaces an earlier one.
    if (m_nameHolds > m_runsBesideReadings) {
        m_nameReadMeanwhile = name;
        return;
    }
    // Nobody asks the back right now whether a shot was taken before.
    if (m_nameHolds > 0) CDeviceWait::NoteEndOfWork();
    m_nameEdit.SetSel(0, -1);
    m_nameEdit.ReplaceSel(name);
    // Leaves the text selected and remembered. If the selection is taken away below, m_counted
    // stays, and the next letter typed into the field still replaces the name.
    FinishName();
    // Here it approves pictures.
    const char command = GetActiveWindow() == this ? 'A' : 0;
    // It looks as if it waited for the next one.
    if (m_viewer->IsUserPicking() || !ExpectTextFor(m_nameEdit, command)) m_nameEdit.SetSel(0, 0);
}

void CIconWindow::EnterName() {
    // Has to come before FinishName, because it may put another text into the field, and that text
    // is the one to be passed on.
    if (GetPreviewWindow()) m_nameEdit.EndReading(GetPreviewWindow()->GetFormerName());
    FinishName();
}

// The preview window first follows the text as it is now and then finishes it; the other way round
// it would finish an older one. Selecting comes last, so the next name can be typed at once.
void CIconWindow::FinishName() {
    OnNameTyped();
    OnNameEntered();
    m_nameEdit.SelectForNext();
}

// An empty field would let nobody think of hidden pictures.
void CIconWindow::OnSearchTyped() {
    // Any other text waits here until the field is left.
    if (m_searchEdit.GetWindowText().IsEmpty()) PostMessage(kMessageSearch);
}

// A click on a picture leaves the field first. It is meant for the list that the user still sees.
void CIconWindow::OnSearchLeft() {
    PostMessage(kMessageSearch);
}

// While a question is open, the selection that it is about stays as the user saw it.
void CIconWindow::OnEnable(bool enable) {
    CToolWindow::OnEnable(enable);
    if (enable) PostMessage(kMessageSearch);
}

void CIconWindow::OnRefusedClick(const CWnd& clicked, UINT flags, CPoint point) {
    if (&clicked == m_viewer.get()) m_viewer->NoteLateClick(flags, point);
    if (&clicked == GetDlgItem(Viewer::kApproveButton)) m_viewer->NoteLateApproval();
}

// A late choice of location is looked at first, whatever has the focus. The rest applies only to
// the viewer, and true tells that the key was noted.
bool CIconWindow::OnRefusedKey(const CWnd& focus, UINT key) {
    if (NoteLateLocation(key)) return true;
    if (&focus != m_viewer.get() || IsWithinText(key)) return false;
    // Equal states mean A alone or Ctrl+Shift+A, and both approve. What is left with Ctrl is
    // Ctrl+A, and Shift+A is not noted at all.
    if (key == 'A' && IsControlKeyDown() == IsShiftKeyDown()) return m_viewer->NoteLateApproval();
    if (key == 'A' && IsControlKeyDown()) return m_viewer->NoteLateSelectAll();
    // The codes from VK_END (0x23) to VK_DOWN (0x28) are End, Home and the four arrows, without a
    // gap.
    const bool isMove = key >= VK_END && key <= VK_DOWN;
    return isMove && !IsControlKeyDown() && !IsShiftKeyDown() && m_viewer->NoteLateKey(key);
}

void CIconWindow::OnSearch() {
    // A message that comes while the window is disabled is dropped, not kept; OnEnable posts a new
    // one afterwards.
    if (IsWindowEnabled()) ApplySearch();
}

void CIconWindow::ApplySearch() {
    CThumbnailHandlerPC* handler = GetThumbnailHandler();
    const std::string text = m_searchEdit.GetWindowText().String();
    // Several messages may come for one text, and those after the first end here without a new
    // layout or a jump of the scroll position.
    if (!handler || text == handler->GetFilterText()) return;
    handler->SetFilterText(text);
    ShowFilteredList();
    m_viewer->ScrollToFocus();
}

void CIconWindow::OnCropFrames() {
    if (IsAltKeyDown()) {
        // The click has already switched the button, though with Alt it was meant for the options.
        // The button goes back to what the viewer shows, and stays so if the dialog is cancelled.
        DlgItemSetCheck(this, kCropFramesButton, m_viewer->ShowsCropMask());
        if (!EditCropMaskOptions(*this)) return;
        if (GetPreview()) GetPreview()->Invalidate(false);
    }
    ShowCropFrames();
    ReturnKeyboard();
}

void CIconWindow::ShowCropFrames() {
    if (GetIconViewer()) m_viewer->SetShowCropMask(DlgItemGetCheck(this, kCropFramesButton), true);
}

// --- Tips ---

void CIconWindow::CreateToolTips() {
    m_toolTip.AddWindowTool(GetDlgItem(kSortDirectionButton), GetLocalizedString("Set sorting order", 41803));
    m_toolTip.AddWindowTool(GetDlgItem(kApprovalSortCheck), GetLocalizedString("Approve image", 41804));
    m_toolTip.AddWindowTool(GetDlgItem(kCropFramesButton), GetLocalizedString("Show/Hide crop", 41805));
    // The texts for the edits and the viewer only hold a place, as OnToolTipDisplay decides on the
    // content each time.
    m_editTip.Create(this);
    for (CWnd* edit : {&m_searchEdit, &m_nameEdit}) {
        if (edit->m_hWnd) m_editTip.AddTool(edit, "This text will be changing dynamically");
    }
    m_iconTip.Create(this, true);
    m_iconTip.AddTool(m_viewer.get(), "This is info about the Icons");
}

void CIconWindow::OnToolTipDisplay(NMHDR* notification) {
    auto& display = *reinterpret_cast<NM_PPTOOLTIP_DISPLAY*>(notification);
    if (display.tool != m_viewer.get())
        return ShowTipIfTruncated(display, display.tool->GetWindowText(), display.tool->GetClientRect());
    // Emptied first, so that each return below leaves no text from the picture before.
    display.ti->text.Empty();
    const CThumbnailHandlerPC* handler = GetThumbnailHandler();
    if (!handler || !IsAltKeyDown() || !GetPreviewWindow()) return;
    const CPoint scrolled = m_viewer->GetScrollPosition();
    // The point is relative to the visible part, while HitTest gets one in the whole list: at y
    // 40, scrolled down by 300, it asks for 340.
    const std::int32_t index = m_viewer->HitTest(display.point + CSize(scrolled.x, scrolled.y));
    CRawImageFile* file = handler->GetImage(index);
    if (!file) return;
    const bool hasCamera = GetPreviewWindow()->GetCurrentCamera() != nullptr;
    display.ti->text =
        BuildIconInfoText(*file, handler->GetFileSize(m_viewer->GetIconFileSpec(index)), hasCamera, *this);
    display.ti->icon = LoadIcon(IDI_INFORMATION);
}

// The combo boxes count as well, since letters choose entries in them. The value behind stop is
// left as the caller set it.
bool CIconWindow::IsTextInputControl(UINT id, bool* stop) {
    return id == kNewImageNameEdit || id == kSearchEdit || id == kSortCombo || id == kSizeCombo ||
           id == kLocationCombo;
}
