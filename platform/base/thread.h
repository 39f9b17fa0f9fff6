// Threads. Nobody can kill or freeze one from outside: a stop is a request that the worker sees at its next
// turn or in one of the waits that end on it, and a suspension is a gate that it passes where it holds no
// lock.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <stop_token>

#include "platform/base/string.h"
#include "platform/base/sync.h"

constexpr std::uint32_t kStillActive = 259;

enum ThreadPriority : int {
    kThreadPriorityLowest = -2,
    kThreadPriorityBelowNormal = -1,
    kThreadPriorityNormal = 0,
    kThreadPriorityAboveNormal = 1,
    kThreadPriorityHighest = 2,
};

class CThreadMessages;

// A handle to a thread. Copies mean the same thread and compare equal; the thread runs on without any, and
// what they know of it outlives it. An empty handle means no thread: all requests to it fail.
class CThread {
public:
    // Its result is the exit code.
    using Procedure = std::function<std::uint32_t()>;
    enum class Start { Running, Suspended };

    CThread() = default;

    // Empty when the system has no more threads. A thread that is asked to stop while it still waits for its
    // first Resume ends with 0 without having called the procedure.
    static CThread Begin(const CString& name, Procedure procedure, int priority = kThreadPriorityNormal,
                         Start start = Start::Running);
    // Empty on threads that were not begun here, such as the main thread.
    static CThread GetCurrent();

    explicit operator bool() const { return m_state != nullptr; }
    bool operator==(const CThread& other) const = default;

    std::uint32_t GetId() const;
    CString GetName() const;
    // kStillActive while it runs.
    std::uint32_t GetExitCode() const;
    bool IsRunning() const { return GetExitCode() == kStillActive; }

    // Suspensions count; the thread goes on when each has had its Resume.
    bool Suspend();
    bool Resume();
    bool RequestStop();
    // True when the thread has ended.
    bool Wait(std::uint32_t milliseconds = kWaitForever) const;

    struct State;

private:
    explicit CThread(std::shared_ptr<State> state) : m_state(std::move(state)) {}
    static void Run(std::shared_ptr<State> state, Procedure procedure);

    std::shared_ptr<State> m_state;
};

std::uint32_t GetCurrentThreadId();

// For the top of a worker's loop, outside all locks: waits while the thread is suspended. False when it shall
// stop.
bool PassThreadGate();
bool IsThreadStopRequested();
// For std::condition_variable_any and the like; never requested on threads that were not begun here.
std::stop_token GetThreadStopToken();
// For workers: returns false at once when this thread is asked to stop.
bool SleepUnlessStopped(std::uint32_t milliseconds);

// Ends the calling worker with this exit code; the objects on its stack are destroyed.
[[noreturn]] void EndThread(std::uint32_t exitCode);

// Ends the program. While a worker still runs, global objects are left as they are: it may be using them.
[[noreturn]] void ExitProcess(int exitCode);
