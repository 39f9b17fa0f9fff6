/*
 * Carries what the adjustment tool windows share: access to the image's correction, the switch of
 * each settings group, and the choice between updating the preview and only recording a change. A
 * preset panel reports its switch by message; the new state goes into the correction first and
 * then to OnGroupSwitched, which derived windows can override. Edit notifications pass through
 * OnCommand, which wraps typed changes for the preview before the message map sees them. Tools
 * installed here end when the window is hidden.
 */
#include "Win/Source/tools/adjustment_window.h"

#include <numeric>

#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/tools/presets/reload_tools.h"
#include "Win/Source/tools/tool_handler.h"
#include "engine/foundation/application/application_services.h"
#include "engine/imagemodel/image_correction.h"
#include "platform/window/controls/edit.h"
#include "platform/window/controls/notifications.h"

// The enum in the header repeats this number, and the build stops if the two drift apart.
static_assert(kUpdateAndWait == CPreview::kUpdateAndWait);

namespace {

struct GroupSwitch {
    bool (CImageCorrection::*get)() const;
    void (CImageCorrection::*set)(bool);
};

// The group's value is the index, so the rows must follow the order of CorrectionGroup. A missing
// row would leave null member pointers that are then called.
constexpr GroupSwitch kSwitches[kGroupCount] = {
    {&CImageCorrection::GetApplySliders, &CImageCorrection::SetApplySliders},
    {&CImageCorrection::GetApplyCurves, &CImageCorrection::SetApplyCurves},
    {&CImageCorrection::GetApplyHistogram, &CImageCorrection::SetApplyHistogram},
    {&CImageCorrection::GetApplyCC, &CImageCorrection::SetApplyCC},
    {&CImageCorrection::GetApplyUSM, &CImageCorrection::SetApplyUSM},
    {&CImageCorrection::GetApplyDust, &CImageCorrection::SetApplyDust},
    {&CImageCorrection::GetApplyCNFilter, &CImageCorrection::SetApplyCNFilter},
};

}  // namespace

bool IsGroupApplied(const CImageCorrection& correction, CorrectionGroup group) {
    return (correction.*kSwitches[group].get)();
}

void SetGroupApplied(CImageCorrection& correction, CorrectionGroup group, bool applied) {
    (correction.*kSwitches[group].set)(applied);
}

// Entry i holds i, so looking a level up gives the same level back.
LevelTable MakeIdentityTable() {
    LevelTable table;
    std::iota(table.begin(), table.end(), std::uint8_t{0});
    return table;
}

// The correction is bound by reference: edits change the image's own object, which must exist now
// and outlive this window.
CAdjustmentWindow::CAdjustmentWindow(CToolManager* tools, CPreview* preview, ToolKind kind)
    : CToolWindow(tools, preview, kind), m_correction(*GetImageCorrection()) {}

// Defined here because the header only declares CReloadTools, and destroying the panels needs the
// complete type.
CAdjustmentWindow::~CAdjustmentWindow() = default;

const MessageMap& CAdjustmentWindow::GetMessageMap() const {
    static const MessageMap map(CToolWindow::GetMessageMap(),
                                {On::Message(kMessagePresetToggled, &CAdjustmentWindow::OnPresetToggled)});
    return map;
}

// A change to a group that is switched off cannot be seen, so it is recorded without a new
// preview.
void CAdjustmentWindow::UpdatePreviewFor(CorrectionGroup group, PreviewUpdate code) {
    if (IsGroupApplied(m_correction, group))
        UpdatePreview(code);
    else
        GetPreview()->RecordChange();
}

void CAdjustmentWindow::BeginRealTimeFeedback() {
    GetPreview()->CaptureDisplayGammaRamp();
}

void CAdjustmentWindow::ShowRealTimeFeedback(CorrectionGroup group, const LevelTables& tables) {
    if (IsGroupApplied(m_correction, group) && GetPreview()->HasImage())
        GetPreview()->ApplyRealTimeLUT(tables.red, tables.green, tables.blue);
}

