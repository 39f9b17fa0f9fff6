#pragma once

#include <optional>

#include "Win/Source/shell/busy.h"
#include "platform/base/thread.h"

// Holds the colour-profile poll thread at its gate for a scope.
class CProfilePollPause {
public:
    CProfilePollPause();
    ~CProfilePollPause();
    CProfilePollPause(const CProfilePollPause&) = delete;
    CProfilePollPause& operator=(const CProfilePollPause&) = delete;

private:
    CThread m_thread;
    bool m_suspended = false;
};

// Before a command that needs the film scanner. False when it doesn't answer; the user has been told then.
bool CanReachScanner();

// The scope of a command that uses a device: the program counts as busy and the poll thread waits. At its
// end, however it comes, the remote requests that had to wait may run.
class CDeviceCommand {
public:
    CDeviceCommand();
    ~CDeviceCommand();

private:
    std::optional<CBusyLock> m_busy;
    std::optional<CProfilePollPause> m_pause;
};
