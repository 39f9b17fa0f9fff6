#pragma once

#include <cstdint>

#include "engine/pipeline/statistics/value_bins.h"

// How many samples a histogram has taken, and how many of them were clipped: below or above its range.
// Samples that add up count from the end of their accumulation on.
class RangeCounts {
public:
    void Begin() {
        *this = {};
        m_accumulating = true;
    }
    void Add(std::uint32_t taken, std::uint32_t below, std::uint32_t above) {
        m_taken += taken;
        m_below += below;
        m_above += above;
    }
    void End() {
        m_accumulating = false;
        m_total = m_taken;
    }
    bool IsAccumulating() const { return m_accumulating; }

    std::uint32_t GetTotal() const { return m_total; }
    std::uint32_t GetBelow() const { return m_below; }
    std::int64_t GetInRange() const { return m_total - (std::int64_t{m_below} + m_above); }
    float GetInRangePercent() const {
        return m_total == 0 ? 0 : static_cast<float>(GetInRange() * 100.0 / m_total);
    }
    // So few of all samples say nothing about them.
    bool IsTooFew(std::int64_t samples) const { return m_total == 0 || samples <= m_total / 30; }
    // As if there had been so many samples.
    void Rescale(std::uint32_t total) {
        m_below = ValueBins::RescaleCount(m_below, m_total, total);
        m_above = ValueBins::RescaleCount(m_above, m_total, total);
        m_total = total;
    }

private:
    bool m_accumulating = false;
    std::uint32_t m_taken = 0;
    std::uint32_t m_below = 0;
    std::uint32_t m_above = 0;
    std::uint32_t m_total = 0;
};
