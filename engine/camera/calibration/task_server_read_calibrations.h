/*
 * Pairs a task context, which names the camera and the serial number, with the server that runs
 * the load for it.
 */
#pragma once

// Loads a camera back's calibration files in the background.

#include <cstdint>

#include "engine/rawfiles/tasks/task_server.h"

class CCamera;

struct CTaskContextCalibrations : CTaskContext {
    CTaskContextCalibrations(CCamera& camera, std::uint32_t serial)
        : CTaskContext(TaskKind::kReadCalibrations), m_camera(camera), m_serial(serial) {}

    // Only a reference, so the camera must outlive the task.
    CCamera& m_camera;
    const std::uint32_t m_serial;
};

class CTaskServerReadCalibrations : public CTaskServer {
public:
    CTaskServerReadCalibrations() : CTaskServer("Calibration reader", TaskKind::kReadCalibrations) {}

protected:
    TaskResult RunTask(CTask& client) override;
};
