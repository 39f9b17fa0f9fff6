#pragma once

#include "Win/Source/framework/combo_boxes/separator_combo_box.h"
#include "platform/window/menus/bc_menu.h"

// The combo box of nearly all windows. Its list looks like the program's menus, with pictures and ticks: a
// menu that mirrors the items does the drawing, and holds a value for each of them.
//
// The functions of this class keep the mirror in step. Changes made through a plain CComboBox pointer rebuild
// it, which loses pictures, ticks and values; use combo_functions.h when the kind of box isn't known.
class CThemeComboBox : public CSeparatorComboBox {
public:
    explicit CThemeComboBox(const char* separatorText = kComboSeparator);

    // Rebuilds the mirror. An empty box is filled from the string table instead: from that number (or, for
    // -1, the one given before) up to the text "-1" or a gap.
    bool SyncMenu(std::int32_t firstStringId = -1);
    // Shows the string table's texts again, after a change of language. The items' own texts stay.
    void RelabelFromStringTable();

    // Both return the item's index, or CB_ERR. The picture is a bitmap or an icon; -1 for none.
    int AddString(const char* text) { return AddStringWithBitmap(text, -1); }
    int AddStringWithBitmap(const char* text, int bitmapId);
    bool SetItemBitmap(int resourceId, int index);
    // Only with MF_BYPOSITION.
    bool ReplaceItemText(int index, UINT flags, const CString& text);
    int DeleteItem(int index) override;
    virtual void ResetContent();

    // `item` is a position with MF_BYPOSITION, otherwise a value. A new item's value is its position.
    virtual bool SetItemValue(int item, int value, UINT flags = MF_BYPOSITION);
    virtual int GetItemValue(int item, UINT flags = MF_BYPOSITION) const;
    // With MF_CHECKED among the flags it sets the tick. Returns the former state, or -1.
    virtual int CheckItem(int item, UINT flags);
    bool IsItemChecked(int index) const;
    int ItemValueAt(int index) const override;
    int ItemPositionOf(int value) const override;

    int CalcDroppedWidth(CDC* dc) override;
    void DrawItem(DRAWITEMSTRUCT* item) override;
    void MeasureItem(MEASUREITEMSTRUCT* item) override;

protected:
    // Whether the closed field shows the item's picture too.
    virtual bool ShowIconColumnInField() const { return false; }
    int GetToolTipIndent() const override;
    bool ReplaceText(int index, const CString& text) override;

private:
    // Null when there is no such item.
    const CMenu::Item* FindMirrorItem(int index) const;
    void RebuildMenu() const;
    void KeepMenuInStep() const;
    void InsertMirrorItem(int index) const;
    void UpdateMirrorItem(int index, CString text) const;
    bool FillFromStringTable();

    // Follows the items also while they are only read.
    mutable BCMenu m_menu;
    // The item texts that the menu was made from.
    mutable std::vector<CString> m_mirroredTexts;
    std::int32_t m_firstStringId = -1;
};

// Rebuilds the mirror of a themed combo box at the end of a scope that changes it through plain calls. Does
// nothing with any other box.
class CSyncThemeComboBox {
public:
    explicit CSyncThemeComboBox(CComboBox* combo) : m_combo(dynamic_cast<CThemeComboBox*>(combo)) {}
    ~CSyncThemeComboBox() { Set(); }
    CSyncThemeComboBox(const CSyncThemeComboBox&) = delete;
    CSyncThemeComboBox& operator=(const CSyncThemeComboBox&) = delete;

    // Does it now too.
    void Set(std::int32_t firstStringId = -1) {
        if (m_combo) m_combo->SyncMenu(firstStringId);
    }

private:
    CThemeComboBox* const m_combo;
};
