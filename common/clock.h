// The one source of time. Everything that asks for the time or sleeps does it here, so that a test can put
// its own clock in place and a wait of half a minute costs it nothing.
#pragma once

#include <cstdint>
#include <stop_token>

class CClock {
public:
    virtual ~CClock() = default;

    // Counts from an unknown start and never jumps.
    virtual std::uint64_t GetMilliseconds() = 0;
    // Since 1 January 1970, universal time.
    virtual std::int64_t GetUniversalMilliseconds() = 0;
    // False when a stop was asked for before the time was over.
    virtual bool Sleep(std::uint32_t milliseconds, std::stop_token stop) = 0;
    // Asked about once a real millisecond by every wait with a time limit while this clock replaces the
    // system's. A test's clock may let time pass here, so that time limits run out.
    virtual void OnWaiting() {}

    static CClock& Get();
    // The clock is not owned; null brings the system's back.
    static void Replace(CClock* clock);
    static bool IsReplaced();
};

std::uint64_t GetTickCount64();
// Starts again at 0 after 49.7 days: compare unsigned differences, never the values.
std::uint32_t GetTickCount();

void Sleep(std::uint32_t milliseconds);

struct LocalTime {
    int year = 1970;
    int month = 1;      // from 1
    int day = 1;        // from 1
    int dayOfWeek = 4;  // Sunday is 0
    int hour = 0;
    int minute = 0;
    int second = 0;
    int milliseconds = 0;
};

LocalTime GetLocalTime();
LocalTime ToLocalTime(std::int64_t universalMilliseconds);
// The inverse; values out of range carry over, as 32 January is 1 February.
std::int64_t ToUniversalMilliseconds(const LocalTime& time);

// Seconds from universal to local time, daylight saving included; positive east of Greenwich.
std::int32_t GetUniversalTimeOffset();
std::int32_t GetUniversalTimeOffset(std::int64_t universalMilliseconds);
