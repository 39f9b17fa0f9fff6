// The table of the commands that go to the preview window.
#include <algorithm>

#include "Win/Cross/Source/diagnostics/debug_log.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/browser/window/writable_folder.h"
#include "Win/Source/framework/application_state.h"
#include "Win/Source/framework/controls/accel_aware_edit.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/preview/controls/form_controls.h"
#include "Win/Source/preview/controls/form_items.h"
#include "Win/Source/preview/device_command.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/service/service_commands.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/commands/app_commands.h"
#include "Win/Source/shell/commands/command_ids.h"
#include "Win/Source/shell/commands/image_commands.h"
#include "Win/Source/tools/live_video/live_video_window.h"
#include "engine/camera/camera.h"
#include "engine/camera/device/planes_lease.h"
#include "engine/camera/diagnostics/camera_diagnostics.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/foundation/application/application_services.h"
#include "engine/imagemodel/image_description.h"
#include "platform/window/controls/combo_box.h"
#include "platform/window/controls/edit.h"
#include "platform/window/desktop.h"

namespace {

using Form = CPreviewWindow;

// Turns a member function into the plain function that a FormCommand points to. The member is a
// template argument, so each one gets its own function and the table can be a compile-time
// constant.
template <auto member>
void Call(Form& form) {
    (form.*member)();
}

template <auto member>
bool Ask(Form& form) {
    return (form.*member)();
}

// Like Ask, but the question goes to the preview inside the form, which must exist.
template <auto member>
bool AskView(Form& form) {
    return (form.GetPreview()->*member)();
}

void OnLiveVideo(Form&) {
    // Without a camera model the video is not toggled; the user is told to select one instead.
    if (GetApp()->GetPreferences()->GetCameraType() == kBodyNone)
        return GetApp()->ShowSelectCameraModelMessage();
    CLiveVideoWindow::Get()->ToggleLiveVideo();
}

// The form has the rule in an update handler.
template <auto handler>
bool Enables(Form& form) {
    // Stands in for a menu item and only records what the handler decides, so menu, shortcut and
    // handler share one rule. It starts as false: a handler that never calls Enable leaves the
    // command disabled.
    struct Answer : CCmdUI {
        void Enable(bool on) override { enabled = on; }
        bool enabled = false;
    } answer;
    (form.*handler)(&answer);
    return answer.enabled;
}

// Any one of three is enough: a focused field with something to undo, a step of the preview, or
// text typed into the output size.
bool CanUndo(Form& form) {
    return GetFocusedFieldToUndo() || form.GetPreview()->CanUndo() ||
           form.GetControls().outputSize.HasTypedText();
}

// --- The control with the focus ---

CComboBox* GetFocusedEditableCombo() {
    auto* combo = dynamic_cast<CComboBox*>(CWnd::GetFocus());
    // The kind of a combo box is a number in the two lowest style bits, not a set of flags: 1 is
    // simple, 2 is drop-down, 3 is a drop-down list. Testing the bit of CBS_DROPDOWN alone would
    // also accept the list, since 3 & 2 is 2, although its text can't be edited.
    constexpr std::uint32_t kindBits = 3;
    return combo && (combo->GetStyle() & kindBits) == CBS_DROPDOWN ? combo : nullptr;
}

// The focus is on an edit field, on a combo box or on neither, so at most one of the two calls
// below fills in the range. With neither, both ends stay 0 and the answer is no.
bool HasSelectedText(Form&) {
    int start = 0;
    int end = 0;
    if (const auto* field = dynamic_cast<CEdit*>(CWnd::GetFocus())) field->GetSel(start, end);
    if (const CComboBox* combo = GetFocusedEditableCombo()) combo->GetEditSel(start, end);
    // A caret without a selection has equal ends: 4 to 4 is nothing, 2 to 5 is three characters. A
    // negative start counts as no selection.
    return start >= 0 && end > start;
}

bool CanPaste(Form&) {
    // Both are needed, a field that takes text and text on the clipboard; a copied picture alone
    // leaves the command disabled.
    return (dynamic_cast<CEdit*>(CWnd::GetFocus()) || GetFocusedEditableCombo()) && Clipboard::HasText();
}

bool CanSelectAll(Form&) {
    const CWnd* field = dynamic_cast<CEdit*>(CWnd::GetFocus());
    if (!field) field = GetFocusedEditableCombo();
    // An empty field has nothing to select, so its length decides, not just the focus.
    return field && field->GetWindowTextLength() > 0;
}

// --- The image ---

void Deselect(Form& form) {
    form.GetPreview()->Deselect();
}

bool IsMirrored(Form&) {
    return GetImageDescription()->GetMirror();
}

bool IsSoftProofShown(Form& form) {
    // Both are asked, so that a soft proof which is switched on but not possible now shows no
    // check mark.
    return form.IsSoftProofPossible() && form.IsSoftProofOn();
}

bool HasImagesToBrowse(Form& form) {
    return form.GetThumbnailHandler()->GetImageCount() > 0;
}

// --- Service ---

bool HasScanner(Form& form) {
    // The service commands below use GetDeviceScanner() without a test of their own and rely on
    // this condition.
    return form.GetCurrentDevice() && !form.IsCameraMode() && GetDeviceScanner();
}

bool HasNewerScanner(Form& form) {
    // HasScanner has to come first, because the protocol is read through the scanner pointer.
    return HasScanner(form) && GetDeviceScanner()->GetProtocolClass() == kModePageProtocol;
}

// The oldest firmware has no room for a table of faulty pixels.
bool CanCalibrateCcd(Form& form) {
    // The general rule for calibrations must hold first. Then a newer scanner qualifies by its
    // protocol, and an older one only if it uses the extended window.
    return Enables<&Form::UpdateCalibrationCommandUI>(form) &&
           (HasNewerScanner(form) || GetDeviceScanner()->UsesExtendedWindow());
}

void OnRamTest(Form&) {
    // Lives until the function returns, so it also covers the message box with the result.
    const CDeviceCommand command;
    // Optional only so that the wait cursor can be ended before the message box opens, and not at
    // the end of the function.
    std::optional<CWaitCursor> wait(std::in_place);
    // Three outcomes: empty for no result, true for good memory, false for an error. Test for
    // empty before reading the value.
    const std::optional<bool> passed = GetDeviceScanner()->SendSelfTest();
    wait.reset();
    // The scanner has told why there is no result.
    if (!passed) return;
    ShowMessageBox(
        *passed ? GetLocalizedString("SDRam verified OK", 41675) : GetLocalizedString("SDRam error!", 41676),
        *passed ? MB_ICONINFORMATION : MB_ICONERROR);
}

bool HasBankBack(Form& form) {
    return form.IsCurrentBackOfType(BackType::kBank);
}

// Kinds without a case of their own get the text for a normal end. OnHardwareTest deals with
// kUnavailable itself, so that one is never described as an ended test.
CString DescribeEnd(DiagnosticsResult result) {
    switch (result) {
        case DiagnosticsResult::kStopped:
            return GetLocalizedString("The test was stopped, and the camera back can be switched off.",
                                      64604);
        case DiagnosticsResult::kFaultFound:
            return GetLocalizedString(
                "The test has found a fault, which the report describes. The camera back can be switched "
                "off.",
                64608);
        case DiagnosticsResult::kDiskNotRestored:
            return GetLocalizedString(
                "A part of the camera back's disk could not be restored. Pictures on it may be damaged.",
                64605);
        case DiagnosticsResult::kBackGone:
            return GetLocalizedString(
                "The camera back does not answer any more. Please check its cables, and switch it off and "
                "on.",
                64607);
        default:
            return GetLocalizedString("The test has ended, and the camera back can be switched off.", 64603);
    }
}

// The steps depend on their order: a place for the report, the user's consent, fetching the
// pictures, and only then the test that overwrites them. The state of the program and of the back
// is looked at again between them, because it can change while a box is open or pictures are being
// fetched.
void OnHardwareTest(Form& form) {
    // Asked only while the live video is off.
    const char* const question = GetLocalizedString(
        "The test takes some minutes, and writes to the camera back's memory and disk. The back must stay "
        "connected and switched on until the test says that it has ended, and what is taken with the camera "
        "before that is lost. Do you want to start it?",
        64602);
    // Its report is its only result.
    const CString folder = GetLogFolder(true);
    if (!IsFolderWritable(folder)) {
        ShowMessageBox(FormatText(GetLocalizedString("The report cannot be written to %s.", 64520), {folder}),
                       MB_OK | MB_ICONERROR);
        return;
    }
    // Whoever takes a picture with the camera meanwhile gets it.
    if (!form.GetCurrentCamera()->IsLiveVideoOn() &&
        ShowMessageBox(question, MB_OKCANCEL | MB_ICONQUESTION) != IDOK)
        return;
    // The test writes over them.
    form.GetThumbnailHandler()->FetchPicturesOfCamera();
    // The program may have begun to quit during the question or the fetching, and then no test may
    // start.
    if (IsAppQuitting()) return;
    // Pictures that are still there after the fetching would be lost, so the test is refused. If
    // the back has gone meanwhile, this is skipped and the check further down reports it.
    if (HasBankBack(form) && form.GetCurrentCamera()->HasPictureOfCamera()) {
        ShowMessageBox(
            "The camera back still has pictures that could not be fetched, and the test would delete them. "
            "Please make room for them on the disk first.",
            MB_ICONWARNING);
        return;
    }
    // Nobody fetches the shots at the camera while a command shows a box.
    const CNoticesForLater notices(ShowNoticesSoon);
    // Declared after the notices and therefore destroyed before them: the device command has ended
    // by the time the notices object goes. Swapping the two lines would reverse that.
    const CDeviceCommand command;
    try {
        // The menu's condition is checked once more, since the back can be unplugged at any time
        // and the camera is used directly below.
        if (!HasBankBack(form)) {
            ShowMessageBox(DescribeEnd(DiagnosticsResult::kBackGone), MB_ICONERROR);
            return;
        }
        CCamera& camera = *form.GetCurrentCamera();
        // The lease is a temporary that lasts for this call, so the planes are not held while a
        // message box waits for the user.
        const DiagnosticsResult result = camera.RunDiagnostics(CPlanesLease(camera));
        // No message box may hold up a program that is quitting, so the result is dropped.
        if (IsAppQuitting()) return;
        // The test did not run, so no report is mentioned. If live video is on, the user is asked
        // to end it; otherwise the back is described as gone.
        if (result == DiagnosticsResult::kUnavailable) {
            const char* const needsNoVideo = GetLocalizedString(
                "The camera back cannot be tested now. Please end the live video first.", 64606);
            ShowMessageBox(camera.IsLiveVideoOn() ? CString(needsNoVideo)
                                                  : DescribeEnd(DiagnosticsResult::kBackGone));
            return;
        }
        // A finished or stopped test is shown as information. The rest, a fault, a disk that was
        // not restored or a lost back, is shown as an error.
        const bool isAlarming = result != DiagnosticsResult::kDone && result != DiagnosticsResult::kStopped;
        // The file name is appended directly, which relies on the folder ending in a separator.
        const CString report =
            FormatText(GetLocalizedString("The report is in %s.", 64521), {folder + "CameraDiagnostics.txt"});
        ShowMessageBox(DescribeEnd(result) + "\n" + report, isAlarming ? MB_ICONERROR : MB_ICONINFORMATION);
    } catch (...) {
        // Nothing may escape into the message loop. The command and the notices are declared
        // outside the try block, so both are still in force while the failure is reported.
        ReportCommandFailure(__FILE__, __LINE__);
    }
}

// Lets a menu command follow the state of its button on the form, so that the rule for both is
// kept in one place.
template <UINT button>
bool IsButtonEnabled(Form& form) {
    return DlgItemIsEnabled(&form, button);
}

// Columns: command, what it does, when it is enabled, when it is checked.
constexpr FormCommand kFormCommands[] = {
    {kCommandCapture, Call<&Form::OnCapture>, Enables<&Form::UpdateCaptureCommandUI>},
    {kCommandSave, Call<&Form::OnSave>, Enables<&Form::UpdateSaveCommandUI>},
    {ID_FILE_SAVE, Call<&Form::OnSave>, Enables<&Form::UpdateSaveCommandUI>},

    {ID_EDIT_UNDO, Call<&Form::OnUndo>, CanUndo},
    {ID_EDIT_REDO, Call<&Form::OnRedo>, AskView<&CPreview::CanRedo>},
    {ID_EDIT_CUT, Call<&Form::EditCut>, HasSelectedText},
    {ID_EDIT_COPY, Call<&Form::EditCopy>, HasSelectedText},
    {ID_EDIT_PASTE, Call<&Form::EditPaste>, CanPaste},
    {ID_EDIT_CLEAR, Call<&Form::EditClear>, HasSelectedText},
    {ID_EDIT_SELECT_ALL, Call<&Form::EditSelectAll>, CanSelectAll},
    {kCommandDeselect, Deselect, AskView<&CPreview::HasCrop>},

    {kCommandProperties, OnProperties, ShowsListedFile},
    {kCommandModify, OnModify, ShowsListedFile},
    {kCommandApprove, OnApprove, ShowsRawFile},
    {kCommandCreatePreset, OnCreatePreset, ShowsCameraCapture},
    {kCommandProcess, OnProcess, CanProcess},
    {kCommandUnprocess, OnUnprocess, CanUnprocess},
    {kCommandAutoCorrections, Call<&Form::OnAutoCorrections>},
    {kCommandReloadCorrections, Call<&Form::OnReloadCorrections>},

    {kCommandGrid, Call<&Form::OnGrid>, nullptr, AskView<&CPreview::IsGridShown>},
    {kCommandOverlay, Call<&Form::OnOverlay>, nullptr, AskView<&CPreview::HasOverlay>},
    {kCommandCropMask, Call<&Form::OnCropMask>, nullptr, AskView<&CPreview::IsCropMaskShown>},
    {kCommandSoftProof, Call<&Form::OnSoftProof>, Ask<&Form::IsSoftProofPossible>, IsSoftProofShown},
    {kCommandNextImage, Call<&Form::OnNextImage>, HasImagesToBrowse},
    {kCommandPreviousImage, Call<&Form::OnPreviousImage>, HasImagesToBrowse},
    {kCommandLiveVideo, OnLiveVideo, [](Form&) { return CLiveVideoWindow::IsPossible(); }},
    {kCommandRotateClockwise, Call<&Form::OnRotateClockwise>, IsButtonEnabled<FormItem::kRotateRight>},
    {kCommandRotateCounterClockwise, Call<&Form::OnRotateCounterClockwise>,
     IsButtonEnabled<FormItem::kRotateLeft>},
    {kCommandMirror, Call<&Form::OnMirror>, IsButtonEnabled<FormItem::kMirror>, IsMirrored},
    {kCommandZoomOut, Call<&Form::OnZoomOut>},
    {kCommandZoomIn, Call<&Form::OnZoomIn>},
    {kCommandFitToWindow, Call<&Form::OnFitToWindow>},
    {kCommandZoom100, Call<&Form::OnZoomActualSize>},

    {kCommandFocusCalibration, Call<&Form::OnFocusCalibration>, Enables<&Form::UpdateCalibrationCommandUI>},
    {kCommandWhiteCalibration, Call<&Form::OnWhiteCalibration>, Enables<&Form::UpdateCalibrationCommandUI>},
    {kCommandSystemUpgrade, Call<&Form::OnCameraSystemUpgrade>, Ask<&Form::IsCameraSystemUpgradeAvailable>},
    {kCommandFeeder, Call<&Form::OpenFeederMaintenance>, Ask<&Form::CanMaintainFeeder>},
    {kCommandCcdCalibration, OpenCCDCalibration, CanCalibrateCcd},
    {kCommandMonitorWindow, OpenScannerMonitor, HasScanner},
    {kCommandMotorPositions, OpenMotorPositions, HasScanner},
    {kCommandPositions, OpenServicePositions, HasScanner},
    {kCommandScannerInfo, OpenScannerInfo, HasNewerScanner},
    {kCommandRamTest, OnRamTest, HasNewerScanner},
    {kCommandHardwareTest, OnHardwareTest, HasBankBack},
};

}  // namespace

const FormCommand* FindFormCommand(UINT id) {
    // Compares the id of each row in turn and takes the first match, so a second row with the same
    // id would never be used. Commands that do the same, such as the two for saving, need a row
    // each.
    const auto found = std::ranges::find(kFormCommands, id, &FormCommand::id);
    // Points into the constant table, so the result stays valid for the whole run and nobody has
    // to free it.
    return found == std::end(kFormCommands) ? nullptr : found;
}
