// A clock for tests, in force as long as it lives. Sleeping costs no time, and every real millisecond that
// somebody waits for an event with a time limit counts as twenty here.
#pragma once

#include <atomic>

#include "common/clock.h"

class TestClock : public CClock {
public:
    explicit TestClock(std::uint64_t milliseconds = 1'000'000) : m_milliseconds(milliseconds) {
        Replace(this);
    }
    ~TestClock() override { Replace(nullptr); }

    void Advance(std::uint64_t milliseconds) { m_milliseconds += milliseconds; }
    void SetUniversalMilliseconds(std::int64_t milliseconds) { m_universal = milliseconds - Now(); }

    std::uint64_t GetMilliseconds() override { return m_milliseconds; }
    std::int64_t GetUniversalMilliseconds() override { return m_universal + Now(); }
    bool Sleep(std::uint32_t milliseconds, std::stop_token stop) override {
        Advance(milliseconds);
        return !stop.stop_requested();
    }
    void OnWaiting() override { Advance(20); }

private:
    std::int64_t Now() const { return static_cast<std::int64_t>(m_milliseconds.load()); }

    std::atomic<std::uint64_t> m_milliseconds;
    std::atomic<std::int64_t> m_universal = 1'000'000'000'000;
};
