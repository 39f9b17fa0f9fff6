/*
 * Maps a stretch of positions onto a progress object's whole run by adding a base to each. The
 * range and position are remembered even without a progress object; then nothing is reported and
 * cancel is never seen.
 */
#include "engine/rawprocessing/progress_range.h"

#include <algorithm>

#include "engine/foundation/texts/text_helpers.h"
#include "engine/foundation/threads/progress.h"

void CProgressRange::SetRange(std::int32_t low, std::int32_t high) {
    m_low = low;
    m_high = high;
    if (!m_progress || m_progress->GetTotal() == 0) return;
    const auto toFraction = [this](double position) {
        // With a base of 100 and a total of 1000, the range 0 to 50 becomes 0.10 to 0.15.
        return std::clamp((m_base + position) / m_progress->GetTotal(), 0.0, 1.0);
    };
    m_progress->SetSubRange(toFraction(low), toFraction(high));
}

void CProgressRange::SetPosition(std::int32_t position) {
    m_position = position;
    if (m_progress) m_progress->SetPosition(static_cast<std::uint32_t>(m_base) + position);
}

void CProgressRange::SetFraction(double fraction) {
    // Subtracting as doubles keeps a wide range from overflowing.
    SetPosition(static_cast<std::int32_t>(m_low + (static_cast<double>(m_high) - m_low) * fraction));
}

void CProgressRange::SetText(std::string_view text) {
    if (m_progress) m_progress->SetText(CutText(text, 255).c_str());
}

bool CProgressRange::CheckCancel() const {
    return m_progress && m_progress->CheckCancel();
}
