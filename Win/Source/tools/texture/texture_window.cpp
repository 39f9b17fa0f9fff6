/*
 * Edits the sharpening, colour noise and dust repair values of the image correction and keeps the
 * detail window and the preview in step. One table, indexed by Field, ties together the controls,
 * ranges and correction groups of the six fields. A value from an edit or spin goes through
 * Change, which writes it to the correction at once, and then Commit, which is put off while the
 * mouse button is down. In the other direction ShowValue copies values into the controls with
 * m_refreshing set, so that they are not taken for typing.
 */
#include "Win/Source/tools/texture/texture_window.h"

#include <algorithm>

#include "Win/Cross/Source/settings/ini_file.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/framework/windows/value_checks.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/tools/detail/detail_window.h"
#include "Win/Source/tools/presets/reload_tools.h"
#include "Win/Source/tools/tool_handler.h"
#include "common/scoped_value.h"
#include "engine/foundation/application/application_services.h"
#include "engine/imagemodel/image_correction.h"
#include "platform/window/controls/notifications.h"
#include "platform/window/desktop.h"

namespace {

enum Control : UINT {
    kRadiusSpin = 1034,
    kSharpeningDisclosure = 1686,
    kNoiseDisclosure = 1687,
    kRepairLabel = 1725,
    kNoiseLabel = 1726,
    kSharpeningLabel = 1727,
    kSharpeningPanel = 2040,
    kNoisePanel = 2041,
    kRepairPanel = 2042,
};

struct FieldInfo {
    UINT label;
    UINT edit;
    UINT spin;
    int low;
    int high;
    CorrectionGroup group;
    std::int32_t tipId;
    const char* tip;
};

// The order has to match Field and the array in GetValue: an entry is reached as kFields[field],
// and a field is found back from its entry's position. The radius bounds are whole units, for
// typed text, while its spin and the correction count tenths.
constexpr FieldInfo kFields[] = {
    {kSharpeningLabel, 1063, 1032, -200, 999, kGroupSharpening, 43131, "USM amount"},
    {63722, 1067, kRadiusSpin, 0, 5, kGroupSharpening, 43132, "USM radius"},
    {63721, 1065, 1098, 0, 245, kGroupSharpening, 43134, "USM grain limit"},
    {63720, 1064, 1099, 0, 245, kGroupSharpening, 43133, "USM dark limit"},
    {kNoiseLabel, 1729, 1730, 0, 50, kGroupColorNoise, 43140, "Color Noise Filter amount"},
    {kRepairLabel, 1724, 1723, 0, 80, kGroupDust, 43130,
     "Removes dust and scratches. The preview doesn't show it; the detail window and the saved picture do."},
};

// In tenths.
constexpr int kSmallestRadius = 1;
constexpr int kLargestRadius = 50;

constexpr const char* kIniSection = "USM";
constexpr const char* kSharpeningKey = "Disclosure0";
constexpr const char* kNoiseKey = "Disclosure1";

// With `resample` the views begin again before the repair filters.
void ReprocessDetail(bool resample) {
    if (TDetailWindow* detail = TDetailWindow::Get()) detail->ReprocessViews(resample);
}

void RedisplayDetail() {
    if (TDetailWindow* detail = TDetailWindow::Get()) detail->RedisplayViews();
}

}  // namespace

const MessageMap& CTextureWindow::GetMessageMap() const {
    // The range from 1063 to 1729 takes in the edits of all six fields, but also the ids of other
    // controls. The handlers therefore look the id up in kFields and ignore what is not there. A
    // new edit with an id outside the range would not be heard.
    static const MessageMap map(
        CAdjustmentWindow::GetMessageMap(),
        {
            On::ControlRange(EN_CHANGE, kFields[kAmount].edit, kFields[kColorNoise].edit,
                             &CTextureWindow::OnEditChanged),
            On::ControlRange(EN_KILLFOCUS, kFields[kAmount].edit, kFields[kColorNoise].edit,
                             &CTextureWindow::OnEditLeft),
            On::Notify(UDN_DELTAPOS, kRadiusSpin, &CTextureWindow::OnRadiusSpin),
            On::Message(kMessageSpinReleased, &CTextureWindow::OnSpinReleased),
            On::Clicked(kSharpeningDisclosure, &CTextureWindow::OnDisclosure),
        });
    return map;
}

