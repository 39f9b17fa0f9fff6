/*
 * Packs the steps done and their total into one number, so that a watcher reads both together. The
 * worker sets a total and then adds progress; Report limits and packs it and hands it to
 * SetProgressValue, which a derived class may replace.
 */
#include "engine/pipeline/tasks/task_queues.h"

#include <algorithm>

#include "engine/foundation/threads/progress.h"

namespace {

std::uint16_t GetDone(std::int32_t packed) {
    return static_cast<std::uint16_t>(packed);
}

std::uint16_t GetTotal(std::int32_t packed) {
    return static_cast<std::uint16_t>(static_cast<std::uint32_t>(packed) >> 16);
}

}  // namespace

bool CTaskQueues::IsCancelRequested() {
    return m_progress && m_progress->CheckCancel();
}

void CTaskQueues::SetProgressValue(std::int32_t packed) {
    if (!m_progress || GetTotal(packed) == 0) return;
    m_progress->SetFraction(static_cast<double>(GetDone(packed)) / GetTotal(packed));
    // Lets a progress window take the user's clicks.
    m_progress->CheckCancel();
}

// Sends nothing itself: the new total reaches the watcher with the next report.
void CTaskQueues::SetTotal(std::uint16_t total) {
    m_total = total;
    m_remaining = total;
    m_done = 0;
}

// Leaves m_done alone, so steps don't add up over calls: with 10 done, 3 and then 5 report 13 and
// then 15.
void CTaskQueues::AddProgress(std::uint16_t steps) {
    Report(m_done + steps);
}

void CTaskQueues::SetDoneAndLimit(std::uint16_t limit, std::uint16_t done) {
    m_done = done;
    m_remaining = limit - done;
    Report(done);
}

void CTaskQueues::Report(std::int32_t done) {
    const std::uint32_t total = m_total;
    // The limit also keeps the low half from spilling into the total: 120 of 100 is sent as 100 of
    // 100.
    const auto packed = static_cast<std::int32_t>(total << 16 | std::min<std::uint32_t>(total, done));
    if (packed == m_lastValue) return;
    m_lastValue = packed;
    SetProgressValue(packed);
}

void CTaskQueues::ReadProgress(std::uint16_t& done, std::uint16_t& total) {
    const std::int32_t packed = GetProgressValue();
    done = GetDone(packed);
    total = GetTotal(packed);
}
