#pragma once

#include <cstdint>
#include <numeric>
#include <vector>

// The average of the last values. It means something once so many have come.
class CStatRollingAverage {
public:
    explicit CStatRollingAverage(std::int32_t length) { Init(length); }

    void Init(std::int32_t length) {
        m_values.assign(length, 0.0);
        m_position = 0;
        m_full = false;
    }
    void Add(double value) {
        m_values[m_position] = value;
        if (++m_position < m_values.size()) return;
        m_position = 0;
        m_full = true;
    }
    double GetAverage() const {
        return std::accumulate(m_values.begin(), m_values.end(), 0.0) / static_cast<double>(m_values.size());
    }
    bool IsFull() const { return m_full; }

private:
    std::vector<double> m_values;
    std::size_t m_position = 0;
    bool m_full = false;
};
