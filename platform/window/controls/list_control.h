// A table of rows with columns, icons and check boxes.
#pragma once

#include "platform/window/window.h"

class CImageList;

constexpr int LVCFMT_LEFT = 0;
constexpr int LVCFMT_RIGHT = 1;
constexpr int LVCFMT_CENTER = 2;

constexpr std::uint32_t LVS_EX_GRIDLINES = 0x0001;
constexpr std::uint32_t LVS_EX_CHECKBOXES = 0x0004;
constexpr std::uint32_t LVS_EX_FULLROWSELECT = 0x0020;

class CListCtrl : public CWnd {
public:
    using CWnd::Create;
    bool Create(std::uint32_t style, const CRect& rect, CWnd* parent, UINT id);
    // Returns the former ones.
    std::uint32_t SetExtendedStyle(std::uint32_t style);
    std::uint32_t GetExtendedStyle() const;

    int InsertColumn(int column, const char* heading, int format = LVCFMT_LEFT, int width = -1);
    int GetColumnCount() const;
    void SetColumnText(int column, const char* heading);
    void SetColumnImage(int column, HICON icon);
    bool SetColumnWidth(int column, int width);

    int InsertItem(int row, const char* text, HICON icon = nullptr);
    bool DeleteItem(int row);
    bool DeleteAllItems();
    int GetItemCount() const;
    CString GetItemText(int row, int column) const;
    bool SetItemText(int row, int column, const char* text);
    std::uintptr_t GetItemData(int row) const;
    bool SetItemData(int row, std::uintptr_t data);
    bool GetCheck(int row) const;
    bool SetCheck(int row, bool check = true);

    // LVIS_SELECTED and LVIS_FOCUSED
    bool SetItemState(int row, UINT state, UINT mask);
    std::vector<int> GetSelectedItems() const;
    bool EnsureVisible(int row);
    int HitTest(CPoint point) const;  // -1 beside the rows
    bool GetItemRect(int row, CRect* rect) const;
};
