// The messages posted to one thread, in order. Each thread has one queue, which lasts as long as somebody
// holds it; posting to a thread that has ended does nothing.
#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>

#include "platform/base/sync.h"

struct PostedMessage {
    std::uint32_t message = 0;
    std::uintptr_t wParam = 0;
    std::intptr_t lParam = 0;
};

class CThreadMessages {
public:
    // The calling thread's own queue, made on first use.
    static std::shared_ptr<CThreadMessages> GetCurrent();
    // Makes this the calling thread's queue; closes it when the thread ends.
    static void Adopt(std::shared_ptr<CThreadMessages> messages);

    // False when the thread has ended.
    bool Post(std::uint32_t message, std::uintptr_t wParam = 0, std::intptr_t lParam = 0);

    // Both take the oldest message out. A wait ends without one also when the thread is asked to stop.
    bool Take(PostedMessage& message);
    WaitResult Wait(PostedMessage& message, std::uint32_t milliseconds = kWaitForever);
    // Leaves it in the queue.
    bool Peek(PostedMessage& message);

    // Called after each Post, on the thread that posted: a thread that waits for other events too learns of
    // messages this way. An empty function takes it away; when this returns, the former one no longer runs.
    void SetWakeUp(std::function<void()> wakeUp);

    // Refuses further messages and forgets those that wait.
    void Close();

private:
    std::mutex m_guard;
    std::deque<PostedMessage> m_messages;
    CEvent m_arrived;
    std::recursive_mutex m_wakeUpGuard;
    std::function<void()> m_wakeUp;
    bool m_closed = false;
};

// False when no such thread runs or it has no queue yet; every CThread has one from its start.
bool PostThreadMessage(std::uint32_t threadId, std::uint32_t message, std::uintptr_t wParam = 0,
                       std::intptr_t lParam = 0);
