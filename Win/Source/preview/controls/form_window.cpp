// The form as a window: its start, and the messages that lead to its controls.

#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/preview/companion_windows.h"
#include "Win/Source/preview/controls/form_controls.h"
#include "Win/Source/preview/dialogs/grid_options_dialog.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/preview/tools/corr_pick_tool.h"
#include "Win/Source/preview/tools/crop_tool.h"
#include "Win/Source/setups/comparison/setup_compare.h"
#include "Win/Source/shell/app.h"
#include "engine/foundation/application/application_services.h"
#include "platform/window/application.h"
#include "platform/window/controls/notifications.h"

using namespace FormItem;

namespace {

constexpr int kPickerCursor = 270;

// With Shift it also counts while it is hidden.
bool IsOverSetupIndicator(const CWnd& form, CPoint screen) {
    // The indicator's rectangle is in screen coordinates, so the point must be too. A hidden
    // control keeps its rectangle, which is why Shift can still find it. If the form has no such
    // control, the result is false.
    const CWnd* indicator = form.GetDlgItem(kSetupChanged);
    return indicator && (indicator->IsWindowVisible() || IsShiftKeyDown()) &&
           indicator->GetWindowRect().PtInRect(screen);
}

}  // namespace

// The base class map is passed in as the parent, so this table adds only the form's own handlers.
// Some buttons share a handler that must tell them apart itself, such as OnToolSelected by its id.
// The buttons of CToolButtons are missing here because OnCommand deals with them before the base
// class sees the message.
const MessageMap& CPreviewWindow::GetMessageMap() const {
    // Static, so the table is built on the first call and the returned reference stays valid.
    static const MessageMap map(
        CFormView::GetMessageMap(),
        {
            On::Clicked(kCaptureButton, &CPreviewWindow::OnCaptureClicked),
            On::Clicked(kSaveButton, &CPreviewWindow::OnSave),
            On::Command(ID_EDIT_UNDO, &CPreviewWindow::OnUndo),
            On::Command(ID_EDIT_REDO, &CPreviewWindow::OnRedo),
            On::Control(CBN_SELCHANGE, kSetupCombo, &CPreviewWindow::OnSetupComboChanged),
            On::Control(CBN_SELENDOK, kSetupCombo, &CPreviewWindow::OnSetupConfirmed),
            On::Control(CBN_SELCHANGE, kTypeCombo, &CPreviewWindow::OnTypeChanged),
            On::Control(CBN_SELCHANGE, kModeCombo, &CPreviewWindow::OnModeComboChanged),
            On::Clicked(kCustomFrames, &CPreviewWindow::OnCustomFrames),
            On::Clicked(kAutoFrame, &CPreviewWindow::OnAutoFrameRecognition),
            On::Clicked(kAutoFocus, &CPreviewWindow::OnAutoFocus),
            On::Clicked(kCropTool, &CPreviewWindow::OnToolSelected),
            On::Clicked(kNeutralPicker, &CPreviewWindow::OnToolSelected),
            On::Clicked(kRotateLeft, &CPreviewWindow::OnRotateCounterClockwise),
            On::Clicked(kRotateRight, &CPreviewWindow::OnRotateClockwise),
            On::Clicked(kMirror, &CPreviewWindow::OnMirror),
            On::Clicked(kPreviousImage, &CPreviewWindow::OnPreviousImage),
            On::Clicked(kNextImage, &CPreviewWindow::OnNextImage),
            On::Clicked(kZoomOut, &CPreviewWindow::OnZoomOut),
            On::Clicked(kZoomIn, &CPreviewWindow::OnZoomIn),
            On::Clicked(kFitToWindow, &CPreviewWindow::OnFitToWindow),
            On::Clicked(kMaximize, &CPreviewWindow::OnLayoutButton),
            On::Clicked(kLockPanel, &CPreviewWindow::OnLayoutButton),
            On::Clicked(kSizeLock, &CPreviewWindow::OnSizeLock),
            On::Clicked(kGrid, &CPreviewWindow::OnGrid),
            On::Clicked(kCropMask, &CPreviewWindow::OnCropMask),
            On::Clicked(kOverlay, &CPreviewWindow::OnOverlay),
            On::Clicked(kAutoCorrections, &CPreviewWindow::OnAutoCorrections),
            On::Clicked(kReloadCorrections, &CPreviewWindow::OnReloadCorrections),
        });
    return map;
}

