/*
 * Keeps a list of frames to be scanned, each with its own settings and target file, and shows it
 * as a table in which the row number is also the index into m_entries. The handlers that add,
 * update, remove or clear entries change the list first and then call ShowEntries, which brings
 * table, progress bar and buttons back into step. OnScan hands the list to a CBatchRun on its own
 * stack and points m_pRun at it; while that pointer is set, the window counts as running and the
 * buttons other than Stop are off. Progress and Stop reach the run through the same pointer.
 */
#include "Win/Source/batch/dlg_tool_batch_scan.h"

#include <algorithm>
#include <utility>

#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Source/batch/batch_items.h"
#include "Win/Source/batch/batch_run.h"
#include "Win/Source/framework/application_state.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/framework/dialogs/question_dialogs.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/busy.h"
#include "Win/Source/shell/tool_windows/find_tool_window.h"
#include "common/scoped_value.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/foundation/application/application_services.h"
#include "engine/imagemodel/frames/frame_manager.h"
#include "engine/imagemodel/setups/setup_handler.h"
#include "platform/base/file_system.h"
#include "platform/window/controls/notifications.h"
#include "platform/window/controls/progress_bar.h"

using namespace BatchItem;

namespace {

constexpr int kProgressRange = 1000;

// 0 without a feeder.
int CountFeederPlaces() {
    const CScannerSCSI* scanner = GetDeviceScanner();
    // Callers take a count above 0 as a sign of a feeder: it puts the position before the frame's
    // name, enables the position field and is the upper bound for what is entered there.
    return scanner && scanner->IsConnected() ? scanner->GetHolderSlotCount() : 0;
}

CString DescribeFrame(const CBatchEntry& entry) {
    // An entry's frame may not be found, and the row then shows "?". With a feeder the place comes
    // first, as in "3: ?".
    const FrameFormat* frame = entry.FindFrame();
    const CString name = frame ? frame->name : "?";
    return CountFeederPlaces() > 0 ? FormatText("%i: %s", {entry.GetDescription().GetFeederPosition(), name})
                                   : name;
}

CString DescribeWaiting(const CBatchEntry& entry) {
    const CPreviewWindow* form = GetMainPreviewWindow();
    // An entry whose film needs a scanner other than the chosen one names that scanner, so that
    // the user sees why a run would leave it waiting.
    const CString scanner = form ? FindMissingScanner(*form, entry) : CString();
    return scanner.IsEmpty() ? CString(GetLocalizedString("Waiting", 62013))
                             : FormatText(GetLocalizedString("Waiting for %s", 62216), {scanner});
}

CString DescribeState(const CBatchEntry& entry) {
    switch (entry.GetState()) {
        case BatchState::Waiting:
            return DescribeWaiting(entry);
        case BatchState::Scanning:
            return GetLocalizedString("Scanning", 62014);
        case BatchState::Done:
            // A finished entry can still carry a failure text. That text is then shown in place of
            // "Done", by the same return that serves failed entries.
            if (entry.GetFailure().IsEmpty()) return GetLocalizedString("Done", 62015);
            break;
        case BatchState::Failed:
            break;
    }
    return entry.GetFailure();
}

}  // namespace

void ForwardBatchScanPosition(std::uint32_t position, std::uint32_t rangeStart, std::uint32_t rangeEnd) {
    // The window need not exist when a scan reports its position; the report is then dropped.
    if (auto* window = FindToolWindow<CDlgToolBatchScan>(ToolWindowId::BatchScan))
        window->OnBatchNotification(position, rangeStart, rangeEnd);
}

