// The keys that work wherever the focus is inside the form.

#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/framework/combo_boxes/combo_functions.h"
#include "Win/Source/framework/windows/window_functions.h"
#include "Win/Source/preview/controls/form_controls.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "engine/calibration/lens/lens_series.h"
#include "engine/camera/camera.h"
#include "engine/camera/device/planes_lease.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/foundation/application/application_services.h"
#include "engine/imagemodel/image_description.h"
#include "engine/rawprocessing/capture_info.h"
#include "platform/window/application.h"
#include "platform/window/controls/notifications.h"
#include "platform/window/desktop.h"

namespace {

// Tool windows post these two.
constexpr UINT kMessageRearrangeAll = 8937;
// RunCommand turns this message and the one above into menu commands of the main window.
constexpr UINT kMessageHideTools = 8938;
constexpr UINT kRearrangeAllCommand = 33417;
constexpr UINT kHideToolsCommand = 32966;
// Plus and minus of the main keyboard; VK_ADD and VK_SUBTRACT stand for the number pad.
constexpr UINT kPlusKey = 187;
constexpr UINT kMinusKey = 189;

// Sends, so the command has finished on return. The result is always true, which lets
// PreTranslateMessage return it as "handled".
bool RunCommand(UINT command) {
    AfxGetMainWnd()->SendMessage(WM_COMMAND, command);
    return true;
}

// Uses the position stored in the message, not where the mouse has moved since.
bool IsUnderMouse(const CWnd& window, const MSG& message) {
    return window.GetWindowRect().PtInRect(message.pt);
}

// In an editable combo box the focus is in the inner edit field, so the parent is tried as well.
// Null when neither is a combo box.
CComboBox* GetFocusedCombo() {
    CWnd* focus = CWnd::GetFocus();
    auto* combo = dynamic_cast<CComboBox*>(focus);
    return combo || !focus ? combo : dynamic_cast<CComboBox*>(focus->GetParent());
}

// Separators and disabled items are passed over. False when the key is for somebody else.
bool StepFocusedCombo(CWnd& form, UINT key, bool isDigit) {
    CComboBox* combo = GetFocusedCombo();
    if (!combo || combo->GetDroppedState()) return false;
    // In the resolution field a number pad digit is meant as typing, so it must not step through
    // the list.
    if (isDigit && combo->GetDlgCtrlID() == FormItem::kResolution) return false;
    const int before = combo->GetCurSel();
    key == VK_UP ? SelectPreviousComboItem(combo) : SelectNextComboItem(combo);
    // The form is told as if the user had picked the item. At the end of the list nothing has
    // changed and nothing is sent, but the key still counts as used.
    if (combo->GetCurSel() != before)
        form.SendMessage(WM_COMMAND, MAKEWPARAM(combo->GetDlgCtrlID(), CBN_SELCHANGE),
                         reinterpret_cast<LPARAM>(combo->m_hWnd));
    return true;
}

// The function keys work alone; the zoom keys need Ctrl, so that digits and signs can still be
// typed into fields.
bool IsViewKey(UINT key) {
    if ((key >= VK_F5 && key <= VK_F9) || key == VK_F11) return true;
    const bool zooms = key == VK_INSERT || key == '0' || key == VK_NUMPAD0 || key == VK_ADD ||
                       key == VK_SUBTRACT || key == kPlusKey || key == kMinusKey;
    return zooms && IsControlKeyDown();
}

// An edition back calibrates its lens; a bank back looks for defective columns in a dark frame.
void RunBackService(CCamera& camera) {
    // Held until the service has returned, whichever of the two is run.
    const CPlanesLease planes(camera);
    const bool isEdition = camera.GetProtocol()->GetBackType() == BackType::kEdition;
    isEdition ? camera.RunLensCalibration(planes, CaptureLensCalibrationSeries)
              : camera.FindBadColumns(planes);
}

}  // namespace

