/*
 * Connects the tone settings and the gradation curves of the dialog with the image's correction
 * and the preview. A slider writes its value into its field, the field's change notification
 * stores it in the correction, and the preview follows. Between BeginSliderDrag and EndSliderDrag
 * the preview gets only quick level tables, and the full update comes at the end. m_refreshing
 * marks text that the window writes itself, so that it isn't taken for input. The curves are left
 * to m_editor, which gets its channel and the delete keys from here.
 */
#include "Win/Source/tools/gradation/gradation_window.h"

#include <cmath>
#include <utility>

#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/framework/windows/value_checks.h"
#include "common/scoped_value.h"
#include "engine/foundation/application/application_services.h"
#include "engine/imagemodel/image_correction.h"
#include "platform/window/controls/notifications.h"
#include "platform/window/desktop.h"

namespace {

// The fields' ids must follow one another in the order of Setting, since kFirstEdit plus a setting
// gives its field, and an id minus kFirstEdit gives the setting back.
enum Control : UINT {
    kEditor = 1001,
    kChannelCombo = 1003,
    // One for each setting.
    kFirstEdit = 1005,
    kLastEdit = 1008,
    kDisclosure = 1187,
    kCurveSection = 1188,
    kPicker = 1273,
    kThresholdLabel = 1844,
    kSliderPanel = 2040,
    kCurvePanel = 2041,
};

constexpr int kPickerCursor = 1272;
constexpr std::int32_t kFirstChannelName = 47083;

struct SliderRange {
    UINT slider;
    int low;
    int high;
    int stepsPerUnit;
};

// Indexed by Setting. The limits are in the setting's own unit, and a slider position is the value
// times stepsPerUnit: gamma runs from 10 to 40 on its slider, and 2.2 stands at 22.
constexpr SliderRange kRanges[] = {
    {1015, -50, 50, 1}, {1017, -50, 50, 1}, {1018, 1, 4, 10}, {1019, 0, 100, 1}};

// The cast to a reference throws if the parent is another kind of window, so these sliders must be
// direct children of the gradation window.
CGradationWindow& GetWindowOf(const CWnd& slider) {
    return dynamic_cast<CGradationWindow&>(*slider.GetParent());
}

bool DragsSlider(UINT key) {
    return key == VK_LEFT || key == VK_RIGHT;
}

}  // namespace

// ---- CGradationSliderCtrl. The drag begins first, since the press itself may move the knob.

void CGradationSliderCtrl::OnLButtonDown(UINT flags, CPoint point) {
    GetWindowOf(*this).BeginSliderDrag();
    CSliderCtrl::OnLButtonDown(flags, point);
}

void CGradationSliderCtrl::OnLButtonDblClk(UINT flags, CPoint point) {
    GetWindowOf(*this).BeginSliderDrag();
    CSliderCtrl::OnLButtonDblClk(flags, point);
}

void CGradationSliderCtrl::OnLButtonUp(UINT flags, CPoint point) {
    // The control handles the release first, so that a position it still reports belongs to the
    // drag.
    CSliderCtrl::OnLButtonUp(flags, point);
    GetWindowOf(*this).EndSliderDrag();
}

void CGradationSliderCtrl::OnKeyDown(UINT key, UINT repeatCount, UINT flags) {
    // A held key repeats this message, and BeginSliderDrag ignores the repeats until the key goes
    // up.
    if (DragsSlider(key)) GetWindowOf(*this).BeginSliderDrag();
    CSliderCtrl::OnKeyDown(key, repeatCount, flags);
}

void CGradationSliderCtrl::OnKeyUp(UINT key, UINT repeatCount, UINT flags) {
    CSliderCtrl::OnKeyUp(key, repeatCount, flags);
    if (DragsSlider(key)) GetWindowOf(*this).EndSliderDrag();
}

// The release of a held key would go to another window.
void CGradationSliderCtrl::OnKillFocus(CWnd* winner) {
    // With the mouse button down the drag goes on, and the release of the button ends it. If no
    // drag is running, EndSliderDrag does nothing.
    if (!IsAppQuitting() && !IsPrimaryButtonDown()) GetWindowOf(*this).EndSliderDrag();
    CSliderCtrl::OnKillFocus(winner);
}

// ---- CGradationWindow

const MessageMap& CGradationWindow::GetMessageMap() const {
    static const MessageMap map(
        CAdjustmentWindow::GetMessageMap(),
        {
            On::ControlRange(EN_CHANGE, kFirstEdit, kLastEdit, &CGradationWindow::OnEditChanged),
            On::ControlRange(EN_KILLFOCUS, kFirstEdit, kLastEdit, &CGradationWindow::OnEditLeft),
            On::Control(CBN_SELCHANGE, kChannelCombo, &CGradationWindow::OnChannelChanged),
            On::Clicked(kDisclosure, &CGradationWindow::OnDisclosure),
            On::Clicked(kPicker, &CGradationWindow::OnPicker),
        });
    return map;
}

