/*
 * Shows log lines in an edit control and lets the user switch the log, its file and its level
 * bits, or write text back into the log. A line goes from the thread that logs it through
 * QueueLine into the shared queue, and FlushDebugConsole hands the collected text to AppendLines.
 * QueueLine is the log's sink only while the window is shown. The switches and ticks hold no state
 * of their own: they change the global log settings, and ShowOptions reads these back. The level
 * list must be subclassed before it is ticked or laid out.
 */
#include "Win/Source/shell/debug/debug_description_dialog.h"

#include <atomic>
#include <thread>

#include "Win/Cross/Source/diagnostics/debug_log.h"
#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/framework/diagnostics/system_reports.h"
#include "Win/Source/framework/diagnostics/ui_message_poster.h"
#include "Win/Source/framework/texts/text_functions.h"
#include "Win/Source/framework/windows/stored_position.h"
#include "Win/Source/framework/windows/window_functions.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/debug/debug_console.h"
#include "common/clock.h"
#include "engine/foundation/application/application_services.h"
#include "platform/base/file_system.h"
#include "platform/base/known_folders.h"
#include "platform/base/path.h"
#include "platform/base/process.h"
#include "platform/base/system_info.h"
#include "platform/window/controls/edit.h"
#include "platform/window/controls/notifications.h"

namespace {

constexpr UINT kLines = 1875;
constexpr UINT kLog = 1480;
constexpr UINT kLogFile = 2135;
constexpr UINT kLevelsLabel = 2093;
constexpr UINT kLevels = 2092;
constexpr UINT kClear = 1906;
constexpr UINT kOpenInEditor = 2091;
constexpr UINT kWriteNote = 1874;

constexpr std::int32_t kFirstLevelString = 47091;
// Positions in the level list: two fixed entries come first, then one entry for each bit, so bit 3
// is entry 5.
constexpr int kNoLevelsEntry = 0;
constexpr int kAllLevelsEntry = 1;
constexpr int kFirstBitEntry = 2;
constexpr int kLevelCount = 32;
// By bit number, as in DebugLogLevel.
constexpr const char* kLevelUsers[] = {
    "SCSI/FW commands",
    "secondary threads",
    "CApp",
    "CMainFrame",
    "CPreview",
    "CPreviewWindow",
    "CIconViewer",
    "CIconWindow",
    "CMonitorWindow",
    "CMessageFactory",
    "device status",
    "ICM colormanager",
    "message queues (command and status)",
};

constexpr int kLongestRecord = 1000;
constexpr int kMargin = 12;
constexpr CPoint kLeastSize(690, 160);
constexpr StoredPosition kPosition{"DebugDescriptionSection", "DebugDescriptionKeyXPos",
                                   "DebugDescriptionKeyYPos"};

// Written by the window and read by whichever thread logs a line, hence atomic.
std::atomic<std::thread::id> windowThread;

// From any thread.
void QueueLine(const CString& line) {
    constexpr std::int32_t kLineCode = 1;
    const bool isWindowThread = std::this_thread::get_id() == windowThread;
    // A message and a change of the window for each line would leave no time for the user.
    GetDebugLineQueue().PostText(line.String(), kLineCode, !isWindowThread || GetDebugLineQueue().IsEmpty());
    // Other threads leave the flush to the main frame. Only the window's thread gets past this
    // line, so lastFlush needs no lock.
    if (!isWindowThread) return;
    constexpr std::uint64_t pause = 200;
    static std::uint64_t lastFlush = 0;
    const std::uint64_t now = GetTickCount64();
    // After a flush that ended at tick 1000, lines at 1050 and 1199 stay in the queue, and one at
    // 1200 flushes them all.
    if (now - lastFlush < pause) return;
    FlushDebugConsole();
    // The clock is read again, so that the pause counts from the end of the flush, however long
    // the edit control took.
    lastFlush = GetTickCount64();
}

// Puts a control before the edge `right`, centred on a row, and returns its left edge.
int PlaceBefore(CWnd* control, int right, int rowMiddle) {
    const CSize size = GetWindowSize(control);
    MoveWindowTo(control, CPoint(right - size.cx, rowMiddle - size.cy / 2));
    return right - size.cx;
}

}  // namespace

CDebugDescriptionDialog::~CDebugDescriptionDialog() {
    // The window has to go while the object is still of this class. In a base class destructor the
    // virtual OnDestroy would no longer be the one below, which detaches the log and saves the
    // position.
    DestroyWindow();
    for (const CString& path : m_temporaryFiles)
        DeleteFile(path);
}

