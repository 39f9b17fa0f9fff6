#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <optional>

#include "Win/Source/remote/events.h"

// Posted to the main frame, which then drains its queue.
constexpr unsigned kMessageRemoteEventsWaiting = 8938;

// Runs remote requests in the order of their arrival, and keeps them while the program is busy. Each gets
// exactly one response, unless its client leaves first: then it does not run. The main frame owns the one
// object; main thread only.
class CRemoteEventQueue {
public:
    // Runs it at once when the program is free and nothing waits.
    void Dispatch(std::unique_ptr<CEventHeader> request);
    bool CanDrain() const;
    void Drain();

private:
    bool MustWaitForCaptureButton();

    std::deque<std::unique_ptr<CEventHeader>> m_requests;
    // Since when the program has been free, but unable to capture.
    std::optional<std::uint64_t> m_blockedSince;
};