// Attaches the controls before anything uses them: the picker's handler gets the button and the
// editor, and the closing OnImageChanged fills fields and sliders whose ranges must be set by
// then.
bool CGradationWindow::OnInitDialog() {
    const bool result = CAdjustmentWindow::OnInitDialog();
    for (UINT setting = 0; setting < kSettingCount; ++setting) {
        const SliderRange& range = kRanges[setting];
        m_sliders[setting].SubclassDlgItem(range.slider, this);
        m_sliders[setting].SetRange(range.low * range.stepsPerUnit, range.high * range.stepsPerUnit);
        m_edits[setting].SubclassDlgItem(kFirstEdit + setting, this);
        m_edits[setting].SetOwnerWindow(this);
    }
    m_disclosureButton.SubclassDlgItem(kDisclosure, this);
    m_channelCombo.SubclassDlgItem(kChannelCombo, this);
    m_channelCombo.SyncMenu(kFirstChannelName);
    // Entry 0 is the master curve, which is also the channel the editor starts with, so SetChannel
    // isn't needed here.
    m_channelCombo.SetCurSel(0);
    m_pickerButton.SubclassDlgItem(kPicker, this);
    m_editor.SubclassDlgItem(kEditor, this);
    InstallTool(Tool::GradationPicker,
                std::make_unique<CGradPickToolHandler>(GetPreview(), LoadCursor(kPickerCursor),
                                                       &m_pickerButton, m_editor));
    AddPresetPanel(kSliderPanel, kGroupTone);
    AddPresetPanel(kCurvePanel, kGroupGradations);
    for (const UINT id : {kRanges[kShadowDepth].slider, kFirstEdit + UINT{kShadowDepth}})
        AddTip(id, GetLocalizedString("Shadow depth - increases detail in dark areas", 43127));
    AddTip(kPicker, GetLocalizedString("Gradation point picker", 43126));
    OnImageChanged();
    return result;
}

void CGradationWindow::OnImageChanged() {
    // Setting a field's text sends EN_CHANGE at once. Without the flag, OnEditChanged would treat
    // the values of the newly shown image as typed ones.
    const ScopedValue refreshing(m_refreshing, true);
    for (const Setting setting : {kContrast, kBrightness, kGamma, kShadowDepth}) {
        ShowInEdit(setting, GetValue(setting));
        ShowOnSlider(setting);
    }
    const bool isLineArt = GetCorrection().GetMode() == kModeLineArt;
    // Line art has a threshold in place of curves, so the picker would have no curve to place a
    // point on.
    if (isLineArt) LeaveTool(Tool::GradationPicker);
    DlgItemShow(this, kThresholdLabel, isLineArt);
    DlgItemHide(this, kChannelCombo, isLineArt);
    DlgItemHide(this, kPicker, isLineArt);
    m_editor.Invalidate(false);
    CAdjustmentWindow::OnImageChanged();
}

// ---- Sliders and their fields. A slider writes its field, and the field the correction.

double CGradationWindow::GetValue(Setting setting) const {
    const CImageCorrection& correction = GetCorrection();
    if (setting == kContrast) return correction.GetContrast();
    if (setting == kBrightness) return correction.GetBrightness();
    return setting == kGamma ? correction.GetGamma() : correction.GetLightness();
}

void CGradationWindow::SetValue(Setting setting, double value) {
    CImageCorrection& correction = EditCorrection();
    // The casts cut off fractions, so 12.7 is stored as 12. The value must already lie within
    // kRanges, whose limits fit these narrow types.
    if (setting == kContrast) correction.SetContrast(static_cast<std::int8_t>(value));
    if (setting == kBrightness) correction.SetBrightness(static_cast<std::int8_t>(value));
    if (setting == kGamma) correction.SetGamma(static_cast<float>(value));
    if (setting == kShadowDepth) correction.SetLightness(static_cast<std::int16_t>(value));
}

void CGradationWindow::ShowInEdit(Setting setting, double value) {
    WindowFormatText(&m_edits[setting], setting == kGamma ? "%1.1f" : "%.0f", value);
}

void CGradationWindow::ShowOnSlider(Setting setting) {
    m_sliders[setting].SetPos(
        static_cast<int>(std::lround(GetValue(setting) * kRanges[setting].stepsPerUnit)));
}

