/*
 * Fills a table from the frame manager, shows the selected row's sizes in three fields and carries
 * out the commands on custom frames. A command takes its frame through GetFrameToChange, changes
 * the frame manager and then calls PublishChange, which clears the form's frame, fills the table
 * again and saves. ShowFrame rewrites the rows and ends in ShowSelection, which sets the fields
 * and enables the buttons. ShowFrame and PublishChange raise m_filling; while it is up, ShowFrame
 * and OnItemChanged return at once, so that the program's own changes are not taken for clicks.
 */
#include "Win/Source/setups/frames/frame_window.h"

#include <algorithm>
#include <cmath>

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/framework/dialogs/custom_frame_dialogs.h"
#include "Win/Source/framework/dialogs/question_dialogs.h"
#include "Win/Source/preview/device_command.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/setups/frames/custom_frames.h"
#include "Win/Source/shell/app.h"
#include "common/scoped_value.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/foundation/application/application_services.h"
#include "engine/imagemodel/frames/frame_manager.h"
#include "engine/imagemodel/image_description.h"
#include "platform/window/controls/notifications.h"
#include "platform/window/dialogs/data_exchange.h"

namespace {

// HandleKeyDown takes the ids from kOffset to kLength, 1002 to 1004, as the size fields, so these
// three have to stay together.
enum Control : UINT { kOffset = 1002, kWidth, kLength, kApply, kNew, kRename, kSplit, kDelete };

// To itself: the list must not be refilled while it reports a click.
constexpr UINT kMessageTicksChanged = WM_USER + 1;

// In centimetres.
constexpr double kSmallestSide = 0.5;

CString FormatLength(float centimetres) {
    return FormatText("%.2f", {centimetres});
}

double RoundLength(float centimetres) {
    return std::round(centimetres * 1000.0) / 1000;
}

// Allows one part for each whole centimetre (2 * 0.5): 5.7 cm gives 5 and 1.9 cm gives 1. A linked
// frame gives 0 and so cannot be split.
std::uint32_t CountPossibleParts(const FrameFormat& frame) {
    return frame.linkId == kNoFrame ? static_cast<std::uint32_t>(frame.length / (2 * kSmallestSide)) : 0;
}

// With the reset of picture and crop that another frame brings, also when it is the same one.
void ChooseFrameAnew(CPreviewWindow& form, FrameId frameId) {
    if (form.UseCameraSetups() || !form.ConfirmLeavingImage()) return;
    // Taking the frame away first makes the same id count as a new choice.
    GetImageDescription()->SetFrame(kNoFrame, -1);
    form.SelectFrame(frameId);
}

}  // namespace

const MessageMap& CFrameWindow::GetMessageMap() const {
    static const MessageMap map(CTableWindow::GetMessageMap(),
                                {
                                    On::Notify(LVN_ITEMCHANGED, kTable, &CFrameWindow::OnItemChanged),
                                    On::Message(kMessageTicksChanged, &CFrameWindow::OnTicksChanged),
                                    On::Clicked(kApply, &CFrameWindow::OnApply),
                                    On::Clicked(kNew, &CFrameWindow::OnNew),
                                    On::Clicked(kRename, &CFrameWindow::OnRename),
                                    On::Clicked(kSplit, &CFrameWindow::OnSplit),
                                    On::Clicked(kDelete, &CFrameWindow::OnDelete),
                                });
    return map;
}

bool CFrameWindow::OnInitDialog() {
    CTableWindow::OnInitDialog();
    m_lastName = GetLocalizedString("Untitled", 41548);
    // ShowFrame passes its row texts in this order of columns, so the two lists have to change
    // together.
    AttachTable({{GetLocalizedString("Frame", 62017), 40},
                 {GetLocalizedString("Offset", 62097), 14},
                 {GetLocalizedString("Width", 62098), 14},
                 {GetLocalizedString("Length", 62099), 14},
                 {GetLocalizedString("Kind", 62100), 18}},
                true);
    return true;
}