void CAdjustmentWindow::OnImageChanged() {
    for (const auto& [group, panel] : m_panels)
        panel->ShowButtonState(IsGroupApplied(m_correction, group));
    CToolWindow::OnImageChanged();
}

// The place's rectangle must be read before the place is destroyed. It comes in screen coordinates
// and is converted to this window's. Once the panel has taken over the number, GetDlgItem finds
// the panel under it.
void CAdjustmentWindow::AddPresetPanel(UINT placeId, CorrectionGroup group) {
    CWnd& place = *GetDlgItem(placeId);
    CRect rect = place.GetWindowRect();
    ScreenToClient(&rect);
    place.DestroyWindow();
    CReloadTools& panel = *(m_panels[group] = std::make_unique<CReloadTools>());
    panel.CreateInToolWindow(rect, *this, IsGroupApplied(m_correction, group), group);
    panel.SetDlgCtrlID(placeId);
    AddPresetBehavior(&panel);
}

void CAdjustmentWindow::OnPresetToggled(WPARAM sender, LPARAM on) {
    if (IsAppQuitting()) return;
    for (const auto& [group, panel] : m_panels) {
        // Skips other panels, and also a message that brings the state the correction already has,
        // so that nothing is updated twice.
        if (panel.get() != FromParameter<CWnd>(sender) || (on != 0) == IsGroupApplied(m_correction, group))
            continue;
        SetGroupApplied(EditCorrection(), group, on != 0);
        return OnGroupSwitched(group);
    }
}

bool CAdjustmentWindow::OnCommand(WPARAM wParam, LPARAM lParam) {
    const UINT code = HIWORD(wParam);
    // Entering a field opens a new typed step; the notification then still goes on to the base
    // class.
    if (code == EN_SETFOCUS && !IsAppQuitting()) GetPreview()->BeginTypedStep();
    // EN_CHANGE also comes when code sets a field's text. Only a change in the field that has the
    // focus counts as typed.
    const bool isTyped = code == EN_CHANGE && GetDlgItem(LOWORD(wParam)) == GetFocus();
    if (!isTyped || IsAppQuitting()) return CToolWindow::OnCommand(wParam, lParam);
    bool handled = false;
    // The result comes back through the captured variable and stays false if the callback is not
    // run.
    GetPreview()->RunTypedChange([&] { handled = CToolWindow::OnCommand(wParam, lParam); });
    return handled;
}

CAdjustmentWindow* CAdjustmentWindow::FindTyped() {
    // The cast gives null both without a focus and when the focus is in something other than an
    // edit field.
    const auto* field = dynamic_cast<CEdit*>(CWnd::GetFocus());
    return field ? dynamic_cast<CAdjustmentWindow*>(field->GetParent()) : nullptr;
}

void CAdjustmentWindow::InstallTool(Tool tool, std::unique_ptr<CToolHandler> handler) {
    GetToolManager()->SetHandler(tool, std::move(handler));
    m_tools.push_back(tool);
}

void CAdjustmentWindow::OnShowWindow(bool show, UINT status) {
    CToolWindow::OnShowWindow(show, status);
    if (show) return;
    // A window can own several tools; LeaveTool acts only on the active one, so a tool of another
    // window goes on.
    for (const Tool tool : m_tools)
        LeaveTool(tool);
}

void CAdjustmentWindow::LeaveTool(Tool tool) {
    if (!IsAppQuitting() && GetToolManager()->GetActiveTool() == tool)
        GetToolManager()->SelectTool(Tool::Crop);
}

bool CAdjustmentWindow::IsMinusSign(const MSG& message) {
    // Compares virtual key codes, so it suits key-down messages and not WM_CHAR, where the value
    // of VK_SUBTRACT, 109, is the letter m.
    return (message.wParam == VK_SUBTRACT || message.wParam == VK_OEM_MINUS) && !IsControlKeyDown();
}