// Offers a command to the import button, the tool buttons and the output size in turn, and to the
// base class last. The first to answer true ends the search, so the order decides who wins when
// ids overlap.
bool CPreviewWindow::OnCommand(WPARAM wParam, LPARAM lParam) {
    // A control puts its id in the low word and its notification code in the high word. BN_CLICKED
    // is 0, as is the high word of a menu command, so a menu command with the same id passes the
    // tests below as a click.
    const UINT id = LOWORD(wParam);
    const UINT code = HIWORD(wParam);
    // True means handled: without a capture flow, or while the application quits, commands are
    // swallowed here and reach no handler.
    if (IsAppQuitting() || !m_pCaptureFlow) return true;
    // Import goes straight to RunCommand and so skips the double-click test and the check mark
    // update of OnClicked.
    if (code == BN_CLICKED && id == kImport) return CToolButtons::RunCommand(ToolButton::Import), true;
    if (code == BN_CLICKED && m_pControls->toolButtons.OnClicked(id)) return true;
    return m_pControls->outputSize.OnNotification(id, code) || CFormView::OnCommand(wParam, lParam);
}

// Each part answers whether the timer was its own. The slide show is asked only when the output
// size has declined.
bool CPreviewWindow::OnControlsTimer(std::uintptr_t id) {
    return m_pControls->outputSize.OnTimer(id) || m_pControls->slideShow.OnTimer(id);
}

// --- Start-up ---

void CPreviewWindow::CreateControls() {
    m_pControls = std::make_unique<CFormControls>(*this);
}

// May run more than once: the base class is called each time, but the controls are attached only
// the first time. CreateControls must have run before.
void CPreviewWindow::OnInitialUpdate() {
    CFormView::OnInitialUpdate();
    if (m_pControls->IsAttached()) return;
    m_pControls->Attach();
}

// The form owns the manager, the manager owns its handlers, and the preview gets a plain pointer.
// The handlers receive the addresses of buttons inside m_pControls, so CreateControls must come
// first and m_pPreview must already be set.
void CPreviewWindow::SetToolManager(std::unique_ptr<CToolManager> manager) {
    m_pToolManager = std::move(manager);
    m_pToolManager->SetHandler(Tool::Crop, std::make_unique<CCropToolHandler>(
                                               m_pPreview, LoadCursor(IDC_CROSS), &m_pControls->cropButton));
    m_pToolManager->SetHandler(Tool::NeutralizationPicker,
                               std::make_unique<CCorrPickToolHandler>(m_pPreview, LoadCursor(kPickerCursor),
                                                                      &m_pControls->pickerButton,
                                                                      CCorrPickToolHandler::Mode::Neutral));
    m_pPreview->SetToolManager(m_pToolManager.get());
    m_pControls->cropButton.SetMode(true);
}

// Brings the buttons in line with the state that the preview and the preferences hold; the buttons
// only mirror it. Focus goes to the preview at the end, so that keys reach the picture and not a
// control of the form.
void CPreviewWindow::FinishControlsSetup() {
    CheckDlgButton(kCropMask, m_pPreview->IsCropMaskShown());
    CheckDlgButton(kSizeLock, GetApp()->GetPreferences()->GetSizeLocked());
    UpdateOverlayControls();
    LoadGridSettings();
    ShowZoomPercent();
    m_pPreview->SetFocus();
}

// --- The mouse ---

void CPreviewWindow::OnToolSelected(UINT id) {
    // The buttons can be clicked before SetToolManager has supplied a manager.
    if (!m_pToolManager) return;
    // Every id but the crop tool's selects the picker, so a third button in the map would need a
    // case of its own here.
    m_pToolManager->SelectTool(id == kCropTool ? Tool::Crop : Tool::NeutralizationPicker);
    if (id == kNeutralPicker) Companions::OnNeutralizationPickerChosen();
}

// True tells Windows that the cursor is set. The help cursor under Alt announces the comparison
// that OnLButtonDown opens with the same key.
bool CPreviewWindow::OnSetCursor(CWnd* window, UINT hitTest, UINT message) {
    if (!IsOverSetupIndicator(*this, GetCursorPos())) return CFormView::OnSetCursor(window, hitTest, message);
    SetCursor(LoadCursor(IsAltKeyDown() ? IDC_HELP : IDC_ARROW));
    return true;
}

void CPreviewWindow::OnLButtonDown(UINT flags, CPoint point) {
    CFormView::OnLButtonDown(flags, point);
    // The point arrives in client coordinates, but the indicator is tested on the screen. With the
    // client area at (100, 50), a click at (10, 20) becomes (110, 70).
    ClientToScreen(&point);
    if (IsAltKeyDown() && IsOverSetupIndicator(*this, point)) CSetupCompare::Show(*this);
}
