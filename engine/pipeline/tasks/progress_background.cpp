/*
 * Passes a run's position, status text and cancel state between the progress interface and a
 * reporter, and sends nothing without one.
 */
#include "engine/pipeline/tasks/progress_background.h"

void CProgressBackground::SetPosition(std::uint32_t position) {
    const std::uint32_t range = m_rangeEnd - m_rangeStart;
    if (m_reporter && range > 0) m_reporter->SendProgress(static_cast<float>(position) / range);
}

void CProgressBackground::Start(std::uint32_t total, const char* title) {
    CProgress::Start(total, title);
    // A cancel seen in an earlier run must not stop this one.
    m_cancelled = false;
}

bool CProgressBackground::CheckCancel() {
    // The reporter tells of each request once, so the answer is kept for later calls.
    if (m_reporter && m_reporter->IsCancelled()) m_cancelled = true;
    return m_cancelled;
}

void CProgressBackground::SetTitle(const char* text) {
    if (m_reporter) m_reporter->SendStatus(text);
}
