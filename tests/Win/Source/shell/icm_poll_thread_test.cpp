/*
 * Runs the worker that polls for the device's colour profile in a real thread and checks when it
 * reports a change. A replaced clock makes the rounds follow the test: the worker stops in Sleep
 * until the test wakes it, and the test goes on when the worker sleeps again. Profiles are
 * installed in a temporary data folder.
 */
#include "Win/Source/shell/icm_poll_thread.h"

#include <gmock/gmock.h>

#include <atomic>
#include <chrono>
#include <semaphore>

#include "Win/Cross/Source/colour/device_color_profiles.h"
#include "Win/Cross/Source/colour/icm_color_manager.h"
#include "common/clock.h"
#include "platform/base/thread.h"
#include "platform/colour/device_profiles.h"
#include "platform/colour/profile_files.h"
#include "tests/platform/base/temporary_folder.h"
#include "tests/support/shipped_profiles.h"

namespace {

// Lets ten seconds pass whenever the test asks for it.
class SteppedClock : public CClock {
public:
    SteppedClock() { Replace(this); }
    ~SteppedClock() override { Replace(nullptr); }

    std::uint64_t GetMilliseconds() override { return 0; }
    std::int64_t GetUniversalMilliseconds() override { return 0; }
    // Tells the test that the worker has arrived, then waits for the wake-up. It looks at the stop
    // token every millisecond, as a stop request does not release the semaphore, and returns false
    // for a stop.
    bool Sleep(std::uint32_t milliseconds, std::stop_token stop) override {
        m_slept = milliseconds;
        m_asleep.release();
        while (!stop.stop_requested()) {
            if (m_wake.try_acquire_for(std::chrono::milliseconds(1))) return true;
        }
        return false;
    }
    // Returns when the worker has done its round and sleeps again.
    void PassRound() {
        // Wake first, then wait: each semaphore holds at most one release, so the two sides must
        // take turns.
        m_wake.release();
        m_asleep.acquire();
    }
    void AwaitSleep() { m_asleep.acquire(); }

    std::atomic<std::uint32_t> m_slept = 0;

private:
    std::binary_semaphore m_wake{0};
    std::binary_semaphore m_asleep{0};
};

TEST(ICMPollThread, TellsOnceThatTheDeviceHasAnotherProfile) {
    const TemporaryFolder data;
    setenv("XDG_DATA_HOME", data.Host("").c_str(), 1);
    ASSERT_TRUE(InstallColorProfile(ShippedProfile("sRGB Profile.icc")));
    ASSERT_TRUE(InstallColorProfile(ShippedProfile("AdobeRGB1998.icc")));
    SetCurrentDeviceNameSource([] { return CString("scanner"); });
    AssociateColorProfileWithDevice("sRGB Profile.icc", "scanner");

    // Declared before the thread, so the clock is still in place until the thread has ended.
    SteppedClock clock;
    CICMColorManager colorManager;
    std::atomic<bool> idle = false;
    std::atomic<int> changes = 0;
    CThread thread = CThread::Begin("poll", [&] {
        return PollDeviceProfile(
            colorManager, [&] { return idle.load(); }, [&] { ++changes; });
    });
    // The worker's first sleep has to be used up here, or the next PassRound would return too
    // early.
    clock.AwaitSleep();
    EXPECT_EQ(clock.m_slept, 10000U);
    AssociateColorProfileWithDevice("AdobeRGB1998.icc", "scanner");
    // The profile has changed, but the program is not idle, so nothing is reported yet. The change
    // is not lost: the first idle round reports it, and the second does not repeat it.
    clock.PassRound();
    EXPECT_EQ(changes, 0);
    idle = true;
    clock.PassRound();
    clock.PassRound();
    EXPECT_EQ(changes, 1);
    thread.RequestStop();
    EXPECT_TRUE(thread.Wait());
    SetCurrentDeviceNameSource(nullptr);
    unsetenv("XDG_DATA_HOME");
}

}  // namespace
