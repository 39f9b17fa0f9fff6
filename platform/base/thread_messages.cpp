/*
 * Delivers messages to threads by id. A table maps each id to a shared queue, and a thread-local
 * owner takes the queue out of the table and closes it when its thread ends. PostThreadMessage
 * looks the queue up and posts to it; the receiving thread takes messages out, with or without
 * waiting. The table, the messages and the wake-up function each have a lock of their own, and the
 * message lock is released before anyone is woken.
 */
#include "platform/base/thread_messages.h"

#include <algorithm>
#include <map>
#include <utility>

#include "common/clock.h"
#include "platform/base/thread.h"

namespace {

class QueuesByThread {
public:
    static QueuesByThread& Get() {
        // Never deleted: threads that end late still remove their queues from it.
        static auto& queues = *new QueuesByThread;
        return queues;
    }
    void Add(std::uint32_t threadId, std::shared_ptr<CThreadMessages> queue) {
        const std::lock_guard lock(m_guard);
        m_queues[threadId] = std::move(queue);
    }
    void Remove(std::uint32_t threadId) {
        const std::lock_guard lock(m_guard);
        m_queues.erase(threadId);
    }
    std::shared_ptr<CThreadMessages> Find(std::uint32_t threadId) {
        const std::lock_guard lock(m_guard);
        const auto found = m_queues.find(threadId);
        return found == m_queues.end() ? nullptr : found->second;
    }

private:
    std::mutex m_guard;
    std::map<std::uint32_t, std::shared_ptr<CThreadMessages>> m_queues;
};

struct OwnQueue {
    std::shared_ptr<CThreadMessages> messages;

    ~OwnQueue() {
        if (messages) {
            // Removed first, so that new posts find no queue. A poster that already holds it is
            // refused by Close.
            QueuesByThread::Get().Remove(GetCurrentThreadId());
            messages->Close();
        }
    }
};

thread_local OwnQueue ownQueue;

}  // namespace

std::shared_ptr<CThreadMessages> CThreadMessages::GetCurrent() {
    if (!ownQueue.messages) {
        Adopt(std::make_shared<CThreadMessages>());
    }
    return ownQueue.messages;
}

void CThreadMessages::Adopt(std::shared_ptr<CThreadMessages> messages) {
    QueuesByThread::Get().Add(GetCurrentThreadId(), messages);
    ownQueue.messages = std::move(messages);
}

bool CThreadMessages::Post(std::uint32_t message, std::uintptr_t wParam, std::intptr_t lParam) {
    {
        const std::lock_guard lock(m_guard);
        if (m_closed) {
            return false;
        }
        m_messages.push_back({message, wParam, lParam});
    }
    // Set after the message is in the queue, so a waiter that wakes can find it.
    m_arrived.SetEvent();
    // Held during the call, which is why SetWakeUp cannot return while the former function runs on
    // another thread. The message lock is free by now, so the function may take messages itself.
    const std::lock_guard lock(m_wakeUpGuard);
    if (m_wakeUp) {
        m_wakeUp();
    }
    return true;
}

bool CThreadMessages::Take(PostedMessage& message) {
    const std::lock_guard lock(m_guard);
    if (m_messages.empty()) {
        return false;
    }
    message = m_messages.front();
    m_messages.pop_front();
    return true;
}

bool CThreadMessages::Peek(PostedMessage& message) {
    const std::lock_guard lock(m_guard);
    if (m_messages.empty()) {
        return false;
    }
    message = m_messages.front();
    return true;
}

WaitResult CThreadMessages::Wait(PostedMessage& message, std::uint32_t milliseconds) {
    const std::uint64_t start = GetTickCount64();
    // The event may still stand for a message that was taken without waiting.
    while (!Take(message)) {
        std::uint32_t left = milliseconds;
        if (milliseconds != kWaitForever) {
            // Each round waits only for what is left: after 300 of 1000 ms it is 700. The minimum
            // keeps a late wake-up from wrapping below 0.
            left -=
                static_cast<std::uint32_t>(std::min<std::uint64_t>(GetTickCount64() - start, milliseconds));
        }
        const WaitResult result = m_arrived.LockUnlessStopped(left);
        if (result != WaitResult::Signalled) {
            return result;
        }
    }
    return WaitResult::Signalled;
}

void CThreadMessages::SetWakeUp(std::function<void()> wakeUp) {
    const std::lock_guard lock(m_wakeUpGuard);
    m_wakeUp = std::move(wakeUp);
}

void CThreadMessages::Close() {
    // Post checks m_closed under the same lock, so nothing can be added after the clearing.
    const std::lock_guard lock(m_guard);
    m_closed = true;
    m_messages.clear();
}

bool PostThreadMessage(std::uint32_t threadId, std::uint32_t message, std::uintptr_t wParam,
                       std::intptr_t lParam) {
    // This share keeps the queue alive during the post, even if its thread ends meanwhile.
    const std::shared_ptr<CThreadMessages> messages = QueuesByThread::Get().Find(threadId);
    return messages && messages->Post(message, wParam, lParam);
}
