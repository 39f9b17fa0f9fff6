/*
 * Lets threads wait for and exclude one another and, for named mutexes, does the same between
 * processes. The waitable classes share one routine, Wait, which asks their TryTake under m_guard
 * whether the state can be had; Unlock, SetEvent and Release change that state under the same
 * guard and notify m_changed. A named mutex puts two locks in a row: a CMutex for the threads of
 * this process, then a byte lock in a file for the processes. CSingleLock remembers whether it
 * holds its object, so that the end of a scope gives it back.
 */
#include "platform/base/sync.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <map>

#include "common/clock.h"
#include "platform/base/path.h"
#include "platform/base/registry.h"
#include "platform/base/runtime_folder.h"
#include "platform/base/system_info.h"
#include "platform/base/thread.h"

bool CWaitableObject::Lock(std::uint32_t milliseconds) {
    // An empty stop token never asks for a stop, so false can only mean that time ran out.
    return Wait(milliseconds, {}) == WaitResult::Signalled;
}

WaitResult CWaitableObject::LockUnlessStopped(std::uint32_t milliseconds) {
    return Wait(milliseconds, GetThreadStopToken());
}

// Whoever changes the state notifies with the guard held: a waiting thread may destroy the object as soon as
// it got what it waited for.
WaitResult CWaitableObject::Wait(std::uint32_t milliseconds, std::stop_token stop) {
    std::unique_lock lock(m_guard);
    // Testing and taking are one step: when this returns true the state has already changed, so it
    // must not be called again after a success.
    const auto take = [this] { return TryTake(); };
    if (take()) {
        return WaitResult::Signalled;
    }
    if (milliseconds == 0) {
        return WaitResult::TimedOut;
    }
    if (milliseconds == kWaitForever) {
        // A stop request makes the wait test the state once more, so a state that is ready by then
        // still counts as Signalled.
        return m_changed.wait(lock, stop, take) ? WaitResult::Signalled : WaitResult::Stopped;
    }
    if (!CClock::IsReplaced()) {
        if (m_changed.wait_for(lock, stop, std::chrono::milliseconds(milliseconds), take)) {
            return WaitResult::Signalled;
        }
        return stop.stop_requested() ? WaitResult::Stopped : WaitResult::TimedOut;
    }
    const std::uint64_t start = GetTickCount64();
    // With a replaced clock the limit is measured by GetTickCount64, and the real wait is cut into
    // slices of 1 ms between which the clock is told that somebody waits.
    while (!m_changed.wait_for(lock, stop, std::chrono::milliseconds(1), take)) {
        if (stop.stop_requested()) {
            return WaitResult::Stopped;
        }
        if (GetTickCount64() - start >= milliseconds) {
            return WaitResult::TimedOut;
        }
        // OnWaiting runs without the guard, so it may itself signal this object; the next wait_for
        // tests the state before it sleeps, so such a change is not missed.
        lock.unlock();
        CClock::Get().OnWaiting();
        lock.lock();
    }
    return WaitResult::Signalled;
}

bool CMutex::TryTake() {
    const std::uint32_t caller = GetCurrentThreadId();
    // The depth decides whether the mutex is free; m_owner keeps its old value after the last
    // Unlock and means nothing while the depth is 0.
    if (m_depth != 0 && m_owner != caller) {
        return false;
    }
    m_owner = caller;
    ++m_depth;
    return true;
}

bool CMutex::Unlock() {
    const std::lock_guard lock(m_guard);
    if (m_depth == 0 || m_owner != GetCurrentThreadId()) {
        return false;
    }
    if (--m_depth == 0) {
        m_changed.notify_one();
    }
    return true;
}

bool CCriticalSection::Lock(std::uint32_t milliseconds) {
    if (milliseconds == 0) {
        return m_mutex.try_lock();
    }
    m_mutex.lock();
    return true;
}

