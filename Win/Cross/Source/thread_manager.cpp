#include "Win/Cross/Source/thread_manager.h"

#include <algorithm>
#include <utility>

#include "engine/foundation/application_services.h"
#include "platform/base/clock.h"
#include "platform/base/error.h"

namespace {

// What a thread may still need after it was asked to stop, a file that it writes for example.
constexpr std::uint32_t kStopTimeLimit = 5000;

// Takes the thread out of the registry on every way out of its procedure.
struct EndOfThread {
    ~EndOfThread() { CThreadManager::Get().RemoveThread(CThread::GetCurrent()); }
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
    {
        const CSingleLock lock(&m_lock, true);
        m_threads.push_back({begun, std::move(afterClose), std::move(beforeClose)});
    }
    if (start == CThread::Start::Running) begun.Resume();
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
    CThread waited = thread;
    if (!waited) return true;
    if (waited == CThread::GetCurrent()) return false;
    // At its end the thread takes its record out of the registry.
    const CThreadStuff stuff = FindThread(waited);
    if (!waited.Wait(milliseconds)) {
        waited.RequestStop();
        if (!waited.Wait(kStopTimeLimit)) {
            DebugLog(kDebugLogAlways, "Thread %s doesn't end and is left running",
                     static_cast<const char*>(waited.GetName()));
            return false;
        }
    }
    Close(stuff);
    return true;
}

CThreadManager::CThreadStuff CThreadManager::FindThread(const CThread& thread) const {
    const CSingleLock lock(&m_lock, true);
    const auto found = std::ranges::find(m_threads, thread, &CThreadStuff::thread);
    return found != m_threads.end() ? *found : CThreadStuff();
}

void CThreadManager::RemoveThread(const CThread& thread) {
    const CSingleLock lock(&m_lock, true);
    std::erase_if(m_threads, [&thread](const CThreadStuff& stuff) { return stuff.thread == thread; });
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
        if (stuff.thread.Wait(static_cast<std::uint32_t>(left)))
            Close(stuff);
        else
            allEnded = false;
    }
    return allEnded;
}

std::size_t CThreadManager::GetThreadCount() const {
    const CSingleLock lock(&m_lock, true);
    return m_threads.size();
}
