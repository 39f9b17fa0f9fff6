/*
 * Runs a window that shows one raw file and changes it. CreateForFile builds it, OnInitDialog
 * hooks up the controls and creates the pages, and Activate fills and shows it; closing merely
 * hides it, so the same object can be activated again. Data goes from the file to the fields
 * through ShowFileInfo, and back through RenameFile and the general page's CommitFields, which a
 * timer puts off while the program is busy. The file may vanish at any time, so m_file is tested
 * before use. A name field that differs from m_shownName counts as being edited.
 */
#include "Win/Source/browser/properties/qvx_info_window.h"

#include "Win/Cross/Source/diagnostics/exception_report.h"
#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/browser/properties/capture_texts.h"
#include "Win/Source/browser/properties/info_pages.h"
#include "Win/Source/browser/properties/thumbnail.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/browser/window/window_menu.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/framework/texts/text_functions.h"
#include "Win/Source/framework/windows/window_functions.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/busy.h"
#include "Win/Source/shell/commands/command_ids.h"
#include "engine/capture/flow/capture_flow.h"
#include "engine/foundation/application/application_services.h"
#include "engine/rawfiles/capture_file/capture_date.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "platform/window/controls/notifications.h"
#include "platform/window/user_beside_work.h"

namespace {

enum Template : UINT { kWindowTemplate = 347, kGeneralTemplate = 349, kHistoryTemplate = 350 };

enum Control : UINT {
    kName = 1012,
    kThumbnail = 1663,
    kCreated = 1664,
    kSize = 1665,
    kPageCombo = 1666,
    kPageFrame = 1679,
    // In place of the combo box of a file without a history.
    kPageTitle = 1859,
    kDimensions = 1958,
};

constexpr std::int32_t kFirstPageName = 47037;
// TogglePage subtracts the selected index from this, which works because the two pages are items 0
// and 1.
constexpr int kHistoryPage = 1;
constexpr int kCascadeStep = 20;
constexpr int kLeastHeight = 220;
constexpr int kScreenMargin = 40;
constexpr int kMargin = 7;

constexpr std::uintptr_t kWriteTimer = 1;
constexpr UINT kWriteMilliseconds = 200;

// Below and beside the last one, and from the edge again where the window would leave the screen.
CPoint GetNextCascadePosition(CSize window) {
    // Static, so the next window goes on from the place of the last one.
    static CPoint position(kCascadeStep, kCascadeStep);
    const CRect screen = MonitorFromRect(GetPrimaryScreenRect()).workArea;
    // With a work area from 0 to 1920 and a window 400 wide, 1500 becomes 1520, where the window
    // just ends at 1920. The next step would pass the edge, so it gives 0 + 20.
    const auto step = [](int place, int length, int first, int end) {
        return place + kCascadeStep + length > end ? first + kCascadeStep : place + kCascadeStep;
    };
    // Both directions wrap by themselves: a window may start at the top again while it still moves
    // to the right.
    position = {step(position.x, window.cx, screen.left, screen.right),
                step(position.y, window.cy, screen.top, screen.bottom)};
    return position;
}

// -1 when all are taken.
std::int32_t TakeMenuCommand() {
    // The search resumes behind the command given out last, so one that was just freed is not
    // reused at once.
    static std::int32_t next = kFirstInfoWindowCommand;
    // This counter just limits the search to one round of the range, 2500 commands; the one being
    // tested comes from next.
    for (std::int32_t tried = kFirstInfoWindowCommand; tried <= kLastInfoWindowCommand; ++tried) {
        const std::int32_t command = next;
        next = command == kLastInfoWindowCommand ? kFirstInfoWindowCommand : command + 1;
        if (!IsInWindowMenu(command)) return command;
    }
    return -1;
}

}  // namespace

// --- From start to end ---

std::unique_ptr<CQvxInfoWindow> CQvxInfoWindow::CreateForFile(CRawImageFile& file,
                                                              CThumbnailHandlerPC& handler) try {
    // The constructor is private, so std::make_unique could not call it.
    std::unique_ptr<CQvxInfoWindow> window(new CQvxInfoWindow(file, handler));
    if (!window->Create(kWindowTemplate, nullptr)) return nullptr;
    // Possible only after Create, since the step needs the window's real size.
    MoveWindowTo(window.get(), GetNextCascadePosition(window->GetWindowRect().Size()));
    return window;
} catch (...) {
    ReportCurrentException(__FILE__, __LINE__);
    return nullptr;
}

