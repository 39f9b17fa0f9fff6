#pragma once

class CComboBox;
class CSetupHandler;

// Appends the setups, each with its id as the item's value, and the headers of their groups as disabled
// items. Returns the number of items in the box; 0 without a box or a list.
int FillSetupComboBox(CComboBox* combo, CSetupHandler* setups, bool clear);

// Whether the id names one of the settings that came with the current capture.
constexpr bool IsExtendedSetupId(int id) {
    return id > 500;
}
