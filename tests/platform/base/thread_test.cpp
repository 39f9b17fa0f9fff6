/*
 * Runs short workers through CThread and CThreadMessages and checks exit codes, suspension,
 * requests to stop and posted messages. Events put the steps of test and worker in order, while
 * short sleeps and waits with a time-out show that something has not happened. Many workers
 * capture locals of their test by reference, so the test waits for the thread before those locals
 * go. A worker reports what it saw through its exit code, which the test reads after Wait.
 */
#include "platform/base/thread.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cstdio>
#include <memory>
#include <stdexcept>
#include <vector>

#include "common/clock.h"
#include "platform/base/thread_messages.h"

namespace {

TEST(Thread, KeepsItsExitCode) {
    CEvent mayEnd;
    CThread thread = CThread::Begin("CPreview::Worker", [&] {
        // Holds the worker until the test has seen it alive; without this it could end before the
        // first check of kStillActive.
        mayEnd.Lock();
        return 7u;
    });
    EXPECT_EQ(thread.GetExitCode(), kStillActive);
    // A wait that runs out of time returns false and leaves the handle usable for the later waits.
    EXPECT_FALSE(thread.Wait(10));
    mayEnd.SetEvent();
    EXPECT_TRUE(thread.Wait());
    EXPECT_EQ(thread.GetExitCode(), 7u);
    EXPECT_EQ(thread.GetName(), "CPreview::Worker");
}

TEST(Thread, EndsFromTheDepthOfItsWork) {
    const auto held = std::make_shared<int>(1);
    // The return type is spelled out because the body has no return statement, from which the type
    // would be deduced as void.
    const CThread thread = CThread::Begin("deep", [held]() -> std::uint32_t {
        const std::shared_ptr<int> onStack = held;
        EndThread(3);
    });
    EXPECT_TRUE(thread.Wait());
    EXPECT_EQ(thread.GetExitCode(), 3u);
}

TEST(Thread, SuspendedStartRunsOnlyAfterResume) {
    std::atomic<bool> ran = false;
    const auto work = [&] {
        // Both threads of this test share the flag, so it shows whether the work was entered at
        // all.
        ran = true;
        return 0u;
    };
    CThread thread = CThread::Begin("suspended", work, kThreadPriorityLowest, CThread::Start::Suspended);
    EXPECT_FALSE(thread.Wait(20));
    EXPECT_FALSE(ran);
    thread.Resume();
    EXPECT_TRUE(thread.Wait());
    EXPECT_TRUE(ran);

    ran = false;
    CThread unwanted = CThread::Begin("unwanted", work, kThreadPriorityNormal, CThread::Start::Suspended);
    // A stop that comes before the first Resume ends the thread without entering its work, so ran
    // keeps the false set above.
    unwanted.RequestStop();
    EXPECT_TRUE(unwanted.Wait());
    EXPECT_FALSE(ran);
}

TEST(Thread, SuspensionHoldsAtTheGate) {
    std::atomic<int> turns = 0;
    CThread thread = CThread::Begin("gate", [&] {
        // The gate is the one place where this worker is held, and a request to stop makes it
        // return false, which ends the loop.
        while (PassThreadGate()) {
            ++turns;
            SleepUnlessStopped(1);
        }
        return 0u;
    });
    // Suspensions are counted: two of them and one Resume leave one, so the worker stays held
    // until the second Resume.
    thread.Suspend();
    thread.Suspend();
    thread.Resume();
    // Suspend does not interrupt a turn already under way, so the worker gets time to reach the
    // gate before its turns are counted.
    Sleep(20);
    const int turnsAtGate = turns;
    Sleep(20);
    EXPECT_EQ(turns, turnsAtGate);
    thread.Resume();
    // Ends only if the second Resume has really let the worker go on.
    while (turns == turnsAtGate) {
        Sleep(1);
    }
    // The stop has to release a worker that is held at the gate, without another Resume.
    thread.Suspend();
    thread.RequestStop();
    EXPECT_TRUE(thread.Wait());
}

TEST(Thread, StopEndsEveryKindOfWait) {
    CEvent never;
    CSemaphore none(0, 1);
    PostedMessage message;
    // Each entry returns true only if the stop ended its wait. The time-outs of 100'000 are longer
    // than the 60'000 the test waits for the thread, so a wait that merely runs out cannot pass.
    const std::vector<std::function<bool()>> waits = {
        [&] { return never.LockUnlessStopped() == WaitResult::Stopped; },
        [&] { return never.LockUnlessStopped(100'000) == WaitResult::Stopped; },
        [&] { return none.LockUnlessStopped() == WaitResult::Stopped; },
        [&] { return CThreadMessages::GetCurrent()->Wait(message) == WaitResult::Stopped; },
        [&] { return !SleepUnlessStopped(100'000); },
        [] { return CThread::GetCurrent().Suspend() && !PassThreadGate(); },
    };
    // Without a delay the stop may arrive before the worker has begun to wait; with 10 it most
    // likely finds it waiting. Both must end the wait.
    for (const int delay : {0, 10}) {
        for (std::size_t i = 0; i < waits.size(); ++i) {
            CEvent began;
            CThread thread = CThread::Begin("waits", [&] {
                began.SetEvent();
                return waits[i]() ? 1u : 0u;
            });
            // The stop must not come before the work has begun, since a thread stopped that early
            // need not run its work.
            began.Lock();
            Sleep(delay);
            thread.RequestStop();
            ASSERT_TRUE(thread.Wait(60'000)) << i;
            EXPECT_EQ(thread.GetExitCode(), 1u) << i;
        }
    }
}

TEST(Thread, StopLeavesOrdinaryWaitsAlone) {
    CEvent finished;
    CEvent waiting;
    CThread thread = CThread::Begin("clean-up", [&] {
        waiting.SetEvent();
        // A plain Lock goes on waiting after a stop, so that a worker can still clean up. Exit
        // code 1 means that the event ended the wait and not the time-out.
        return finished.Lock(60'000) ? 1u : 0u;
    });
    waiting.Lock();
    thread.RequestStop();
    EXPECT_FALSE(thread.Wait(20));
    finished.SetEvent();
    EXPECT_TRUE(thread.Wait());
    EXPECT_EQ(thread.GetExitCode(), 1u);
}

TEST(Thread, EmptyHandleRefusesAll) {
    CThread none;
    EXPECT_FALSE(none);
    // The sum of the calls is false only if each of them is, so none is skipped by the short
    // circuit.
    EXPECT_FALSE(none.Suspend() || none.Resume() || none.RequestStop() || none.Wait(0));
    // The thread of the test was not begun by CThread, so it has no handle of its own.
    EXPECT_FALSE(CThread::GetCurrent());
}

struct SaysGoodbye {
    // Written to stderr because that is the stream a death test compares with its pattern.
    ~SaysGoodbye() { std::fputs("destroyed", stderr); }
};

TEST(ThreadDeathTest, ProgramEndsWithoutDestroyingWhatAWorkerUses) {
    // In this style the child process runs the test program anew instead of going on from a fork,
    // which matters where threads are involved.
    testing::FLAGS_gtest_death_test_style = "threadsafe";
    const auto endProgram = [](bool worker) {
        // Being static, it is destroyed by an orderly end of the program, and its text tells
        // whether that took place.
        static const SaysGoodbye global;
        CEvent never;
        if (worker) {
            // The handle is dropped at once, yet the worker still waits on never when ExitProcess
            // is called.
            CThread::Begin("stubborn", [&] { return never.Lock() ? 1u : 0u; });
        }
        ExitProcess(5);
    };
    // With a worker left, stderr has to stay empty; without one, the global is destroyed as usual.
    // The exit code is 5 both times.
    EXPECT_EXIT(endProgram(true), testing::ExitedWithCode(5), "^$");
    EXPECT_EXIT(endProgram(false), testing::ExitedWithCode(5), "destroyed");
}

TEST(ThreadMessages, EightProducersKeepTheirOrder) {
    constexpr std::uint32_t kProducers = 8;
    constexpr std::intptr_t kMessages = 3000;
    CThread consumer = CThread::Begin("consumer", [&] {
        // Holds the next number expected from each producer. The message is the producer's index
        // and lParam its running number, so order is checked within a producer and left free
        // between them. In all 8 * 3000 = 24000 messages are taken.
        std::vector<std::intptr_t> next(kProducers, 0);
        for (std::intptr_t i = 0; i < kProducers * kMessages; ++i) {
            PostedMessage message;
            if (CThreadMessages::GetCurrent()->Wait(message) != WaitResult::Signalled ||
                message.lParam != next[message.message]++) {
                return 1u;
            }
        }
        return 0u;
    });
    std::vector<CThread> producers;
    for (std::uint32_t producer = 0; producer < kProducers; ++producer) {
        // The index is captured by value, because the loop changes it while the producer may still
        // be running.
        producers.push_back(CThread::Begin("producer", [producer, id = consumer.GetId()] {
            for (std::intptr_t i = 0; i < kMessages; ++i) {
                PostThreadMessage(id, producer, 0, i);
            }
            return 0u;
        }));
    }
    EXPECT_TRUE(consumer.Wait());
    EXPECT_EQ(consumer.GetExitCode(), 0u);
    for (const CThread& producer : producers) {
        producer.Wait();
    }
}

TEST(ThreadMessages, PostingToAThreadThatIsGoneDoesNothing) {
    const CThread thread = CThread::Begin("short", [] { return 0u; });
    // The handle still gives the id after the thread has ended, but no queue belongs to it any
    // more.
    thread.Wait();
    EXPECT_FALSE(PostThreadMessage(thread.GetId(), 1));
}

TEST(ThreadMessages, WakesAThreadThatWaitsElsewhere) {
    const std::shared_ptr<CThreadMessages> messages = CThreadMessages::GetCurrent();
    int calls = 0;
    messages->SetWakeUp([&] { ++calls; });
    EXPECT_TRUE(PostThreadMessage(GetCurrentThreadId(), 30334, 1, -1));
    // Without a wake-up the second post is still queued but calls nothing, so calls stays at 1.
    messages->SetWakeUp({});
    EXPECT_TRUE(messages->Post(30335));
    EXPECT_EQ(calls, 1);

    PostedMessage message;
    // Peek leaves the message in the queue: Take then gets the same 30334, the first Wait gets
    // 30335, and the second finds nothing and times out.
    EXPECT_TRUE(messages->Peek(message));
    EXPECT_TRUE(messages->Take(message));
    EXPECT_EQ(message.message, 30334u);
    EXPECT_EQ(message.lParam, -1);
    EXPECT_EQ(messages->Wait(message, 0), WaitResult::Signalled);
    EXPECT_EQ(messages->Wait(message, 5), WaitResult::TimedOut);
}

}  // namespace
