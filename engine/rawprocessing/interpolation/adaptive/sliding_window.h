// Keeps the WindowSums of a square window that moves over the pass area row by row, through running column
// sums.
#pragma once

#include <vector>

#include "engine/rawprocessing/interpolation/adaptive/interpolation_pass.h"

class CSlidingWindow {
public:
    // The pass area must be at least as large as the window.
    CSlidingWindow(const CInterpolationPass& pass, std::int32_t size)
        : m_pass(pass), m_size(size), m_columns(pass.m_nWidth) {}

    // Rows only move down. The window then stands at column 0.
    void MoveToRow(std::int32_t top) {
        for (; m_end < top + m_size; ++m_end) {
            CountRow(m_end, 1);
        }
        for (; m_top < top; ++m_top) {
            CountRow(m_top, UINT32_MAX);
        }
        m_sums = {};
        for (m_left = 0; m_left < m_size; ++m_left) {
            CountColumn(m_left, 1);
        }
        m_left = 0;
    }
    // Only to the right. Returns whether it moved.
    bool MoveToColumn(std::int32_t left) {
        const bool moves = m_left < left;
        for (; m_left < left; ++m_left) {
            CountColumn(m_left, UINT32_MAX);
            CountColumn(m_left + m_size, 1);
        }
        return moves;
    }

    const WindowSums& Get() const { return m_sums; }
    // Of the window's even or odd rows.
    std::uint32_t GetColumnSum(std::int32_t column, std::int32_t rowParity) const {
        return m_columns[column].sums[rowParity];
    }

private:
    struct ColumnSums {
        std::uint32_t sums[2] = {};
        std::uint32_t squares[2] = {};
    };

    // The sign is 1, or -1 modulo 2^32.
    void CountRow(std::int32_t row, std::uint32_t sign) {
        const std::uint16_t* sample = m_pass.Raw(0, row);
        for (ColumnSums& column : m_columns) {
            column.sums[row & 1] += sign * *sample;
            column.squares[row & 1] += sign * WindowSums::Square(*sample++);
        }
    }
    void CountColumn(std::int32_t column, std::uint32_t sign) {
        for (std::int32_t parity = 0; parity < 2; ++parity) {
            m_sums.sums[SiteAt(parity, column)] += sign * m_columns[column].sums[parity];
            m_sums.squares[SiteAt(parity, column)] += sign * m_columns[column].squares[parity];
        }
    }

    const CInterpolationPass& m_pass;
    const std::int32_t m_size;
    std::vector<ColumnSums> m_columns;
    std::int32_t m_top = 0;
    std::int32_t m_end = 0;
    std::int32_t m_left = 0;
    WindowSums m_sums;
};