// Read-only is settled here for the window's whole life, because the pages are created to match
// it. SetFile does not decide it again.
CQvxInfoWindow::CQvxInfoWindow(CRawImageFile& file, CThumbnailHandlerPC& handler)
    : CToolWindow(GetApp()->GetToolManager(), ::GetPreview(), ToolKind::None),
      m_file(&file),
      m_captureDate(ReadCaptureDate(file.GetFileSpec())),
      m_handler(handler),
      m_isReadOnly(file.GetFileKind() != RawFileKind::kOwn || file.GetImageRecord()) {}

// Destroyed here, while the pages and this class's OnDestroy still exist; in the base class's
// destructor the call would no longer reach them.
CQvxInfoWindow::~CQvxInfoWindow() {
    DestroyWindow();
}

const MessageMap& CQvxInfoWindow::GetMessageMap() const {
    static const MessageMap map(CToolWindow::GetMessageMap(),
                                {
                                    On::Control(CBN_SELCHANGE, kPageCombo, &CQvxInfoWindow::SelectPage),
                                    On::Control(EN_KILLFOCUS, kName, &CQvxInfoWindow::RenameFile),
                                    On::Command(kCommandCloseWindow, &CQvxInfoWindow::OnClose),
                                    On::Message(kMessageIllegalName, &CQvxInfoWindow::OnIllegalName),
                                    On::Message(kMessageNotWritten, &CQvxInfoWindow::OnNotWritten),
                                    On::Message(kMessageNotRenamed, &CQvxInfoWindow::OnNotRenamed),
                                });
    return map;
}

bool CQvxInfoWindow::OnInitDialog() {
    CToolWindow::OnInitDialog();
    m_pageCombo.SubclassDlgItem(kPageCombo, this);
    m_pageCombo.SyncMenu(kFirstPageName);
    m_pageCombo.SetCurSel(0);
    DlgItemShow(this, kPageCombo, !m_isReadOnly);
    DlgItemShow(this, kPageTitle, m_isReadOnly);
    m_nameEdit.SubclassDlgItem(kName, this);
    m_nameEdit.EnableWindow(!m_isReadOnly);
    LetUserTypeAlways(m_nameEdit);
    m_thumbnail = std::make_unique<CThumbnail>();
    m_thumbnail->SubclassDlgItem(kThumbnail, this);
    // OnGetMinMaxInfo sets no limits while this is 0, and afterwards holds the window to this
    // width.
    m_initialWidth = GetWindowRect().Width();
    CreatePages();
    // Selecting an item by program sends no CBN_SELCHANGE, so the first page has to be shown by
    // hand.
    SelectPage();
    // For a dialog, false means that the system shall not set the focus itself.
    return false;
}

void CQvxInfoWindow::CreatePages() {
    m_generalPage = std::make_unique<CQvxGeneralInfo>(*this);
    m_generalPage->Create(kGeneralTemplate, this);
    // m_historyPage stays null then, and the other methods take that as the sign that there is no
    // history.
    if (m_isReadOnly) return m_generalPage->DisableEditing();
    m_historyPage = std::make_unique<CQvxHistoryInfo>(*this);
    m_historyPage->Create(kHistoryTemplate, this);
}

void CQvxInfoWindow::Activate() {
    // Taken before this window comes to the front, for OnClose to give the foreground back. The
    // window itself is left out, or a second activation would make it its own opener. A handle is
    // kept, not the pointer, since the opener may be gone by then.
    if (const CWnd* opener = GetForegroundWindow(); opener && opener != this) m_opener = opener->m_hWnd;
    // Must be read before ShowWindow, after which the answer would be lost.
    const bool wasVisible = IsWindowVisible();
    ShowFileInfo();
    ReloadThumbnail();
    ShowWindow(IsIconic() ? SW_RESTORE : SW_SHOW);
    EnableWindow();
    LayOutPages();
    m_isActive = true;
    UpdateWindowMenuItem(true);
    BringWindowToTop();
    if (!wasVisible) GiveEarlyKeysTo(*this);
    SetForegroundWindow();
    // A window that was already open keeps its focus, so that activating it again does not pull
    // the user out of a field.
    if (!wasVisible && !m_isReadOnly) DlgItemFocusSelectAll(this, kName);
}

