/*
 * Chooses the operation by the box's class at run time, casting to the class that offers it:
 * themed, separator or extended. A dynamic_cast of null gives null, so one test covers both a
 * missing box and a box of another class.
 */
#include "Win/Source/framework/combo_boxes/combo_functions.h"

void ResetComboContent(CComboBox* combo) {
    if (auto* themed = dynamic_cast<CThemeComboBox*>(combo))
        themed->ResetContent();
    else if (combo)
        combo->ResetContent();
}

int AddComboString(CComboBox* combo, const char* text, int bitmapId) {
    if (auto* themed = dynamic_cast<CThemeComboBox*>(combo))
        return themed->AddStringWithBitmap(text, bitmapId);
    // CB_ERR is -1, so a missing box looks like a failed AddString.
    return combo ? combo->AddString(text) : CB_ERR;
}

bool EnableComboItem(int item, bool enable, CComboBox* combo, UINT flags) {
    auto* box = dynamic_cast<CSeparatorComboBox*>(combo);
    // SetItemEnabled takes a position, so ToPosition first translates `item` as the flags say.
    return box && box->SetItemEnabled(box->ToPosition(item, flags), enable);
}

bool DisableComboItem(int item, CComboBox* combo, UINT flags) {
    return EnableComboItem(item, false, combo, flags);
}

bool SelectFirstComboItem(CComboBox* combo) {
    auto* box = dynamic_cast<CSeparatorComboBox*>(combo);
    // For an empty separator box SelectNearest reports success, so true doesn't prove that an item
    // is selected.
    return box && box->SelectFirst();
}

bool SelectLastComboItem(CComboBox* combo) {
    auto* box = dynamic_cast<CSeparatorComboBox*>(combo);
    return box && box->SelectLast();
}

bool SelectNextComboItem(CComboBox* combo) {
    auto* box = dynamic_cast<CSeparatorComboBox*>(combo);
    return box && box->SelectNext();
}

bool SelectPreviousComboItem(CComboBox* combo) {
    auto* box = dynamic_cast<CSeparatorComboBox*>(combo);
    return box && box->SelectPrevious();
}

int GetComboDroppedWidth(CComboBox* combo, CDC* dc) {
    auto* box = dynamic_cast<CExComboBox*>(combo);
    return box ? box->CalcDroppedWidth(dc) : 0;
}

bool SetComboMenuItemData(CComboBox* combo, int item, int value, UINT flags) {
    auto* themed = dynamic_cast<CThemeComboBox*>(combo);
    return themed && themed->SetItemValue(item, value, flags);
}

int GetComboMenuItemData(const CComboBox* combo, int item, UINT flags) {
    const auto* themed = dynamic_cast<const CThemeComboBox*>(combo);
    // SetComboMenuItemData accepts -1 as a value too, so this result alone doesn't prove that the
    // box isn't themed.
    return themed ? themed->GetItemValue(item, flags) : -1;
}