const MessageMap& CDebugDescriptionDialog::GetMessageMap() const {
    // The level list uses CBN_SELENDOK because CBN_SELCHANGE doesn't come when the user picks the
    // entry that is already selected.
    static const MessageMap map(
        CThemeDialog::GetMessageMap(),
        {
            On::Control(CBN_SELENDOK, kLevels, &CDebugDescriptionDialog::OnLevelChosen),
            On::Clicked(kLog, &CDebugDescriptionDialog::OnLogClicked),
            On::Clicked(kLogFile, &CDebugDescriptionDialog::OnLogFileClicked),
            On::Clicked(kClear, &CDebugDescriptionDialog::OnClear),
            On::Clicked(kWriteNote, &CDebugDescriptionDialog::OnWriteNote),
            On::Clicked(kOpenInEditor, &CDebugDescriptionDialog::OnOpenInEditor),
        });
    return map;
}

bool CDebugDescriptionDialog::OnInitDialog() {
    ThemeButtons({kLog, kLogFile, kWriteNote});
    const bool result = CThemeDialog::OnInitDialog();
    // Zero stands for the greatest length that the control can hold, in place of its small
    // default. AppendLines bounds the text itself.
    DlgItemGetAs<CEdit>(this, kLines)->SetLimitText(0);
    // FillLevels comes first: ShowOptions ticks the entries that it adds, and LayOut moves the
    // list that it subclasses.
    FillLevels();
    ShowOptions(true);
    LayOut();
    kPosition.Restore(*this);
    return result;
}

void CDebugDescriptionDialog::OnDestroy() {
    SetDebugConsole(nullptr);
    kPosition.Save(*this);
    CThemeDialog::OnDestroy();
}

void CDebugDescriptionDialog::OnCancel() {
    GetDebugOptions()->ShowLogMessageDialog = false;
    CThemeDialog::OnCancel();
}

// ---- Lines

// While the window is hidden a line costs its writer one atomic load.
void CDebugDescriptionDialog::OnShowWindow(bool show, UINT status) {
    // The thread must be known before QueueLine can be called, or a line of this thread would be
    // taken for one of a worker.
    windowThread = std::this_thread::get_id();
    SetDebugConsole(show ? QueueLine : nullptr);
    CThemeDialog::OnShowWindow(show, status);
}

void CDebugDescriptionDialog::AppendLines(const CString& lines) {
    // Lines that were still queued when the window was hidden or the log was switched off are
    // dropped here.
    if (!IsDebugLogEnabled() || IsAppQuitting() || !IsWindowVisible()) return;
    auto& text = *DlgItemGetAs<CEdit>(this, kLines);
    // All are in the file.
    constexpr int mostLetters = 200'000;
    // The length is tested before the new lines are added, so the text may pass the limit by one
    // batch. The next batch then starts in an empty field.
    if (text.GetWindowTextLength() > mostLetters) text.SetWindowText("");
    text.AppendText(lines);
}

void CDebugDescriptionDialog::OnClear() {
    SetDlgItemText(kLines, "");
}

void CDebugDescriptionDialog::OnWriteNote() {
    CString note = GetDlgItemText(kLines);
    if (note.IsEmpty()) return;
    note += "\n";
    // The added line end counts: 999 letters make 1000 and go through WriteLogFile, while 1000
    // letters make 1001 and are appended to the file directly. The note is passed as an argument
    // of "%s", so that a percent sign in it isn't read as a format.
    if (note.GetLength() > kLongestRecord)
        AppendDataBlockToFile(GetLogFilePath(), note.String().data(), note.String().size());
    else if (IsDebugLogEnabled())
        WriteLogFile("%s", note);
    OnClear();
}

void CDebugDescriptionDialog::OnOpenInEditor() {
    const CString folder = GetTemporaryFolder();
    if (folder.IsEmpty()) return;
    // The process number and the count of earlier files keep the names apart. Process 1234 with
    // two files so far writes qzlog1234-2.txt, and a file that is open in an editor is not
    // overwritten.
    const CString path =
        FormatCString("%sqzlog%u-%u.txt", folder, GetCurrentProcessId(), m_temporaryFiles.size());
    const CString device = GetApp() ? GetApp()->GetDeviceIdentification(true) : CString();
    const std::string text =
        FormatStdString("%s\n%s\nDevice information:\n%s\n\nLogTrace:\n%s\n\n", GetHardwareReport(),
                        GetMemoryReport(), device, GetDlgItemText(kLines));
    WriteDataBlockToFile(path, text.data(), text.size());
    m_temporaryFiles.push_back(path);
    if (StartProgram("WordPad", {HostPath(path)}) != kProgramStarted)
        StartProgram("NotePad", {HostPath(path)});
}