bool CTextureWindow::OnInitDialog() {
    const bool result = CAdjustmentWindow::OnInitDialog();
    // The order matters: OnImageChanged comes last since it needs the panels, edits and spins, and
    // the groups must be registered before LoadGroupStates can open or close one.
    AddPresetPanel(kSharpeningPanel, kGroupSharpening);
    AddPresetPanel(kNoisePanel, kGroupColorNoise);
    AddPresetPanel(kRepairPanel, kGroupDust);
    AttachFields();
    AttachGroups();
    LoadGroupStates();
    OnImageChanged();
    return result;
}

void CTextureWindow::AttachFields() {
    // Setting up the spins may write to the edits. With this flag OnEditChanged ignores that, so
    // no starting value gets into the correction.
    const ScopedValue refreshing(m_refreshing, true);
    for (int field = 0; field < kFieldCount; ++field) {
        const FieldInfo& info = kFields[field];
        m_edits[field].SubclassDlgItem(info.edit, this);
        m_edits[field].SetOwnerWindow(this);
        m_spins[field].SubclassDlgItem(info.spin, this);
        if (field == kRadius)
            m_spins[field].SetRange(kSmallestRadius, kLargestRadius);
        else
            m_spins[field].SetRange(info.low, info.high);
        for (const UINT id : {info.label, info.edit, info.spin})
            AddTip(id, GetLocalizedString(info.tip, info.tipId));
    }
}

// ---- The sections that open and close

void CTextureWindow::AttachGroups() {
    m_disclosureButtons[0].SubclassDlgItem(kSharpeningDisclosure, this);
    m_disclosureButtons[1].SubclassDlgItem(kNoiseDisclosure, this);
    // As the template has them. The second stays open: its button is never shown.
    for (CDisclosureButton& button : m_disclosureButtons)
        button.SetMode(true);
    const auto amount = kFields[kAmount];
    // Registered first, so this is group 0, the index that LoadGroupStates and SaveGroupStates
    // use.
    m_disclosure.RegisterGroup(m_sharpeningGroup, this, "USM",
                               {kSharpeningDisclosure, kSharpeningLabel, kSharpeningPanel,
                                static_cast<int>(amount.edit), static_cast<int>(amount.spin)});
    m_disclosure.RegisterGroup(m_noiseGroup, this, "CN", {kNoiseDisclosure, kNoiseLabel, kNoisePanel});
    m_noiseGroup.AddSuppressed(kNoiseDisclosure);
    m_disclosure.CollectControls();
}

void CTextureWindow::LoadGroupStates() {
    LTCIniFile file(CPreferencesPC::GetUserLinksIniPath().String());
    // Closed when the file cannot be loaded or has no entry; only a stored 1 opens the section.
    m_disclosure.SetGroupExpanded(0, file.Load() && file.GetString(kIniSection, kSharpeningKey, "0") == "1");
}

void CTextureWindow::SaveGroupStates() {
    LTCIniFile file(CPreferencesPC::GetUserLinksIniPath().String());
    if (!file.Load()) return;
    file.SetInt(kIniSection, kSharpeningKey, m_disclosure.IsGroupExpanded(0));
    file.SetInt(kIniSection, kNoiseKey, 0);
}

void CTextureWindow::OnCancel() {
    LeaveTool(Tool::DetailPicker);
    CAdjustmentWindow::OnCancel();
}

void CTextureWindow::OnDestroy() {
    SaveGroupStates();
    CAdjustmentWindow::OnDestroy();
}

// ---- From the correction to the controls

int CTextureWindow::GetValue(Field field) const {
    const CImageCorrection& correction = GetCorrection();
    const int values[] = {correction.GetUSMAmount(),        correction.GetUSMRadius(),
                          correction.GetUSMNoiseLimit(),    correction.GetUSMDarkLimit(),
                          correction.GetColorNoiseRadius(), correction.GetDustLevel()};
    return values[field];
}