const MessageMap& CDlgToolBatchScan::GetMessageMap() const {
    using Window = CDlgToolBatchScan;
    // Built once, on the first call, and chained to the base class's map, so messages not listed
    // here still reach CTableWindow's handlers.
    static const MessageMap map(CTableWindow::GetMessageMap(),
                                {
                                    On::Notify(LVN_ITEMCHANGED, kTable, &Window::OnRowChanged),
                                    On::Notify(NM_DBLCLK, kTable, &Window::OnShow),
                                    On::Clicked(kAdd, &Window::OnAdd),
                                    On::Clicked(kShow, &Window::OnShow),
                                    On::Clicked(kUpdate, &Window::OnUpdateEntry),
                                    On::Clicked(kChangeFile, &Window::OnChangeFile),
                                    On::Clicked(kRemove, &Window::OnRemove),
                                    On::Clicked(kClear, &Window::OnClear),
                                    On::Control(CBN_SELCHANGE, kPresets, &Window::OnPresetChosen),
                                    On::Control(CBN_SELENDOK, kPresets, &Window::OnPresetConfirmed),
                                    On::Clicked(kSavePreset, &Window::OnSavePreset),
                                    On::Clicked(kDeletePreset, &Window::OnDeletePreset),
                                    On::Control(EN_KILLFOCUS, kPosition, &Window::OnPositionEntered),
                                    On::Clicked(kPreviewEach, &Window::OnPreviewEach),
                                    On::Clicked(kScan, &Window::OnScan),
                                    On::Clicked(kStop, &Window::OnStop),
                                });
    return map;
}

bool CDlgToolBatchScan::OnInitDialog() {
    CTableWindow::OnInitDialog();
    AttachTable({{GetLocalizedString("File", 62016), 23},
                 {GetLocalizedString("Frame", 62017), 17},
                 {GetLocalizedString("Setup", 62018), 22},
                 {GetLocalizedString("Size", 62019), 12},
                 {GetLocalizedString("Status", 62020), 26}});
    DlgItemGetAs<CProgressCtrl>(this, kProgress)->SetRange(0, kProgressRange);
    DlgItemSetCheck(this, kPreviewEach, GetApp()->GetPreferences()->GetPreviewBatch());
    m_presets.ReadSetupList();
    m_presets.LoadUnsaved([this](CKeyCoder* archive, CStream*) { m_entries = ReadBatchList(*archive); });
    // The unsaved list comes from an earlier session, and the film may have been changed since.
    // The mark makes ConfirmFilm ask before the next scan, and is taken off once the user has
    // agreed.
    for (const auto& entry : m_entries)
        entry->SetOfFormerSession(true);
    FillPresetCombo(-1);
    ListEntries();
    return true;
}

bool CDlgToolBatchScan::IsTextInputFocused() const {
    return GetFocus() == GetDlgItem(kPosition);
}

// --- Showing ---

void CDlgToolBatchScan::ShowEntries() {
    // Besides the handlers, a run calls this whenever an entry has changed, so the bar goes back
    // to 0 between one entry's scan and the next.
    static_cast<void>(StoreWaitingFrames());
    ListEntries();
    DlgItemGetAs<CProgressCtrl>(this, kProgress)->SetPos(0);
    UpdateButtons();
}

// Rows are overwritten in place and the surplus is cut off at the end: after a list of five has
// shrunk to three, rows 0 to 2 are set and RemoveRowsFrom(3) drops the rest. Row and index must
// stay equal, because GetEntryToChange looks entries up by the selected row.
void CDlgToolBatchScan::ListEntries() {
    constexpr double megabyte = 1024.0 * 1024.0;
    int row = 0;
    for (const auto& entry : m_entries) {
        const CString size = FormatText("%.1f MB", {static_cast<double>(entry->GetByteSize()) / megabyte});
        m_table.SetRow(row, {GetFileNameFromPath(entry->GetPath(), true), DescribeFrame(*entry),
                             entry->GetSetupName(), size, DescribeState(*entry)});
        if (entry->GetState() == BatchState::Scanning) m_table.EnsureVisible(row);
        ++row;
    }
    m_table.RemoveRowsFrom(row);
}

void CDlgToolBatchScan::UpdateSourceButtons() {
    // The rows are listed again as well, since the frame text depends on the feeder and the
    // waiting text on the chosen scanner.
    if (const CImageDescription* description = GetImageDescription())
        DlgItemSetIntText(this, kPosition, description->GetFeederPosition());
    ListEntries();
    UpdateButtons();
}

