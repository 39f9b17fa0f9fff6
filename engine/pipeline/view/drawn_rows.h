#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>
#include <utility>

// Tells that the rows of a view from one to the other were drawn.
using RowsDrawn = std::function<void(std::int32_t from, std::int32_t to)>;

// Counts the rows that a pass has drawn, and tells of them twenty at a time.
class DrawnRows {
public:
    explicit DrawnRows(RowsDrawn callback = nullptr) : m_callback(std::move(callback)) {}

    // Begins another picture.
    void Restart() { m_count = m_reported = 0; }
    void AddRow() {
        ++m_count;
        if (m_count == m_reported + kRowsInReport) Report();
    }
    // After the last row.
    void Finish() {
        if (m_count != m_reported) Report();
    }
    std::int32_t GetCount() const { return m_count; }

private:
    static constexpr std::int32_t kRowsInReport = 20;

    // Begins with the last row of the previous report, so that a view that is drawn smaller shows no gap.
    void Report() {
        if (m_callback) m_callback(std::max(m_reported - 1, 0), m_count - 1);
        m_reported = m_count;
    }

    RowsDrawn m_callback;
    std::int32_t m_count = 0;
    std::int32_t m_reported = 0;
};
