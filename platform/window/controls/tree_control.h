// Rows that open and close what lies below them. An item's handle lasts as long as the item.
#pragma once

#include "platform/window/controls/notifications.h"
#include "platform/window/window.h"

class CTreeCtrl : public CWnd {
public:
    using CWnd::Create;
    bool Create(std::uint32_t style, const CRect& rect, CWnd* parent, UINT id);

    // At the top level without a parent, at the end without a predecessor.
    HTREEITEM InsertItem(const char* text, HTREEITEM parent = nullptr, HTREEITEM after = nullptr,
                         HICON icon = nullptr);
    bool DeleteItem(HTREEITEM item);
    bool DeleteAllItems();
    int GetCount() const;
    CString GetItemText(HTREEITEM item) const;
    bool SetItemText(HTREEITEM item, const char* text);
    std::uintptr_t GetItemData(HTREEITEM item) const;
    bool SetItemData(HTREEITEM item, std::uintptr_t data);

    HTREEITEM GetRootItem() const;
    bool SelectItem(HTREEITEM item);
    bool Expand(HTREEITEM item, bool expand = true);
    bool EnsureVisible(HTREEITEM item);
};