void CTextureWindow::ShowValue(Field field) {
    const ScopedValue refreshing(m_refreshing, true);
    if (field != kRadius) return DlgItemSetInt(this, kFields[field].edit, GetValue(field));
    // The correction holds tenths: 15 is shown as 1.5, while the spin stands at 15.
    WindowFormatText(&m_edits[field], "%1.1f", GetValue(field) * 0.1);
    m_spins[field].SetPos(GetValue(field));
}

void CTextureWindow::OnImageChanged() {
    const auto repairAsShown = [this] {
        return std::tuple(GetDlgItemText(kFields[kRepair].edit), GetPresetPanel(kGroupDust).GetButtonState(),
                          GetDlgItemText(kFields[kColorNoise].edit),
                          GetPresetPanel(kGroupColorNoise).GetButtonState());
    };
    // Taken from the controls, which still show the former image, because the correction may
    // already be the new one's. The comparison after the refresh tells whether the repair or the
    // noise filter looks different now.
    const auto formerRepair = repairAsShown();
    // The form is asked too, since a camera file's setting can arrive before the window is switched to it.
    if (!IsAvailable(kColorNoise) && GetValue(kColorNoise) != 0 && !GetPreviewWindow()->UseCameraSetups())
        SetValue(kColorNoise, 0);
    CAdjustmentWindow::OnImageChanged();
    for (int index = 0; index < kFieldCount; ++index) {
        const auto field = static_cast<Field>(index);
        ShowValue(field);
        if (!IsAvailable(field)) GetPresetPanel(kFields[field].group).ShowButtonState(false);
    }
    // Values still waiting for a spin's release belonged to the former image.
    m_deferred.reset();
    const bool repairChanged = repairAsShown() != formerRepair;
    // A change of repair or noise makes the views begin again before those filters. Otherwise they
    // are processed again only when sharpening is applied, and from a later stage.
    if (repairChanged || GetCorrection().GetApplyUSM()) ReprocessDetail(repairChanged);
}

// The correction is left alone: it may still be the former image's, or hold a file's own choice.
void CTextureWindow::SetAvailable(Field field, bool available) {
    const FieldInfo& info = kFields[field];
    m_unavailable[field] = !available;
    GetPresetPanel(info.group).ShowButtonState(available && IsGroupApplied(GetCorrection(), info.group));
    GetPresetPanel(info.group).EnablePanel(available);
    // The label is chosen from two, so this serves the repair and the colour noise, not the
    // sharpening fields.
    for (const UINT id : {info.edit, info.spin, UINT{field == kRepair ? kRepairLabel : kNoiseLabel}})
        DlgItemEnable(this, id, available);
}

bool CTextureWindow::IsPreviewImageAvailable() const {
    const CPreviewWindow* form = GetPreviewWindow();
    // Without a form the answer is yes. In camera mode an image counts only while the capture flow
    // says that it was just taken; a missing flow means no.
    if (!form) return true;
    if (!form->IsCameraMode()) return GetPreview()->HasImage();
    return form->GetCaptureFlow() && form->GetCaptureFlow()->IsImageJustTaken();
}

void CTextureWindow::OnCameraGainChanged() {
    if (TDetailWindow* detail = TDetailWindow::Get()) detail->RereadViews();
}

// ---- From the controls to the correction

void CTextureWindow::SetValue(Field field, int value) {
    // The casts check nothing, so callers have to bring values in range. The limits in kFields
    // fit: at most 245 and 80 for the bytes, and -200 to 999 for 16 bits.
    CImageCorrection& correction = EditCorrection();
    if (field == kAmount) correction.SetUSMAmount(static_cast<std::int16_t>(value));
    if (field == kRadius) correction.SetUSMRadius(static_cast<std::int16_t>(value));
    if (field == kGrainLimit) correction.SetUSMNoiseLimit(static_cast<std::uint8_t>(value));
    if (field == kDarkLimit) correction.SetUSMDarkLimit(static_cast<std::int16_t>(value));
    if (field == kColorNoise) correction.SetColorNoiseRadius(value);
    if (field == kRepair) correction.SetDustLevel(static_cast<std::uint8_t>(value));
}

