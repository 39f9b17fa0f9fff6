/*
 * Covers the life of managed threads: creating them, waiting for them, closing them and stopping
 * them all. The manager is one object for the whole process, so each test has to end its threads
 * and leave none registered for the next. Workers either run until they are asked to stop or wait
 * for an event or flag that the test controls. Callbacks count or record when an owner is told
 * that its thread is being closed.
 */
#include "Win/Cross/Source/threads/thread_manager.h"

#include <gmock/gmock.h>

#include <atomic>
#include <string>

#include "common/clock.h"
#include "platform/base/thread.h"
#include "tests/support/test_clock.h"

namespace {

std::uint32_t SleepUntilStopped() {
    // The loop ends only on a stop request, so exit code 7 proves that a thread ended by returning
    // from here.
    while (SleepUnlessStopped(10)) {
    }
    return 7;
}

TEST(ThreadManager, KnowsAThreadAsLongAsItRuns) {
    CThread first, second;
    // A manual event stays set, so a single SetEvent lets both workers through.
    CEvent goOn(CEvent::Reset::Manual);
    CThread seenByWorker;
    ASSERT_TRUE(CreateManagedThread(first, "same name", [&] {
        // Reads the caller's variable from inside the worker: the handle must be stored before the
        // worker's body runs.
        seenByWorker = first;
        goOn.Lock();
        return 1U;
    }));
    ASSERT_TRUE(CreateManagedThread(second, "same name", [&]() -> std::uint32_t {
        goOn.Lock();
        // Ends the thread from within. As the lambda has no return statement, its return type has
        // to be spelled out.
        EndManagedThread(2);
    }));
    EXPECT_EQ(CThreadManager::Get().GetThreadCount(), 2u);
    goOn.SetEvent();
    EXPECT_TRUE(WaitForManagedThread(first) && WaitForManagedThread(second));
    EXPECT_EQ(CThreadManager::Get().GetThreadCount(), 0u);
    EXPECT_EQ(seenByWorker, first);
    EXPECT_EQ(first.GetExitCode(), 1u);
    EXPECT_EQ(second.GetExitCode(), 2u);

    // They have deregistered themselves, so there is nothing left to close.
    EXPECT_FALSE(CloseManagedThread(first));
    // The handle is emptied even though the call returned false, and waiting for an empty handle
    // succeeds at once.
    EXPECT_FALSE(first);
    EXPECT_TRUE(WaitForManagedThread(first));
}

TEST(ThreadManager, TellsTheOwnerWhenItClosesARunningThread) {
    CThread thread;
    std::string calls;
    ASSERT_TRUE(CreateManagedThread(
        thread, "worker", SleepUntilStopped, [&calls] { calls += "after "; },
        [&calls] { calls += "before "; }));
    // The copy keeps hold of the thread, because closing doesn't stop it. The test has to stop it
    // and wait for it itself.
    CThread worker = thread;
    EXPECT_TRUE(CloseManagedThread(thread));
    // The last callback given runs first, the one before it afterwards.
    EXPECT_EQ(calls, "before after ");
    EXPECT_TRUE(worker.IsRunning());
    worker.RequestStop();
    worker.Wait();
}

TEST(ThreadManager, StopsAThreadThatWasBegunElsewhere) {
    CThreadManager& manager = CThreadManager::Get();
    CThread threads[2];
    int calls = 0;
    for (CThread& thread : threads) {
        thread = CThread::Begin("elsewhere", SleepUntilStopped);
        EXPECT_TRUE(manager.AddThread(thread, [&calls] { ++calls; }));
    }
    EXPECT_FALSE(manager.AddThread({}));

    EXPECT_TRUE(manager.EndThreadByID(threads[0].GetId()));
    // The first call has taken the thread off the manager's list, so the same ID is unknown now.
    EXPECT_FALSE(manager.EndThreadByID(threads[0].GetId()));
    EXPECT_FALSE(manager.EndThreadByID(static_cast<std::uint32_t>(-1)));
    EXPECT_TRUE(manager.StopAllThreads());
    EXPECT_EQ(manager.GetThreadCount(), 0u);
    // One call for two threads: the one removed by its ID went without a callback and still runs,
    // while the one that StopAllThreads ended was reported.
    EXPECT_EQ(calls, 1);
    EXPECT_TRUE(threads[0].IsRunning());
    EXPECT_FALSE(threads[1].IsRunning());
    threads[0].RequestStop();
    threads[0].Wait();
}

TEST(ThreadManager, StopsAThreadThatWasNotReadyInTime) {
    CThread thread;
    CEvent begun;
    int calls = 0;
    CreateManagedThread(
        thread, "worker",
        [&begun] {
            begun.SetEvent();
            return SleepUntilStopped();
        },
        [&calls] { ++calls; });
    // Without this the stop request could come before the body has begun, and the exit code
    // wouldn't be 7.
    begun.Lock();
    // The worker never ends by itself, so the limit of 1 runs out, and the wait then asks it to
    // stop and still succeeds.
    EXPECT_TRUE(WaitForManagedThread(thread, 1));
    EXPECT_EQ(thread.GetExitCode(), 7u);
    EXPECT_TRUE(WaitForManagedThread(thread));
    EXPECT_EQ(calls, 1);
}

TEST(ThreadManager, LeavesAThreadThatDoesNotEndRunning) {
    std::atomic<bool> release = false;
    CThread stubborn;
    CEvent begun;
    CreateManagedThread(stubborn, "stubborn", [&release, &begun] {
        begun.SetEvent();
        // Waits on the flag alone and so takes no notice of stop requests.
        release.wait(false);
        return 3U;
    });
    begun.Lock();
    {
        // In force only for the two waits that are meant to run out of time.
        TestClock clock;
        EXPECT_FALSE(WaitForManagedThread(stubborn, 100));
        EXPECT_FALSE(CThreadManager::Get().StopAllThreads(100));
    }
    EXPECT_TRUE(stubborn.IsRunning());
    release = true;
    release.notify_all();
    EXPECT_TRUE(WaitForManagedThread(stubborn));
    EXPECT_EQ(stubborn.GetExitCode(), 3u);
}

TEST(ThreadManager, StopsEveryThreadAtTheEndOfTheProgram) {
    std::atomic<int> ran = 0;
    int closed = 0;
    CThread threads[8];
    for (int i = 0; i < 8; ++i) {
        const auto start = i % 2 ? CThread::Start::Suspended : CThread::Start::Running;
        CreateManagedThread(
            threads[i], "worker",
            [&ran] {
                ++ran;
                return SleepUntilStopped();
            },
            [&closed] { ++closed; }, {}, kThreadPriorityNormal, start);
    }
    EXPECT_TRUE(CThreadManager::Get().StopAllThreads());
    EXPECT_EQ(CThreadManager::Get().GetThreadCount(), 0u);
    // Threads 1, 3, 5 and 7 start suspended and must be ended without running their body. The
    // other four may be stopped before they get going, so 4 is an upper limit, yet all eight
    // callbacks run.
    EXPECT_LE(ran, 4);
    EXPECT_EQ(closed, 8);
    for (const CThread& thread : threads)
        EXPECT_FALSE(thread.IsRunning());
}

}  // namespace
