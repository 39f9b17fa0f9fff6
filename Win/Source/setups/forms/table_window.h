// The base of the tool windows that are a table with controls below it. The table takes the room that the
// user gives the window.
#pragma once

#include "Win/Source/setups/forms/table_ctrl.h"
#include "Win/Source/tools/tool_window.h"

class CTableWindow : public CToolWindow {
public:
    static constexpr UINT kTable = 1001;

    using CToolWindow::CToolWindow;

protected:
    // For OnInitDialog; the template's size becomes the smallest one.
    void AttachTable(const std::vector<CTableCtrl::Column>& columns, bool withCheckBoxes = false);

    void OnSize(UINT type, int width, int height) override;
    void OnGetMinMaxInfo(MINMAXINFO* info) override;

    CTableCtrl m_table;

private:
    CSize m_smallestSize;
    CSize m_arrangedSize;
};
