/*
 * Waits for the back by polling it, with the camera's Idle run between polls. WaitForBack holds
 * the one loop; the other waits give it a poll function and a time limit. FollowShot also aborts
 * the shot when its wait is cancelled or runs out of time.
 */
#include "engine/camera/capture/shot_waits.h"

#include "engine/camera/camera.h"
#include "engine/camera/device/camera_texts.h"
#include "engine/camera/protocol/camera_back_protocol.h"

namespace {

void AbortShot(CCamera& camera) {
    CCameraBackProtocol& back = *camera.GetProtocol();
    // An old back takes no command before the one that exposes has ended.
    if (back.IsBusy()) (void)back.Finish(BackResult::kRunning, back.GetRemainingShotTime() + 1000);
    if (back.UpdateStatusFlags(true) != BackResult::kOK) return;
    (void)WaitForBack(camera, nullptr, 4000, [&] { return back.UpdateStatusFlags(false); });
}

}  // namespace

BackResult WaitForBack(CCamera& camera, CProgress* progress, std::uint32_t timeOut,
                       const std::function<BackResult()>& poll) {
    for (const std::uint32_t start = camera.GetMilliseconds();; camera.Idle()) {
        // The poll comes before the cancel and the time limit, so an answer that is already there
        // wins over both.
        if (const BackResult result = poll(); result != BackResult::kRunning) return result;
        if (IsCancelled(progress)) return BackResult::kCancelled;
        if (camera.GetMilliseconds() - start > timeOut) return BackResult::kTimeOut;
    }
}

BackResult WaitUntilShotDone(CCamera& camera, CProgress* progress, bool respectRechargeTime) {
    CCameraBackProtocol& back = *camera.GetProtocol();
    // With 2000 ms of recharge and 500 ms of shot left, the limit is 32500 ms.
    return WaitForBack(
        camera, progress, back.GetFlashRechargeTime() + back.GetRemainingShotTime() + kBackTimeOut, [&] {
            BackResult result = BackResult::kOK;
            if (back.IsShotDone(respectRechargeTime, result)) return BackResult::kOK;
            // Busy only means polling again; other errors all become kFailed.
            return result == BackResult::kOK || result == BackResult::kBusy ? BackResult::kRunning
                                                                            : BackResult::kFailed;
        });
}

BackResult FollowShot(CCamera& camera, BackResult started, CProgress* progress,
                      const std::function<void(double)>& report) {
    if (!IsAccepted(started)) return started;
    CCameraBackProtocol& back = *camera.GetProtocol();
    const std::uint32_t timeOut = back.GetRemainingShotTime() + back.GetFlashRechargeTime() + kBackTimeOut;
    // Lives outside the poll function, as each poll continues from the state that the last one
    // left.
    BackResult state = started;
    const BackResult result = WaitForBack(camera, progress, timeOut, [&] {
        std::int32_t percent = 0;
        const bool isDone = back.PollShotProgress(state, percent);
        if (report) report(percent / 100.0);
        return isDone || !IsAccepted(state) ? state : BackResult::kRunning;
    });
    if (result == BackResult::kCancelled || result == BackResult::kTimeOut) AbortShot(camera);
    return result;
}

ExposureTimeScope::ExposureTimeScope(CCameraBackProtocol& back, std::uint32_t milliseconds)
    : m_back(back), m_before(back.GetExposureTime()) {
    back.SetExposureTime(milliseconds);
}

// Puts the old time back on each way out of the scope, early returns included.
ExposureTimeScope::~ExposureTimeScope() {
    m_back.SetExposureTime(m_before);
}
