/*
 * Turns a list control of a dialog into a table whose columns take percentages of its width.
 * Attach has to come first, and once only, since it appends the percentages that FitColumns uses.
 */
#include "Win/Source/setups/forms/table_ctrl.h"

#include "platform/window/controls/notifications.h"
#include "platform/window/desktop.h"

void CTableCtrl::Attach(UINT id, CWnd* parent, const std::vector<Column>& columns, bool withCheckBoxes) {
    SubclassDlgItem(id, parent);
    SetExtendedStyle(LVS_EX_FULLROWSELECT | (withCheckBoxes ? LVS_EX_CHECKBOXES : 0));
    for (const Column& column : columns) {
        InsertColumn(GetColumnCount(), column.heading);
        m_percents.push_back(column.percent);
    }
    FitColumns();
}

void CTableCtrl::FitColumns() {
    constexpr int borders = 4;
    // Room for the scroll bar is set aside whether or not it shows, so its appearance does not
    // push the columns out of view.
    const int width = GetWindowRect().Width() - GetScrollBarWidth() - borders;
    for (int column = 0; column < std::ssize(m_percents); ++column)
        SetColumnWidth(column, width * m_percents[column] / 100);
}

void CTableCtrl::SetRow(int row, const std::vector<CString>& texts) {
    // A row may be at most the current count; one further on would not be inserted.
    if (row == GetItemCount()) InsertItem(row, "");
    for (int column = 0; column < std::ssize(texts); ++column) {
        if (GetItemText(row, column) != texts[column]) SetItemText(row, column, texts[column]);
    }
}

void CTableCtrl::RemoveRowsFrom(int row) {
    while (GetItemCount() > row)
        DeleteItem(GetItemCount() - 1);
}

int CTableCtrl::GetSelectedRow() const {
    const std::vector<int> rows = GetSelectedItems();
    return rows.empty() ? -1 : rows.front();
}

void CTableCtrl::SelectRow(int row) {
    constexpr UINT state = LVIS_SELECTED | LVIS_FOCUSED;
    const int former = GetSelectedRow();
    // A row that is already selected is not scrolled into view again.
    if (former == row) return;
    if (former != -1) SetItemState(former, 0, state);
    // A row outside the list, such as -1, only clears the selection.
    if (row < 0 || row >= GetItemCount()) return;
    SetItemState(row, state, state);
    EnsureVisible(row);
}
