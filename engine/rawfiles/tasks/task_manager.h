#pragma once

// Keeps the task servers and their jobs, starts a waiting job when its server is idle, and hands the workers'
// replies to the jobs when it is polled. The capture controller owns it. Only the locks may be used from
// other threads than the main thread.

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "engine/foundation/threads/mutex.h"
#include "engine/rawfiles/tasks/task.h"

class CThreadMessageQueue;

// Whoever needs both takes the capture lock first.
enum class TaskLock : std::size_t {
    // Only one raw processing runs at a time.
    kCapture = 3,
    // Held while a raw capture file that a job may open is changed.
    kRawFile = 4,
};

class CTaskManager {
public:
    CTaskManager();
    // A derived class calls StopServers() in its own destructor.
    virtual ~CTaskManager();
    CTaskManager(const CTaskManager&) = delete;
    CTaskManager& operator=(const CTaskManager&) = delete;

    // Both return an id, or 0: when the worker did not start, or no server takes that kind of job. A new task
    // starts at one of the next polls.
    std::uint32_t RegisterServer(std::unique_ptr<CTaskServer> server);
    std::uint32_t CreateTask(std::unique_ptr<CTaskContext> context, const std::string& name,
                             std::int32_t userFlag = 1);

    // True when a listed task has changed.
    bool PollTasks();
    // False after all tasks were cancelled: nothing is polled then.
    bool IsRunning() const { return m_running; }
    // Whether one is active or waits to start.
    bool HasOpenTasks() const;
    bool HasOpenTasks(TaskKind kind) const;
    std::vector<CTask*> GetOpenTasks(TaskKind kind) const;

    // Null when there is none. What has read a folder or a thumbnail is forgotten, since they come by the
    // thousand; other tasks stay when they have ended.
    CTask* FindTask(std::uint32_t id) const;
    // In the order of their creation, without those readers.
    std::vector<CTask*> GetListedTasks() const;

    // Stops an active task and drops a waiting one. False for an unknown id.
    bool CancelTask(std::uint32_t id, bool wait);
    // Without `wait`, tells whether the task is not active. With it, returns true once the task has ended.
    bool WaitForTask(std::uint32_t id, bool wait);
    enum class [[nodiscard]] DeleteResult : std::int16_t{kActive = -2, kUnknown = -1, kDeleted = 0};
    DeleteResult DeleteTask(std::uint32_t id);
    // Deletes all tasks that read folders and thumbnails, and returns their number. The one that runs is only
    // asked to stop, which a slow disk delays, unless `wait` is set.
    std::int32_t DeleteTasks(bool wait = false);
    // For the end of the program.
    void CancelAllTasks();

    // Whether listed tasks were added or have ended since the last call: for the controller, and for the task
    // window.
    bool TakeChangedFlag1();
    bool TakeChangedFlag2();

    CXMutex& GetLock(TaskLock lock);
    bool AcquireLock(TaskLock lock, bool wait) { return GetLock(lock).Lock(wait); }
    void ReleaseLock(TaskLock lock) { GetLock(lock).Unlock(); }

    virtual std::unique_ptr<CXMutex> CreateLock() = 0;
    virtual std::unique_ptr<CThreadMessageQueue> CreateQueue() = 0;
    virtual CDateTime Now() = 0;

protected:
    // Starts a thread that runs the server's loop, and waits for the end of that thread.
    virtual bool StartServer(CTaskServer& server) = 0;
    virtual void WaitForServer(CTaskServer& server) = 0;
    // Called on a worker thread after each job.
    virtual void OnTaskDone() {}
    // Ends all jobs and workers without calling FinishTask.
    void StopServers();

private:
    friend class CTaskServer;

    // Shared, because a hook may delete tasks, its own included, while the manager works through them.
    using TaskPointer = std::shared_ptr<CTask>;
    std::vector<TaskPointer> GetTasks(TaskState state) const;
    bool ProcessReplies(CTask& task, bool wait);
    void StartWaitingTasks();
    void Cancel(CTask& task, bool wait);
    void SetChanged() { m_changed = {true, true}; }

    std::vector<std::unique_ptr<CTaskServer>> m_servers;
    std::map<std::uint32_t, TaskPointer> m_tasks;
    std::uint32_t m_nextId = 1;
    std::array<bool, 2> m_changed{};
    bool m_running = true;
    std::mutex m_locksGuard;
    std::array<std::unique_ptr<CXMutex>, 5> m_locks;
};
