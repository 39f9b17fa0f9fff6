#include "Win/Source/tools/tool_window.h"

#include <algorithm>
#include <utility>

#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/framework/controls/accel_aware_edit.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/framework/controls/mode_button.h"
#include "Win/Source/framework/windows/value_checks.h"
#include "Win/Source/framework/windows/window_functions.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/tools/arrow_keys.h"
#include "engine/foundation/application/application_services.h"
#include "platform/window/application.h"
#include "platform/window/controls/notifications.h"

namespace {

constexpr std::uint8_t kTranslucentAlpha = 150;

constexpr WPARAM kPreviewKeys[] = {VK_SHIFT, VK_F5, VK_F6, VK_F7, VK_F8, VK_F9, VK_F11};
constexpr WPARAM kPreviewKeysWithControl[] = {VK_INSERT,   '0',   'S',         VK_NUMPAD0,  VK_ADD,
                                              VK_SUBTRACT, VK_F4, VK_OEM_PLUS, VK_OEM_MINUS};

template <class Range, class Value>
bool Holds(const Range& range, const Value& value) {
    return std::ranges::find(range, value) != std::ranges::end(range);
}

bool IsPreviewKey(WPARAM key) {
    return Holds(kPreviewKeys, key) || (IsControlKeyDown() && Holds(kPreviewKeysWithControl, key));
}

}  // namespace

CToolWindow::CToolWindow(CToolManager* toolManager, CPreview* preview, ToolKind kind, CWnd* parent)
    : CDialog(0, parent), m_toolManager(toolManager), m_preview(preview), m_kind(kind) {}

void CToolWindow::SetContext(CToolManager* toolManager, CPreview* preview, ToolKind kind) {
    m_toolManager = toolManager;
    m_preview = preview;
    m_kind = kind;
}

const MessageMap& CToolWindow::GetMessageMap() const {
    static const MessageMap map(CDialog::GetMessageMap(), {On::Command(ID_APP_EXIT, &CToolWindow::OnExit)});
    return map;
}

bool CToolWindow::OnInitDialog() {
    const bool result = CDialog::OnInitDialog();
    m_toolTip.Create(this);
    SetProgramIcon(*this);
    if (!m_enterAsTabEverywhere) CollectEnterAsTabControls();
    return result;
}

// ---- The preview

CPreviewWindow* CToolWindow::GetPreviewWindow() const {
    return m_preview ? m_preview->GetPreviewWindow() : nullptr;
}

bool CToolWindow::UpdatePreview(int delay) {
    return IsAppQuitting() || (m_preview && m_preview->UpdatePreview(delay, false));
}

void CToolWindow::CheckToolButton(bool checked) {
    if (!IsAppQuitting() && GetPreviewWindow()) GetPreviewWindow()->CheckToolButton(m_kind, checked);
}

void CToolWindow::AddPresetBehavior(CPresetBehavior* panel) {
    if (panel && !Holds(m_presetBehaviors, panel)) m_presetBehaviors.push_back(panel);
}

void CToolWindow::ResetPresetBehaviors() {
    for (CPresetBehavior* panel : m_presetBehaviors)
        panel->ResetPreset();
}

LRESULT CToolWindow::DefWindowProc(UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_FLOATSTATUS) return 1;
    return CDialog::DefWindowProc(message, wParam, lParam);
}

// ---- Typed numbers

bool CToolWindow::OnCommand(WPARAM wParam, LPARAM lParam) {
    if (HIWORD(wParam) == EN_SETFOCUS) m_wholeTexts = {GetDlgItemText(LOWORD(wParam))};
    return CDialog::OnCommand(wParam, lParam);
}

void CToolWindow::NoteWholeText() {
    const auto* field = dynamic_cast<CEdit*>(CWnd::GetFocus());
    auto* window = field ? dynamic_cast<CToolWindow*>(field->GetParent()) : nullptr;
    if (window && window->GetWholeText() != field->GetWindowText())
        window->m_wholeTexts.push_back(field->GetWindowText());
}

CString CToolWindow::LeaveNumberField(UINT id, double low, double high) {
    const CString typed = GetDlgItemText(id);
    if (typed.IsEmpty() || ReadFieldInRange(low, typed, high)) return typed;
    while (m_wholeTexts.size() > 1 && !ReadFieldInRange(low, GetWholeText(), high))
        m_wholeTexts.pop_back();
    const auto giveBack = [&] { SetDlgItemText(id, GetWholeText()); };
    m_preview ? m_preview->RunTypedChange(giveBack) : giveBack();
    return typed;
}

// ---- Showing and hiding

