/*
 * Reduces a frame to one value per column, or to the sums in a window that moves down the frame.
 * The plain functions build on sums of rows, with extremes trimmed or running medians against
 * outliers. The sliding box keeps column sums by row parity, corrects them as rows enter and
 * leave, and turns them into running totals in MoveToRow, which must come before the means around
 * a pixel are read.
 */
#include "engine/spare/service/defects/column_sums.h"

#include <numeric>

// Columns outside the region keep a sum of 0. The step must be positive, or the loop wouldn't end.
ColumnValues SumColumns(const SensorPlane& image, const SensorRect& region, int rowStep) {
    ColumnValues sums(image.width);
    for (int y = region.top; y < region.bottom; y += rowStep) {
        const std::uint16_t* row = image.Row(y);
        for (int x = region.left; x < region.right; ++x)
            sums[x] += row[x];
    }
    return sums;
}

ColumnValues AverageColumns(const SensorPlane& image, const SensorRect& region, int rowParity, bool trimmed) {
    const SensorRect rows = region.Rows(FirstOfParity(region.top, rowParity), region.bottom);
    ColumnValues means = SumColumns(image, rows, 2);
    // Rounded up because the first row has the wanted parity: rows 10 to 14 with parity 0 give 10,
    // 12 and 14, and (5 + 1) / 2 = 3.
    int count = (rows.Height() + 1) / 2;
    // One or two rows are averaged untrimmed, as nothing would remain of them.
    if (trimmed && count > 2) {
        std::vector<std::uint16_t> lowest(image.width, UINT16_MAX);
        std::vector<std::uint16_t> highest(image.width, 0);
        for (int y = rows.top; y < rows.bottom; y += 2) {
            const std::uint16_t* row = image.Row(y);
            for (int x = rows.left; x < rows.right; ++x) {
                lowest[x] = std::min(lowest[x], row[x]);
                highest[x] = std::max(highest[x], row[x]);
            }
        }
        for (int x = rows.left; x < rows.right; ++x)
            means[x] -= lowest[x] + highest[x];
        count -= 2;
    }
    // The lower bound of 1 keeps an empty region from dividing by zero; its means are 0.
    for (std::int64_t& mean : means)
        mean /= std::max(count, 1);
    return means;
}

ColumnValues AverageColumnMedians(const SensorPlane& image, const SensorRect& region) {
    std::vector<std::uint32_t> sums(image.width);
    // Stepping by the width relies on the rows lying in memory without gaps.
    const std::ptrdiff_t down = image.width;
    // Ten rows give four medians, from rows 0 to 3, hence the height less 6 below. Fewer than
    // seven rows give 0.
    for (int y = region.top; y + 6 < region.bottom; ++y) {
        const std::uint16_t* row = image.Row(y);
        for (std::ptrdiff_t x = region.left; x < region.right; ++x) {
            sums[x] += MedianOf7<std::uint16_t>({row[x], row[x + down], row[x + 2 * down], row[x + 3 * down],
                                                 row[x + 4 * down], row[x + 5 * down], row[x + 6 * down]});
        }
    }
    ColumnValues means(image.width);
    std::ranges::transform(sums, means.begin(),
                           [&](std::uint32_t sum) { return sum / std::max(region.Height() - 6, 1); });
    return means;
}

CSlidingBox::CSlidingBox(const SensorPlane& image, const SensorRect& area, int size)
    : m_image(image),
      m_area(area),
      m_columns(std::min(size, area.Width())),
      m_rows(std::min(size, area.Height())),
      m_inverseSize(1.0 / (m_columns * m_rows)),
      m_top(area.top) {
    m_sums.fill(std::vector<std::int32_t>(image.width));
    // The two extra entries at the front stay 0, so a window that starts at column 0 needs no
    // special case.
    m_totals.fill(ColumnValues(image.width + 2));
    for (int y = m_top; y < m_top + m_rows; ++y)
        AddRow(y, 1);
}

void CSlidingBox::AddRow(int y, int sign) {
    const std::uint16_t* row = m_image.Row(y);
    for (std::int32_t& sum : m_sums[y & 1])
        sum += sign * *row++;
}

void CSlidingBox::MoveToRow(int y) {
    // The window only moves down; a smaller y than before would leave it where it is.
    for (; m_top < StartOfWindow(y, m_rows, m_area.top, m_area.bottom); ++m_top) {
        AddRow(m_top, -1);
        AddRow(m_top + m_rows, 1);
    }
    for (int parity = 0; parity < 2; ++parity) {
        std::int64_t* totals = m_totals[parity].data();
        // Column sums 1, 2, 3, 4 give totals 0, 0, 1, 2, 4, 6; the last two add up to all four
        // columns. They are rebuilt even if the window stands still, which brings in noted
        // changes.
        for (int x = 0; x < m_image.width; ++x)
            totals[x + 2] = totals[x] + m_sums[parity][x];
    }
}

void CSlidingBox::NoteChange(int x, int y, int difference) {
    // Rows below the window need no correction, since AddRow will read their new values.
    if (y >= m_top && y < m_top + m_rows) m_sums[y & 1][x] += difference;
}

int CSlidingBox::MeanOfColumns(int first, int end) const {
    std::int64_t sum = 0;
    // Uses the column sums instead of the totals, so any columns of the image will do, not just
    // those of the area.
    for (const auto& sums : m_sums)
        sum = std::accumulate(sums.begin() + first, sums.begin() + end, sum);
    return static_cast<int>(sum / std::max(m_rows * (end - first), 1));
}
