/*
 * Turns the camera's answers into one-time start events: once a back is awaited, the flag stays up
 * until a ready answer meets a ready controller.
 */
#include "Win/Source/preview/devices/device_watch.h"

#include "engine/camera/camera_codes.h"

CDeviceWatch::CDeviceWatch() : m_nCameraStatus(BackStatus::kSensorTooLarge) {}

BackStart CDeviceWatch::FollowStart(BackStatus answer, bool isControllerReady) {
    if (answer == BackStatus::kNeedsInitialization) AwaitBack();
    if (!m_isBackAwaited) return BackStart::kNothingNew;
    // A weak battery is no obstacle.
    const bool isReady = answer == BackStatus::kReady || answer == BackStatus::kReadyWithFeature ||
                         answer == BackStatus::kImageWaiting;
    if (isReady && isControllerReady) {
        m_isBackAwaited = false;
        return BackStart::kStarted;
    }
    // The stored status is still the former answer here, so a row of kNotReady answers is told
    // once.
    const bool isNews = answer == BackStatus::kNotReady && answer != m_nCameraStatus;
    return isNews ? BackStart::kControllerAnswers : BackStart::kNothingNew;
}
