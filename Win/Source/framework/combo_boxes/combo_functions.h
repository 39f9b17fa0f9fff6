#pragma once

#include "Win/Source/framework/combo_boxes/theme_combo_box.h"

// For code that fills any combo box: each function uses the themed box's own operation where there is one.
// What a plain box or null can't do returns false, -1 or 0. `item` is a position with MF_BYPOSITION,
// otherwise a value.

void ResetComboContent(CComboBox* combo);
// Only a themed box shows the picture.
int AddComboString(CComboBox* combo, const char* text, int bitmapId = -1);

bool EnableComboItem(int item, bool enable, CComboBox* combo, UINT flags = MF_BYPOSITION);
bool DisableComboItem(int item, CComboBox* combo, UINT flags = MF_BYPOSITION);

bool SelectFirstComboItem(CComboBox* combo);
bool SelectLastComboItem(CComboBox* combo);
bool SelectNextComboItem(CComboBox* combo);
bool SelectPreviousComboItem(CComboBox* combo);

int GetComboDroppedWidth(CComboBox* combo, CDC* dc);
bool SetComboMenuItemData(CComboBox* combo, int item, int value, UINT flags = MF_BYPOSITION);
int GetComboMenuItemData(const CComboBox* combo, int item, UINT flags = MF_BYPOSITION);
