#pragma once

// What the polls of the device have told the form: the last answer, and whether a camera back has started. A
// new back takes some seconds until it can say which types of capture it offers. The form owns it.

#include <cstdint>
#include <utility>

enum class BackStatus : std::int32_t;
enum class BackStart { kNothingNew, kControllerAnswers, kStarted };

class CDeviceWatch {
public:
    CDeviceWatch();

    BackStatus GetStatus() const { return m_nCameraStatus; }
    // Returns the former one.
    BackStatus SetStatus(BackStatus status) { return std::exchange(m_nCameraStatus, status); }

    // After a search, and when the user may have chosen another device. What the capture controller knows is
    // the former back's until the new one has started.
    void AwaitBack() { m_isBackAwaited = true; }
    bool IsBackAwaited() const { return m_isBackAwaited; }
    // For each answer of a camera, before SetStatus. Each step is told once; a back that starts anew by
    // itself is told too.
    BackStart FollowStart(BackStatus answer, bool isControllerReady);

    // Both remember the call: true for the first weak battery, and when the use has changed.
    bool IsFirstBatteryWarning() { return !std::exchange(m_isBatteryWarned, true); }
    bool ChangeCameraInUse(bool inUse) { return std::exchange(m_isCameraInUse, inUse) != inUse; }

private:
    BackStatus m_nCameraStatus;
    bool m_isBackAwaited = true;
    bool m_isBatteryWarned = false;
    bool m_isCameraInUse = false;
};
