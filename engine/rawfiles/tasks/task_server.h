#pragma once

// Runs the background jobs of one kind, one after the other, on a worker thread of its own. The task manager
// owns it. Worker and main thread meet only in its two queues.

#include <cstdint>
#include <memory>
#include <set>
#include <string>

#include "engine/foundation/threads/thread_message.h"
#include "engine/pipeline/tasks/progress_background.h"
#include "engine/rawfiles/tasks/task.h"

class CTaskManager;

class CTaskServer : public CTaskReporter {
public:
    CTaskServer(std::string name, TaskKind kind) : m_name(std::move(name)), m_kind(kind) {}
    CTaskServer(const CTaskServer&) = delete;
    CTaskServer& operator=(const CTaskServer&) = delete;

    const std::string& GetName() const { return m_name; }
    TaskKind GetKind() const { return m_kind; }
    bool IsBusy() const { return m_busy; }

    // --- On the worker thread ---

    // Returns after the request to quit.
    void ServerLoop();
    void SendProgress(float fraction) override;
    void SendStatus(const char* text) override;
    // True once for each cancel request, and for ever after a request to quit.
    bool IsCancelled() override;

protected:
    // The job itself, on the worker thread. An exception makes it fail.
    virtual TaskResult RunTask(CTask& client) = 0;

    // --- Hooks on the main thread ---

    // Right after the task was created.
    virtual void LoadTaskThumbnail(CTask& client) {}
    // Before it starts; any other result than kOK refuses it.
    virtual TaskResult CheckTask(CTask& client) { return TaskResult::kOK; }
    virtual void OnProgress(CTask& client) {}
    // After the job has run, whatever its result.
    virtual void FinishTask(CTask& client) {}
    // In place of FinishTask for a job that will never run.
    virtual void ReleaseTask(CTask& client) {}
    virtual void OpenResult(CTask& client) {}

    // Only for a registered server.
    CTaskManager& GetManager() const { return *m_pManager; }

private:
    friend class CTask;
    friend class CTaskManager;

    void Attach(CTaskManager& manager);
    void StartJob(CTask& client);
    void EndJob() { m_busy = false; }
    void RequestCancel();
    void RequestQuit();
    // Returns when the worker has ended.
    void Stop();
    // Holds no command when nothing has arrived, which may also happen after waiting.
    CThreadMessage ReadReply(bool wait);

    void RunJob(CTask& client);
    void SignalTaskDone(TaskResult result, const char* text);
    const char* KeepText(const char* text);

    const std::string m_name;
    const TaskKind m_kind;
    CTaskManager* m_pManager = nullptr;
    std::unique_ptr<CThreadMessageQueue> m_pRequestQueue;
    std::unique_ptr<CThreadMessageQueue> m_pReplyQueue;
    // Main thread only.
    bool m_busy = false;
    // Worker only. Replies point at these texts, of which there are few different ones.
    std::set<std::string> m_texts;
    std::intptr_t m_sentProgress = -1;
};

// What tells tasks apart in the debug log.
inline unsigned long GetLogAddress(const CTask& task) {
    return reinterpret_cast<unsigned long>(&task);
}