void CDlgToolBatchScan::UpdateButtons() {
    const CPreviewWindow* form = GetPreviewWindow();
    const bool isIdle = !m_pRun;
    const bool canScan = isIdle && form && form->IsCurrentDeviceHardware(true) && !form->IsCameraMode();
    const bool hasSelection = isIdle && m_table.GetSelectedRow() != -1;
    const bool hasEntries = isIdle && !m_entries.empty();
    // With a TIFF file as the source there are no scanner settings to take over, so Add and Update
    // are off. Show and Scan stay available, as they use the settings stored in the entries.
    const bool hasScanSettings = canScan && !IsTiffSourceActive();

    const std::pair<UINT, bool> states[] = {
        {kAdd, hasScanSettings},
        {kShow, hasSelection && canScan},
        {kUpdate, hasSelection && hasScanSettings},
        {kChangeFile, hasSelection},
        {kRemove, hasSelection},
        {kClear, hasEntries},
        {kPresets, isIdle},
        {kSavePreset, hasEntries},
        {kDeletePreset, isIdle && GetPresetId() != -1},
        {kPositionLabel, canScan && CountFeederPlaces() > 0},
        {kPosition, canScan && CountFeederPlaces() > 0},
        {kScan, hasEntries && canScan},
        {kStop, !isIdle},
    };
    for (const auto& [control, enabled] : states)
        DlgItemEnable(this, control, enabled);
}

void CDlgToolBatchScan::OnBatchNotification(std::uint32_t position, std::uint32_t rangeStart,
                                            std::uint32_t rangeEnd) {
    // An empty or reversed range would make the division below fail or the unsigned subtraction
    // wrap round.
    if (!m_pRun || rangeEnd <= rangeStart) return;
    // A scan may have begun after the user's Stop.
    if (m_pRun->IsStopped()) m_pRun->Stop();
    // Position 300 in a range from 200 to 600 gives 100 done, and 100 * 1000 / 400 sets the bar to
    // 250. The 64-bit type matters: in 32 bits the product would overflow from about 4.3 million
    // steps on.
    const std::uint64_t done = std::clamp(position, rangeStart, rangeEnd) - rangeStart;
    DlgItemGetAs<CProgressCtrl>(this, kProgress)
        ->SetPos(static_cast<int>(done * kProgressRange / (rangeEnd - rangeStart)));
}

// --- The list ---

CBatchEntry* CDlgToolBatchScan::GetEntryToChange() const {
    // Null when no row is selected or the program is busy, and the callers then leave the list
    // alone. The pointer stays good while the list grows, because the entries are held by
    // unique_ptr, but not once the entry is removed.
    const int row = m_table.GetSelectedRow();
    return row == -1 || CBusyLock::IsBusy() ? nullptr : m_entries.at(row).get();
}

// Without a preview it is for any film.
static void NoteFilm(CBatchEntry& entry) {
    const int preview = GetMainPreviewWindow()->GetCaptureFlow()->GetNumberOfPreview();
    entry.SetPreview(preview > 0 ? std::optional(preview) : std::nullopt);
}

void CDlgToolBatchScan::TakeCurrentSettings(CBatchEntry& entry, std::int16_t place) const {
    // A copy, so that setting the place does not move the form's own frame. The place is passed in
    // because an update usually keeps the entry's old one.
    CImageDescription description = *GetImageDescription();
    description.SetFeederPosition(place);
    // Without a crop the entry gets the scanner's whole area, so it has a definite size of its
    // own.
    if (!description.HasCrop())
        description.SetCrop(0, 0, GetDeviceScanner()->GetMaxWidth(), GetDeviceScanner()->GetMaxHeight());
    entry.SetSettings(*GetImageCorrection(), description);
    // There is none for a moment while the devices are looked for.
    if (const CDevice* device = GetPreviewWindow()->GetCurrentDevice()) entry.SetScanner(*device);
    // The holder the preview was made with, which need not be the one that is in the scanner by
    // now.
    entry.SetHolder(GetPreviewWindow()->GetCaptureFlow()->GetHolderOfPreview());
    NoteFilm(entry);

    const std::int32_t setupId = GetPreviewWindow()->GetCurrentSetupId();
    entry.SetSetup(GetApp()->GetSetups()->GetSetupName(setupId), GetApp()->GetSetups()->IsUserSetup(setupId));
    // An entry that was done or had failed has to be scanned again with its new settings; a run
    // passes over those that are done while others are left.
    entry.SetState(BatchState::Waiting);
}

