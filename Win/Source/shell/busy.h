#pragma once

#include <atomic>

#include "Win/Source/shell/tool_windows/tool_windows_lock.h"

// Held by commands that capture, scan, run a batch or change the preferences. Workers leave the devices and
// the system alone then, notices of devices that come or go begin no search, and the user cannot reach the
// tool windows. For the main thread; any thread may ask.
class CBusyLock {
public:
    CBusyLock() { ++s_count; }
    ~CBusyLock() { --s_count; }
    CBusyLock(const CBusyLock&) = delete;
    CBusyLock& operator=(const CBusyLock&) = delete;

    static bool IsBusy() { return s_count > 0; }

private:
    static inline std::atomic<int> s_count = 0;

    const CToolWindowsLock m_toolWindows;
};
