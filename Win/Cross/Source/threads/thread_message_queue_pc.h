#pragma once

#include "Win/Cross/Source/threads/notification_queue.h"
#include "engine/foundation/threads/thread_message.h"

// The queue beneath a command queue.
class CNotifyQ : public CNotificationQueue<CThreadMessage> {
public:
    using CNotificationQueue<CThreadMessage>::CNotificationQueue;

    std::string Print(const CThreadMessage& message) const override;
};

// The engine's command queue over a locked queue and a semaphore. It carries nothing before
// CreateNotifyQueue. Its owner ends the reader, with the command to quit, before it deletes the queue.
class CThreadMessageQueuePC : public CThreadMessageQueue {
public:
    // With a callback, that gets the messages on a thread of its own; without, readers call GetMessage. A
    // second call changes nothing.
    void CreateNotifyQueue(CNotifyQ::Callback callback = nullptr, std::intptr_t userValue = 0);
    // Ends the thread of the callback; see CNotificationQueue::SetStop.
    void SetStop(bool stop);

    bool GetMessage(CThreadMessage& message, bool wait) override;
    void PutMessage(const CThreadMessage& message) override;

private:
    void Trace(const char* info, const CThreadMessage& message, std::int32_t adding) const;

    std::unique_ptr<CNotifyQ> m_queue;
};

// A queue that is ready for readers who call GetMessage.
std::unique_ptr<CThreadMessageQueue> MakeThreadMessageQueue();
