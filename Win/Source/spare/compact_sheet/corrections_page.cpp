/*
 * Keeps three sliders, their edits and the image's correction in step, and shows changes in the
 * preview. A slider move writes its edit; the edit's EN_CHANGE leads to TakeValue, which checks
 * the value, stores it and sets the slider. The preview then gets a lookup table while contrast or
 * brightness is being adjusted, and otherwise a new rendering. UpdateFromCorrection goes the
 * opposite way, with m_updating set. For contrast and brightness, BeginCurveChange must come
 * before SetAdjusting(true).
 */
#include "Win/Source/spare/compact_sheet/corrections_page.h"

#include <algorithm>

#include "Win/Source/framework/controls/notifying_controls.h"
#include "Win/Source/framework/texts/text_functions.h"
#include "Win/Source/framework/windows/value_checks.h"
#include "Win/Source/framework/windows/window_functions.h"
#include "Win/Source/preview/controls/tool_buttons.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "common/scoped_value.h"
#include "engine/foundation/application/application_services.h"
#include "engine/imagemodel/curves/parametric_curves.h"
#include "engine/imagemodel/image_correction.h"
#include "platform/window/controls/notifications.h"

namespace {

using Index = CCorrectionsPage::Index;

constexpr UINT kTemplate = 450;
constexpr UINT kAuto = 1003;
constexpr UINT kHistogram = 2016;
constexpr UINT kRepair = 1062;
constexpr int kHistogramIcon = 156;

struct Row {
    Index index;
    UINT slider;
    UINT edit;
    int limit;
    std::int32_t tipId;
    const char* tip;
};

// Position(index) is the subscript here and in m_sliders and m_edits, so the rows must keep the
// order of Index. A limit counts both ways: 50 allows -50 to 50.
constexpr Row kRows[] = {
    {Index::Contrast, 1015, 1005, 50, 41883, "Sets the contrast of the current image."},
    {Index::Brightness, 1017, 1006, 50, 41884, "Sets the brighness of the current image."},
    {Index::Saturation, 1083, 1059, 100, 41885, "Sets the saturation of the current image."},
};

std::size_t Position(Index index) {
    return static_cast<std::size_t>(index);
}

int GetSetting(const CImageCorrection& correction, Index index) {
    return index == Index::Contrast     ? correction.GetContrast()
           : index == Index::Brightness ? correction.GetBrightness()
                                        : correction.GetSaturation();
}

// The casts lose nothing for values within the limits of kRows, which TakeValue checks first.
void SetSetting(CImageCorrection& correction, Index index, int value) {
    if (index == Index::Contrast) correction.SetContrast(static_cast<std::int8_t>(value));
    if (index == Index::Brightness) correction.SetBrightness(static_cast<std::int8_t>(value));
    if (index == Index::Saturation) correction.SetSaturation(static_cast<std::int16_t>(value));
}

// The curve is that of the correction at this moment. The callers make sure that there is a
// correction.
LevelTable GetContrastCurve() {
    LevelTable table;
    CContrastCurve(GetImageCorrection()).FillTable8(table.data());
    return table;
}

bool IsSideways(UINT key) {
    return key == VK_LEFT || key == VK_RIGHT;
}

}  // namespace

CCorrectionsPage::CCorrectionsPage() : CPropertyPage(kTemplate) {}

const MessageMap& CCorrectionsPage::GetMessageMap() const {
    static const MessageMap map(CPropertyPage::GetMessageMap(),
                                {
                                    On::Control(EN_CHANGE, kRows[0].edit, &CCorrectionsPage::OnEditChanged),
                                    On::Control(EN_CHANGE, kRows[1].edit, &CCorrectionsPage::OnEditChanged),
                                    On::Control(EN_CHANGE, kRows[2].edit, &CCorrectionsPage::OnEditChanged),
                                    On::Clicked(kAuto, &CCorrectionsPage::OnAuto),
                                    On::Clicked(kHistogram, &CCorrectionsPage::OnHistogram),
                                    On::Clicked(kRepair, &CCorrectionsPage::OnRepairSwitch),
                                    On::Message(kMessageSpinReleased, &CCorrectionsPage::OnSliderReleased),
                                });
    return map;
}

