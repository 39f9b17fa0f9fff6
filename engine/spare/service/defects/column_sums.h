// Sums down the columns of a frame, for the defect tests. The vectors have an entry for every column of the
// frame, and all work row by row for the cache's sake.
#pragma once

#include <vector>

#include "engine/spare/service/sensor_plane.h"

using ColumnValues = std::vector<std::int64_t>;

// Over every `rowStep`th row from the region's top.
ColumnValues SumColumns(const SensorPlane& image, const SensorRect& region, int rowStep = 1);
// Over the rows of one parity; when trimmed, without each column's lowest and highest value.
ColumnValues AverageColumns(const SensorPlane& image, const SensorRect& region, int rowParity, bool trimmed);
// The mean of the running median of 7 rows, which hot pixels don't reach.
ColumnValues AverageColumnMedians(const SensorPlane& image, const SensorRect& region);

// The selection network with 13 comparisons.
template <class Value>
constexpr Value MedianOf7(std::array<Value, 7> values) {
    const auto order = [&](int low, int high) {
        const Value lower = std::min(values[low], values[high]);
        values[high] = std::max(values[low], values[high]);
        values[low] = lower;
    };
    order(0, 5), order(0, 3), order(1, 6), order(2, 4), order(0, 1), order(3, 5), order(2, 6);
    order(2, 3), order(3, 6), order(4, 5), order(1, 4), order(1, 3), order(3, 4);
    return values[3];
}

// Box filter: the sums in a square window that follows a pixel and stays inside an area. Running sums make
// its cost independent of the window's size.
class CSlidingBox {
public:
    CSlidingBox(const SensorPlane& image, const SensorRect& area, int size);

    // Rows must rise.
    void MoveToRow(int y);
    // To be called before a pixel of the image is replaced; it counts from the next MoveToRow on.
    void NoteChange(int x, int y, int difference);

    std::int64_t SumAround(int x) const;
    int MeanAround(int x) const { return static_cast<int>((SumAround(x) + 0.5) * m_inverseSize); }
    // Of the pixels with the colour of (x, y).
    double ColourMeanAround(int x, int y) const;
    // Of the window's rows in any columns of the image.
    int MeanOfColumns(int first, int end) const;

private:
    void AddRow(int y, int sign);
    int FirstColumn(int x) const { return StartOfWindow(x, m_columns, m_area.left, m_area.right); }
    // Returns the sum and adds to the count.
    std::int64_t SumPhase(int firstColumn, int columnParity, int rowParity, int& count) const;

    SensorPlane m_image;
    SensorRect m_area;
    int m_columns;
    int m_rows;
    double m_inverseSize;
    int m_top;
    // By row parity: the column sums, and at x + 2 the sum of those at x, x - 2, x - 4 and so on.
    std::array<std::vector<std::int32_t>, 2> m_sums;
    std::array<ColumnValues, 2> m_totals;
};

inline std::int64_t CSlidingBox::SumPhase(int firstColumn, int columnParity, int rowParity,
                                          int& count) const {
    const int first = FirstOfParity(firstColumn, columnParity);
    const int end = FirstOfParity(firstColumn + m_columns, columnParity);
    count += (end - first) / 2 * ((m_top + m_rows + 1 - FirstOfParity(m_top, rowParity)) / 2);
    return m_totals[rowParity][end] - m_totals[rowParity][first];
}

inline std::int64_t CSlidingBox::SumAround(int x) const {
    const int first = FirstColumn(x);
    const auto before = [&](int column) {
        return m_totals[0][column] + m_totals[0][column + 1] + m_totals[1][column] + m_totals[1][column + 1];
    };
    return before(first + m_columns) - before(first);
}

inline double CSlidingBox::ColourMeanAround(int x, int y) const {
    int count = 0;
    std::int64_t sum = SumPhase(FirstColumn(x), x & 1, y & 1, count);
    if ((x ^ y) & 1) sum += SumPhase(FirstColumn(x), y & 1, x & 1, count);
    return static_cast<double>(sum) / count;
}