// The last entry's name with the next number.
CString CDlgToolBatchScan::ProposePath() const {
    if (m_entries.empty()) return CString(GetLocalizedString("Untitled", 41548)) + "1.tif";
    const CString name = GetPathBaseName(m_entries.back()->GetPath());
    // "Film007" splits into "Film" and "007"; the number 7 becomes 8 and is padded to the old
    // width of three, giving "Film008.tif". A name without digits counts as number 1, so "Film" is
    // followed by "Film2.tif".
    const CString stem = CString(name).TrimRight("0123456789");
    const CString digits = name.Mid(stem.GetLength());
    // Reading at most nine digits keeps the number far from overflow, however long the row of
    // digits is.
    const long long number = digits.IsEmpty() ? 1 : std::atoll(digits.Right(9));
    return FormatText("%s%0*lld.tif", {stem, digits.GetLength(), number + 1});
}

// One whose file another frame waits for would not be scanned.
bool CDlgToolBatchScan::AskForOwnPath(CBatchEntry& entry) {
    const CString former = entry.GetPath();
    // Compares without regard to case, as Windows does with file names. Entries that are done
    // don't stand in the way, and the entry itself is left out because it may already be in the
    // list.
    const auto waitsForSameFile = [&](const auto& other) {
        return other.get() != &entry && other->GetState() != BatchState::Done &&
               other->GetPath().CompareNoCase(entry.GetPath()) == 0;
    };
    while (entry.AskForPath(this)) {
        if (std::ranges::none_of(m_entries, waitsForSameFile)) return true;
        ShowErrorMessage(GetLocalizedString("Another frame has this file", 62008));
    }
    // AskForPath has already put the chosen name into the entry, so a name refused in an earlier
    // round would remain after the user cancels.
    if (entry.GetPath() != former) entry.SetPath(former);
    return false;
}

void CDlgToolBatchScan::OnAdd() {
    if (CBusyLock::IsBusy() || !GetPreviewWindow()->HasScannerOfPreview()) return;
    // Takes over the number in the position field first, since the place is read from the image
    // description just below.
    OnPositionEntered();
    auto entry = std::make_unique<CBatchEntry>();
    TakeCurrentSettings(*entry, GetImageDescription()->GetFeederPosition());
    entry->SetPath(ProposePath());
    // The entry is not in the list yet; on cancel it is simply destroyed and the list stays as it
    // was.
    if (!AskForOwnPath(*entry)) return;

    m_entries.push_back(std::move(entry));
    // The list no longer matches the saved preset, so HasUnsavedFrames must count its waiting
    // frames as unsaved.
    m_isPreset = false;
    ShowEntries();
    // The row exists only after ShowEntries. The buttons are then set once more because they
    // depend on the selection.
    m_table.SelectRow(m_table.GetItemCount() - 1);
    UpdateButtons();
}