// Null before the page has its window, even when the form has such a control.
CWnd* CCorrectionsPage::FindControl(UINT id) const {
    if (!m_hWnd) return nullptr;
    CWnd* control = GetDlgItem(id);
    return control || !GetMainPreviewWindow() ? control : GetMainPreviewWindow()->GetDlgItem(id);
}

bool CCorrectionsPage::OnInitDialog() {
    CPropertyPage::OnInitDialog();
    m_toolTip.Create(this);
    for (const Row& row : kRows) {
        CFeedBackSliderCtrl& slider = m_sliders[Position(row.index)];
        slider.SetIndex(row.index);
        slider.SubclassDlgItem(row.slider, this);
        slider.SetRange(-row.limit, row.limit);
        m_edits[Position(row.index)].SubclassDlgItem(row.edit, this);
        for (const UINT id : {row.slider, row.edit})
            m_toolTip.AddWindowTool(FindControl(id), GetLocalizedString(row.tip, row.tipId));
    }
    m_histogramButton.SubclassDlgItem(kHistogram, this);
    m_histogramButton.SetIcon(kHistogramIcon);
    m_histogramButton.EnableWindow(CToolButtons::HasWindow(ToolButton::Histogram));
    m_toolTip.AddWindowTool(&m_histogramButton, GetLocalizedString("Histogram window", 501));
    m_toolTip.AddWindowTool(FindControl(kAuto),
                            GetLocalizedString("Auto highlight & shadow in histogram tool.", 41902));
    m_toolTip.AddWindowTool(FindControl(kRepair), GetLocalizedString("Toggle Mendora on/off.", 41886));
    UpdateFromCorrection();
    return true;
}

void CCorrectionsPage::UpdateFromCorrection() {
    const CImageCorrection* correction = GetImageCorrection();
    if (!m_hWnd || !correction || IsAppQuitting()) return;
    // Setting an edit's text sends EN_CHANGE at once, which comes back to TakeValue. The flag
    // makes it return there, so that showing the values neither stores nor renders anything.
    const ScopedValue updating(m_updating, true);
    for (const Row& row : kRows) {
        SetValue(row.index, GetSetting(*correction, row.index));
        m_sliders[Position(row.index)].SetPos(GetSetting(*correction, row.index));
    }
    CheckDlgButton(kRepair, correction->GetApplyDust());
}

// --- The three values ---

int CCorrectionsPage::GetValue(Index index) const {
    // A missing edit reads as 0, the same as a real value of 0.
    const CWnd* edit = FindControl(kRows[Position(index)].edit);
    return edit ? CStringToInt(edit->GetWindowText()) : 0;
}

// In an edit of this page the new text counts as typed: EN_CHANGE takes it to TakeValue, which
// stores it unless m_updating is set.
void CCorrectionsPage::SetValue(Index index, int value) {
    if (CWnd* edit = FindControl(kRows[Position(index)].edit)) edit->SetWindowText(IntToString(value));
}

void CCorrectionsPage::OnHScroll(UINT code, UINT position, CWnd* slider) {
    // Only the edit is written here; its EN_CHANGE does the rest. A control that is none of the
    // three goes to the base class alone.
    for (const CFeedBackSliderCtrl& own : m_sliders)
        if (&own == slider) SetValue(own.GetIndex(), own.GetPos());
    CPropertyPage::OnHScroll(code, position, slider);
}

void CCorrectionsPage::OnEditChanged(UINT id) {
    // The message map sends only the edits of kRows here, so the search finds a row.
    TakeValue(std::ranges::find(kRows, id, &Row::edit)->index);
}

void CCorrectionsPage::TakeValue(Index index) {
    CPreview* view = ::GetPreview();
    CImageCorrection* correction = GetImageCorrection();
    const int value = GetValue(index);
    // An unchanged value ends here, so a repeated notice costs no rendering.
    if (m_updating || !view || !correction || value == GetSetting(*correction, index)) return;
    const int limit = kRows[Position(index)].limit;
    // A contrast of 60 exceeds the limit of 50: it is not stored, and the controls go back to the
    // values of the correction.
    if (!CheckValueRange(value, -limit, limit)) return UpdateFromCorrection();

    SetSetting(*correction, index, value);
    m_sliders[Position(index)].SetPos(value);
    // No lookup table can show a change of saturation.
    m_updatePending = index == Index::Saturation && IsMouseButtonDown();
    // Rendering waits until the mouse button is up. For the slider, OnLButtonUp has it done;
    // otherwise OnSliderReleased does it while the change is still pending.
    if (m_updatePending) return;
    if (m_adjusting && index != Index::Saturation)
        ShowCurveChange();
    else
        view->UpdatePreview();
}

