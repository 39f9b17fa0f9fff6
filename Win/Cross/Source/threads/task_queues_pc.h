#pragma once

#include <atomic>

#include "engine/pipeline/tasks/task_queues.h"

// Joins a worker thread with the thread that watches it. A cancel request cannot be withdrawn.
class CTaskQueuesPC : public CTaskQueues {
public:
    void RequestCancel() override { m_cancelRequested = true; }
    bool IsCancelRequested() override { return m_cancelRequested; }
    void SetProgressValue(std::int32_t packed) override { m_value = packed; }
    std::int32_t GetProgressValue() override { return m_value; }

private:
    std::atomic<bool> m_cancelRequested = false;
    std::atomic<std::int32_t> m_value = 0;
};
