// The extended list kit: a table with a check box in its first column and pictures in its header.
#pragma once

#include "platform/window/controls/list_control.h"

class CXListCtrl : public CListCtrl {
public:
    // The first call gives every row its box.
    bool SetCheckbox(int row, bool checked) {
        if (!(GetExtendedStyle() & LVS_EX_CHECKBOXES))
            SetExtendedStyle(GetExtendedStyle() | LVS_EX_CHECKBOXES);
        return SetCheck(row, checked);
    }
    bool GetCheckbox(int row) const { return GetCheck(row); }

    void SetHeaderImage(int column, const CImageList& images, int image) {
        SetColumnImage(column, images.GetIcon(image));
    }
};
