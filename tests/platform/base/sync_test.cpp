/*
 * Checks the locks and signals between threads, and the named mutex between processes as well.
 * Since an owner may lock again, whether a lock is free has to be asked from a second thread,
 * which OnOtherThread provides. OtherProcess does the same with a forked child that can be killed
 * while it holds a mutex.
 */
#include "platform/base/sync.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <string>
#include <thread>
#include <vector>

#include "platform/base/thread.h"
#include "tests/platform/base/temporary_folder.h"

namespace {

// The result is created before the thread runs, so its type needs a default constructor. Joining
// first makes it ready to read.
template <class Function>
auto OnOtherThread(Function function) {
    decltype(function()) result{};
    std::thread([&] { result = function(); }).join();
    return result;
}

template <class Lock>
class ReentrantLock : public testing::Test {};
using ReentrantLocks = testing::Types<CMutex, CCriticalSection>;
TYPED_TEST_SUITE(ReentrantLock, ReentrantLocks);

TYPED_TEST(ReentrantLock, IsFreeAfterAsManyUnlocksAsLocks) {
    TypeParam lock;
    // Unlocks at once if it got the lock, so asking changes nothing.
    const auto otherCanLock = [&] { return lock.Lock(0) && lock.Unlock(); };
    EXPECT_TRUE(lock.Lock());
    EXPECT_TRUE(lock.Lock(0));
    lock.Unlock();
    EXPECT_FALSE(OnOtherThread(otherCanLock));
    lock.Unlock();
    EXPECT_TRUE(OnOtherThread(otherCanLock));
}

TYPED_TEST(ReentrantLock, KeepsThreadsApart) {
    TypeParam lock;
    int counter = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; ++i) {
        threads.emplace_back([&] {
            for (int turn = 0; turn < 2000; ++turn) {
                const CSingleLock held(&lock, true);
                ++counter;
            }
        });
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
    // 8 threads of 2000 turns each; an increment lost for want of exclusion would leave less than
    // 16,000.
    EXPECT_EQ(counter, 16000);
}

TEST(Mutex, TimeLimitRunsOutAndStrangersCannotUnlock) {
    CMutex mutex;
    mutex.Lock();
    EXPECT_FALSE(OnOtherThread([&] { return mutex.Lock(20); }));
    EXPECT_FALSE(OnOtherThread([&] { return mutex.Unlock(); }));
    EXPECT_TRUE(mutex.Unlock());
    EXPECT_FALSE(mutex.Unlock());
}

TEST(Event, AutomaticLetsOneThroughAndManualAll) {
    CEvent automatic;
    automatic.SetEvent();
    // A second signal is not saved up: one Lock gets through, the next doesn't.
    automatic.SetEvent();
    EXPECT_TRUE(automatic.Lock(0));
    EXPECT_FALSE(automatic.Lock(0));

    CEvent manual(CEvent::Reset::Manual);
    manual.SetEvent();
    EXPECT_TRUE(manual.Lock(0));
    EXPECT_TRUE(manual.Lock(0));
    manual.ResetEvent();
    EXPECT_FALSE(manual.Lock(10));
}

TEST(Semaphore, SurplusSignalFailsAndChangesNothing) {
    CSemaphore semaphore(0, 1);
    EXPECT_TRUE(semaphore.Unlock());
    EXPECT_FALSE(semaphore.Unlock());
    EXPECT_TRUE(semaphore.Lock(0));
    EXPECT_FALSE(semaphore.Lock(0));

    CSemaphore three(1, 3);
    // 1 + 3 would exceed the limit of 3. The count must stay at 1, so that releasing 2 still fits.
    EXPECT_FALSE(three.Release(3));
    EXPECT_TRUE(three.Release(2));
}

// Another process that runs the function and then waits until it is killed.
class OtherProcess {
public:
    template <class Function>
    explicit OtherProcess(Function function) {
        int ready[2];
        EXPECT_EQ(pipe(ready), 0);
        m_process = fork();
        if (m_process == 0) {
            function();
            // Tells the parent that the function is done. The constructor blocks on the read until
            // then, so the test can rely on its effect.
            EXPECT_EQ(write(ready[1], "!", 1), 1);
            // The child must not return from here, or it would run the rest of the test a second
            // time.
            while (true) {
                pause();
            }
        }
        char byte = 0;
        EXPECT_EQ(read(ready[0], &byte, 1), 1);
        close(ready[0]);
        close(ready[1]);
    }
    ~OtherProcess() { Kill(); }
    void Kill() {
        if (m_process > 0) {
            kill(m_process, SIGKILL);
            waitpid(m_process, nullptr, 0);
            // Keeps the destructor from signalling a process that has already been killed and
            // reaped.
            m_process = 0;
        }
    }

private:
    pid_t m_process = 0;
};

// The settings folder is new for each test, which keeps the mutex name apart from that of other
// tests and running programs.
class NamedMutex : public testing::Test {
protected:
    void SetUp() override { setenv("XDG_CONFIG_HOME", m_folder.Host("").c_str(), 1); }
    void TearDown() override { unsetenv("XDG_CONFIG_HOME"); }

    const CString name = "test";

private:
    const TemporaryFolder m_folder;
};

TEST_F(NamedMutex, IsFreeAgainWhenItsOwnerIsKilled) {
    // Created with new and not deleted, so the object lives until the process is killed. SIGKILL
    // lets no cleanup code run in the child.
    OtherProcess owner([&] { (new CNamedMutex(name))->Lock(); });

    CNamedMutex mutex(name);
    EXPECT_TRUE(mutex.AlreadyExisted());
    EXPECT_FALSE(mutex.Lock(30));
    std::thread killer([&] {
        usleep(30'000);
        owner.Kill();
    });
    // Starts to wait while the owner is still alive, or soon after its end; the long limit is
    // there for slow machines.
    EXPECT_TRUE(mutex.Lock(20'000));
    killer.join();
    EXPECT_TRUE(mutex.Unlock());
}

TEST_F(NamedMutex, ExistsOnlyWhileSomebodyHoldsAnObjectOfTheName) {
    EXPECT_FALSE(CNamedMutex(name).AlreadyExisted());
    {
        OtherProcess other([&] {
            // Of another session, but with the same settings.
            setenv("XDG_RUNTIME_DIR", "/tmp", 1);
            new CNamedMutex(name);
        });
        // The child's object counts although its runtime directory differs. Leaving the block
        // kills the child, after which the name must be free.
        EXPECT_TRUE(CNamedMutex(name).AlreadyExisted());
    }
    const CNamedMutex first(name);
    EXPECT_FALSE(first.AlreadyExisted());
    EXPECT_TRUE(CNamedMutex(name).AlreadyExisted());
}

TEST_F(NamedMutex, TwoObjectsOfAProcessAreOneMutex) {
    CNamedMutex first(name);
    CNamedMutex second(name);
    EXPECT_TRUE(first.Lock());
    // The same thread locks through either object, and both locks count for one owner: two unlocks
    // free it, a third fails.
    EXPECT_TRUE(second.Lock(0));
    EXPECT_FALSE(OnOtherThread([&] { return second.Lock(10); }));
    EXPECT_TRUE(second.Unlock());
    EXPECT_TRUE(first.Unlock());
    EXPECT_FALSE(first.Unlock());
    EXPECT_TRUE(OnOtherThread([&] { return second.Lock(0) && second.Unlock(); }));
}

}  // namespace
