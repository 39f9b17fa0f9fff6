// A row of tabs. What belongs to a tab is shown and hidden by the program.
#pragma once

#include "platform/window/window.h"

class CTabCtrl : public CWnd {
public:
    using CWnd::Create;
    bool Create(std::uint32_t style, const CRect& rect, CWnd* parent, UINT id);

    int InsertItem(int index, const char* text, HICON icon = nullptr);
    bool DeleteItem(int index);
    int GetItemCount() const;
    CString GetItemText(int index) const;
    void SetItemText(int index, const char* text);
    int GetCurSel() const;
    int SetCurSel(int index);  // returns the former one
    bool GetItemRect(int index, CRect* rect) const;
    // Turns the control's rectangle into that of its content, or, with `larger`, the other way round.
    void AdjustRect(bool larger, CRect* rect) const;
};
