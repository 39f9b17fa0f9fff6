#pragma once

// Where the cells of a thumbnail viewer lie, in content coordinates. Every answer is computed, so none costs
// more for a long list than for a short one.

#include <cstdint>
#include <vector>

#include "Win/Source/browser/viewer/viewer_codes.h"
#include "platform/window/geometry.h"

constexpr std::int32_t kNoIcon = -1;

class CIconGrid {
public:
    static constexpr int kGap = 6;
    enum class Direction { kLeft, kRight, kUp, kDown };

    CIconGrid() = default;
    // As many columns as fit into the width: at least one, and no more than there are cells.
    CIconGrid(IconSize size, std::int32_t count, int availableWidth);
    bool operator==(const CIconGrid&) const = default;

    // 0.25, 0.5 or 1.
    static double GetScale(IconSize size);
    // The edge of the square that a thumbnail is fitted into.
    static int GetThumbnailEdge(IconSize size);
    static CSize GetCellSize(IconSize size);

    int GetColumns() const { return m_Columns; }
    int GetRows() const { return m_Rows; }
    int GetRowPitch() const { return kGap + GetCellSize(m_Size).cy; }
    int GetTotalHeight() const { return kGap + GetRowPitch() * m_Rows; }
    // All -1 for a negative index, and without columns.
    CRect GetCellRect(std::int32_t index) const;
    // kNoIcon in the gaps and after the last cell.
    std::int32_t HitTest(CPoint point) const;
    // Ascending.
    std::vector<std::int32_t> GetCellsMeeting(const CRect& rect) const;
    // Where an arrow key leads; it wraps at the edges. kNoIcon when that place is empty.
    std::int32_t GetNeighbour(std::int32_t index, Direction direction) const;

private:
    IconSize m_Size = IconSize::kSmall;
    std::int32_t m_Count = 0;
    int m_Columns = 0;
    int m_Rows = 1;
};