// --- Adjusting in real time ---

void CCorrectionsPage::SetAdjusting(bool adjusting) {
    // While this is set, contrast and brightness changes go through the lookup table instead of a
    // rendering.
    m_adjusting = adjusting;
    // Whoever ends an adjustment has the preview rendered.
    if (!adjusting) m_updatePending = false;
}

void CCorrectionsPage::BeginCurveChange(Index index) {
    // The index is not used, as one curve of the whole correction serves both values. That is why
    // OnSliderKeyDown can pass Contrast for whichever slider has the key.
    if (GetImageCorrection()) m_startCurve = GetContrastCurve();
}

// The picture shows the start curve already, so the table adds only the difference.
void CCorrectionsPage::ShowCurveChange() const {
    // If level 100 was 120 in the start curve and is 130 now, its entry becomes 130 + 100 - 120 =
    // 110. The sum can leave the range of a byte, so it is clamped before the cast. TakeValue has
    // checked that there is a preview.
    LevelTable table = GetContrastCurve();
    for (int level = 0; level < std::ssize(table); ++level)
        table[level] =
            static_cast<std::uint8_t>(std::clamp(table[level] + level - m_startCurve[level], 0, 255));
    ::GetPreview()->ApplyRealTimeLUT(table, table, table);
}

void CCorrectionsPage::OnSliderKeyDown(UINT key, UINT repeatCount, UINT flags) {
    // The slider has handled the key before this call, so its first step was rendered the ordinary
    // way and belongs to the start curve. A held key repeats; m_adjusting keeps the repeats from
    // taking a new start curve.
    if (!IsSideways(key) || m_adjusting || !::GetPreview()) return;
    ::GetPreview()->CaptureDisplayGammaRamp();
    BeginCurveChange(Index::Contrast);
    SetAdjusting(true);
}

void CCorrectionsPage::OnSliderKeyUp(UINT key, UINT repeatCount, UINT flags) {
    if (!IsSideways(key)) return;
    SetAdjusting(false);
    // Replaces the lookup table's approximation with a real rendering, now that the adjustment has
    // ended.
    if (CPreview* view = ::GetPreview()) view->UpdatePreview();
}

void CCorrectionsPage::OnSliderReleased() {
    // The mark is cleared before rendering, so one pending change is rendered once. After
    // SetAdjusting(false) there is nothing left to do here.
    if (std::exchange(m_updatePending, false) && ::GetPreview()) ::GetPreview()->UpdatePreview();
}

// --- The buttons ---

bool CCorrectionsPage::IsRepairOn() const {
    // The control may come from the form; one that is no button counts as off.
    const auto* box = dynamic_cast<const CButton*>(FindControl(kRepair));
    return box && box->GetCheck();
}

void CCorrectionsPage::SetRepair(bool on) {
    if (auto* box = dynamic_cast<CButton*>(FindControl(kRepair))) box->SetCheck(on);
    // Setting a check mark from code sends no BN_CLICKED, so the handler is called directly.
    OnRepairSwitch();
}

void CCorrectionsPage::OnRepairSwitch() {
    // The state is read from the box, so without one the correction stays as it is.
    if (!FindControl(kRepair) || !GetImageCorrection()) return;
    GetImageCorrection()->SetApplyDust(IsRepairOn());
    if (CPreview* view = ::GetPreview()) view->RecordChange();
}

void CCorrectionsPage::OnAuto() {
    if (CPreviewWindow* form = GetMainPreviewWindow()) form->OnAutoCorrections();
}

void CCorrectionsPage::OnHistogram() {
    CToolButtons::RunCommand(ToolButton::Histogram);
}