bool CCriticalSection::Unlock() {
    m_mutex.unlock();
    return true;
}

CEvent::CEvent(Reset reset, bool signalled) : m_reset(reset), m_signalled(signalled) {}

void CEvent::SetEvent() {
    const std::lock_guard lock(m_guard);
    // The signal is a flag, not a count: two calls before any thread takes it let only one through
    // an automatic event.
    m_signalled = true;
    if (m_reset == Reset::Automatic) {
        m_changed.notify_one();
    } else {
        m_changed.notify_all();
    }
}

void CEvent::ResetEvent() {
    const std::lock_guard lock(m_guard);
    m_signalled = false;
}

bool CEvent::TryTake() {
    if (!m_signalled) {
        return false;
    }
    m_signalled = m_reset == Reset::Manual;
    return true;
}

CSemaphore::CSemaphore(std::int32_t initialCount, std::int32_t maximumCount)
    : m_maximum(maximumCount), m_count(initialCount) {}

bool CSemaphore::Release(std::int32_t count) {
    const std::lock_guard lock(m_guard);
    // Subtracting avoids the overflow that m_count + count could cause. With a maximum of 3 and a
    // count of 2, Release(2) is refused because 2 > 1.
    if (count <= 0 || count > m_maximum - m_count) {
        return false;
    }
    m_count += count;
    m_changed.notify_all();
    return true;
}

bool CSemaphore::TryTake() {
    if (m_count == 0) {
        return false;
    }
    --m_count;
    return true;
}

namespace {

// Bytes of a named mutex's file. Every process that knows the mutex shares the first; whoever owns it has the
// second alone. The system takes the locks back when a process ends.
enum NamedMutexByte { kKnownByte, kOwnedByte };

bool LockByte(int file, NamedMutexByte byte, int kind, int command) {
    // The braces zero the whole structure; F_OFD commands require l_pid to be 0.
    struct flock range {};
    range.l_type = static_cast<short>(kind);
    range.l_whence = SEEK_SET;
    range.l_start = byte;
    range.l_len = 1;
    int result = 0;
    do {
        result = fcntl(file, command, &range);
    } while (result != 0 && errno == EINTR);
    return result == 0;
}

}  // namespace

struct CNamedMutex::Shared {
    explicit Shared(const CString& name);
    ~Shared() {
        if (file != -1) {
            close(file);
        }
    }
    bool TakeFromProcesses(std::uint32_t milliseconds);

    CMutex threads;
    int file = -1;
    std::uint32_t depth = 0;
    bool existedElsewhere = false;
};

// It lies beside the settings, since whoever reads and writes these has to meet here. Where they cannot be
// written, at least the programs of one session meet.
static int OpenMutexFile(const CString& name) {
    std::string fileName = name.String() + "-" + GetComputerName().String() + ".mutex";
    std::ranges::replace(fileName, '/', '-');
    for (const std::string& folder : {HostPath(GetRegistryFolder()) + "/", GetRuntimeFolder()}) {
        const int file = folder.empty() ? -1
                                        : open((folder + fileName).c_str(),
                                               O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW, 0600);
        if (file != -1) return file;
    }
    return -1;
}

CNamedMutex::Shared::Shared(const CString& name) {
    file = OpenMutexFile(name);
    if (file == -1) {
        return;
    }
    // Any other failure means that this file system knows no locks.
    existedElsewhere =
        !LockByte(file, kKnownByte, F_WRLCK, F_OFD_SETLK) && (errno == EAGAIN || errno == EACCES);
    // Turns the exclusive lock into a shared one, or waits for a process that is just doing so.
    // Held until the file closes, it makes the exclusive attempt of later processes fail, which
    // tells them the mutex exists.
    LockByte(file, kKnownByte, F_RDLCK, F_OFD_SETLKW);
}

