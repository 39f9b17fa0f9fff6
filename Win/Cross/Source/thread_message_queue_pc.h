#pragma once

#include "Win/Cross/Source/notification_queue.h"
#include "engine/foundation/thread_message.h"

// The engine's command queue over a locked queue and a semaphore. Its owner ends the reader, with the command
// to quit, before it deletes the queue.
class CThreadMessageQueuePC : public CThreadMessageQueue {
public:
    bool GetMessage(CThreadMessage& message, bool wait) override;
    std::int16_t PutMessage(const CThreadMessage& message) override;

private:
    void Trace(const char* info, const CThreadMessage& message, std::int32_t adding) const;

    CNotificationQueue<CThreadMessage> m_queue;
};