void CDlgToolBatchScan::OnShow() {
    const CBatchEntry* entry = GetEntryToChange();
    // A double click on a row comes here too, whatever the state of the button, so that state has
    // to be checked.
    if (!entry || !DlgItemIsEnabled(this, kShow)) return;
    if (const CString scanner = FindMissingScanner(*GetPreviewWindow(), *entry); !scanner.IsEmpty())
        return ShowMissingScanner(scanner);
    CPreviewWindow& form = *GetPreviewWindow();
    // Knows the holder again: another magazine may be in.
    (void)GetDeviceScanner()->EnsureConnected();
    // Left empty so that IsInOtherHolder looks at the scanner itself, after the connection has
    // been renewed.
    std::optional<std::int32_t> holder;
    if (!entry->HasFrame() || IsInOtherHolder(form, *entry, holder))
        return ShowErrorMessage(GetLocalizedString("The scanner has no such frame", 62009));
    if (!form.ConfirmLeavingImage()) return;
    ShowBatchEntry(form, *entry, false);
    // The selection or the list may have changed while a preview was made. The entry is therefore
    // looked up again, and the old pointer is only compared, not followed. If it is still the
    // selected one, it now belongs to the film of the current preview.
    if (CBatchEntry* shown = GetEntryToChange(); shown && shown == entry) NoteFilm(*shown);
}

void CDlgToolBatchScan::OnRowChanged() {
    // A newly entered position was meant for the row selected at that time; kept any longer, it
    // would move the next entry that is updated.
    m_hasNewPosition = false;
    UpdateButtons();
}

void CDlgToolBatchScan::OnUpdateEntry() {
    CBatchEntry* entry = GetEntryToChange();
    if (entry && GetPreviewWindow()->HasScannerOfPreview()) {
        // The frame stays the same slide, unless the user has just chosen another one for it.
        const bool isMoved = std::exchange(m_hasNewPosition, false);
        TakeCurrentSettings(*entry,
                            (isMoved ? *GetImageDescription() : entry->GetDescription()).GetFeederPosition());
        m_isPreset = false;
    }
    ShowEntries();
}

void CDlgToolBatchScan::OnChangeFile() {
    if (CBatchEntry* entry = GetEntryToChange(); entry && AskForOwnPath(*entry)) {
        // Even a finished entry waits again, as nothing has been scanned to the new file yet.
        entry->SetState(BatchState::Waiting);
        m_isPreset = false;
    }
    ShowEntries();
}

void CDlgToolBatchScan::OnRemove() {
    // A non-null entry also shows that the row is valid and that nothing is running, which makes
    // erasing by row number sound.
    if (GetEntryToChange()) m_entries.erase(m_entries.begin() + m_table.GetSelectedRow());
    ShowEntries();
}

bool CDlgToolBatchScan::HasUnsavedFrames() const {
    const auto areAll = [this](BatchState state) {
        return std::ranges::all_of(m_entries, [&](const auto& entry) { return entry->GetState() == state; });
    };
    // A preset keeps the frames, but not how far a run has come.
    return !areAll(BatchState::Done) && !(m_isPreset && areAll(BatchState::Waiting));
}

bool CDlgToolBatchScan::ConfirmDropping(CWnd* owner) const {
    return !HasUnsavedFrames() ||
           AskYesNoMessage(owner,
                           GetLocalizedString("Frames in the batch list have not been scanned yet. Do "
                                              "you want to discard the list?",
                                              62195),
                           false);
}

void CDlgToolBatchScan::OnClear() {
    // A list that came from a preset is cleared without a question, even when it is partly
    // scanned, because its frames can be loaded again.
    if (CBusyLock::IsBusy() || !(m_isPreset || ConfirmDropping(this))) return;
    m_entries.clear();
    FillPresetCombo(-1);
    ShowEntries();
}

// --- Scanning ---

void CDlgToolBatchScan::OnPositionEntered() {
    const int places = CountFeederPlaces();
    if (places == 0 || CBusyLock::IsBusy() || IsAppQuitting()) return;
    // With five places, an entry of 9 becomes 5 and 0 becomes 1; the corrected number is written
    // back into the field below.
    const int position = std::clamp(DlgItemGetInt(this, kPosition), 1, places);
    // Gathers rather than overwrites: the field can be read several times before Update, and a
    // later reading without a change must not lose the mark.
    m_hasNewPosition |= position != GetImageDescription()->GetFeederPosition();
    GetImageDescription()->SetFeederPosition(static_cast<std::int16_t>(position));
    DlgItemSetIntText(this, kPosition, position);
}

