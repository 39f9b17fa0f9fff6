/*
 * Edits six colour amounts for each hue and one saturation for the image, and shows a picked
 * colour before and after correction. ShowValues carries the correction into the controls; the
 * change handlers carry single fields back. The flag m_refreshing separates the two directions:
 * while it is set, a field's change notification is ignored. A change made with the mouse button
 * held updates the preview only on release, by way of m_updatePending. The colour swatch follows
 * at once in both cases.
 */
#include "Win/Source/tools/color_correction/color_correction_window.h"

#include <algorithm>
#include <utility>

#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/framework/windows/value_checks.h"
#include "common/scoped_value.h"
#include "engine/foundation/application/application_services.h"
#include "engine/imagemodel/image_correction.h"
#include "platform/window/controls/notifications.h"
#include "platform/window/desktop.h"

namespace {

enum Control : UINT {
    kHueCombo = 1046,
    kSaturationEdit = 1059,
    kPicker = 1080,
    kSaturationSlider = 1083,
    kCorrectedColor = 1084,
    kPresetPanel = 2040,
};

// R, G, B, C, M, Y.
constexpr UINT kEdits[] = {1048, 1049, 1051, 1053, 1055, 1057};
// Spin and edit with the same index form a pair, so both lists must keep the same order.
constexpr UINT kSpins[] = {1047, 1050, 1052, 1054, 1056, 1058};

constexpr int kLargestAmount = 500;
constexpr int kLargestSaturation = 100;
constexpr int kPickerCursor = 147;
constexpr std::int32_t kFirstHueName = 47023;

COLORREF ToScreenColor(const CToolHandler::Pixel& pixel) {
    // Dividing by 64 brings 0 to 16383 into 0 to 255; 8192 becomes 128. Larger values would not
    // fit into a byte.
    return RGB(pixel[0] >> 6, pixel[1] >> 6, pixel[2] >> 6);
}

}  // namespace

bool CColorCorrectionWindow::CSaturationSlider::OnMouseWheel(UINT flags, int delta, CPoint screen) {
    const bool result = CExSliderCtrl::OnMouseWheel(flags, delta, screen);
    // Comes after the base class has handled the wheel, so that the change is announced with the
    // slider in its new state.
    NotifyChange();
    return result;
}

const MessageMap& CColorCorrectionWindow::GetMessageMap() const {
    // The saturation field has a range of one for EN_KILLFOCUS, because OnEditLeft needs the
    // control's number to choose the limits.
    static const MessageMap map(
        CAdjustmentWindow::GetMessageMap(),
        {
            On::Control(CBN_SELCHANGE, kHueCombo, &CColorCorrectionWindow::OnHueChanged),
            On::ControlRange(EN_CHANGE, kEdits[0], kEdits[kAmountCount - 1],
                             &CColorCorrectionWindow::OnAmountChanged),
            On::Control(EN_CHANGE, kSaturationEdit, &CColorCorrectionWindow::OnSaturationChanged),
            On::ControlRange(EN_KILLFOCUS, kEdits[0], kEdits[kAmountCount - 1],
                             &CColorCorrectionWindow::OnEditLeft),
            On::ControlRange(EN_KILLFOCUS, kSaturationEdit, kSaturationEdit,
                             &CColorCorrectionWindow::OnEditLeft),
            On::Message(kMessageSpinReleased, &CColorCorrectionWindow::OnSpinReleased),
            On::Clicked(kPicker, &CColorCorrectionWindow::OnPicker),
        });
    return map;
}

bool CColorCorrectionWindow::OnInitDialog() {
    const bool result = CAdjustmentWindow::OnInitDialog();
    // Held to the end of the method: setting up the controls can raise EN_CHANGE, which would
    // otherwise write half-prepared fields into the correction.
    const ScopedValue refreshing(m_refreshing, true);
    m_hueCombo.SubclassDlgItem(kHueCombo, this);
    m_hueCombo.SyncMenu(kFirstHueName);
    m_hueCombo.SetCurSel(0);
    for (int amount = 0; amount < kAmountCount; ++amount) {
        m_edits[amount].SubclassDlgItem(kEdits[amount], this);
        m_edits[amount].SetOwnerWindow(this);
        m_spins[amount].SubclassDlgItem(kSpins[amount], this);
        m_spins[amount].SetRange(-kLargestAmount, kLargestAmount);
    }
    m_saturationEdit.SubclassDlgItem(kSaturationEdit, this);
    m_saturationEdit.SetOwnerWindow(this);
    m_saturationSlider.SubclassDlgItem(kSaturationSlider, this);
    m_saturationSlider.SetRange(-kLargestSaturation, kLargestSaturation);
    m_pickButton.SubclassDlgItem(kPicker, this);
    m_correctedColor.SubclassDlgItem(kCorrectedColor, this);
    InstallTool(Tool::ColorPicker, std::make_unique<CColorPickToolHandler>(
                                       GetPreview(), LoadCursor(kPickerCursor), &m_pickButton, *this));
    AddPresetPanel(kPresetPanel, kGroupColors);
    AddTip(kPicker, GetLocalizedString("Dominant color picker", 43129));
    AddTip(kCorrectedColor, GetLocalizedString("Corrected color", 43128));
    // Comes last, since it fills the fields and the panel's switch, which must all be attached by
    // now.
    OnImageChanged();
    return result;
}

// ---- From the correction to the controls

int CColorCorrectionWindow::GetEntry(int amount) const {
    // The amounts lie hue after hue, six to each: hue 2 with amount 3 is entry 15. No selection,
    // -1, counts as the first hue.
    return kAmountCount * std::max(m_hueCombo.GetCurSel(), 0) + amount;
}