void CQvxInfoWindow::OnClose() {
    const bool closesAll = IsAltKeyDown();
    // A field that can't be finished keeps the window open, with the text still in it.
    if (!FinishFields()) return;
    // If the name field has the focus, hiding takes it away, and EN_KILLFOCUS lets RenameFile act
    // before the name is compared below.
    ShowWindow(SW_HIDE);
    // PostponeWriting is asked only when the names differ, so an unchanged name starts no timer.
    // When nothing is postponed, a leftover name is dropped, and the next Activate shows the
    // file's own.
    m_renamesLater = m_nameEdit.GetWindowText() != m_shownName && PostponeWriting();
    if (!m_renamesLater) ResetName();
    UpdateWindowMenuItem(false);
    const CPreviewWindow* form = GetMainPreviewWindow();
    if (!form) return;
    // Where it was opened from, the keys go on working.
    CWnd* opener = FromHandle(m_opener);
    (opener && opener->IsWindowVisible() ? opener : AfxGetMainWnd())->SetForegroundWindow();
    // Posted, since it ends this window too.
    if (closesAll) form->PostMessage(kMessagePropertiesClosed, reinterpret_cast<WPARAM>(m_hWnd));
}

// Escape gives up what was still being typed.
void CQvxInfoWindow::OnCancel() {
    // Both resets come before OnClose, so that it finds nothing left to store or rename.
    ResetName();
    m_generalPage->ResetFields();
    OnClose();
}

void CQvxInfoWindow::OnDestroy() {
    // Cleared first, so that a field which loses the focus during the destruction does not write
    // to the file.
    m_isActive = false;
    UpdateWindowMenuItem(false);
    CToolWindow::OnDestroy();
}

void CQvxInfoWindow::UpdateWindowMenuItem(bool add) {
    // Forgets the command together with the item, so that a later listing takes a new one.
    if (!add) return RemoveFromWindowMenu(std::exchange(m_menuCommand, -1));
    // A window that has a command keeps it, and ShowName can list it again with a new title. When
    // the range is used up, the window simply has no item.
    if (m_menuCommand == -1) m_menuCommand = TakeMenuCommand();
    if (m_menuCommand != -1) ListInWindowMenu(m_menuCommand, GetWindowText(), WindowListPlace::Last);
}

// --- Showing the file ---

void CQvxInfoWindow::SetFile(CRawImageFile* file) {
    // GetFileSpec reads m_file, so the path has to be saved before the pointer is replaced.
    if (m_file && !file) m_formerFile = GetFileSpec();
    m_file = file;
    // What is being typed is for the picture that was there before.
    if (m_file && !IsPictureInFile() && !HasUnstoredText()) {
        m_captureDate = ReadCaptureDate(GetFileSpec());
        ReloadThumbnail();
    }
    ShowFileInfo();
}

bool CQvxInfoWindow::IsTypedInto() const {
    const std::optional<UserPress> press = GetLastPress();
    return IsWindowVisible() && GetActiveWindow() == this && press && press->isTyping;
}

bool CQvxInfoWindow::HasUnstoredText() const {
    // In a hidden window, differing text counts only while a rename is still waiting for the
    // timer.
    return (IsWindowVisible() || m_renamesLater) && m_generalPage &&
           (m_generalPage->HasNewText() || m_nameEdit.GetWindowText() != m_shownName);
}

bool CQvxInfoWindow::IsPictureInFile() const {
    // Without a file there is nothing to contradict the date, so the answer is true.
    return !m_file || HoldsCapture(m_file->GetFileSpec(), m_captureDate);
}

CFileSpec CQvxInfoWindow::GetFileSpec() const {
    return m_file ? m_file->GetFileSpec() : CFileSpec();
}