// Sees messages before the controls do; true means that nobody else gets them. Tool tips are
// served before the keys, because a key that is handled ends the function.
bool CPreviewWindow::PreTranslateMessage(MSG* message) {
    const UINT kind = message->message;
    if (kind >= WM_USER && kind <= WM_USER + 3) return true;
    if (IsAppQuitting() || !m_pCaptureFlow) return CFormView::PreTranslateMessage(message);
    m_pControls->RelayToTips(message);
    if (kind == WM_KEYDOWN && HandleKeyDown(*message)) return true;
    // With an image shown, the release of Shift is used up even when the mouse is elsewhere; only
    // the preview's reaction depends on the mouse.
    if (kind == WM_KEYUP && message->wParam == VK_SHIFT && m_pPreview->HasImage()) {
        if (IsUnderMouse(*m_pPreview, *message)) m_pPreview->HandleKeyUp(VK_SHIFT);
        return true;
    }
    if (kind == kMessageRearrangeAll) return RunCommand(kRearrangeAllCommand);
    if (kind == kMessageHideTools) return RunCommand(kHideToolsCommand);
    if (kind == kMessageLateApprovals) {
        ApproveLate();
        return true;
    }
    return CFormView::PreTranslateMessage(message);
}

// True when the key is used up. The order matters: Ctrl with an arrow has to be tested before the
// plain arrows, which step through a combo box.
bool CPreviewWindow::HandleKeyDown(const MSG& message) {
    const UINT key = NumpadKeyToArrowKey(static_cast<UINT>(message.wParam));
    if (key == VK_SHIFT && m_pPreview->HasImage()) {
        if (IsUnderMouse(*m_pPreview, message)) m_pPreview->HandleKeyDown(key);
        return true;
    }
    // The first Escape only drops typed text. Without such text it ends the slide show and goes on
    // to the base class, since it is not a view key.
    if (key == VK_ESCAPE && m_pControls->outputSize.DropTypedText()) return true;
    if (key == VK_ESCAPE) ExitSlideShow();
    // The four arrow codes follow each other, so one range covers them.
    if (key >= VK_LEFT && key <= VK_DOWN && IsControlKeyDown() && GetForegroundWindow() == AfxGetMainWnd())
        return m_pControls->slideShow.Step(key);
    // A key that differs from the message's own was converted from the number pad, which is how
    // the step learns that it may be a digit.
    if (key == VK_UP || key == VK_DOWN) return StepFocusedCombo(*this, key, key != message.wParam);
    if ((key == 'S' || key == VK_F4) && IsControlKeyDown()) return RunCommand(ID_FILE_SAVE);
    if (!IsViewKey(key)) return false;
    m_pPreview->HandleKeyDown(key);
    return true;
}

void CPreviewWindow::OnCaptureKey(UINT key) {
    if (m_pPreview->IsScanRunning()) return;
    // The camera is fetched again inside the command, when that runs.
    if (key == VK_F11 && IsServiceMode() && IsCameraMode() && GetCurrentCamera() && CanStartCapture())
        RunServiceCommand([this] { RunBackService(*GetCurrentCamera()); });
    if (key < VK_F5 || key > VK_F9) return;
    // A size still being typed has to be taken over before any capture uses it.
    m_pControls->outputSize.CommitPendingEdit();
    // The conditions are tested when this runs, not when the key was pressed.
    const auto capture = [this] {
        if (CanCapture() && CanStartCapture()) OnCapture();
    };
    CImageDescription& description = *GetImageDescription();
    if (key == VK_F5) return CaptureWithType(CaptureType::kSingleShot, true, capture);
    // F6, F7 and F8 give the capture types 0, 1 and 2 and only choose them. F9 captures with the
    // type already chosen, except that a region preview becomes a single shot.
    if (key != VK_F9)
        ChooseCaptureType(static_cast<CaptureType>(key - VK_F6), false);
    else if (description.GetCaptureType() == CaptureType::kRegionPreview)
        description.SetCaptureType(CaptureType::kSingleShot);
    // The form shows the new type before F9 starts the capture.
    UpdateFromImageSetting(false);
    if (key == VK_F9) capture();
}
