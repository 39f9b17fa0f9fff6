#pragma once

#include <atomic>
#include <cstdint>
#include <optional>

#include "Win/Cross/Source/windows/progress_pc.h"
#include "common/clock.h"

// Keeps the windows alive while a thread waits for a device's answer. On the main thread the user can press
// Stop: in the progress window, or else in a window that comes after some seconds. All other input waits.
class CDeviceWait {
public:
    enum class GivingUp { Allowed, Never };

    CDeviceWait(std::uint32_t timeLimit, GivingUp givingUp) : m_timeLimit(timeLimit), m_givingUp(givingUp) {}
    ~CDeviceWait();
    CDeviceWait(const CDeviceWait&) = delete;
    CDeviceWait& operator=(const CDeviceWait&) = delete;

    // To be called every few hundredths of a second. False when the user gives up on the device.
    bool Continue();
    // When the last one ended that the user has seen. Nothing that was typed until then had its effect.
    static std::uint64_t GetEndOfLastSeen() { return s_endOfLastSeen; }
    // Other work has kept what was typed from its effect until now.
    static void NoteEndOfWork() { s_endOfLastSeen = GetTickCount64(); }

private:
    bool IsStopRequested(std::uint64_t elapsed);

    static inline std::atomic<std::uint64_t> s_endOfLastSeen = 0;

    const std::uint64_t m_start = GetTickCount64();
    const std::uint32_t m_timeLimit;
    const GivingUp m_givingUp;
    std::optional<CProgressPC> m_window;
    // The active one before.
    HWND m_formerWindow = nullptr;
    bool m_isGivenUp = false;
};
