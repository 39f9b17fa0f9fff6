#pragma once

#include <cstdint>
#include <string>
#include <utility>

#include "common/clock.h"

// Measures milliseconds for a look at performance.
class CStopWatch {
public:
    explicit CStopWatch(std::string name = {}) : m_name(std::move(name)) {}

    // `value` is the caller's own.
    void Start(std::int32_t value = 0) {
        m_value = value;
        m_start = GetTickCount();
    }
    void Stop() { m_stop = GetTickCount(); }
    // Since the start; right also when the tick count wrapped meanwhile.
    std::uint32_t Elapsed() {
        Stop();
        return m_stop - m_start;
    }
    void Reset() { m_start = m_stop = 0; }

    std::int32_t GetValue() const { return m_value; }
    const std::string& GetName() const { return m_name; }

private:
    std::string m_name;
    std::int32_t m_value = 0;
    std::uint32_t m_start = 0;
    std::uint32_t m_stop = 0;
};
