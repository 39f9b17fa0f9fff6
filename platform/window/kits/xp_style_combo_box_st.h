// The combo box of the themed buttons kit. Every combo box has the theme's look here, so it only keeps the
// helper that its window shares with it.
#pragma once

#include "platform/window/controls/combo_box.h"
#include "platform/window/kits/button_st.h"

class CXPStyleComboBoxST : public CComboBox {
public:
    // Not owned.
    void SetThemeHelper(CThemeHelperST* helper) { m_helper = helper; }

private:
    CThemeHelperST* m_helper = nullptr;
};
