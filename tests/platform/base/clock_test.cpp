/*
 * Checks tick counts, time limits and local time against a clock that the tests control. TestClock
 * is set to chosen values, Sleep and Lock then move it on, and TimeZone fixes the zone for
 * conversions.
 */
#include "common/clock.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "platform/base/sync.h"
#include "tests/support/test_clock.h"

namespace {

// Sets TZ for one scope. The end of the scope removes the variable and does not bring back an
// earlier value.
class TimeZone {
public:
    explicit TimeZone(const char* name) { setenv("TZ", name, 1); }
    ~TimeZone() { unsetenv("TZ"); }
};

constexpr std::int64_t kHour = 3'600'000;
constexpr std::int64_t kMidJanuary = 1'736'942'400'000;  // 15 January 2025, 12:00 universal time
constexpr std::int64_t kMidJuly = 1'752'580'800'000;     // 15 July 2025, 12:00 universal time

TEST(Clock, TickWrapsToZero) {
    // Starts 1000 ms before the 32-bit count wraps, so 30,000 ms later it stands at 29,000, while
    // the 64-bit count runs on.
    TestClock clock(0xFFFFFFFFu - 999);
    const std::uint32_t before = GetTickCount();
    Sleep(30'000);
    EXPECT_EQ(GetTickCount(), 29'000u);
    EXPECT_EQ(GetTickCount() - before, 30'000u);
    EXPECT_EQ(GetTickCount64(), 0x100000000u + 29'000u);
}

TEST(Clock, TimeLimitsRunOnTheTestsClock) {
    TestClock clock;
    const std::uint64_t before = GetTickCount64();
    // Nobody sets this event, so Lock can only end by its time limit.
    EXPECT_FALSE(CEvent().Lock(2000));
    EXPECT_GE(GetTickCount64() - before, 2000u);
}

TEST(Clock, OffsetIsPositiveInTheEastAndKnowsDaylightSaving) {
    // In a POSIX zone string the sign counts west of Greenwich, so CET-1 means an offset of +3600
    // seconds.
    const struct {
        const char* zone;
        std::int64_t time;
        std::int32_t offset;
    } cases[] = {
        {"CET-1CEST,M3.5.0,M10.5.0/3", kMidJanuary, 3600},
        {"CET-1CEST,M3.5.0,M10.5.0/3", kMidJuly, 7200},
        {"EST5EDT,M3.2.0,M11.1.0", kMidJanuary, -5 * 3600},
        {"IST-5:30", kMidJuly, 19800},
        {"UTC0", kMidJuly, 0},
    };
    for (const auto& entry : cases) {
        const TimeZone zone(entry.zone);
        TestClock clock;
        clock.SetUniversalMilliseconds(entry.time);
        EXPECT_EQ(GetUniversalTimeOffset(), entry.offset) << entry.zone;
        EXPECT_EQ(ToUniversalMilliseconds(GetLocalTime()), entry.time) << entry.zone;
    }
}

TEST(Clock, LocalTimeHasCalendarValues) {
    const TimeZone zone("CET-1CEST,M3.5.0,M10.5.0/3");
    // 12:00 plus 11 hours is 23:00 universal time; two hours of summer time make it 01:00 on
    // Wednesday the 16th, day 3 counted from Sunday as 0.
    const LocalTime time = ToLocalTime(kMidJuly + 11 * kHour + 7);
    EXPECT_EQ(time.year, 2025);
    EXPECT_EQ(time.month, 7);
    EXPECT_EQ(time.day, 16);
    EXPECT_EQ(time.dayOfWeek, 3);
    EXPECT_EQ(time.hour, 1);
    EXPECT_EQ(time.milliseconds, 7);
    // Times before 1970 must round down, or the milliseconds would be negative.
    EXPECT_EQ(ToLocalTime(-1).milliseconds, 999);
}

}  // namespace