void CTextureWindow::OnEditChanged(UINT id) {
    const FieldInfo* info = std::ranges::find(kFields, id, &FieldInfo::edit);
    if (m_refreshing || info == std::end(kFields)) return;
    const auto field = static_cast<Field>(info - kFields);
    const std::optional<double> typed = ReadFieldInRange(info->low, GetDlgItemText(id), info->high);
    // When no value can be read from the text, the last good one stays in the correction, and
    // OnEditLeft shows it again.
    if (!typed) return;
    if (field != kRadius) return Change(field, static_cast<int>(*typed));
    // A typed 2.5 becomes 25 tenths; 0.04 becomes 0 and is raised to 1.
    Change(field, std::max(static_cast<int>(*typed * 10), kSmallestRadius));
    // Only the spin follows. Rewriting the text here would disturb the typing.
    m_spins[field].SetPos(GetValue(field));
}

void CTextureWindow::OnEditLeft(UINT id) {
    const FieldInfo* info = std::ranges::find(kFields, id, &FieldInfo::edit);
    if (info == std::end(kFields)) return;
    // The text is fetched before ShowValue replaces it, because CheckLeftField is given what was
    // typed, not the value now shown.
    const CString typed = LeaveNumberField(id, info->low, info->high);
    ShowValue(static_cast<Field>(info - kFields));
    CheckLeftField(info->low, typed, info->high);
}

void CTextureWindow::OnRadiusSpin(NMHDR* notification) {
    // The notice comes before the spin moves, so the new value is reckoned from the correction: 49
    // and a step of 5 give 50, not 54.
    const int step = reinterpret_cast<const NMUPDOWN*>(notification)->iDelta;
    Change(kRadius, std::clamp(GetValue(kRadius) + step, kSmallestRadius, kLargestRadius));
    ShowValue(kRadius);
}

void CTextureWindow::Change(Field field, int value) {
    if (value == GetValue(field)) return;
    SetValue(field, value);
    // The repair takes too long to follow every step.
    if (field != kRepair && IsGroupApplied(GetCorrection(), kFields[field].group))
        ReprocessDetail(field == kColorNoise);
    // While the mouse button is down the field is only marked, and OnSpinReleased commits it, so
    // ten steps of a held spin cost one commit.
    if (IsPrimaryButtonDown())
        m_deferred.set(field);
    else
        Commit(field);
}

void CTextureWindow::Commit(Field field) {
    const CorrectionGroup group = kFields[field].group;
    if (group != kGroupDust) return UpdatePreviewFor(group, kUpdateAfterValue);
    // The preview doesn't show the repair.
    if (IsGroupApplied(GetCorrection(), group)) ReprocessDetail(true);
    // This group returns no earlier through UpdatePreviewFor, so the change is recorded directly,
    // even when the group is switched off.
    GetPreview()->RecordChange();
}

LRESULT CTextureWindow::OnSpinReleased(WPARAM spin) {
    for (int field = 0; field < kFieldCount; ++field) {
        if (FromParameter<CWnd>(spin) == &m_spins[field] && m_deferred[field])
            Commit(static_cast<Field>(field));
    }
    m_deferred.reset();
    return 1;
}

void CTextureWindow::OnGroupSwitched(CorrectionGroup group) {
    // Sharpening only needs the views displayed again, while noise and repair need them rebuilt
    // from before the repair filters.
    if (group == kGroupSharpening)
        RedisplayDetail();
    else
        ReprocessDetail(true);
    if (group == kGroupDust)
        GetPreview()->RecordChange();
    else
        UpdatePreview(kUpdateAtOnce);
}

bool CTextureWindow::HandleKeyDown(MSG* message) {
    // A minus sign is not passed to the base class. The answer is true in the radius field, whose
    // range begins at 0, and false elsewhere, as the amount may go down to -200.
    return IsMinusSign(*message) ? GetFocus() == &m_edits[kRadius]
                                 : CAdjustmentWindow::HandleKeyDown(message);
}
