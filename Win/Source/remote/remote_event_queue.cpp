#include "Win/Source/remote/remote_event_queue.h"

#include "Win/Source/remote/request_execution.h"
#include "Win/Source/remote/server_dialog.h"
#include "common/clock.h"

namespace {

// A camera that has gone may never come back, and the client is owed its response.
constexpr std::uint64_t kLongestBlockMilliseconds = 30'000;

}  // namespace

bool CRemoteEventQueue::CanRun() const {
    return !m_requests.empty() && !IsRemoteBusy();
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
    HandleRemoteRequest(*request);
}

bool CRemoteEventQueue::MustWaitForCaptureButton() {
    if (!IsCaptureButtonDisabled()) {
        m_blockedSince.reset();
        return false;
    }
    if (!m_blockedSince) m_blockedSince = GetTickCount64();
    return GetTickCount64() - *m_blockedSince < kLongestBlockMilliseconds;
}