void CFrameWindow::DoDataExchange(CDataExchange* exchange) {
    CTableWindow::DoDataExchange(exchange);
    const CFrameManager& frames = GetFrameManager();
    const FrameCategory category = frames.GetCategory(GetSelectedId());
    const double holderLength = RoundLength(frames.GetMaxHolderLength(category));
    // The width field is filled from GetMaxResolution, so the limit must not lie below that value.
    // Otherwise an untouched width could be refused.
    const double widest =
        std::max(frames.GetMaxHolderWidth(category), frames.GetMaxResolution(GetSelectedId(), -1));
    DDX_Text(exchange, kOffset, m_offset);
    DDV_MinMaxDouble(exchange, m_offset, 0, holderLength);
    DDX_Text(exchange, kWidth, m_width);
    DDV_MinMaxDouble(exchange, m_width, kSmallestSide, RoundLength(static_cast<float>(widest)));
    DDX_Text(exchange, kLength, m_length);
    // Offset and length are each held to the whole holder, not their sum. On a holder of 20 cm an
    // offset of 15 and a length of 10 both pass, and ResizeCustomFrame makes them fit.
    DDV_MinMaxDouble(exchange, m_length, kSmallestSide, holderLength);
}

// --- The list ---

void CFrameWindow::ShowFrame(FrameId frameId) {
    if (m_filling) return;
    const ScopedValue filling(m_filling, true);
    CFrameManager& frames = GetFrameManager();
    int row = 0;
    int selectedRow = -1;
    for (const auto& [id, shown] : frames.GetFrameSelection(CFrameManager::kSortForDisplay)) {
        const FrameFormat& frame = *frames.FindFrame(id);
        m_table.SetRow(row, {frame.name, FormatLength(frame.offset),
                             FormatLength(frames.GetMaxResolution(id, -1)), FormatLength(frame.length),
                             frame.IsCustom() ? GetLocalizedString("Custom", 62101)
                                              : GetLocalizedString("Standard", 62102)});
        // The row carries the frame's id, from which GetSelectedId and OnTicksChanged find the
        // frame again.
        m_table.SetItemData(row, id);
        m_table.SetCheck(row, shown);
        if (id == frameId) selectedRow = row;
        ++row;
    }
    // Rows are overwritten in place, so just the surplus goes: after 12 rows and now 10 frames,
    // row is 10 and the last two are removed.
    m_table.RemoveRowsFrom(row);
    m_table.SelectRow(selectedRow);
    // OnItemChanged ignored the selection made above, so the fields have to be brought up to date
    // here.
    ShowSelection();
}

FrameId CFrameWindow::GetSelectedId() const {
    // A data exchange can ask for the selection before AttachTable has made the list; without a
    // window the answer is kNoFrame.
    const int row = m_table.m_hWnd ? m_table.GetSelectedRow() : -1;
    return row == -1 ? kNoFrame : static_cast<FrameId>(m_table.GetItemData(row));
}

const FrameFormat* CFrameWindow::GetSelectedFrame() const {
    return GetFrameManager().FindFrame(GetSelectedId());
}

const FrameFormat* CFrameWindow::GetFrameToChange() const {
    return CBusyLock::IsBusy() ? nullptr : GetSelectedFrame();
}

void CFrameWindow::ShowSelection() {
    const FrameFormat* frame = GetSelectedFrame();
    m_offset = RoundLength(frame ? frame->offset : 0);
    m_width = RoundLength(GetFrameManager().GetMaxResolution(GetSelectedId(), -1));
    m_length = RoundLength(frame ? frame->length : 0);
    UpdateData(false);
    // Taken from the controls after UpdateData has written them, so that OnClose compares like
    // with like and sees whether the user has typed.
    m_shownSizes = GetSizeTexts();

    const bool isCustom = frame && frame->IsCustom();
    for (const UINT control : {kOffset, kWidth, kLength, kApply, kRename, kDelete})
        DlgItemEnable(this, control, isCustom);
    // A standard frame will do as well, since it is merely the model for the new one.
    DlgItemEnable(this, kNew, frame != nullptr);
    // isCustom comes first because it also rules out a null frame. A custom frame shorter than 2
    // cm leaves the button disabled.
    DlgItemEnable(this, kSplit, isCustom && CountPossibleParts(*frame) >= 2);
}

CString CFrameWindow::GetSizeTexts() const {
    return GetDlgItemText(kOffset) + " " + GetDlgItemText(kWidth) + " " + GetDlgItemText(kLength);
}

