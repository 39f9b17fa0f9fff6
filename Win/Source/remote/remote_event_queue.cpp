#include "Win/Source/remote/remote_event_queue.h"

#include "Win/Source/remote/request_execution.h"
#include "Win/Source/remote/server_dialog.h"
#include "common/clock.h"

namespace {

// A camera that has gone may never come back, and the client is owed its response.
constexpr std::uint64_t kLongestBlockMilliseconds = 30'000;

}  // namespace

void CRemoteEventQueue::Dispatch(std::unique_ptr<CEventHeader> request) {
    if (m_requests.empty() && !IsRemoteBusy()) return HandleRemoteRequest(*request);
    m_requests.push_back(std::move(request));
}

bool CRemoteEventQueue::CanDrain() const {
    return !m_requests.empty() && !IsRemoteBusy();
}

void CRemoteEventQueue::Drain() {
    while (CanDrain() && !MustWaitForCaptureButton()) {
        const std::unique_ptr<CEventHeader> request = std::move(m_requests.front());
        m_requests.pop_front();
        if (GetRemoteServerDialog()->IsUserConnected(request->m_nUserId)) HandleRemoteRequest(*request);
    }
    if (m_requests.empty()) m_blockedSince.reset();
}

bool CRemoteEventQueue::MustWaitForCaptureButton() {
    if (!IsCaptureButtonDisabled()) {
        m_blockedSince.reset();
        return false;
    }
    if (!m_blockedSince) m_blockedSince = GetTickCount64();
    return GetTickCount64() - *m_blockedSince < kLongestBlockMilliseconds;
}
