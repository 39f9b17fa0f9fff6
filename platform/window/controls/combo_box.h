// A field with a list that drops down: chosen from (CBS_DROPDOWNLIST) or typed into as well (CBS_DROPDOWN).
#pragma once

#include "platform/window/window.h"

constexpr int CB_ERR = -1;
constexpr int CB_ERRSPACE = -2;

class CComboBox : public CWnd {
public:
    using CWnd::Create;
    bool Create(std::uint32_t style, const CRect& rect, CWnd* parent, UINT id);

    // Each returns the item's index.
    int AddString(const char* text);
    int InsertString(int index, const char* text);  // at the end with -1
    int DeleteString(int index);                    // returns how many are left
    void ResetContent();
    int GetCount() const;

    // -1 when nothing is selected; setting -1 or a wrong index removes the selection and returns CB_ERR.
    int GetCurSel() const;
    int SetCurSel(int index);
    CString GetLBText(int index) const;
    void GetLBText(int index, CString& text) const { text = GetLBText(index); }

    // Without regard to case. The search begins after an item and goes round; -1 starts at the first.
    int FindString(int startAfter, const char* prefix) const;
    int FindStringExact(int startAfter, const char* text) const;

    std::uintptr_t GetItemData(int index) const;
    int SetItemData(int index, std::uintptr_t data);
    // In the open list the user's keys pass over such an item, and a click on it does nothing.
    void SetItemSelectable(int index, bool selectable);

    void ShowDropDown(bool show = true);
    bool GetDroppedState() const;
    int GetDroppedWidth() const;
    // The list is never narrower than the field.
    void SetDroppedWidth(int width);
    // -1 is the field itself.
    void SetItemHeight(int index, int height);

    // The field of a combo box that can be typed into; positions as with CEdit.
    bool SetEditSel(int start, int end);
    void GetEditSel(int& start, int& end) const;

    // For combo boxes with an owner-drawn style, unless the parent does it. `item` -1 is the empty field.
    virtual void DrawItem(DRAWITEMSTRUCT* item) { m_drawsItself = false; }
    virtual void MeasureItem(MEASUREITEMSTRUCT* item) { m_drawsItself = false; }

protected:
    bool OnChildNotify(UINT message, WPARAM wParam, LPARAM lParam, LRESULT* result) override;

private:
    bool m_drawsItself = true;  // no longer when the functions above are not overridden
};