void CDlgToolBatchScan::OnPreviewEach() {
    GetApp()->GetPreferences()->SetPreviewBatch(DlgItemGetCheck(this, kPreviewEach));
}

// Who has added others since has another film in the scanner, as a rule.
bool CDlgToolBatchScan::ConfirmFilm() {
    const auto isDone = [](const auto& entry) { return entry->GetState() == BatchState::Done; };
    // Then all are scanned once more, and another film's pictures would take the place of these.
    const bool areAllDone = std::ranges::all_of(m_entries, isDone);
    // The entries this scan may concern: those not done or, when all are done, those whose file
    // still exists and would be replaced.
    std::vector<CBatchEntry*> waiting;
    for (const auto& entry : m_entries)
        if (!isDone(entry) || (areAllDone && FileOrFolderExists(entry->GetPath())))
            waiting.push_back(entry.get());
    const bool isFormer = std::ranges::any_of(waiting, &CBatchEntry::IsOfFormerSession);
    // The waiting entries are compared with one another and with the preview now in the form,
    // which joins them as a temporary entry. It gets the place where the preview was made, since
    // the position in the form may have been changed afterwards.
    std::vector<const CBatchEntry*> films(waiting.begin(), waiting.end());
    CBatchEntry shown;
    if (GetDeviceScanner() && GetPreviewWindow()->GetCaptureFlow()->GetNumberOfPreview() > 0) {
        TakeCurrentSettings(shown, GetPreviewWindow()->GetCaptureFlow()->GetPlaceOfPreview());
        films.push_back(&shown);
    }
    const bool hasOtherPreview = std::ranges::any_of(waiting, [&](const CBatchEntry* entry) {
        return std::ranges::any_of(
            films, [entry](const CBatchEntry* other) { return entry->IsPlaceOfOtherPreview(*other); });
    });
    const char* question =
        isFormer
            ? GetLocalizedString(
                  "Some of these frames were added before the program was started. Is their film in the "
                  "scanner?",
                  64611)
            : GetLocalizedString(
                  "Some of these frames were added with another preview of the same place. Is their film in "
                  "the scanner?",
                  64612);
    // When both reasons apply, the question about the earlier session is the one asked. After a No
    // the marks stay, so the next attempt asks again.
    if ((isFormer || hasOtherPreview) && !AskYesNoMessage(this, question)) return false;
    for (CBatchEntry* entry : waiting)
        entry->SetOfFormerSession(false);
    return true;
}

void CDlgToolBatchScan::OnScan() {
    if (CBusyLock::IsBusy() || !ConfirmFilm()) return;
    {
        CBatchRun run(*GetPreviewWindow(), m_entries, this, [this] { ShowEntries(); });
        // Declared after the run and so undone before it is destroyed: m_pRun doesn't outlive what
        // it points to. The block ends before the final ShowEntries, which thus finds the window
        // idle and enables the buttons again.
        const ScopedValue running(m_pRun, &run);
        UpdateButtons();
        run.Run();
    }
    // Of the same film. The run may have made previews, too.
    for (const auto& entry : m_entries)
        NoteFilm(*entry);
    ShowEntries();
    // Whoever has closed the window during the run would not learn why a frame is missing.
    const auto hasFailed = [](const auto& entry) { return entry->GetState() == BatchState::Failed; };
    // The closed window is merely hidden. SW_SHOWNA brings it back without taking the focus from
    // where the user is working.
    if (!IsAppQuitting() && !IsWindowVisible() && std::ranges::any_of(m_entries, hasFailed))
        ShowWindow(SW_SHOWNA);
}

void CDlgToolBatchScan::OnStop() {
    // Reached from the message loop while OnScan is still inside Run. The buttons change back only
    // when Run has returned.
    if (m_pRun) m_pRun->Stop();
}
