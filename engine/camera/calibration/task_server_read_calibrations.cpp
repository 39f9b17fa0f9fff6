/*
 * Runs the camera's LoadCalibrationFiles as a background task, and reports an exception in the
 * same way as a cancel.
 */
#include "engine/camera/calibration/task_server_read_calibrations.h"

#include "engine/camera/camera.h"

TaskResult CTaskServerReadCalibrations::RunTask(CTask& client) {
    const auto& context = static_cast<CTaskContextCalibrations&>(client.GetContext());
    CProgressBackground progress(this);
    bool failed = false;
    try {
        context.m_camera.LoadCalibrationFiles(static_cast<std::int32_t>(context.m_serial), &progress);
    } catch (const std::exception&) {
        failed = true;
    }
    // Asked after the load, because a cancelled one returns normally.
    failed |= progress.CheckCancel();
    SendStatus(failed ? kTaskCancelledText : "");
    return failed ? TaskResult::kCancelled : TaskResult::kOK;
}
