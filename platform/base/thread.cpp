/*
 * Starts threads and lets others suspend, stop and await them through a State that the handles and
 * the thread share. Begin creates the State and waits until Run, on the new thread, has announced
 * itself. Run keeps the State in the thread-local record, where the free functions find it, and
 * the record's destructor publishes the exit code and the end. Suspending and stopping only change
 * the State: the worker notices when it passes the gate, asks, or waits with its stop token.
 */
#include "platform/base/thread.h"

#include "common/clock.h"

#include <pthread.h>
#include <sys/resource.h>
#include <unistd.h>

#include <atomic>
#include <condition_variable>
#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <system_error>
#include <thread>

#include "platform/base/crash_handler.h"
#include "platform/base/error.h"
#include "platform/base/thread_messages.h"

struct CThread::State {
    CString name;
    int priority = kThreadPriorityNormal;
    std::uint32_t id = 0;
    std::uint32_t exitCode = kStillActive;

    std::stop_source stop;
    std::mutex guard;
    std::condition_variable_any resumed;
    int suspensions = 0;

    CEvent started{CEvent::Reset::Manual};
    CEvent ended{CEvent::Reset::Manual};
    std::shared_ptr<CThreadMessages> messages;

    // A stop request ends the wait even while suspensions remain, so a suspended thread can be
    // stopped without a Resume.
    bool PassGate() {
        std::unique_lock lock(guard);
        resumed.wait(lock, stop.get_token(), [this] { return suspensions == 0; });
        return !stop.stop_requested();
    }
};

namespace {

std::atomic<int> runningThreads = 0;

struct ThreadExit {
    std::uint32_t exitCode;
};

// The other objects that belong to a thread are made after this one and so are gone before it.
template <class State>
struct ThreadRecord {
    std::shared_ptr<State> state;
    std::uint32_t exitCode = 0;

    ~ThreadRecord() {
        if (!state) {
            return;
        }
        {
            // The exit code is stored and the count lowered before the event is set. Whoever
            // returns from Wait therefore reads the final code, and ExitProcess no longer counts
            // this thread.
            const std::lock_guard lock(state->guard);
            state->exitCode = exitCode;
        }
        --runningThreads;
        state->ended.SetEvent();
    }
};

// The system keeps 15 bytes of a name; the part after the class tells threads apart.
void ShowNameInDebugger(const std::string& name) {
    // "CLoader::Work" is shown as "Work". The cut to 15 bytes is needed because pthread_setname_np
    // refuses longer names instead of shortening them.
    const std::size_t scope = name.rfind("::");
    const std::string last = scope == std::string::npos ? name : name.substr(scope + 2);
    pthread_setname_np(pthread_self(), last.substr(0, 15).c_str());
}

bool ApplyPriority(std::uint32_t threadId, int priority) {
    // Linux keeps a nice value for each thread, and lower means more urgent: priority 2 becomes
    // -10 and -2 becomes 10. Raising a priority may need a privilege; Run goes on without it.
    return setpriority(PRIO_PROCESS, threadId, -5 * priority) == 0;
}

}  // namespace

static thread_local ThreadRecord<CThread::State> current;

CThread CThread::Begin(const CString& name, Procedure procedure, int priority, Start start) {
    auto state = std::make_shared<State>();
    state->name = name;
    state->priority = priority;
    state->suspensions = start == Start::Suspended ? 1 : 0;
    state->messages = std::make_shared<CThreadMessages>();
    // Counted before the thread exists, as a short one could otherwise lower the count before it
    // was raised.
    ++runningThreads;
    try {
        std::thread(Run, state, std::move(procedure)).detach();
    } catch (const std::system_error&) {
        --runningThreads;
        SetLastError(ERROR_NOT_ENOUGH_MEMORY);
        return {};
    }
    // From here on the id is set and the message queue is registered, so the caller can use both
    // at once. A suspended thread gets this far too, because Run sets the event before the gate.
    state->started.Lock();
    return CThread(state);
}

void CThread::Run(std::shared_ptr<State> state, Procedure procedure) {
    current.state = state;
    CThreadMessages::Adopt(state->messages);
    PrepareThreadForCrashHandler();
    ShowNameInDebugger(state->name.String());
    state->id = GetCurrentThreadId();
    if (state->priority != kThreadPriorityNormal) {
        ApplyPriority(state->id, state->priority);
    }
    state->started.SetEvent();
    if (!state->PassGate()) {
        return;
    }
    // EndThread arrives here as an exception. Any other exception that leaves the procedure is not
    // caught and leads to std::terminate.
    try {
        current.exitCode = procedure();
    } catch (const ThreadExit& exit) {
        current.exitCode = exit.exitCode;
    }
}

CThread CThread::GetCurrent() {
    return CThread(current.state);
}

std::uint32_t CThread::GetId() const {
    return m_state ? m_state->id : 0;
}

CString CThread::GetName() const {
    return m_state ? m_state->name : CString();
}

std::uint32_t CThread::GetExitCode() const {
    if (!m_state) {
        return 0;
    }
    const std::lock_guard lock(m_state->guard);
    return m_state->exitCode;
}

bool CThread::Suspend() {
    if (!m_state) {
        return false;
    }
    // Returns without waiting for the thread to reach its gate, so it may still be working for a
    // while.
    const std::lock_guard lock(m_state->guard);
    ++m_state->suspensions;
    return true;
}

bool CThread::Resume() {
    if (!m_state) {
        return false;
    }
    const std::lock_guard lock(m_state->guard);
    // A surplus Resume has no effect; the count does not fall below 0.
    if (m_state->suspensions > 0 && --m_state->suspensions == 0) {
        m_state->resumed.notify_all();
    }
    return true;
}

bool CThread::RequestStop() {
    if (!m_state) {
        return false;
    }
    m_state->stop.request_stop();
    return true;
}

bool CThread::Wait(std::uint32_t milliseconds) const {
    // A thread that waited for its own end would wait forever.
    if (!m_state || m_state == current.state) {
        return false;
    }
    return m_state->ended.Lock(milliseconds);
}

std::uint32_t GetCurrentThreadId() {
    static thread_local const auto id = static_cast<std::uint32_t>(gettid());
    return id;
}

bool PassThreadGate() {
    return !current.state || current.state->PassGate();
}

bool IsThreadStopRequested() {
    return current.state && current.state->stop.stop_requested();
}

std::stop_token GetThreadStopToken() {
    return current.state ? current.state->stop.get_token() : std::stop_token();
}

void EndThread(std::uint32_t exitCode) {
    // Only for threads begun with CThread::Begin, where Run catches it. A catch-all handler on the
    // way would swallow it.
    throw ThreadExit{exitCode};
}

void ExitProcess(int exitCode) {
    // _exit runs no destructors and flushes no streams, hence the fflush. A worker that calls this
    // is itself counted and takes this way.
    if (runningThreads > 0) {
        std::fflush(nullptr);
        _exit(exitCode);
    }
    std::exit(exitCode);
}

bool SleepUnlessStopped(std::uint32_t milliseconds) {
    return CClock::Get().Sleep(milliseconds, GetThreadStopToken());
}