CCaptureFlow* CQvxInfoWindow::GetCaptureFlow() const {
    return IsAppQuitting() ? nullptr : m_handler.GetCaptureFlow();
}

bool CQvxInfoWindow::IsCurrentImage() const {
    return m_file && GetCaptureFlow() && GetCaptureFlow()->IsCurrentImage(m_file->GetFileSpec());
}

int CQvxInfoWindow::GetLoadedSetting() const {
    return IsCurrentImage() ? GetCaptureFlow()->GetSettingIndex() : -1;
}

void CQvxInfoWindow::ShowFileInfo() {
    if (!m_file || !m_hWnd) return;
    ShowName();
    const CaptureFacts facts = ReadCaptureFacts(*m_file, m_handler.GetFileSize(GetFileSpec()), true);
    SetDlgItemText(kCreated, facts.created);
    SetDlgItemText(kSize, facts.size);
    SetDlgItemText(kDimensions, FormatCString("%ux%u", facts.width, facts.height));
    m_generalPage->ShowFacts(facts, FormatRecordDateTime(m_file->GetFileDate()));
    // The handler is read on the next line, so the texts must be loaded by then.
    m_file->LoadIPTC();
    m_generalPage->ShowTexts(m_file->GetIPTCHandler());
    if (m_historyPage) m_historyPage->GetSettingsList().Refill();
    UpdateButtons();
}

void CQvxInfoWindow::ShowName() {
    const CString name = GetPathBaseName(GetFileSpec().GetName());
    SetWindowText(CString(GetLocalizedString("Properties", 41680)) + " - " + name);
    // The menu item copies the window's title, so this has to follow SetWindowText.
    if (m_menuCommand != -1) UpdateWindowMenuItem(true);
    // If A001 was shown and the field holds A001b, the field is left alone even when the file is
    // now called A002.
    const bool isBeingEdited = m_nameEdit.GetWindowText() != m_shownName;
    if (!isBeingEdited && name != m_shownName) ResetName();
}

void CQvxInfoWindow::ResetName() {
    m_nameEdit.SetWindowText(GetPathBaseName(GetFileSpec().GetName()));
    // Read back from the control, because later comparisons are made with the control's text.
    m_shownName = m_nameEdit.GetWindowText();
}

bool CQvxInfoWindow::ReloadThumbnail() {
    if (!m_file || !m_hWnd || !m_thumbnail->LoadFromFile(*m_file)) return false;
    m_thumbnail->Invalidate(false);
    return true;
}

void CQvxInfoWindow::CommitFields() {
    m_generalPage->CommitFields();
}

bool CQvxInfoWindow::PostponeWriting() {
    if (!CBusyLock::IsBusy()) return false;
    WriteSoon();
    return true;
}

void CQvxInfoWindow::WriteSoon() {
    // Starting a timer whose id is already running replaces it, so repeated calls leave one
    // pending.
    SetTimer(kWriteTimer, kWriteMilliseconds);
}

void CQvxInfoWindow::OnTimer(std::uintptr_t id) {
    if (id != kWriteTimer) return CToolWindow::OnTimer(id);
    // While the program stays busy, the timer is left running and tries again 200 ms later.
    if (PostponeWriting()) return;
    // Stopped before the writing, which makes it a single run.
    KillTimer(kWriteTimer);
    // With the focus still in the name field the user may be typing; leaving the field will rename
    // the file.
    if (GetFocus() != &m_nameEdit) RenameFile();
    CommitFields();
}

bool CQvxInfoWindow::FinishFields() {
    return m_generalPage->FinishFields();
}

void CQvxInfoWindow::SelectLastSetting() {
    if (!m_historyPage || !m_hWnd) return;
    CSettingsList& list = m_historyPage->GetSettingsList();
    list.SelectRow(list.GetCount() - 1);
    UpdateButtons();
}

void CQvxInfoWindow::UpdateButtons() {
    m_generalPage->UpdateButtons();
    if (m_historyPage) m_historyPage->UpdateButtons();
}

