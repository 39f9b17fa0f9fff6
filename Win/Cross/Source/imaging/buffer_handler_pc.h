#pragma once

// The buffer handler with the thread that runs its converter. The converter must outlive it.

#include "Win/Cross/Source/threads/thread_message_queue_pc.h"
#include "engine/pipeline/view/buffer_handler.h"
#include "platform/base/thread.h"

class CBufferHandlerPC : public CBufferHandler {
public:
    explicit CBufferHandlerPC(CImageConverter& converter, CBufferHandler* parent = nullptr);
    ~CBufferHandlerPC() override { StopWorker(); }

    // Rectangles that were queued before are rendered now.
    void StartWorker();
    // Returns when the worker has ended.
    void StopWorker();
    bool IsWorkerRunning() const override { return m_hThread && m_hThread.IsRunning(); }

private:
    // The queues carry nothing before this. Without a callback their readers ask for the messages.
    void SetQueueTarget(CNotifyQ::Callback callback, std::intptr_t userValue);

    CThread m_hThread;
};
