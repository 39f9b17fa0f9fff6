/*
 * Fills a combo box from the setup list in list order; a number without an item leaves no row, so
 * rows are addressed by the index that AddComboString returned.
 */
#include "Win/Source/shell/setup_list.h"

#include "Win/Source/framework/combo_boxes/combo_functions.h"
#include "engine/imagemodel/setups/setup_handler.h"

int FillSetupComboBox(CComboBox* combo, CSetupHandler* setups, bool clear) {
    if (!combo || !setups) return 0;
    if (clear) ResetComboContent(combo);
    for (std::int32_t number = 1; number <= setups->GetItemCount(); ++number) {
        const std::optional<SetupItem> item = setups->GetItem(number);
        if (!item) continue;
        const int index = AddComboString(combo, item->name.c_str());
        if (item->isHeader) DisableComboItem(index, combo);
        SetComboMenuItemData(combo, index, item->id);
    }
    // Rows from before count too when nothing was cleared.
    return combo->GetCount();
}