void CToolWindow::SetExpanded(bool expanded, int itemId, int buttonId) {
    const CWnd* item = GetDlgItem(static_cast<UINT>(itemId));
    if (!item) return;
    CRect boundary = item->GetWindowRect();
    ScreenToClient(&boundary);
    // By the client area, so that a thick frame at the bottom cuts nothing off.
    GrowWindow(this, (expanded ? boundary.bottom : boundary.top) - GetClientRect().bottom);
    if (buttonId < 0) return;
    if (auto* button = DlgItemGetAs<CModeButton>(this, static_cast<UINT>(buttonId)))
        button->SetMode(expanded);
}

void CToolWindow::HideTemporarily() {
    if (!IsWindowVisible()) return;
    m_hiddenByProgram = true;
    ShowWindow(SW_HIDE);
}

void CToolWindow::RestoreTemporarilyHidden() {
    if (!std::exchange(m_hiddenByProgram, false)) return;
    // It comes up in front anyway, and the keyboard belongs to the main window.
    ShowWindow(IsIconic() ? SW_RESTORE : SW_SHOWNA);
}

void CToolWindow::SetTranslucent(bool on) {
    const bool isLayered = GetExStyle() & WS_EX_LAYERED;
    if (!m_translucencyAllowed || !m_hWnd || on == isLayered) return;
    if (on) ModifyStyleEx(0, WS_EX_LAYERED);
    SetLayeredWindowAttributes(on ? kTranslucentAlpha : 255);
    if (!on) ModifyStyleEx(WS_EX_LAYERED, 0);
}

void CToolWindow::ToggleTranslucency() {
    m_translucent = !m_translucent;
    SetTranslucent(m_translucent);
}

void CToolWindow::OnMove(int x, int y) {
    if (!m_translucent) SetTranslucent(false);
    CDialog::OnMove(x, y);
}

void CToolWindow::OnKillFocus(CWnd* winner) {
    CheckToolButton(IsWindowVisible());
    CDialog::OnKillFocus(winner);
}

// Escape hides the window without WM_CLOSE.
void CToolWindow::OnCancel() {
    CDialog::OnCancel();
    CheckToolButton(false);
}

void CToolWindow::OnClose() {
    // Not only the user closes it, and another program keeps the keyboard.
    const bool isProgramInFront = CWnd::GetForegroundWindow() != nullptr;
    CheckToolButton(false);
    CDialog::OnClose();
    CWnd* mainWindow = AfxGetMainWnd();
    if (GetParent() || IsAppQuitting() || !mainWindow || !isProgramInFront) return;
    mainWindow->BringWindowToTop();
    mainWindow->SetForegroundWindow();
}

void CToolWindow::OnExit() {
    if (const CWnd* mainWindow = AfxGetMainWnd()) mainWindow->PostMessage(WM_COMMAND, ID_APP_EXIT);
}

// ---- Keys

bool CToolWindow::PreTranslateMessage(MSG* message) {
    const bool isKeyDown = message->message == WM_KEYDOWN;
    const bool wasShortcut = TranslateAccelerator(this, LoadAccelerators(kApplicationAccelerators), message);
    // Other shortcuts may have a second meaning below. An arrow would also move the slider that has the
    // focus.
    const bool isUsedUp = dynamic_cast<CEdit*>(GetFocus()) || IsArrowKey(message->wParam);
    if (wasShortcut && isKeyDown && isUsedUp) return true;
    if (isKeyDown && !IsAppQuitting() && HandleKeyDown(message)) return true;
    return m_hWnd && CDialog::PreTranslateMessage(message);
}

bool CToolWindow::HandleKeyDown(MSG* message) {
    const CPreviewWindow* previewWindow = GetPreviewWindow();
    if (!previewWindow || message->message != WM_KEYDOWN) return false;
    if (IsPreviewKey(message->wParam)) {
        previewWindow->PostMessage(WM_KEYDOWN, message->wParam);
        return true;
    }
    const CWnd* focus = GetFocus();
    if (message->wParam == VK_RETURN && focus && IsEnterAsTabControl(focus->GetDlgCtrlID()))
        message->wParam = VK_TAB;
    return false;
}

void CToolWindow::OnKeyDown(UINT key, UINT repeatCount, UINT flags) {
    MSG message;
    message.hwnd = m_hWnd;
    message.message = WM_KEYDOWN;
    message.wParam = key;
    if (!HandleKeyDown(&message)) CDialog::OnKeyDown(key, repeatCount, flags);
}

void CToolWindow::AddEnterAsTabControl(UINT id) {
    if (!Holds(m_enterAsTabControls, id)) m_enterAsTabControls.push_back(id);
}

bool CToolWindow::IsEnterAsTabControl(UINT id) const {
    return m_enterAsTabEverywhere || Holds(m_enterAsTabControls, id);
}

void CToolWindow::CollectEnterAsTabControls() {
    for (const CWnd* control : GetChildren()) {
        bool stop = false;
        if (IsTextInputControl(control->GetDlgCtrlID(), &stop)) AddEnterAsTabControl(control->GetDlgCtrlID());
        if (stop) break;
    }
}
