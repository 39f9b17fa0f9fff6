// What happens when the program crashes: a filter of the application's may write a report before the system
// ends the process. The filter runs in a signal handler, on the thread that crashed, while the others go on:
// it must not allocate memory or take locks. CCrashReport gives it everything without that.
#pragma once

#include <cstddef>
#include <cstdint>

class CCrashReport {
public:
    virtual const char* GetFaultReason() = 0;
    // All registers, several to a line.
    virtual const char* GetRegisterString() = 0;
    // One line for each function, innermost first; null after the last.
    virtual const char* GetFirstStackTraceString() = 0;
    virtual const char* GetNextStackTraceString() = 0;

protected:
    ~CCrashReport() = default;
};

using CrashFilter = void (*)(CCrashReport& report);

// Null takes the filter away and brings back what the signals did before.
bool SetCrashHandlerFilter(CrashFilter filter);

// Gives the calling thread a second stack, so that a crash by lack of stack is reported too. Threads begun
// with CThread have it.
void PrepareThreadForCrashHandler();
