// Follows the ring that a moving point lies in, a ring at a time, which is cheaper than a square root. A
// point exactly on a limit stays in the ring that it came from.
#pragma once

#include "engine/spare/vignetting/vignetting_data_base.h"

class CRingTracker {
public:
    // Points further out count as lying in the last ring.
    explicit CRingTracker(std::int32_t lastRing) : m_lastRing(lastRing) {}

    std::int32_t MoveTo(std::int64_t squaredDistance) {
        while (m_ring < m_lastRing && squaredDistance > GetSquaredRingLimit(m_ring + 1))
            ++m_ring;
        while (squaredDistance < GetSquaredRingLimit(m_ring))
            --m_ring;
        return m_ring;
    }

private:
    std::int32_t m_lastRing;
    std::int32_t m_ring = 0;
};

// Calls visit(column, row) row by row in alternating directions, so that each point is next to the last.
template <class Visit>
void VisitSerpentine(std::int32_t columns, std::int32_t rows, Visit visit) {
    for (std::int32_t row = 0; row < rows; ++row) {
        for (std::int32_t i = 0; i < columns; ++i)
            visit(row & 1 ? columns - 1 - i : i, row);
    }
}
