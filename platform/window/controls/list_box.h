// A list of rows, with text or drawn by the program, of which one or several can be selected.
#pragma once

#include <vector>

#include "platform/window/window.h"

constexpr int LB_ERR = -1;

class CListBox : public CWnd {
public:
    using CWnd::Create;
    bool Create(std::uint32_t style, const CRect& rect, CWnd* parent, UINT id);

    int AddString(const char* text);
    int InsertString(int index, const char* text);
    int DeleteString(int index);
    void ResetContent();
    int GetCount() const;
    CString GetText(int index) const;
    void GetText(int index, CString& text) const { text = GetText(index); }
    int FindStringExact(int startAfter, const char* text) const;

    std::uintptr_t GetItemData(int index) const;
    int SetItemData(int index, std::uintptr_t data);

    // Lists with a single selection
    int GetCurSel() const;
    int SetCurSel(int index);
    // Lists with LBS_MULTIPLESEL or LBS_EXTENDEDSEL; GetSel works with both kinds. -1 means every row.
    int GetSel(int index) const;
    int SetSel(int index, bool select = true);
    int GetSelCount() const;
    std::vector<int> GetSelItems() const;
    int SelItemRange(bool select, int first, int last);
    int GetCaretIndex() const;
    int SetCaretIndex(int index, bool scroll = true);

    int GetItemRect(int index, CRect* rect) const;  // in the client area
    // The nearest row; `outside` tells whether the point lies beside all of them.
    int ItemFromPoint(CPoint point, bool& outside) const;

    virtual void DrawItem(DRAWITEMSTRUCT* item) { m_drawsItself = false; }
    virtual void MeasureItem(MEASUREITEMSTRUCT* item) { m_drawsItself = false; }

protected:
    bool OnChildNotify(UINT message, WPARAM wParam, LPARAM lParam, LRESULT* result) override;

private:
    bool m_drawsItself = true;  // no longer when the functions above are not overridden
};
