/*
 * Binds dialog controls to settings through three closures per field. Load copies the setting into
 * a buffer, exchange moves the buffer to or from the control, and store writes it back if it
 * differs from what was loaded. StoreFields reads the buffers and not the controls, so a saving
 * DoDataExchange has to come before it. LoadFields likewise leaves the controls as they are until
 * the next exchange.
 */
#include "Win/Source/setups/forms/field_page.h"

#include <algorithm>
#include <utility>

#include "Win/Cross/Source/colour/icm_color_manager.h"
#include "Win/Cross/Source/colour/missing_profile.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/shell/app.h"
#include "platform/window/controls/combo_box.h"
#include "platform/window/controls/scroll_bar.h"
#include "platform/window/dialogs/data_exchange.h"

namespace {

// The control must be represented by a CComboBox object; for another class the reference cast
// throws std::bad_cast.
CComboBox& GetCombo(CDataExchange* exchange, UINT id) {
    return dynamic_cast<CComboBox&>(*exchange->PrepareCtrl(id));
}

// Stored names may lack their extension.
int FindProfile(const CComboBox& combo, const std::string& name) {
    // The name as it stands is tried first, so "A" looks for "A", then "A.icm", then "A.icc".
    for (const char* extension : {"", ".icm", ".icc"}) {
        if (const int item = combo.FindStringExact(-1, (name + extension).c_str()); item != CB_ERR)
            return item;
    }
    return CB_ERR;
}

CString DescribeProfile(const std::string& name) {
    return DescribeProfile(name, *GetApp()->GetColorManager());
}

void ShowProfiles(CComboBox& combo, ProfileListKind kind, const std::vector<ProfilePlaceholder>& placeholders,
                  const std::string& name) {
    combo.ResetContent();
    // Placeholders come first so that their position in the box equals their index in the vector.
    // The search below and the saving branch of BindProfile both rely on that.
    for (const ProfilePlaceholder& placeholder : placeholders)
        combo.AddString(placeholder.text);
    FillProfileComboBox(&combo, kind, false, false);

    const auto placeholder = std::ranges::find(placeholders, name, &ProfilePlaceholder::name);
    int item = placeholder != placeholders.end() ? static_cast<int>(placeholder - placeholders.begin())
                                                 : FindProfile(combo, name);
    // One that the list doesn't offer stays chosen until the user takes another one: a picture's own profile,
    // or one that cannot be used.
    if (item == CB_ERR && !name.empty()) item = combo.AddString(DescribeProfile(name));
    // For an empty name that matches nothing, item is still CB_ERR and the box stays without a
    // selection.
    combo.SetCurSel(item);
}

}  // namespace

CString GetChoiceText(const Choices& choices, int value) {
    const auto choice = std::ranges::find(choices, value, &Choice::value);
    return choice == choices.end() ? CString() : choice->text;
}

void CFieldPage::LoadFields() {
    for (const Field& field : m_fields)
        field.load();
}

bool CFieldPage::StoreFields() {
    bool changed = false;
    // The |= calls store for every field; a short-circuiting || would skip those after the first
    // change.
    for (const Field& field : m_fields)
        changed |= field.store();
    return changed;
}

void CFieldPage::DoDataExchange(CDataExchange* exchange) {
    CPropertyPage::DoDataExchange(exchange);
    for (const Field& field : m_fields)
        field.exchange(exchange);
    // Comes after the exchange, since the numbers are read from the slider positions that it may
    // have just set.
    ShowSliderPositions();
}

void CFieldPage::OnHScroll(UINT code, UINT position, CWnd* bar) {
    CPropertyPage::OnHScroll(code, position, bar);
    ShowSliderPositions();
}

void CFieldPage::ShowSliderPositions() {
    for (const UINT slider : m_sliders)
        DlgItemSetInt(this, slider + 1, DlgItemGetSliderPos(this, slider));
}

// --- Binding ---

template <class Value>
void CFieldPage::Bind(Setting<Value> setting, std::function<void(CDataExchange*, Value&)> exchange) {
    struct Values {
        Value loaded{};
        Value entered{};
    };
    // The closures are copied around, so they share one Values through the pointer. With copies of
    // their own, store would not see what exchange has entered.
    const auto values = std::make_shared<Values>();
    const auto load = [=] { values->loaded = values->entered = setting.get(); };
    const auto store = [=] {
        // Makes the entered value the new loaded one and compares it with the former. With 3
        // loaded and 5 entered, 5 is set and the result is true; a second call compares 5 with 5
        // and does nothing.
        if (std::exchange(values->loaded, values->entered) == values->entered) return false;
        setting.set(values->entered);
        return true;
    };
    m_fields.push_back({load, [=](CDataExchange* data) { exchange(data, values->entered); }, store});
    // Calls the getter at once, so a setting must be readable when it is bound.
    load();
}

