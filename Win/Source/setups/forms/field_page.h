// A page of a sheet whose controls are bound to settings. It holds what the user enters until StoreFields is
// called, and then writes only the values that were changed. The sheet owns it.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "Win/Source/framework/combo_boxes/profile_lists.h"
#include "platform/window/dialogs/property_sheet.h"

class CDataExchange;

template <class Value>
struct Setting {
    std::function<Value()> get;
    std::function<void(const Value&)> set;
};

// A number, switch or enumeration of a record, which must outlive the page.
template <class Record, class Owner, class Stored>
Setting<int> SettingOf(Record& record, Stored (Owner::*get)() const, void (Owner::*set)(Stored)) {
    return {[&record, get] { return static_cast<int>((record.*get)()); },
            [&record, set](int value) { (record.*set)(static_cast<Stored>(value)); }};
}

template <class Stored>
Setting<int> SettingOf(Stored& variable) {
    return {[&variable] { return static_cast<int>(variable); },
            [&variable](int value) { variable = static_cast<Stored>(value); }};
}

struct Choice {
    CString text;
    int value = 0;
};
using Choices = std::vector<Choice>;

// Empty for a value that is not among them.
CString GetChoiceText(const Choices& choices, int value);

// An entry of a profile list that is no profile's file name.
struct ProfilePlaceholder {
    std::string name;
    CString text;
};

class CFieldPage : public CPropertyPage {
public:
    using CPropertyPage::CPropertyPage;

    // Drops what the user has entered.
    void LoadFields();
    // True when a setting has changed.
    virtual bool StoreFields();

protected:
    void BindCheck(UINT id, Setting<int> setting);
    void BindNumber(UINT id, int lowest, int highest, Setting<int> setting);
    // The number beside the slider is in control `id + 1`.
    void BindSlider(UINT id, int highest, Setting<int> setting);
    void BindChoice(UINT id, Choices choices, Setting<int> setting);
    // For a combo box that the page fills itself.
    void BindIndex(UINT id, Setting<int> setting);
    void BindText(UINT id, Setting<std::string> setting);
    // Offers the installed profiles after the placeholders. Both are looked up whenever the page is shown.
    void BindProfile(UINT id, ProfileListKind kind,
                     std::function<std::vector<ProfilePlaceholder>()> getPlaceholders,
                     Setting<std::string> setting);

    void DoDataExchange(CDataExchange* exchange) override;
    void OnHScroll(UINT code, UINT position, CWnd* bar) override;

private:
    struct Field {
        std::function<void()> load;
        std::function<void(CDataExchange*)> exchange;
        std::function<bool()> store;
    };

    template <class Value>
    void Bind(Setting<Value> setting, std::function<void(CDataExchange*, Value&)> exchange);
    void ShowSliderPositions();

    std::vector<Field> m_fields;
    std::vector<UINT> m_sliders;
};
