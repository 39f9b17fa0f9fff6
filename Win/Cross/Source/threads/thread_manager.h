#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "platform/base/sync.h"
#include "platform/base/thread.h"

// Every worker thread of the program is begun here, so that all can be stopped when it ends. No thread is
// ever killed: one that doesn't end in time is left running, and nothing that it uses may be freed then.
//
//     CThread m_reader;
//     CreateManagedThread(m_reader, "CIconViewer::BeginReadIconsThreaded", [this] { return ReadIcons(); });
//     ...
//     m_stopReading = true;
//     if (WaitForManagedThread(m_reader)) m_reader = {};

// Called once the creator gave the thread up or has waited for its end, or the end of the program has stopped
// it. Nobody is told of a thread that had ended by itself before.
using ThreadCallback = std::function<void()>;

// Sets `thread` before the procedure runs. False, after a message to the user, when there can be no more
// threads. A suspended thread waits for its first Resume().
bool CreateManagedThread(CThread& thread, const char* name, CThread::Procedure procedure,
                         ThreadCallback afterClose = {}, ThreadCallback beforeClose = {},
                         int priority = kThreadPriorityNormal,
                         CThread::Start start = CThread::Start::Running);
// Ends the calling worker, as returning from its procedure does.
[[noreturn]] void EndManagedThread(std::uint32_t exitCode);
// A thread that has not ended after this time is asked to stop and gets a few seconds more. False when it
// still runs; otherwise its record is closed. There is nothing to wait for without a thread.
bool WaitForManagedThread(const CThread& thread, std::uint32_t milliseconds = kWaitForever);
// Gives up a thread that has ended or may go on alone. False when it had no record any more.
bool CloseManagedThread(CThread& thread);

// False for an empty handle.
inline bool SuspendThreadChecked(CThread thread) {
    return thread.Suspend();
}
inline bool ResumeThreadChecked(CThread thread) {
    return thread.Resume();
}

// The registry behind these functions. The exit of the program calls StopAllThreads().
class CThreadManager {
public:
    // Lasts until the process ends, for threads that were left running.
    static CThreadManager& Get();

    bool BeginThread(CThread& thread, const char* name, CThread::Procedure procedure,
                     ThreadCallback afterClose, ThreadCallback beforeClose, int priority,
                     CThread::Start start);
    // Registers a thread that was begun elsewhere. False without a thread.
    bool AddThread(const CThread& thread, ThreadCallback afterClose = {}, ThreadCallback beforeClose = {});
    bool CloseThread(const CThread& thread);
    bool WaitForThread(const CThread& thread, std::uint32_t milliseconds);
    // Both forget a thread without calling anybody. False when it wasn't known.
    bool RemoveThread(const CThread& thread);
    // For threads at their end, which the threads begun here do by themselves.
    bool EndThreadByID(std::uint32_t threadId);
    // Asks all at once and waits for them this long together. False when some still run: leave the process at
    // once then, without freeing anything.
    bool StopAllThreads(std::uint32_t milliseconds = 5000);
    std::size_t GetThreadCount() const;

private:
    struct CThreadStuff {
        CThread thread;
        ThreadCallback afterClose;
        ThreadCallback beforeClose;
    };

    // An empty record for a thread that has ended.
    CThreadStuff FindThread(const CThread& thread) const;
    void Close(const CThreadStuff& stuff);
    // Asks the thread to stop and waits for it this long. Its record is closed unless it still runs.
    bool StopThread(const CThreadStuff& stuff, std::uint32_t milliseconds);

    mutable CCriticalSection m_lock;
    std::vector<CThreadStuff> m_threads;
};