// ---- Switches and levels

void CDebugDescriptionDialog::ShowOptions(bool withLevels) {
    DlgItemSetCheck(this, kLog, IsDebugLogEnabled());
    DlgItemSetCheck(this, kLogFile, IsFileLoggingOn());
    if (withLevels) ShowLevelTicks();
}

void CDebugDescriptionDialog::OnLogClicked() {
    DebugOptions::LogEvent = DlgItemGetCheck(this, kLog);
}

void CDebugDescriptionDialog::OnLogFileClicked() {
    SetFileLogging(DlgItemGetCheck(this, kLogFile));
}

void CDebugDescriptionDialog::FillLevels() {
    m_levels.SubclassDlgItem(kLevels, this);
    m_levels.SyncMenu(kFirstLevelString);
    for (int bit = 0; bit < kLevelCount; ++bit) {
        CString text = FormatCString("Bitno %d", bit);
        // Only bits 0 to 12 have a known user. The test keeps the index inside the table for bits
        // 13 to 31, which show just their number.
        if (bit < std::ssize(kLevelUsers)) text.AppendFormat(" (Reserved for %s)", kLevelUsers[bit]);
        m_levels.AddString(text);
    }
    // A selection made by code sends no CBN_SELENDOK, so the level mask stays as it is.
    m_levels.SetCurSel(kNoLevelsEntry);
}

void CDebugDescriptionDialog::ShowLevelTicks() {
    for (int bit = 0; bit < kLevelCount; ++bit) {
        // The shift is done before the `&`. With a mask of 5, bits 0 and 2 are on, which ticks
        // entries 2 and 4.
        const bool isOn = GetDebugLevelMask() >> bit & 1;
        m_levels.CheckItem(kFirstBitEntry + bit, MF_BYPOSITION | (isOn ? MF_CHECKED : MF_UNCHECKED));
    }
}

// Also when the same entry is chosen again, which switches its level back.
void CDebugDescriptionDialog::OnLevelChosen() {
    if (!m_levels.CheckCurrentSelection()) return;
    // The mask is changed first and all ticks are then drawn from it, since the two fixed entries
    // affect every bit. Entry 7 is bit 5: it turns a mask of 1 into 33, and chosen again turns it
    // back into 1.
    const int entry = m_levels.GetCurSel();
    if (entry == kNoLevelsEntry)
        SetDebugLevelMask(0);
    else if (entry == kAllLevelsEntry)
        SetDebugLevelMask(kDebugLogAlways);
    else
        SetDebugLevelMask(GetDebugLevelMask() ^ 1U << (entry - kFirstBitEntry));
    ShowLevelTicks();
}

// ---- Layout

void CDebugDescriptionDialog::OnSize(UINT type, int width, int height) {
    CThemeDialog::OnSize(type, width, height);
    // A size message can arrive before OnInitDialog has attached the list, and a minimized window
    // has no room to lay out.
    if (type != SIZE_MINIMIZED && m_levels.m_hWnd) LayOut();
}

void CDebugDescriptionDialog::OnGetMinMaxInfo(MINMAXINFO* info) {
    info->ptMinTrackSize = kLeastSize;
}

void CDebugDescriptionDialog::LayOut() {
    CRect inner = GetClientRect();
    inner.DeflateRect(kMargin, kMargin);
    const int rowHeight = GetWindowSize(GetDlgItem(kWriteNote)).cy;
    const int middle = inner.bottom - rowHeight / 2;

    int right = inner.right;
    // Works from the right edge inwards, so the first id ends up rightmost, with gaps of 6 between
    // the buttons. The list gets a gap of 12, because another half margin is taken off before it.
    for (const UINT id : {kWriteNote, kOpenInEditor, kClear})
        right = PlaceBefore(GetDlgItem(id), right, middle) - kMargin / 2;
    right = PlaceBefore(&m_levels, right - kMargin / 2, middle);
    PlaceBefore(GetDlgItem(kLevelsLabel), right - kMargin / 2, middle);

    int left = inner.left;
    for (const UINT id : {kLog, kLogFile}) {
        // PlaceBefore wants a right edge, so the width is added first. From 12, a box 80 wide
        // takes 12 to 92, and the next one begins at 94.
        left += GetWindowSize(GetDlgItem(id)).cx;
        PlaceBefore(GetDlgItem(id), left, middle);
        left += 2;
    }

    // The lines get all that is above the row, less a margin. In a client area 160 high with a row
    // of 24 they end at 112, and the row starts at 124.
    inner.bottom -= rowHeight + kMargin;
    GetDlgItem(kLines)->MoveWindow(inner);
}