void CColorCorrectionWindow::OnImageChanged() {
    ShowValues();
    CAdjustmentWindow::OnImageChanged();
}

void CColorCorrectionWindow::OnHueChanged() {
    m_hueCombo.ValidateSelection();
    ShowValues();
}

void CColorCorrectionWindow::ShowValues() {
    // Without the flag, each field set here would come back through its change handler as if the
    // user had edited it.
    const ScopedValue refreshing(m_refreshing, true);
    for (int amount = 0; amount < kAmountCount; ++amount)
        DlgItemSetInt(this, kEdits[amount], GetCorrection().GetColorCorr(GetEntry(amount)));
    DlgItemSetInt(this, kSaturationEdit, GetCorrection().GetSaturation());
    m_saturationSlider.SetPos(GetCorrection().GetSaturation());
    ShowCorrectedColor();
}

void CColorCorrectionWindow::ShowCorrectedColor() {
    // Until a colour is picked the swatch is left as it is.
    if (!m_pickedColor) return;
    CImageCorrection& correction = EditCorrection();
    // Prepared anew on each call, because callers come here right after changing the correction's
    // values.
    correction.PrepareColorCorrection();
    // Works on a copy, so m_pickedColor stays uncorrected and the next call does not correct it
    // twice.
    CToolHandler::Pixel corrected = *m_pickedColor;
    if (correction.HasColorCorrection())
        correction.ApplyColorCorrection(corrected.data(), 3, corrected.data());
    m_correctedColor.SetColor(ToScreenColor(corrected));
}

void CColorCorrectionWindow::SetPickedColor(const CToolHandler::Pixel& colour) {
    m_pickedColor = colour;
    m_pickButton.SetColor(ToScreenColor(colour));
    // Sectors count from 1 and combo items from 0. Selecting by code sends no CBN_SELCHANGE, so
    // the fields must be refilled explicitly.
    m_hueCombo.SetCurSel(CImageCorrection::GetHueSector(colour[0], colour[1], colour[2]) - 1);
    ShowValues();
}

// ---- From the controls to the correction

void CColorCorrectionWindow::OnAmountChanged(UINT id) {
    if (m_refreshing) return;
    // The position in kEdits is the amount: 1051 stands at index 2, which with hue 1 selected
    // gives entry 8. A number not in the list would yield 6, an entry of the next hue.
    const int entry = GetEntry(static_cast<int>(std::ranges::find(kEdits, id) - kEdits));
    const std::optional<double> value = ReadFieldInRange(-kLargestAmount, GetDlgItemText(id), kLargestAmount);
    // Text that is no number in range is left alone while typing goes on; OnEditLeft deals with
    // it. An unchanged value ends here, without an update.
    if (!value || static_cast<int>(*value) == GetCorrection().GetColorCorr(entry)) return;
    EditCorrection().SetColorCorr(entry, static_cast<std::int16_t>(*value));
    ShowCorrectedColor();
    // A held button means that a spin is being pressed, so the preview waits for OnSpinReleased.
    // Typed values update it directly.
    m_updatePending = IsPrimaryButtonDown();
    if (!m_updatePending) UpdatePreviewFor(kGroupColors, kUpdateAfterTyping);
}

void CColorCorrectionWindow::OnEditLeft(UINT id) {
    const int largest = id == kSaturationEdit ? kLargestSaturation : kLargestAmount;
    // The typed text is kept because ShowValues then overwrites the field with the correction's
    // value; the check afterwards still needs it.
    const CString typed = LeaveNumberField(id, -largest, largest);
    ShowValues();
    CheckLeftField(-largest, typed, largest);
}

LRESULT CColorCorrectionWindow::OnSpinReleased() {
    // Reading and clearing the flag in one step gives one update for each release, and none when
    // nothing changed.
    if (std::exchange(m_updatePending, false)) UpdatePreviewFor(kGroupColors, kUpdateAfterValue);
    return 1;
}

// Only the field follows the slider until it is let go.
void CColorCorrectionWindow::OnHScroll(UINT code, UINT position, CWnd* scrollBar) {
    if (scrollBar != &m_saturationSlider) return;
    // Keeps the field's EN_CHANGE from reaching the correction during the drag.
    const ScopedValue refreshing(m_refreshing, true);
    DlgItemSetInt(this, kSaturationEdit, m_saturationSlider.GetPos());
}

void CColorCorrectionWindow::OnSliderChanged(UINT sliderId) {
    // Reads the field and not the slider, so it relies on OnHScroll having copied the position
    // there.
    OnSaturationChanged();
}

void CColorCorrectionWindow::OnSaturationChanged() {
    const std::optional<double> typed =
        ReadFieldInRange(-kLargestSaturation, GetDlgItemText(kSaturationEdit), kLargestSaturation);
    if (m_refreshing || !typed) return;
    const auto value = static_cast<std::int16_t>(*typed);
    // Stops here when the value is already in the correction, so a repeated notification costs no
    // preview update.
    if (value == GetCorrection().GetSaturation()) return;
    EditCorrection().SetSaturation(value);
    // Brings the slider along when the value was typed.
    m_saturationSlider.SetPos(value);
    ShowCorrectedColor();
    UpdatePreviewFor(kGroupColors, kUpdateAfterTyping);
}

void CColorCorrectionWindow::OnGroupSwitched(CorrectionGroup group) {
    // The swatch is renewed with the switch's new state before the base class updates the preview.
    ShowCorrectedColor();
    CAdjustmentWindow::OnGroupSwitched(group);
}
