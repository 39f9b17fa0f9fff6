#pragma once

#include <atomic>
#include <cstdint>

// Above 0 while the program searches for devices, and while it starts. Notices of devices that come or go
// begin no search then.
inline std::atomic<std::int32_t> g_nDeviceNoticeLock = 0;

class CDeviceNoticeLock {
public:
    CDeviceNoticeLock() { ++g_nDeviceNoticeLock; }
    ~CDeviceNoticeLock() { --g_nDeviceNoticeLock; }
    CDeviceNoticeLock(const CDeviceNoticeLock&) = delete;
    CDeviceNoticeLock& operator=(const CDeviceNoticeLock&) = delete;
};
