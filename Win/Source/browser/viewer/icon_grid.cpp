/*
 * Computes where thumbnail cells lie from three values: size, count and columns. Cells fill rows
 * from left to right, with a gap before each row and column. Drawing goes from index to rectangle
 * through GetCellRect; hit tests and painting go back through GetCellsMeeting, which narrows the
 * search to a few rows and then checks them against GetCellRect.
 */
#include "Win/Source/browser/viewer/icon_grid.h"

#include <algorithm>

#include "engine/rawfiles/capture_file/raw_image_file.h"

namespace {

constexpr int kLargeCellWidth = 340;
// Half of it lies above the thumbnail, half below.
constexpr int kTextHeight = 32;

}  // namespace

CIconGrid::CIconGrid(IconSize size, std::int32_t count, int availableWidth) : m_Size(size), m_Count(count) {
    if (count == 0) return;
    // A medium cell is 170 wide and its pitch 176, so a width of 1000 gives 5 columns. An empty
    // grid has returned before, as clamp needs a count of at least 1.
    m_Columns = std::clamp(availableWidth / (kGap + GetCellSize(size).cx), 1, count);
    // Rounded up, so a last row that is partly filled counts.
    m_Rows = (count + m_Columns - 1) / m_Columns;
}

double CIconGrid::GetScale(IconSize size) {
    return size == IconSize::kSmall ? 0.25 : size == IconSize::kMedium ? 0.5 : 1.0;
}

int CIconGrid::GetThumbnailEdge(IconSize size) {
    return static_cast<int>(GetScale(size) * kThumbnailSide);
}

CSize CIconGrid::GetCellSize(IconSize size) {
    return {static_cast<int>(GetScale(size) * kLargeCellWidth), kTextHeight + GetThumbnailEdge(size)};
}

CRect CIconGrid::GetCellRect(std::int32_t index) const {
    if (index < 0 || m_Columns == 0) return {-1, -1, -1, -1};
    const CSize cell = GetCellSize(m_Size);
    return {CPoint(kGap + index % m_Columns * (kGap + cell.cx), kGap + index / m_Columns * GetRowPitch()),
            cell};
}

std::int32_t CIconGrid::HitTest(CPoint point) const {
    const std::vector<std::int32_t> cells = GetCellsMeeting(CRect(point, CSize(1, 1)));
    return cells.empty() ? kNoIcon : cells.front();
}

std::vector<std::int32_t> CIconGrid::GetCellsMeeting(const CRect& rect) const {
    std::vector<std::int32_t> cells;
    // Whole rows are taken, from the one at the top edge to the one at the bottom edge. Without
    // columns both limits are 0 and the result is empty.
    const std::int32_t first = std::max(rect.top, 0) / GetRowPitch() * m_Columns;
    const std::int32_t end = std::min((rect.bottom / GetRowPitch() + 1) * m_Columns, m_Count);
    for (std::int32_t index = first; index < end; ++index) {
        // Drops the cells beside the rectangle and those it only passes in a gap.
        if (!(GetCellRect(index) & rect).IsRectEmpty()) cells.push_back(index);
    }
    return cells;
}

std::int32_t CIconGrid::GetNeighbour(std::int32_t index, Direction direction) const {
    if (index < 0 || index >= m_Count) return kNoIcon;
    // The count is added so that index 0 leads to the last cell and not to -1.
    if (direction == Direction::kLeft) return (index + m_Count - 1) % m_Count;
    if (direction == Direction::kRight) return (index + 1) % m_Count;
    // Up and down wrap over a full rectangle of places. With 7 cells in 3 columns there are 9:
    // down from 6 leads to 0, while up from 1 leads to place 7, which is empty.
    const int places = m_Rows * m_Columns;
    const std::int32_t target =
        (index + (direction == Direction::kUp ? places - m_Columns : m_Columns)) % places;
    return target < m_Count ? target : kNoIcon;
}