void CFrameWindow::OnItemChanged(NMHDR* notification) {
    if (m_filling) return;
    if (reinterpret_cast<const NMLISTVIEW*>(notification)->checkChanged)
        PostMessage(kMessageTicksChanged);
    else
        ShowSelection();
}

// The current frame keeps its tick: the form puts it back.
void CFrameWindow::OnTicksChanged() {
    // While a command runs the click is undone: the rows are filled again with the ticks that the
    // frame manager still holds.
    if (CBusyLock::IsBusy()) return ShowFrame(GetSelectedId());
    for (int row = 0; row < m_table.GetItemCount(); ++row)
        GetFrameManager().EnableFrame(static_cast<FrameId>(m_table.GetItemData(row)), m_table.GetCheck(row));
    PublishChange(GetSelectedId());
}

void CFrameWindow::PublishChange(FrameId frameToSelect) {
    if (IsAppQuitting()) return;
    {
        // The form would have its own frame selected here, which scrolls the list.
        const ScopedValue filling(m_filling, true);
        GetPreviewWindow()->SelectFrame(kNoFrame);
    }
    // Has to stay outside the block above: with m_filling still up, ShowFrame would return at once
    // and leave the old rows.
    ShowFrame(frameToSelect);
    if (!GetApp()->GetPreferences()->SaveFrames())
        ShowErrorMessage(GetLocalizedString("The frames cannot be saved.", 62103));
}

// --- Commands ---

bool CFrameWindow::CheckName(const CString& name, FrameId ownId) {
    // A frame may keep its own name when it is renamed. OnNew passes kNoFrame as ownId, so there
    // any namesake is a fault.
    const FrameId namesake = GetFrameManager().FindFrameByName(name.String());
    CString fault;
    // Just the first fault is reported. A name of 31 passes here, while an empty one and one of 32
    // do not.
    if (name.IsEmpty() || name.String().size() > kLongestFrameName)
        fault = FormatText(GetLocalizedString("The name of a frame has 1 to %i characters.", 62104),
                           {kLongestFrameName});
    else if (!IsLegalName(name))
        fault = FormatText(GetLocalizedString("The name must not contain any of these: %s", 62105),
                           {GetIllegalNameCharacters()});
    else if (namesake != kNoFrame && namesake != ownId)
        fault = FormatText(GetLocalizedString("There is already a frame named \"%s\".", 62106), {name});
    if (!fault.IsEmpty()) ShowErrorMessage(fault);
    return fault.IsEmpty();
}

void CFrameWindow::OnApply() {
    Apply();
}

bool CFrameWindow::Apply() {
    // Nothing to change counts as success, so that OnClose can go on.
    if (!GetFrameToChange()) return true;
    if (!UpdateData(true)) return false;
    const FrameId id = GetSelectedId();
    ResizeCustomFrame(GetFrameManager(), id, static_cast<float>(m_offset), static_cast<float>(m_width),
                      static_cast<float>(m_length));
    // The sizes are already changed by now, so the form takes the current frame up again with its
    // new ones.
    if (id == GetCurrentFrameNumber()) ChooseFrameAnew(*GetPreviewWindow(), id);
    PublishChange(id);
    return true;
}

bool CFrameWindow::HandleKeyDown(MSG* message) {
    const CWnd* focus = GetFocus();
    const bool isInField = focus && focus->GetDlgCtrlID() >= kOffset && focus->GetDlgCtrlID() <= kLength;
    if (message->wParam != VK_RETURN || !isInField) return CTableWindow::HandleKeyDown(message);
    Apply();
    // The key is used up even when Apply has refused a number; it must not go on to the dialog as
    // well.
    return true;
}

void CFrameWindow::OnClose() {
    // The order decides: on quitting nothing is applied, unchanged texts are not checked or
    // stored, and a refused number keeps the window open.
    if (IsAppQuitting() || GetSizeTexts() == m_shownSizes || Apply()) CTableWindow::OnClose();
}

