// The camera's waits for its back. Each ends with kCancelled on the progress's cancel, with the back's
// failure, or with kTimeOut; the progress may be null.
#pragma once

#include <cstdint>
#include <functional>

#include "engine/camera/protocol/back_codes.h"

class CCamera;
class CCameraBackProtocol;
class CProgress;

// How much longer than expected a back may take before it is given up, in milliseconds.
constexpr std::uint32_t kBackTimeOut = 30000;

// Polls as long as the answer is kRunning.
BackResult WaitForBack(CCamera& camera, CProgress* progress, std::uint32_t timeOut,
                       const std::function<BackResult()>& poll);
// Until the back can take the next shot.
BackResult WaitUntilShotDone(CCamera& camera, CProgress* progress, bool respectRechargeTime);
// Until the shot that WriteShotSettings started with that result is complete. `report`, which may be empty,
// is told how far it is, from 0 to 1. A shot that is given up is aborted.
BackResult FollowShot(CCamera& camera, BackResult started, CProgress* progress,
                      const std::function<void(double)>& report);

// Gives the back another exposure time for a scope.
class ExposureTimeScope {
public:
    ExposureTimeScope(CCameraBackProtocol& back, std::uint32_t milliseconds);
    ~ExposureTimeScope();
    ExposureTimeScope(const ExposureTimeScope&) = delete;
    ExposureTimeScope& operator=(const ExposureTimeScope&) = delete;

private:
    CCameraBackProtocol& m_back;
    std::uint32_t m_before;
};
