#pragma once

#include <atomic>

// Held by commands that capture, scan, run a batch or change the preferences. Workers leave the devices and
// the system alone then, and notices of devices that come or go begin no search.
class CBusyLock {
public:
    CBusyLock() { ++s_count; }
    ~CBusyLock() { --s_count; }
    CBusyLock(const CBusyLock&) = delete;
    CBusyLock& operator=(const CBusyLock&) = delete;

    static bool IsBusy() { return s_count > 0; }

private:
    static inline std::atomic<int> s_count = 0;
};
