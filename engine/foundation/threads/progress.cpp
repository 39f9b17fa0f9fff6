/*
 * Maps a fraction of a part of a run to a whole position and hands that to SetPosition. Start
 * resets the part to the whole run, so SetSubRange belongs after it.
 */
#include "engine/foundation/threads/progress.h"

#include <algorithm>

void CProgress::Start(std::uint32_t total, const char* title) {
    m_rangeStart = 0;
    m_rangeEnd = total;
    m_subRangeLow = 0.0;
    m_subRangeHigh = 1.0;
    m_position = 0.0;
    m_active = true;
}

void CProgress::SetFraction(double fraction) {
    const double part = m_subRangeLow + (m_subRangeHigh - m_subRangeLow) * fraction;
    const double range = static_cast<double>(m_rangeEnd) - m_rangeStart;
    // With a total of 1000 and the part from 0.5 to 1, a fraction of 0.5 gives 750. The limits
    // keep the cast to 32 bits defined.
    const double position = std::clamp(part * range + m_rangeStart, 0.0, 4294967295.0);
    const auto wholePosition = static_cast<std::uint32_t>(position);
    m_position = wholePosition;
    SetPosition(wholePosition);
}

void CProgress::SetSubRange(double low, double high) {
    m_subRangeLow = low;
    m_subRangeHigh = high;
}
