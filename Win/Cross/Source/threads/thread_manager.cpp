#include "Win/Cross/Source/threads/thread_manager.h"

#include <algorithm>
#include <utility>

#include "common/clock.h"
#include "engine/foundation/application/application_services.h"
#include "platform/base/error.h"

namespace {

// What a thread may still need after it was asked to stop, a file that it writes for example.
constexpr std::uint32_t kStopTimeLimit = 5000;

// Takes the thread out of the registry on every way out of its procedure.
struct EndOfThread {
    ~EndOfThread() { CThreadManager::Get().EndThreadByID(GetCurrentThreadId()); }
};

}  // namespace

bool CreateManagedThread(CThread& thread, const char* name, CThread::Procedure procedure,
                         ThreadCallback afterClose, ThreadCallback beforeClose, int priority,
                         CThread::Start start) {
    return CThreadManager::Get().BeginThread(thread, name, std::move(procedure), std::move(afterClose),
                                             std::move(beforeClose), priority, start);
}

void EndManagedThread(std::uint32_t exitCode) {
    EndThread(exitCode);
}

bool WaitForManagedThread(const CThread& thread, std::uint32_t milliseconds) {
    return CThreadManager::Get().WaitForThread(thread, milliseconds);
}

bool CloseManagedThread(CThread& thread) {
    // The callbacks may clear the caller's variable too.
    const CThread closing = std::exchange(thread, {});
    return CThreadManager::Get().CloseThread(closing);
}

CThreadManager& CThreadManager::Get() {
    static CThreadManager& manager = *new CThreadManager;
    return manager;
}

bool CThreadManager::BeginThread(CThread& thread, const char* name, CThread::Procedure procedure,
                                 ThreadCallback afterClose, ThreadCallback beforeClose, int priority,
                                 CThread::Start start) {
    // It runs only when it is registered and its creator knows it.
    thread = CThread::Begin(
        name,
        [procedure = std::move(procedure)] {
            const EndOfThread end;
            return procedure();
        },
        priority, CThread::Start::Suspended);
    if (!thread) {
        CString text;
        text.Format("Unable to create thread info:%s - error %u in File:%s Line:%d", name, GetLastError(),
                    "Win/Source/CThreadManager", __LINE__);
        ShowErrorMessage(text);
        return false;
    }
    CThread begun = thread;
    AddThread(begun, std::move(afterClose), std::move(beforeClose));
    if (start == CThread::Start::Running) begun.Resume();
    return true;
}

bool CThreadManager::AddThread(const CThread& thread, ThreadCallback afterClose, ThreadCallback beforeClose) {
    if (!thread) return false;
    const CSingleLock lock(&m_lock, true);
    m_threads.push_back({thread, std::move(afterClose), std::move(beforeClose)});
    return true;
}

bool CThreadManager::CloseThread(const CThread& thread) {
    const CThreadStuff stuff = FindThread(thread);
    Close(stuff);
    return static_cast<bool>(stuff.thread);
}

void CThreadManager::Close(const CThreadStuff& stuff) {
    RemoveThread(stuff.thread);
    // Outside the lock: they may wait for another thread that needs it.
    if (stuff.beforeClose) stuff.beforeClose();
    if (stuff.afterClose) stuff.afterClose();
}

bool CThreadManager::WaitForThread(const CThread& thread, std::uint32_t milliseconds) {
    if (!thread) return true;
    if (thread == CThread::GetCurrent()) return false;
    // At its end the thread takes its record out of the registry.
    CThreadStuff stuff = FindThread(thread);
    stuff.thread = thread;
    if (!thread.Wait(milliseconds)) return StopThread(stuff, kStopTimeLimit);
    Close(stuff);
    return true;
}

bool CThreadManager::StopThread(const CThreadStuff& stuff, std::uint32_t milliseconds) {
    CThread thread = stuff.thread;
    thread.RequestStop();
    if (!thread.Wait(milliseconds)) {
        DebugLog(kDebugLogAlways, "Thread %s doesn't end and is left running",
                 static_cast<const char*>(thread.GetName()));
        return false;
    }
    Close(stuff);
    return true;
}

CThreadManager::CThreadStuff CThreadManager::FindThread(const CThread& thread) const {
    const CSingleLock lock(&m_lock, true);
    const auto found = std::ranges::find(m_threads, thread, &CThreadStuff::thread);
    return found != m_threads.end() ? *found : CThreadStuff();
}

bool CThreadManager::RemoveThread(const CThread& thread) {
    const CSingleLock lock(&m_lock, true);
    return std::erase_if(m_threads, [&thread](const CThreadStuff& stuff) { return stuff.thread == thread; }) >
           0;
}

bool CThreadManager::EndThreadByID(std::uint32_t threadId) {
    const CSingleLock lock(&m_lock, true);
    // The system gives the id of a thread that has ended to a new one.
    return std::erase_if(m_threads, [threadId](const CThreadStuff& stuff) {
               return stuff.thread.GetId() == threadId && stuff.thread.IsRunning();
           }) > 0;
}

bool CThreadManager::StopAllThreads(std::uint32_t milliseconds) {
    std::vector<CThreadStuff> threads;
    {
        const CSingleLock lock(&m_lock, true);
        threads = m_threads;
    }
    for (CThreadStuff& stuff : threads)
        stuff.thread.RequestStop();
    const std::uint64_t start = GetTickCount64();
    bool allEnded = true;
    for (const CThreadStuff& stuff : threads) {
        const std::uint64_t passed = GetTickCount64() - start;
        const std::uint64_t left = passed < milliseconds ? milliseconds - passed : 0;
        if (!StopThread(stuff, static_cast<std::uint32_t>(left))) allEnded = false;
    }
    return allEnded;
}

std::size_t CThreadManager::GetThreadCount() const {
    const CSingleLock lock(&m_lock, true);
    return m_threads.size();
}
