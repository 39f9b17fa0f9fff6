#include "Win/Source/remote/remote_event_queue.h"

#include <algorithm>

#include "Win/Source/remote/request_execution.h"
#include "Win/Source/remote/server_dialog.h"
#include "common/clock.h"
#include "platform/window/user_beside_work.h"

namespace {

// A camera that has gone may never come back, and the client is owed its response.
constexpr std::uint64_t kLongestBlockMilliseconds = 30'000;

constexpr std::uint64_t kNoticeableMilliseconds = 300;
// After each click or key, but the client doesn't wait longer than that.
constexpr std::uint64_t kTurnMilliseconds = 3000;
constexpr std::uint64_t kLongestTurnMilliseconds = 30'000;

}  // namespace

bool CRemoteEventQueue::CanRun() const {
    return !m_requests.empty() && !IsRemoteBusy() && !IsUsersTurn();
}

bool CRemoteEventQueue::IsUsersTurn() const {
    const std::optional<std::uint64_t> press = GetLastPressTime();
    if (!press || !m_lastWork || *press < m_lastWork->begin) return false;
    const std::uint64_t now = GetTickCount64();
    return now - m_lastWork->end < kLongestTurnMilliseconds &&
           now - std::max(*press, m_lastWork->end) < kTurnMilliseconds;
}

void CRemoteEventQueue::RunNext() {
    const auto isGone = [](const auto& request) {
        return !GetRemoteServerDialog()->IsUserConnected(request->m_nUserId);
    };
    std::erase_if(m_requests, isGone);
    if (m_requests.empty()) m_blockedSince.reset();
    if (!CanRun() || MustWaitForCaptureButton()) return;
    const std::unique_ptr<CEventHeader> request = std::move(m_requests.front());
    m_requests.pop_front();
    const std::uint64_t begin = GetTickCount64();
    HandleRemoteRequest(*request);
    const std::uint64_t end = GetTickCount64();
    if (end - begin >= kNoticeableMilliseconds) m_lastWork = {begin, end};
}

bool CRemoteEventQueue::MustWaitForCaptureButton() {
    if (!IsCaptureButtonDisabled()) {
        m_blockedSince.reset();
        return false;
    }
    if (!m_blockedSince) m_blockedSince = GetTickCount64();
    return GetTickCount64() - *m_blockedSince < kLongestBlockMilliseconds;
}
