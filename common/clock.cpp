/*
 * Answers requests for the time and for sleep through one CClock, which is the system's unless a
 * replacement pointer is set. The free functions look the clock up at each call, so a replacement
 * counts from the next call on. Conversions to local time split milliseconds into floored seconds
 * and a remainder, and ask the C library for the calendar under one mutex.
 */
#include "common/clock.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <ctime>
#include <mutex>

namespace {

class SystemClock final : public CClock {
public:
    std::uint64_t GetMilliseconds() override { return Since(std::chrono::steady_clock::now()); }
    std::int64_t GetUniversalMilliseconds() override { return Since(std::chrono::system_clock::now()); }

    // The predicate stays false and nobody else can reach the condition variable, so only the end
    // of the time or a stop request ends the wait. A stop requested beforehand returns at once.
    bool Sleep(std::uint32_t milliseconds, std::stop_token stop) override {
        std::mutex mutex;
        std::condition_variable_any never;
        std::unique_lock lock(mutex);
        never.wait_for(lock, stop, std::chrono::milliseconds(milliseconds), [] { return false; });
        return !stop.stop_requested();
    }

private:
    template <class TimePoint>
    static std::int64_t Since(TimePoint now) {
        return std::chrono::duration_cast<std::chrono::milliseconds>(now.time_since_epoch()).count();
    }
};

std::atomic<CClock*> replacement = nullptr;

std::tm ToCalendar(std::time_t seconds) {
    // The C library has a lock of its own around the time zone, but the thread sanitizer cannot see it.
    static std::mutex zoneGuard;
    const std::lock_guard lock(zoneGuard);
    // localtime_r alone would not see that the time zone was changed since the program started.
    tzset();
    std::tm calendar{};
    localtime_r(&seconds, &calendar);
    return calendar;
}

// Division truncates toward zero, so a negative remainder needs one second less: -1500 gives -1 -
// 1 = -2, while -2000 has no remainder and stays -2.
std::int64_t FloorToSeconds(std::int64_t milliseconds) {
    return milliseconds / 1000 - (milliseconds % 1000 < 0 ? 1 : 0);
}

}  // namespace

CClock& CClock::Get() {
    // Never destroyed: workers may outlive the program's other objects.
    static CClock& systemClock = *new SystemClock;
    // Pairs with the release in Replace: a thread that sees the new pointer also sees the clock as
    // it was set up before the call.
    CClock* clock = replacement.load(std::memory_order_acquire);
    return clock ? *clock : systemClock;
}

void CClock::Replace(CClock* clock) {
    replacement.store(clock, std::memory_order_release);
}

bool CClock::IsReplaced() {
    // Relaxed is enough here, as the pointer is only compared and not followed.
    return replacement.load(std::memory_order_relaxed) != nullptr;
}

std::uint64_t GetTickCount64() {
    return CClock::Get().GetMilliseconds();
}

std::uint32_t GetTickCount() {
    return static_cast<std::uint32_t>(GetTickCount64());
}

void Sleep(std::uint32_t milliseconds) {
    CClock::Get().Sleep(milliseconds, {});
}

LocalTime GetLocalTime() {
    return ToLocalTime(CClock::Get().GetUniversalMilliseconds());
}

LocalTime ToLocalTime(std::int64_t universalMilliseconds) {
    const std::int64_t seconds = FloorToSeconds(universalMilliseconds);
    const std::tm calendar = ToCalendar(seconds);
    LocalTime time;
    time.year = calendar.tm_year + 1900;
    time.month = calendar.tm_mon + 1;
    time.day = calendar.tm_mday;
    time.dayOfWeek = calendar.tm_wday;
    time.hour = calendar.tm_hour;
    time.minute = calendar.tm_min;
    time.second = calendar.tm_sec;
    // Within 0 to 999 before 1970 too, because the seconds were rounded down: -1 is second -1 and
    // 999 milliseconds.
    time.milliseconds = static_cast<int>(universalMilliseconds - seconds * 1000);
    return time;
}

std::int64_t ToUniversalMilliseconds(const LocalTime& time) {
    std::tm calendar{};
    calendar.tm_year = time.year - 1900;
    calendar.tm_mon = time.month - 1;
    calendar.tm_mday = time.day;
    calendar.tm_hour = time.hour;
    calendar.tm_min = time.minute;
    calendar.tm_sec = time.second;
    // Lets mktime find out whether daylight saving applies on that date; 0 would take the time as
    // standard time. The day of the week is not read from the input.
    calendar.tm_isdst = -1;
    return static_cast<std::int64_t>(std::mktime(&calendar)) * 1000 + time.milliseconds;
}

std::int32_t GetUniversalTimeOffset() {
    return GetUniversalTimeOffset(CClock::Get().GetUniversalMilliseconds());
}

std::int32_t GetUniversalTimeOffset(std::int64_t universalMilliseconds) {
    // The offset belongs to the given moment and not to now, so a summer date and a winter date
    // can give different results.
    return static_cast<std::int32_t>(ToCalendar(FloorToSeconds(universalMilliseconds)).tm_gmtoff);
}
