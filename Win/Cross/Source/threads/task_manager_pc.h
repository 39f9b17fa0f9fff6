#pragma once

// The task manager with real threads, one for each server.

#include <functional>
#include <map>

#include "engine/rawfiles/tasks/task_manager.h"
#include "platform/base/thread.h"

class CTaskManagerPC : public CTaskManager {
public:
    // The callback runs on a worker thread after each job. It may post a message to whoever polls.
    explicit CTaskManagerPC(std::function<void()> onTaskDone = {}) : m_onTaskDone(std::move(onTaskDone)) {}
    ~CTaskManagerPC() override { StopServers(); }

    std::unique_ptr<CXMutex> CreateLock() override;
    std::unique_ptr<CThreadMessageQueue> CreateQueue() override;
    CDateTime Now() override;

protected:
    bool StartServer(CTaskServer& server) override;
    void WaitForServer(CTaskServer& server) override;
    void OnTaskDone() override;

private:
    const std::function<void()> m_onTaskDone;
    std::map<const CTaskServer*, CThread> m_workers;
};
