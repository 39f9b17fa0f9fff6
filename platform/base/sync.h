// What threads wait for and guard shared data with: mutexes, events, semaphores. All may be global objects.
// Shared counters need none of these: use std::atomic.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <stop_token>

#include "platform/base/string.h"

constexpr std::uint32_t kWaitForever = 0xFFFFFFFF;

enum class WaitResult { Signalled, TimedOut, Stopped };

class CSyncObject {
public:
    CSyncObject() = default;
    CSyncObject(const CSyncObject&) = delete;
    CSyncObject& operator=(const CSyncObject&) = delete;
    virtual ~CSyncObject() = default;

    // False when the time limit ran out; 0 only looks.
    virtual bool Lock(std::uint32_t milliseconds = kWaitForever) = 0;
    virtual bool Unlock() = 0;
};

// What mutexes, events and semaphores have in common: a state that a waiting thread takes when it can.
class CWaitableObject : public CSyncObject {
public:
    bool Lock(std::uint32_t milliseconds = kWaitForever) override;
    // For workers: ends also when this thread is asked to stop. Don't use it to wait for something that is
    // still writing into memory of the caller.
    WaitResult LockUnlessStopped(std::uint32_t milliseconds = kWaitForever);

protected:
    // Called with m_guard held.
    virtual bool TryTake() = 0;

    std::mutex m_guard;
    std::condition_variable_any m_changed;

private:
    WaitResult Wait(std::uint32_t milliseconds, std::stop_token stop);
};

// The thread that holds it may take it again; each Lock needs an Unlock by the same thread.
class CMutex : public CWaitableObject {
public:
    bool Unlock() override;

protected:
    bool TryTake() override;

private:
    std::uint32_t m_owner = 0;
    std::uint32_t m_depth = 0;
};

// Re-entrant like CMutex and quicker, but it knows no time limits: every wait except 0 lasts until it is
// free.
class CCriticalSection final : public CSyncObject {
public:
    bool Lock(std::uint32_t milliseconds = kWaitForever) override;
    bool Unlock() override;

private:
    std::recursive_mutex m_mutex;
};

// An automatic event lets one waiting thread through for each SetEvent; a manual one lets all through until
// ResetEvent.
class CEvent : public CWaitableObject {
public:
    enum class Reset { Automatic, Manual };

    explicit CEvent(Reset reset = Reset::Automatic, bool signalled = false);

    void SetEvent();
    void ResetEvent();
    bool Unlock() override { return true; }

protected:
    bool TryTake() override;

private:
    const Reset m_reset;
    bool m_signalled;
};

class CSemaphore : public CWaitableObject {
public:
    explicit CSemaphore(std::int32_t initialCount = 1, std::int32_t maximumCount = 1);

    // False, and nothing changed, when the count would pass its maximum.
    bool Unlock() override { return Release(1); }
    bool Release(std::int32_t count);

protected:
    bool TryTake() override;

private:
    const std::int32_t m_maximum;
    std::int32_t m_count;
};

// A mutex that all processes on this computer with the same settings share by its name, in whatever session
// or container. It is free again when the process that held it ends, however it ended.
class CNamedMutex final : public CSyncObject {
public:
    explicit CNamedMutex(const CString& name);

    // True when another object of this name, here or in another process, was there first.
    bool AlreadyExisted() const { return m_alreadyExisted; }

    bool Lock(std::uint32_t milliseconds = kWaitForever) override;
    bool Unlock() override;

private:
    struct Shared;

    // One for all objects of this name in this process, so that a thread may lock through any of them.
    std::shared_ptr<Shared> m_shared;
    bool m_alreadyExisted = false;
};

// Holds an object for a scope. The object is not owned.
class CSingleLock {
public:
    explicit CSingleLock(CSyncObject* object, bool initialLock = false);
    ~CSingleLock() { Unlock(); }
    CSingleLock(const CSingleLock&) = delete;
    CSingleLock& operator=(const CSingleLock&) = delete;

    bool Lock(std::uint32_t milliseconds = kWaitForever);
    bool Unlock();

private:
    CSyncObject* m_object;
    bool m_locked = false;
};