void CFieldPage::BindCheck(UINT id, Setting<int> setting) {
    Bind<int>(std::move(setting),
              [id](CDataExchange* exchange, int& value) { DDX_Check(exchange, id, value); });
}

// A stored number outside the range may stay as it is.
void CFieldPage::BindNumber(UINT id, int lowest, int highest, Setting<int> setting) {
    Bind<int>(std::move(setting), [=](CDataExchange* exchange, int& value) {
        int typed = value;
        DDX_Text(exchange, id, typed);
        // Only a number that differs from the buffer is checked. With a range of 0 to 100 and a
        // stored 120, leaving 120 passes, while typing 130 is checked.
        if (typed != value) DDV_MinMaxInt(exchange, typed, lowest, highest);
        value = typed;
    });
}

void CFieldPage::BindSlider(UINT id, int highest, Setting<int> setting) {
    m_sliders.push_back(id);
    Bind<int>(std::move(setting), [=](CDataExchange* exchange, int& value) {
        // The range must be set before the position and must reach the stored value. With highest
        // 100 and value 130 it becomes 0 to 130; otherwise the slider would stop at 100 and saving
        // would change the setting unasked.
        if (!exchange->m_bSaveAndValidate)
            dynamic_cast<CSliderCtrl&>(*exchange->PrepareCtrl(id)).SetRange(0, std::max(highest, value));
        DDX_Slider(exchange, id, value);
    });
}

void CFieldPage::BindChoice(UINT id, Choices choices, Setting<int> setting) {
    Bind<int>(std::move(setting), [id, choices = std::move(choices)](CDataExchange* exchange, int& value) {
        CComboBox& combo = GetCombo(exchange, id);
        if (exchange->m_bSaveAndValidate) {
            // Box positions serve as indexes into choices, so the combo box must not sort its
            // items. Without a selection the value is kept.
            if (combo.GetCurSel() != CB_ERR) value = choices.at(combo.GetCurSel()).value;
            return;
        }
        combo.ResetContent();
        for (const Choice& choice : choices)
            combo.AddString(choice.text);
        // A value that is not among the choices gives the index after the last item, which selects
        // nothing, so saving leaves that value alone.
        combo.SetCurSel(
            static_cast<int>(std::ranges::find(choices, value, &Choice::value) - choices.begin()));
    });
}

void CFieldPage::BindIndex(UINT id, Setting<int> setting) {
    Bind<int>(std::move(setting), [id](CDataExchange* exchange, int& value) {
        int item = value;
        DDX_CBIndex(exchange, id, item);
        if (item != CB_ERR) value = item;
    });
}

void CFieldPage::BindText(UINT id, Setting<std::string> setting) {
    Bind<std::string>(std::move(setting),
                      [id](CDataExchange* exchange, std::string& value) { DDX_Text(exchange, id, value); });
}

void CFieldPage::BindProfile(UINT id, ProfileListKind kind,
                             std::function<std::vector<ProfilePlaceholder>()> getPlaceholders,
                             Setting<std::string> setting) {
    Bind<std::string>(std::move(setting), [=](CDataExchange* exchange, std::string& name) {
        CComboBox& combo = GetCombo(exchange, id);
        // Fetched again on saving, where the selected index is applied to it, so the entries must
        // be the same and in the same order as when the box was filled.
        const std::vector<ProfilePlaceholder> placeholders = getPlaceholders();
        if (!exchange->m_bSaveAndValidate) return ShowProfiles(combo, kind, placeholders, name);

        const int item = combo.GetCurSel();
        if (item == CB_ERR) return;
        const CString text = combo.GetLBText(item);
        // Beyond the placeholders, the name is replaced only if another entry was picked. A stored
        // "A" shown as "A.icm" stays "A", and the descriptive text that ShowProfiles adds for an
        // unlisted profile is not stored as a name.
        if (item < std::ssize(placeholders))
            name = placeholders[item].name;
        else if (item != FindProfile(combo, name) && text != DescribeProfile(name))
            name = text.String();
    });
}