void CGradationWindow::OnHScroll(UINT code, UINT position, CWnd* scrollBar) {
    for (const Setting setting : {kContrast, kBrightness, kGamma, kShadowDepth}) {
        // The 1.0 keeps the tenths of gamma: position 22 becomes 2.2, where whole numbers would
        // give 2. The new text then reaches the correction through OnEditChanged.
        if (scrollBar == &m_sliders[setting])
            ShowInEdit(setting, 1.0 * m_sliders[setting].GetPos() / kRanges[setting].stepsPerUnit);
    }
}

void CGradationWindow::OnEditChanged(UINT id) {
    if (m_refreshing) return;
    const auto setting = static_cast<Setting>(id - kFirstEdit);
    const std::optional<double> value =
        ReadFieldInRange(kRanges[setting].low, GetDlgItemText(id), kRanges[setting].high);
    // An entry that can't be used leaves the correction alone until OnEditLeft puts the old value
    // back. The tolerance is half of gamma's smallest step, so that rounding in the text or the
    // float doesn't count as a change.
    if (!value || std::abs(*value - GetValue(setting)) < 0.05) return;
    SetValue(setting, *value);
    ShowOnSlider(setting);
    if (m_dragging)
        ShowDraggedValue(setting);
    else
        UpdatePreviewFor(kGroupTone, setting == kShadowDepth ? kUpdateAfterTyping : kUpdateAtOnce);
}

void CGradationWindow::OnEditLeft(UINT id) {
    const auto setting = static_cast<Setting>(id - kFirstEdit);
    const CString typed = LeaveNumberField(id, kRanges[setting].low, kRanges[setting].high);
    // The typed text has been fetched by now, as CheckLeftField still needs it. The field then
    // shows what the correction really holds, which also replaces an entry that was not accepted.
    const ScopedValue refreshing(m_refreshing, true);
    ShowInEdit(setting, GetValue(setting));
    CheckLeftField(kRanges[setting].low, typed, kRanges[setting].high);
}

void CGradationWindow::BeginSliderDrag() {
    if (std::exchange(m_dragging, true)) return;
    BeginRealTimeFeedback();
    // The results are dropped, so the calls serve only their effect on the curves. They come here
    // because the correction still holds the values from before the drag.
    m_contrastCurve.GetLookupTable();
    m_gammaCurve.GetLookupTable();
}

void CGradationWindow::ShowDraggedValue(Setting setting) {
    // It works on whole pixels, which no table for each channel can show.
    if (setting == kShadowDepth) return;
    // Contrast and brightness share one curve. The cast gives both branches a common type, which
    // the two curve classes don't have by themselves.
    CBufferedCurve& curve = setting == kGamma ? static_cast<CBufferedCurve&>(m_gammaCurve) : m_contrastCurve;
    // The setting has just changed, so the table must be renewed before the delta table is built
    // from the curve. All three channels get the same one.
    curve.UpdateTable8();
    LevelTable change;
    curve.BuildDeltaTable(change.data(), false);
    ShowRealTimeFeedback(kGroupTone, {change, change, change});
}

void CGradationWindow::EndSliderDrag() {
    // Several events may end the same drag, such as a key release and a loss of focus. Only the
    // first one updates the preview.
    if (std::exchange(m_dragging, false)) UpdatePreviewFor(kGroupTone, kUpdateAtOnce);
}

// ---- The curves

void CGradationWindow::OnChannelChanged() {
    m_channelCombo.ValidateSelection();
    // The combo box gives -1 when nothing is selected, which falls back to the master curve.
    m_editor.SetChannel(std::max(m_channelCombo.GetCurSel(), 0));
}

void CGradationWindow::OnDisclosure() {
    SetExpanded(!m_disclosureButton.GetMode(), kCurveSection, kDisclosure);
}

void CGradationWindow::OnPicker() {
    GetToolManager()->SelectTool(Tool::GradationPicker);
}

// ---- Keys

bool CGradationWindow::HandleKeyDown(MSG* message) {
    // Contrast and brightness are the settings that go below zero. For a minus sign the answer is
    // false in their fields and true everywhere else, and the base class isn't asked.
    if (IsMinusSign(*message))
        return GetFocus() != &m_edits[kContrast] && GetFocus() != &m_edits[kBrightness];
    return CAdjustmentWindow::HandleKeyDown(message);
}

void CGradationWindow::OnKeyDown(UINT key, UINT repeatCount, UINT flags) {
    if (key == VK_BACK || key == VK_DELETE) return m_editor.DeleteSelectedPoint();
    CAdjustmentWindow::OnKeyDown(key, repeatCount, flags);
}
