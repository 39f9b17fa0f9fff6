/*
 * Gathers one column's samples between Begin and End, then works out their mean and variance.
 * Lines that come outside that bracket, or once the cut is full, are ignored.
 */
#include "engine/spare/stat_line_cut.h"

#include <algorithm>

void CStatLineCut::Begin() {
    m_values.clear();
    m_values.reserve(m_size);
    m_active = true;
    m_full = false;
}

void CStatLineCut::Add(const std::uint16_t* line) {
    if (!m_active || m_full) return;
    m_values.push_back(line[m_column]);
    m_full = m_values.size() >= m_size;
}

void CStatLineCut::End() {
    if (!m_active) return;
    m_active = false;
    m_mean = 0;
    m_variance = 0;
    if (m_values.empty()) return;
    double sum = 0;
    double squares = 0;
    for (const double value : m_values) {
        sum += value;
        squares += value * value;
    }
    const auto count = static_cast<double>(m_values.size());
    m_mean = static_cast<std::uint16_t>(sum / count);
    // Rounding can push the difference below 0, hence the floor. The samples 1 and 3 give (10 - 16
    // / 2) / 2 = 1.
    m_variance = static_cast<std::uint32_t>(std::max((squares - sum * sum / count) / count, 0.0));
}
