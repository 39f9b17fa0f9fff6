#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <vector>

#include "Win/Source/remote/events.h"
#include "platform/base/string.h"

// Posted to the main frame, which then drains its queue.
constexpr unsigned kMessageRemoteEventsWaiting = 8938;

// Runs remote requests in the order of their arrival, one for each message, and keeps them while the program
// is busy. Whoever sits at the computer has some seconds after each click and key before the next one runs,
// and may finish what they are typing. Each gets exactly one response, unless its client leaves first: then
// it does not run. The main frame owns the one object; main thread only.
class CRemoteEventQueue {
public:
    void Add(std::unique_ptr<CEventHeader> request);
    bool CanRun() const;
    // The next one, unless it has to wait.
    void RunNext();
    // One that only tells something must not hold up the clients when nobody is there to read it. It comes
    // again after their requests.
    void CloseUnreadNotice();

private:
    void ShowUnreadNotices();
    bool IsUsersTurn() const;
    bool MustWaitForCaptureButton();

    std::deque<std::unique_ptr<CEventHeader>> m_requests;
    std::uint64_t m_nextWaitsSince = 0;
    std::vector<CString> m_unreadNotices;
    // Since then nobody may have been there.
    std::optional<std::uint64_t> m_shownAgain;
    // Of the last request that the user has noticed, since the windows were busy.
    struct Work {
        std::uint64_t begin;
        std::uint64_t end;
    };
    std::optional<Work> m_lastWork;
    // Since when the program has been free, but unable to capture.
    std::optional<std::uint64_t> m_blockedSince;
};
