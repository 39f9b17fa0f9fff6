#pragma once

// The engine's lock. It is made by whoever runs the engine's tasks, belongs to the object that asked for it
// and may be taken again by the thread that holds it.
class CXMutex {
public:
    virtual ~CXMutex() = default;

    // Without waiting, false when another thread holds the lock.
    virtual bool Lock(bool wait) = 0;
    virtual void Unlock() = 0;
};

// Holds a lock for a scope. The lock is not owned.
class CMutexProtector {
public:
    explicit CMutexProtector(CXMutex& mutex) : m_mutex(mutex) { m_mutex.Lock(true); }
    ~CMutexProtector() { m_mutex.Unlock(); }
    CMutexProtector(const CMutexProtector&) = delete;
    CMutexProtector& operator=(const CMutexProtector&) = delete;

private:
    CXMutex& m_mutex;
};
