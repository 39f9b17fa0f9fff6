/*
 * Fits a table and its surrounding controls to the window as the user resizes it. AttachTable
 * records the sizes from which OnSize and OnGetMinMaxInfo work; until then both leave the layout
 * alone.
 */
#include "Win/Source/setups/forms/table_window.h"

#include <utility>

void CTableWindow::AttachTable(const std::vector<CTableCtrl::Column>& columns, bool withCheckBoxes) {
    m_table.Attach(kTable, this, columns, withCheckBoxes);
    m_smallestSize = GetWindowRect().Size();
    m_arrangedSize = GetClientRect().Size();
}

// Controls as wide as the table stretch with it, and those that end where it ends follow its right edge.
void CTableWindow::OnSize(UINT type, int width, int height) {
    CToolWindow::OnSize(type, width, height);
    // Minimizing must not reach m_arrangedSize, or the controls would be shrunk towards nothing.
    if (!m_table.m_hWnd || type == SIZE_MINIMIZED) return;

    const CSize growth = CSize(width, height) - std::exchange(m_arrangedSize, CSize(width, height));
    // Taken before the loop, as moving the table changes the edges that the other controls are
    // compared with.
    const CRect table = m_table.GetWindowRect();
    for (CWnd* control : GetChildren()) {
        CRect place = control->GetWindowRect();
        if (place.right == table.right) {
            if (place.left != table.left) place.left += growth.cx;
            place.right += growth.cx;
        }
        // The table's own top lies above its bottom, so it only grows, while controls below it
        // move as a whole.
        if (place.top >= table.bottom) place.top += growth.cy;
        if (place.bottom >= table.bottom) place.bottom += growth.cy;
        ScreenToClient(&place);
        control->MoveWindow(place);
    }
    m_table.FitColumns();
}

void CTableWindow::OnGetMinMaxInfo(MINMAXINFO* info) {
    CToolWindow::OnGetMinMaxInfo(info);
    if (m_table.m_hWnd) info->ptMinTrackSize = CPoint(m_smallestSize.cx, m_smallestSize.cy);
}
