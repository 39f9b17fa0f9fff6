// The sanitizers' own handlers and their larger stacks would be in the way.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)

#include "platform/base/crash_handler.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <csignal>
#include <cstring>
#include <stdexcept>

#include "platform/base/thread.h"

namespace {

// Uses write rather than a stream, because it runs inside a process that is crashing. The death
// tests match their patterns against this output.
void WriteLine(const char* text) {
    EXPECT_GE(write(STDERR_FILENO, text, std::strlen(text)), 0);
    EXPECT_EQ(write(STDERR_FILENO, "\n", 1), 1);
}

// The filter given to the crash handler. The stack is walked with one call for the first line and
// further calls until null; twelve lines are enough for the patterns and keep the deep recursion
// short.
void WriteReport(CCrashReport& report) {
    WriteLine(report.GetFaultReason());
    WriteLine(report.GetRegisterString());
    int lines = 0;
    for (const char* line = report.GetFirstStackTraceString(); line && lines < 12; ++lines) {
        WriteLine(line);
        line = report.GetNextStackTraceString();
    }
}

// Functions whose names the reports must show. The noipa attribute keeps them from being inlined
// or cloned, so each has a frame of its own.
struct CPreview {
    [[gnu::noipa]] static void WriteThrough(volatile int* pointer) { *pointer = 1; }
    // Adding 1 after the call prevents a tail call, which would take this function off the stack.
    [[gnu::noipa]] static int Call(int (*function)()) { return function() + 1; }
    [[gnu::noipa]] static int Recurse(int depth) {
        // At least 4096 bytes for each level, so a million levels need about 4 GB, more than a
        // thread's usual stack. Reading the array after the inner call keeps the frame alive.
        volatile char space[4096];
        space[0] = 1;
        return depth == 0 ? 0 : Recurse(depth - 1) + space[0];
    }
};

class CrashHandlerDeathTest : public testing::Test {
protected:
    // This style starts the test program anew for each death test instead of only forking it,
    // which matters because some of them start threads.
    void SetUp() override { testing::FLAGS_gtest_death_test_style = "threadsafe"; }
};

TEST_F(CrashHandlerDeathTest, ReportsReasonRegistersAndReadableStack) {
    EXPECT_EXIT(
        {
            SetCrashHandlerFilter(WriteReport);
            CPreview::WriteThrough(reinterpret_cast<int*>(0x10));
        },
        testing::KilledBySignal(SIGSEGV),
        "Access to invalid memory \\(SIGSEGV\\) at address 0x0000000000000010\n"
        "rip=.*\n0x[0-9a-f]+ platform_base_tests!.*CPreview::WriteThrough\\(int volatile\\*\\)\\+0x");
}

// The instruction pointer itself is null here, so no function belongs to it. The caller has to be
// found from the stack.
TEST_F(CrashHandlerDeathTest, ShowsWhoCalledThroughABadPointer) {
    EXPECT_EXIT(
        {
            SetCrashHandlerFilter(WriteReport);
            CPreview::Call(nullptr);
        },
        testing::KilledBySignal(SIGSEGV), "CPreview::Call");
}

// The fault comes from a stack that is used up, so the report can only be made if the handler runs
// on another one.
TEST_F(CrashHandlerDeathTest, WorkerWithoutStackLeft) {
    EXPECT_EXIT(
        {
            SetCrashHandlerFilter(WriteReport);
            CThread::Begin("deep", [] {
                return static_cast<std::uint32_t>(CPreview::Recurse(1'000'000));
            }).Wait();
        },
        testing::KilledBySignal(SIGSEGV), "CPreview::Recurse");
}

TEST_F(CrashHandlerDeathTest, UnhandledExceptionOfAWorker) {
    EXPECT_EXIT(
        {
            SetCrashHandlerFilter(WriteReport);
            CThread::Begin("throws", []() -> std::uint32_t { throw std::runtime_error("no film"); }).Wait();
        },
        testing::KilledBySignal(SIGABRT), "Unhandled exception std::runtime_error: no film");
}

TEST_F(CrashHandlerDeathTest, BrokenHeapDoesNotStopTheReport) {
    EXPECT_EXIT(
        {
            SetCrashHandlerFilter(WriteReport);
            int* block = new int[25];
            for (int i = -4; i < 2000; ++i) {
                // Overwrites the heap's bookkeeping from 16 bytes before the block to far behind
                // its end. Whether delete[] notices the damage or std::abort is reached, the
                // signal is SIGABRT.
                CPreview::WriteThrough(block + i);
            }
            delete[] block;
            std::abort();
        },
        testing::KilledBySignal(SIGABRT), "Program aborted \\(SIGABRT\\)\n.*\n(.*\n)*.*platform_base_tests!");
}

// A null filter takes the earlier one away. The process must still die by the signal, with nothing
// on the error output.
TEST_F(CrashHandlerDeathTest, WithoutAFilterNothingIsWritten) {
    EXPECT_EXIT(
        {
            SetCrashHandlerFilter(WriteReport);
            SetCrashHandlerFilter(nullptr);
            CPreview::WriteThrough(nullptr);
        },
        testing::KilledBySignal(SIGSEGV), "^$");
}

}  // namespace

#endif
