#pragma once

#include "Win/Source/framework/combo_boxes/theme_combo_box.h"

// The themed combo boxes of frames and setups.

// Can show the picture of its first item in the closed field too.
class CFrameComboBox : public CThemeComboBox {
public:
    using CThemeComboBox::CThemeComboBox;

    void SetIconColumnForFirstItem(bool on);

protected:
    bool ShowIconColumnInField() const override { return m_iconColumnForFirstItem && GetCurSel() == 0; }

private:
    bool m_iconColumnForFirstItem = false;
};

// Lists setups under the captions of their groups ("<D!>=== name ==="), and commands that change the list.
class CSetupComboBox : public CFrameComboBox {
public:
    using CFrameComboBox::CFrameComboBox;

    bool IsSeparatorText(const CString& text, bool* asCaption = nullptr) const override;

    bool IsCreateItemSelected() const { return IsSelected("Create...", 41914); }
    bool IsSaveItemSelected() const { return IsSelected("Save", 46064); }
    bool IsDeleteItemSelected() const { return IsSelected("Delete...", 41915); }

private:
    bool IsSelected(const char* defaultText, std::int32_t stringId) const;
};

// Where it draws without its menu, it shows a separator as a greyed caption.
class COptimizeComboBox : public CThemeComboBox {
public:
    using CThemeComboBox::CThemeComboBox;

protected:
    void DrawSeparatorItem(const DRAWITEMSTRUCT& item) override { DrawDisabledItem(item); }
};
