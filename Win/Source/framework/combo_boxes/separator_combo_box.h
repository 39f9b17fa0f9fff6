#pragma once

#include "Win/Source/framework/controls/truncation_tip.h"
#include "platform/window/controls/combo_box.h"
#include "platform/window/menus/menu.h"

// The text of an item that is a line, and the prefix of one that is greyed. Neither can be chosen.
constexpr char kComboSeparator[] = "<!-!>";
constexpr char kComboDisabledPrefix[] = "<D!>";

// A combo box whose list is as wide as its widest item, with a tip for a selection that doesn't fit.
class CExComboBox : public CWithTruncationTip<CComboBox> {
public:
    virtual int CalcDroppedWidth(CDC* dc);
    virtual void UpdateDroppedWidth();

protected:
    const MessageMap& GetMessageMap() const override;
    CString GetTextForToolTip() const override { return GetLBText(GetCurSel()); }
    virtual void OnDropDown() { UpdateDroppedWidth(); }

private:
    bool OnReflectedDropDown();
};

// Adds separators and disabled items. The user can still move onto them, so the owner calls
// ValidateSelection() first thing in its CBN_SELCHANGE handler.
class CSeparatorComboBox : public CExComboBox {
public:
    explicit CSeparatorComboBox(const char* separatorText = kComboSeparator)
        : m_separatorText(separatorText) {}

    // ---- Items

    // `asCaption` tells that the row shows its text instead of a line.
    virtual bool IsSeparatorText(const CString& text, bool* asCaption = nullptr) const;
    virtual bool IsDisabledText(const CString& text) const;
    virtual bool IsSeparatorItem(int index) const { return IsSeparatorText(GetLBText(index)); }
    bool IsSelectableItem(int index) const;

    // Each returns whether the item is in the wanted state now; false for a separator.
    virtual bool EnableItem(int index);
    virtual bool DisableItem(int index);
    virtual bool SetItemEnabled(int index, bool enable) {
        return enable ? EnableItem(index) : DisableItem(index);
    }
    // Returns how many are left, or CB_ERR.
    virtual int DeleteItem(int index) { return DeleteString(index); }

    // An item's value is its position here; CThemeComboBox keeps others. -1 when there is no such item.
    virtual int ItemValueAt(int index) const { return index; }
    virtual int ItemPositionOf(int value) const { return value; }
    // The argument is a position with MF_BYPOSITION, otherwise a value.
    int ToPosition(int item, UINT flags) const { return flags & MF_BYPOSITION ? item : ItemPositionOf(item); }
    int ToValue(int item, UINT flags) const { return flags & MF_BYPOSITION ? ItemValueAt(item) : item; }

    // ---- Selection

    int SetCurSel(int index);
    // Each selects the nearest item that can be chosen; false, and nothing changed, when there is none.
    virtual bool SelectFirst();
    virtual bool SelectLast();
    virtual bool SelectNext();
    virtual bool SelectPrevious();
    // Steps on from an item that can't be chosen, in the direction that the user moved. False when there is
    // nothing to step to and the former selection is back.
    bool ValidateSelection();
    // Both return false, with the last valid selection back, for an item that can't be chosen.
    bool RevertIfUnselectable(int index);
    bool CheckCurrentSelection() { return RevertIfUnselectable(GetCurSel()); }

    bool PreTranslateMessage(MSG* message) override;
    void DrawItem(DRAWITEMSTRUCT* item) override;
    void MeasureItem(MEASUREITEMSTRUCT* item) override;

protected:
    void PreSubclassWindow() override;
    void OnDropDown() override;
    void OnKeyUp(UINT key, UINT repeatCount, UINT flags) override;

    // A combo box that returns true gets OnArrowKeyAction when that key goes up.
    virtual bool HandlesUpKey() const { return false; }
    virtual bool HandlesDownKey() const { return false; }
    virtual void OnArrowKeyAction() {}

    // Keeps the item's place, data and selection.
    virtual bool ReplaceText(int index, const CString& text);
    // Without the prefix of a disabled item.
    CString GetDisplayText(int index) const;

    virtual void DrawPlainItem(const DRAWITEMSTRUCT& item);
    virtual void DrawDisabledItem(const DRAWITEMSTRUCT& item);
    virtual void DrawSeparatorItem(const DRAWITEMSTRUCT& item);

private:
    bool SelectNearest(int start, int step);
    void RememberSelection();
    void DrawItemText(const DRAWITEMSTRUCT& item, int textColour, int background);

    const CString m_separatorText;
    int m_lastValidSelection = 0;
};