// The new frame begins as a copy of the selected one.
void CFrameWindow::OnNew() {
    if (!GetFrameToChange()) return;
    const FrameId modelId = GetSelectedId();
    const CScannerSCSI* scanner = GetDeviceScanner();
    const bool canMeasure =
        scanner && scanner->IsConnected() && scanner->GetProtocolClass() == kModePageProtocol;
    bool measures = false;
    do {
        CNewCustomFrameDialog dialog(m_lastName, measures, canMeasure, this);
        if (DoModalWithAppDisabled(&dialog) != IDOK) return;
        // Kept before it is checked, so that after a fault the dialog comes back with the refused
        // name, ready to be corrected.
        m_lastName = CString(dialog.GetName()).Trim();
        measures = dialog.GetScanHolder();
    } while (!CheckName(m_lastName, kNoFrame));

    std::vector<HolderAperture> apertures;
    // MeasureHolder has already seen to the message, so this leaves without another.
    if (measures && !MeasureHolder(apertures)) return;
    CFrameManager& frames = GetFrameManager();
    const FrameId id = measures ? CreateMeasuredFrame(frames, modelId, m_lastName.String(), apertures)
                                : CreateCustomFrame(frames, modelId, m_lastName.String());
    if (id == kNoFrame)
        return ShowErrorMessage(
            GetLocalizedString("The scanner takes no custom frames in this holder.", 62107));
    PublishChange(id);
}

bool CFrameWindow::MeasureHolder(std::vector<HolderAperture>& apertures) try {
    // A local of the function's try block, so the command is over before the catch below reports a
    // failure.
    const CDeviceCommand command;
    ::GetPreview()->StopRendering();
    const ScanStatus status = GetDeviceScanner()->CalibrateHolderFocus(apertures);
    // The scanner has told the user itself.
    if (status == ScanStatus::kCancelled) return false;
    // The last entry is not an aperture, so a single one means that nothing was found. Four
    // entries leave three apertures, and a true result leaves at least one, as CreateMeasuredFrame
    // requires.
    if (status < ScanStatus::kCancelled && apertures.size() > 1) {
        // The dark rest of the holder.
        apertures.pop_back();
        return true;
    }
    ShowErrorMessage(GetLocalizedString("No apertures were found. The holder must be empty.", 62108));
    return false;
} catch (...) {
    ReportCommandFailure(__FILE__, __LINE__);
    return false;
}

void CFrameWindow::OnRename() {
    if (!GetFrameToChange()) return;
    const FrameId id = GetSelectedId();
    CString name = GetSelectedFrame()->name;
    // Made once from the old name, while the field shows the latest attempt.
    const CString prompt = FormatText(GetLocalizedString("Rename the frame %s", 62109), {name});
    do {
        CRenameCustomFrame dialog(prompt, name, this);
        if (DoModalWithAppDisabled(&dialog) != IDOK) return;
        name = CString(dialog.GetName()).Trim();
    } while (!CheckName(name, id));

    GetFrameManager().RenameCustomFrame(id, name.String());
    GetFrameManager().ApplyFrameLinks(id);
    PublishChange(id);
}

void CFrameWindow::OnSplit() {
    if (!GetFrameToChange()) return;
    // A copy, because the frame manager's entry may change or go while the dialog is open. That is
    // also why the id is looked up again afterwards.
    const FrameFormat frame = *GetSelectedFrame();
    CSplitCustomFrameDialog dialog(FormatText(GetLocalizedString("Split the frame %s", 62110), {frame.name}),
                                   2, CountPossibleParts(frame), this);
    if (DoModalWithAppDisabled(&dialog) != IDOK || !GetFrameManager().FindFrame(frame.id)) return;
    SplitCustomFrame(GetFrameManager(), frame.id, dialog.GetPartCount());
    PublishChange(frame.id);
}

void CFrameWindow::OnDelete() {
    if (!GetFrameToChange()) return;
    const FrameFormat frame = *GetSelectedFrame();
    if (!AskYesNoMessage(this,
                         FormatText(GetLocalizedString("Delete the frame \"%s\"?", 62111), {frame.name})))
        return;
    // The form has to leave the frame before it is removed, or it would go on using an id that no
    // longer exists.
    if (frame.id == GetCurrentFrameNumber())
        GetPreviewWindow()->SelectFrame(GetFrameManager().GetDefaultFrame());
    RemoveCustomFrame(GetFrameManager(), frame.id);
    // The form's frame is read before PublishChange clears it, and its row is selected in place of
    // the deleted one.
    PublishChange(GetCurrentFrameNumber());
}
