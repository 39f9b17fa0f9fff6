// A list of rows with one selection, whose columns share the width of the control. Its window owns it.
#pragma once

#include <vector>

#include "platform/window/controls/list_control.h"

class CTableCtrl : public CListCtrl {
public:
    struct Column {
        const char* heading;
        // Of the whole width.
        int percent;
    };

    void Attach(UINT id, CWnd* parent, const std::vector<Column>& columns, bool withCheckBoxes = false);
    // After the control has got another width.
    void FitColumns();

    // Adds the row when it is the one after the last. Texts that are shown already are not written again.
    void SetRow(int row, const std::vector<CString>& texts);
    void RemoveRowsFrom(int row);
    // -1 for none.
    int GetSelectedRow() const;
    void SelectRow(int row);

private:
    std::vector<int> m_percents;
};