// The preview may have gone on to another image or setting meanwhile.
void CQvxInfoWindow::OnActivate(UINT state, CWnd* other, bool minimized) {
    CToolWindow::OnActivate(state, other, minimized);
    // What couldn't be stored is still there to be copied.
    if (state == WA_INACTIVE && m_isActive && !m_file && !HasUnstoredText()) {
        ShowWindow(SW_HIDE);
        UpdateWindowMenuItem(false);
    }
    if (state == WA_INACTIVE || !m_isActive || !m_historyPage) return;
    m_historyPage->GetSettingsList().Refill();
    UpdateButtons();
}

// --- The pages ---

void CQvxInfoWindow::SelectPage() {
    const bool showsHistory = m_historyPage && m_pageCombo.GetCurSel() == kHistoryPage;
    // The general page is about to be hidden, so what was typed there is stored first.
    if (showsHistory) m_generalPage->CommitFields();
    WindowShow(m_generalPage.get(), !showsHistory);
    WindowShow(m_historyPage.get(), showsHistory);
    LayOutPages();
}

void CQvxInfoWindow::TogglePage() {
    if (!m_historyPage) return;
    // Item 0 gives 1 - 0 = 1, and item 1 gives 1 - 1 = 0.
    m_pageCombo.SetCurSel(kHistoryPage - m_pageCombo.GetCurSel());
    m_pageCombo.SetFocus();
    SelectPage();
}

void CQvxInfoWindow::LayOutPages() {
    // A size message can arrive during creation, before there are pages.
    if (!m_generalPage) return;
    CWnd* frame = GetDlgItem(kPageFrame);
    CRect area(GetWindowPosInParent(frame), frame->GetWindowRect().Size());
    // Left, top and width stay as they are; only the bottom follows the window. A client area 400
    // high puts it at 393.
    area.bottom = GetClientRect().bottom - kMargin;
    frame->MoveWindow(area);
    // The pages begin below the combo box. For a read-only file it is hidden, but its place still
    // serves as the measure.
    area.top = GetWindowPosInParent(&m_pageCombo).y + m_pageCombo.GetWindowRect().Height();
    area.DeflateRect(3, kMargin);
    m_generalPage->MoveWindow(area);
    m_generalPage->LayOut();
    if (!m_historyPage) return;
    m_historyPage->MoveWindow(area);
    m_historyPage->LayOut();
}

void CQvxInfoWindow::OnSize(UINT type, int width, int height) {
    CToolWindow::OnSize(type, width, height);
    if (type != SIZE_MINIMIZED) LayOutPages();
}

void CQvxInfoWindow::OnGetMinMaxInfo(MINMAXINFO* info) {
    if (m_initialWidth == 0) return;
    // The least and the greatest width are the same, so the user can change only the height.
    info->ptMinTrackSize = {m_initialWidth, kLeastHeight};
    info->ptMaxTrackSize =
        info->ptMaxSize = {m_initialWidth, GetVirtualScreenRect().Height() - kScreenMargin};
    // A maximized window grows from where it stands instead of jumping to the corner of the
    // screen.
    info->ptMaxPosition = GetWindowRect().TopLeft();
}

// --- Keys ---

void CQvxInfoWindow::OnSysCommand(UINT command, LPARAM lParam) {
    // The system sends this when Alt is pressed and released; returning here keeps it from
    // entering the menu.
    if (command == SC_KEYMENU && GetActiveWindow() == this) return TogglePage();
    CToolWindow::OnSysCommand(command, lParam);
}

bool CQvxInfoWindow::PreTranslateMessage(MSG* message) {
    if (IsAppQuitting()) return false;
    // F10 arrives as WM_SYSKEYDOWN, so testing WM_KEYDOWN alone would miss it.
    const bool isKeyDown = message->message == WM_KEYDOWN || message->message == WM_SYSKEYDOWN;
    if (isKeyDown && message->wParam == VK_F10) {
        TogglePage();
        return true;
    }
    const bool movesInText = message->wParam == VK_UP || message->wParam == VK_RETURN;
    // In the caption these keys belong to the text. False passes them on to the field, before the
    // dialog can take them to move the focus or press a button.
    if (isKeyDown && movesInText && m_generalPage->IsCaption(GetFocus())) return false;
    return CToolWindow::PreTranslateMessage(message);
}