bool CNamedMutex::Shared::TakeFromProcesses(std::uint32_t milliseconds) {
    if (file == -1) {
        return true;
    }
    if (milliseconds == kWaitForever) {
        return LockByte(file, kOwnedByte, F_WRLCK, F_OFD_SETLKW);
    }
    // The system has no such wait with a time limit.
    const std::uint64_t start = GetTickCount64();
    while (!LockByte(file, kOwnedByte, F_WRLCK, F_OFD_SETLK)) {
        const std::uint64_t passed = GetTickCount64() - start;
        if (passed >= milliseconds) {
            return false;
        }
        // Polls at least every 5 ms without sleeping past the limit: 12 ms become sleeps of about
        // 5, 5 and 2, then a last attempt.
        Sleep(static_cast<std::uint32_t>(std::min<std::uint64_t>(milliseconds - passed, 5)));
    }
    return true;
}

CNamedMutex::CNamedMutex(const CString& name) {
    // Neither object is ever destroyed, so global mutexes can still be created while the program
    // shuts down.
    static std::mutex& guard = *new std::mutex;
    static auto& known = *new std::map<CString, std::weak_ptr<Shared>>;
    const std::lock_guard lock(guard);
    // The guard stays held until the entry is filled, so two threads cannot open the file twice
    // for one name; F_OFD locks of two openings would exclude each other even within one process.
    // The weak pointer lets the file close with the last object.
    std::weak_ptr<Shared>& entry = known[name];
    m_shared = entry.lock();
    m_alreadyExisted = m_shared != nullptr;
    if (!m_shared) {
        m_shared = std::make_shared<Shared>(name);
        m_alreadyExisted = m_shared->existedElsewhere;
        entry = m_shared;
    }
}

bool CNamedMutex::Lock(std::uint32_t milliseconds) {
    const std::uint64_t start = GetTickCount64();
    if (!m_shared->threads.Lock(milliseconds)) {
        return false;
    }
    // Only the first level needs the file. Of Lock(100), 30 ms spent waiting for other threads
    // leave 70 for other processes; with nothing left, the file is still tried once.
    if (m_shared->depth == 0) {
        const std::uint64_t passed = GetTickCount64() - start;
        const std::uint32_t left =
            milliseconds == kWaitForever
                ? kWaitForever
                : static_cast<std::uint32_t>(milliseconds - std::min<std::uint64_t>(passed, milliseconds));
        if (!m_shared->TakeFromProcesses(left)) {
            m_shared->threads.Unlock();
            return false;
        }
    }
    ++m_shared->depth;
    return true;
}

bool CNamedMutex::Unlock() {
    // Taking it once more tells whether it is this thread's.
    if (!m_shared->threads.Lock(0)) {
        return false;
    }
    const bool owned = m_shared->depth != 0;
    // The byte is freed while this thread still holds the thread mutex. Otherwise another thread
    // could take the byte through the same open file and lose it again to this unlock.
    if (owned && --m_shared->depth == 0 && m_shared->file != -1) {
        LockByte(m_shared->file, kOwnedByte, F_UNLCK, F_OFD_SETLK);
    }
    m_shared->threads.Unlock();
    // The first unlock undid the test, this one undoes the caller's Lock. After a single Lock the
    // depth of the thread mutex goes 1, 2, 1, 0.
    return owned && m_shared->threads.Unlock();
}

CSingleLock::CSingleLock(CSyncObject* object, bool initialLock) : m_object(object) {
    if (initialLock) {
        Lock();
    }
}

bool CSingleLock::Lock(std::uint32_t milliseconds) {
    if (!m_locked) {
        // Takes the object at most once, however often Lock is called, so a single Unlock is
        // enough.
        m_locked = m_object->Lock(milliseconds);
    }
    return m_locked;
}

bool CSingleLock::Unlock() {
    if (!m_locked) {
        return false;
    }
    // If the object refuses, it still counts as held and the destructor tries again.
    m_locked = !m_object->Unlock();
    return !m_locked;
}
